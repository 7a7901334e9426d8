import { connectToDesktop } from './connectToDesktop.ts'
import { guardPage } from './guardPage.ts'
import type { PageMessaging } from './PageMessaging.ts'
import { watchWindow } from './watchWindow.ts'

declare global {
  /** For the bridge script, which runs next in the same world. */
  var pageMessaging: PageMessaging
}

// Frames of the page get this script too, but nothing to speak with.
if (window === window.top) {
  const desktop = connectToDesktop()
  globalThis.pageMessaging = desktop.messaging
  watchWindow(desktop)
  guardPage(desktop)
}
