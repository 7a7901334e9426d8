import type { DesktopSession, PermissionRequest } from '../../platform/Desktop.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'

type Needs = Pick<ApplicationServices, 'shell' | 'dictation'>

const policy = [
  "default-src 'self'",
  // Scanned pages are read by WebAssembly of the page's own.
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: tav-preview:",
  "media-src 'self' data: tav-preview:",
  "font-src 'self'",
  "connect-src 'self' ws: tav-preview:",
  "worker-src 'self' blob:",
  "object-src 'none'",
  "base-uri 'none'",
  "frame-ancestors 'none'",
  "form-action 'none'",
]

/** The page loads nothing from outside, and of all rights gets only the microphone, to dictate. */
export function configureSessionSecurity(session: DesktopSession, needs: Needs) {
  session.setPermissionHandler((request) => microphonePermissionAllowed(request, needs))
  session.setResponseHeaders({ 'Content-Security-Policy': policy.join('; ') })
}

function microphonePermissionAllowed(
  { window, isMainFrame, url, permission, mediaTypes }: PermissionRequest,
  { shell, dictation }: Needs,
) {
  const isOwnPage = window === shell.mainWindow && isMainFrame && url === window.url
  const isSound = mediaTypes.length > 0 && mediaTypes.every((type) => type === 'audio')
  return dictation.microphoneEnabled && isOwnPage && permission === 'media' && isSound
}
