import type { DesktopSession } from '../../platform/Desktop.ts'

const policy = [
  "default-src 'self'",
  "script-src 'self'",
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

/** The page loads nothing from outside and gets none of the rights that a page may ask for. */
export function configureSessionSecurity(session: DesktopSession) {
  session.setPermissionHandler(() => false)
  session.setResponseHeaders({ 'Content-Security-Policy': policy.join('; ') })
}
