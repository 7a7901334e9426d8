/*
 * Starts the React window: it installs the error capture, finds the root element, settles the
 * address and renders the shell. Modules run in the order of their imports, so the check comes
 * before the rest of the shell is loaded. The main view and the four mapped dialog hosts stand in
 * boundaries of their own, so such a dialog that fails to draw leaves the view standing and offers
 * a retry.
 */
import './shell/client/checkWithoutEval.ts'
import './shell/design/styles.ts'
import { createRoot } from 'react-dom/client'
import { ConversationExportHost } from './conversations/export/ConversationExportHost.tsx'
import { RuntimeAttentionDialog } from './shell/ai/connection/RuntimeAttentionDialog.tsx'
import { ProviderSwitchDialog } from './shell/ai/switch/ProviderSwitchDialog.tsx'
import {
  installRendererErrorCapture,
  rendererDiagnostics,
} from './shell/client/rendererDiagnostics.ts'
import { FailedDialog } from './shell/elements/FailedDialog.tsx'
import { RenderBoundary } from './shell/elements/RenderBoundary.tsx'
import { AppRoot } from './shell/root/AppRoot.tsx'
import { BootScreen } from './shell/root/BootScreen.tsx'
import { firstPath } from './shell/root/pages.tsx'
import { AboutDialogHost } from './shell/service/about/AboutDialogHost.tsx'
import { AnnouncementsHost } from './shell/service/announcements/AnnouncementsHost.tsx'
import { FeedbackDialog } from './shell/service/feedback/FeedbackDialog.tsx'
import { LegalDocumentHost } from './shell/service/legal/LegalDocumentHost.tsx'
import { DiagnosticsDialogHost } from './shell/settings/DiagnosticsDialogHost.tsx'

// Comes before the first render, so that an error in the first drawing is captured as well.
installRendererErrorCapture()
const element = document.getElementById('root')
// Also narrows `element` for `createRoot`, which takes no null.
if (!element) throw new Error('Renderer root is missing')

// The file's own name is no page's path, and a redirect would draw the whole shell twice.
if (location.pathname === '/index.html') history.replaceState(null, '', firstPath)

// An error that nothing caught reaches the capture above by itself.
const root = createRoot(element, {
  // Giving this handler replaces React's own logging of errors that a boundary caught, hence the
  // `console.error` by hand.
  onCaughtError(error) {
    console.error(error)
    // Recorded under another name than the recoverable errors below, which React got over by
    // itself, so the two can be told apart.
    rendererDiagnostics.capture('renderer.failed', error)
  },
  onRecoverableError: (error) => rendererDiagnostics.capture('renderer.recovery', error),
})

// The dialogs that any screen or the menu may open serve every stage of the start.
root.render(
  <AnnouncementsHost>
    <RenderBoundary
      fallback={() => (
        <BootScreen
          failure="Something went wrong while drawing this window. Your memory is safe."
          onRetry={() => location.reload()}
        />
      )}
    >
      <RuntimeAttentionDialog>
        <ProviderSwitchDialog>
          <AppRoot />
        </ProviderSwitchDialog>
      </RuntimeAttentionDialog>
    </RenderBoundary>
    <ConversationExportHost />
    {[FeedbackDialog, DiagnosticsDialogHost, LegalDocumentHost, AboutDialogHost].map((Host) => (
      <RenderBoundary key={Host.name} fallback={(retry) => <FailedDialog onRetry={retry} />}>
        <Host />
      </RenderBoundary>
    ))}
  </AnnouncementsHost>,
)
