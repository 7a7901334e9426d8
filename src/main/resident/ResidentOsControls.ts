/*
 * Shows a tray icon and ties its menu to the actions that come with each request. The first
 * request that succeeds creates the icon, later ones replace its menu, and null actions remove it.
 * A tray that appears or is lost leads to onTrayChange, so that the owner can ask again. The login
 * item is reported as unsupported, and attempts to change it throw.
 */
import type { DesktopTray, TrayIcon } from '../../platform/Desktop.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { inBackground } from '../inBackground.ts'
import type { LoginState, ResidentControls, TrayActions } from './ResidentModeController.ts'

interface Needs {
  tray: DesktopTray
  icon: string
  openMainWindow: () => Promise<void>
  requestQuit: () => void
  /** The desktop took the tray away, so nothing could bring a hidden window back; or it has one now. */
  onTrayChange: () => void
}

/** The tray of the running system. Start at login comes with the installed application. */
export class ResidentOsControls implements ResidentControls {
  #needs: Needs
  #icon: TrayIcon | null = null
  #endWatch: (() => void) | undefined

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async loginState(): Promise<LoginState> {
    return { supported: false, enabled: false, requiresApproval: false, launchedAtLogin: false }
  }

  async configureLoginItem() {
    throw new ProductError('unsupported', 'Start at login is available in the installed app.')
  }

  async openLoginSettings() {
    throw new ProductError('unsupported', 'System login settings are unavailable.')
  }

  async residentControls(actions: TrayActions | null) {
    if (!actions) {
      this.#removeIcon()
      return false
    }
    // Registered once and before the icon is tried, so that a desktop without a tray now can still
    // announce one later.
    this.#endWatch ??= this.#needs.tray.onAppeared(this.#needs.onTrayChange)
    // Only an icon that was created is kept; after a null the next request tries again.
    this.#icon ??= await this.#createIcon()
    // Set anew each time, because the label and the toggle depend on the pause that these actions
    // were made for.
    this.#icon?.setMenu([
      { kind: 'action', text: 'Open Tavrin', action: () => inBackground(actions.open()) },
      {
        kind: 'action',
        text: actions.routinesPaused ? 'Resume routines' : 'Pause routines',
        action: () => inBackground(actions.toggleRoutines()),
      },
      { kind: 'separator' },
      { kind: 'action', text: 'Quit Tavrin', action: actions.quit },
    ])
    return this.#icon !== null
  }

  openMainWindow() {
    return this.#needs.openMainWindow()
  }

  quit() {
    this.#needs.requestQuit()
  }

  dispose() {
    this.#endWatch?.()
    this.#removeIcon()
  }

  #removeIcon() {
    this.#icon?.remove()
    this.#icon = null
  }

  async #createIcon() {
    const { tray, icon, openMainWindow, onTrayChange } = this.#needs
    const created = await tray.create({
      icon,
      tooltip: 'Tavrin',
      open: () => inBackground(openMainWindow()),
    })
    // The icon is dropped before the notice, so that a request made in answer creates a new one.
    created?.onLost(() => {
      this.#removeIcon()
      onTrayChange()
    })
    return created
  }
}
