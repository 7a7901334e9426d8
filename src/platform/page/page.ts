/*
 * Starts the layer in the page: it connects to the main process, offers the messaging to the
 * bridge script, sets the guards and registers what the main process may ask for. The connection
 * comes before everything that reports or answers through it.
 */
import { copyText, followPastes } from './clipboard.ts'
import { connectToDesktop } from './connectToDesktop.ts'
import { FileDialog } from './FileDialog.ts'
import { followActivity } from './followActivity.ts'
import { guardPage } from './guardPage.ts'
import { MenuBar } from './MenuBar.ts'
import { askMessage } from './messageDialog.ts'
import type { PageMessaging } from './PageMessaging.ts'
import { resizeImage } from './resizeImage.ts'
import { surface } from './surface.ts'
import { watchWindow } from './watchWindow.ts'

declare global {
  /** For the bridge script, which runs next in the same world. */
  var pageMessaging: PageMessaging
}

// Before the page's own listeners, which would get the events of the surface first.
surface()
const desktop = connectToDesktop()
globalThis.pageMessaging = desktop.messaging
watchWindow(desktop)
guardPage(desktop)

let menuBar: MenuBar | undefined
desktop.onTask('setMenu', (menus) => {
  // Made with the first menu and then kept, so its window listeners are added only once.
  menuBar ??= new MenuBar((place) => desktop.notify('menuEntry', place))
  menuBar.set(menus)
})
desktop.onTask('standAlone', () => surface().host.classList.add('alone'))
desktop.onTask('askMessage', askMessage)
desktop.onTask('askFiles', (options) => new FileDialog(options, desktop.ask).show())
desktop.onTask('copyText', copyText)
// Called right here, so that pastes are followed from the start; the task itself is the function
// it returns.
desktop.onTask('pastedImages', followPastes())
desktop.onTask('resizeImage', resizeImage)
// Called once, so that all questions share the detectors already started.
desktop.onTask('activityState', followActivity())
