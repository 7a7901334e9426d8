/*
 * Brings the main window forward and sends its page a message that names the view to show.
 * Information and routine views open the window if need be and wait until its page has settled
 * before they send; setup and legal views do nothing without a current window. A window may close
 * during a wait, so it is checked or looked up again afterwards.
 */
import type { DesktopApplication, DesktopWindow } from '../../platform/Desktop.ts'
import type { ApplicationInformation } from '../../shared/records/applicationInformation.ts'
import type { SendToWindow } from '../channels/registerChannel.ts'
import type { ShellState } from '../ShellState.ts'
import { aboutInformation } from './applicationMenu.ts'
import { bringForward, type MainWindow } from './MainWindow.ts'

interface Needs {
  shell: ShellState
  window: MainWindow
  application: Pick<DesktopApplication, 'version' | 'isPackaged'>
  send: SendToWindow
}

/** Views that the menu and some requests open in the one window. */
export class WindowViews {
  #needs: Needs
  #lastInformation = 0

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Opens the window when it is gone; of several quick calls only the last one shows its view. */
  async openInformationWindow(view: ApplicationInformation['view']) {
    const { window, application, send } = this.#needs
    // Numbered before the first wait: of two quick calls the first holds 1 but finds 2 when it
    // wakes, so it leaves the window to the second.
    const call = ++this.#lastInformation
    const shown = await window.open()
    await pageSettled(shown)
    if (call !== this.#lastInformation || shown.isDestroyed()) return
    bringForward(shown)
    const { isPackaged } = application
    send('app.information.open', { view, isPackaged, about: aboutInformation(application) })
  }

  /** Opens the window when it is gone. */
  async showRoutineOccurrence(occurrenceId: string) {
    const shown = await this.#needs.window.open()
    await pageSettled(shown)
    if (shown.isDestroyed()) return
    bringForward(shown)
    this.#needs.send('routines.open', { occurrenceId })
  }

  async showSetupJourney() {
    const { shell, window, send } = this.#needs
    const journey = await shell.workspace.opening?.services.setup?.journey.resume()
    // Looked up only after the journey has resumed, because the window may have closed or changed
    // during that wait.
    const shown = window.current()
    if (!journey || !shown) return
    bringForward(shown)
    send('setup.changed', journey)
    send('setup.open', {})
  }

  showLegalDocument(document: 'terms' | 'privacy') {
    const { window, send } = this.#needs
    const shown = window.current()
    if (!shown) return
    bringForward(shown)
    send('legal.open', { document })
  }

  showDiagnostics() {
    const { window, send } = this.#needs
    window.current()?.show()
    send('diagnostics.open', {})
  }
}

/**
 * Waits for whichever of three notices comes first, so that a failed load or a closed window
 * doesn't leave the caller hanging. Later notices resolve a settled promise, which does nothing.
 * Because closing counts too, callers check isDestroyed afterwards.
 */
function pageSettled(window: DesktopWindow) {
  if (!window.isLoading()) return
  return new Promise<void>((resolve) => {
    for (const notice of ['loaded', 'loadFailed', 'closed'] as const)
      window.on(notice, () => resolve())
  })
}
