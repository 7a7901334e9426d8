import './shell/design/styles.ts'
import { createRoot } from 'react-dom/client'
import { BridgeClient } from './shell/client/BridgeClient.ts'
import {
  installRendererErrorCapture,
  rendererDiagnostics,
} from './shell/client/rendererDiagnostics.ts'
import { AppRoot } from './shell/root/AppRoot.tsx'
import { firstLook, showLook } from './shell/root/useAppearance.ts'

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

root.render(<AppRoot look={look} />)
