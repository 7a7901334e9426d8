import './shell/design/styles.ts'
import { createRoot } from 'react-dom/client'
import { BridgeClient } from './shell/client/BridgeClient.ts'
import {
  installRendererErrorCapture,
  rendererDiagnostics,
} from './shell/client/rendererDiagnostics.ts'
import { AppRoot } from './shell/root/AppRoot.tsx'
import { RenderBoundary } from './shell/root/RenderBoundary.tsx'
import { firstLook, showLook } from './shell/root/useAppearance.ts'
import { AboutDialogHost } from './shell/service/about/AboutDialogHost.tsx'
import { AnnouncementsHost } from './shell/service/announcements/AnnouncementsHost.tsx'
import { FeedbackDialog } from './shell/service/feedback/FeedbackDialog.tsx'
import { LegalDocumentHost } from './shell/service/legal/LegalDocumentHost.tsx'
import { DiagnosticsDialogHost } from './shell/settings/DiagnosticsDialogHost.tsx'

installRendererErrorCapture()
const element = document.getElementById('root')
if (!element) throw new Error('Renderer root is missing')

// An error that nothing caught reaches the capture above by itself.
const root = createRoot(element, {
  onCaughtError(error) {
    console.error(error)
    rendererDiagnostics.capture('renderer.failed', error)
  },
  onRecoverableError: (error) => rendererDiagnostics.capture('renderer.recovery', error),
})

// The first picture already has the user's colours.
const look = await BridgeClient.settings().catch((error) => {
  rendererDiagnostics.capture('renderer.recovery', error)
  return firstLook
})
showLook(look)

// The dialogs that any screen or the menu may open serve every stage of the start.
root.render(
  <AnnouncementsHost>
    <RenderBoundary>
      <AppRoot look={look} />
    </RenderBoundary>
    <FeedbackDialog />
    <DiagnosticsDialogHost />
    <LegalDocumentHost />
    <AboutDialogHost />
  </AnnouncementsHost>,
)
