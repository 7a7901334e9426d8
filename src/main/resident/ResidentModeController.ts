import { ProductError } from '../../shared/errors/ProductError.ts'
import type { BackgroundOperationState } from '../../shared/records/backgroundOperation.ts'
import type { BackgroundOperationSettings } from '../settings/appSettings.ts'
import type { SettingsStore } from '../settings/SettingsStore.ts'

export interface LoginState {
  supported: boolean
  enabled: boolean
  requiresApproval: boolean
  launchedAtLogin: boolean
}

export interface TrayActions {
  routinesPaused: boolean
  open: () => Promise<void>
  toggleRoutines: () => Promise<void>
  quit: () => void
}

/** What the operating system offers to an application without a window. */
export interface ResidentControls {
  loginState(): Promise<LoginState>
  /** Asks the guard at the last moment before the login item changes. */
  configureLoginItem(enabled: boolean, assertCurrent: () => void): Promise<void>
  openLoginSettings(): Promise<void>
  /** Shows the tray with these actions, or removes it; answers whether it is shown. */
  residentControls(actions: TrayActions | null): Promise<boolean>
  openMainWindow(): Promise<void>
  quit(): void
  dispose(): void
}

interface RoutineWork {
  pauseRoutines(paused: boolean): Promise<void>
  /** Stops every service; the application may end afterwards. */
  stop(): Promise<void>
}

interface Needs {
  settings: Pick<SettingsStore, 'backgroundConfiguration' | 'saveBackgroundConfiguration'>
  controls: ResidentControls
  routines: RoutineWork
  onChange: (state: BackgroundOperationState) => void
}

const noLogin: LoginState = {
  supported: false,
  enabled: false,
  requiresApproval: false,
  launchedAtLogin: false,
}

/** Keeps Tavrin working without its window, and decides when it may really quit. */
export class ResidentModeController {
  #needs: Needs
  #settings: BackgroundOperationSettings = { startAtLogin: false, routinesPaused: false }
  #login = noLogin
  #residentReady = false
  #loginFailed = false
  #revision = 0
  #last: Promise<unknown> = Promise.resolve()
  #quitRun: Promise<void> | null = null
  #prepared = false

  constructor(needs: Needs) {
    this.#needs = needs
  }

  get routinesPaused() {
    return this.#settings.routinesPaused
  }

  get readyToQuit() {
    return this.#prepared
  }

  get shouldKeepRunning() {
    return this.#quitRun === null
  }

  get canHideWindow() {
    return this.shouldKeepRunning && this.#residentReady
  }

  /** The system started Tavrin at login, and the user can reach it without the window. */
  get launchHidden() {
    return this.#residentReady && this.#startedAtLogin
  }

  get #startedAtLogin() {
    const { enabled, launchedAtLogin } = this.#login
    return this.#settings.startAtLogin && enabled && launchedAtLogin
  }

  /** Whether to start hidden is known afterwards. Only then is the tray asked for: it may take long. */
  initialize() {
    return this.#inOrder(async () => {
      this.#settings = await this.#needs.settings.backgroundConfiguration()
      this.#login = await this.#readLogin()
      if (this.#startedAtLogin) await this.#refresh()
    })
  }

  read() {
    return this.#inOrder(() => this.#refresh())
  }

  update(change: { startAtLogin?: boolean }) {
    return this.#inOrder(async () => {
      this.#assertRunning()
      const { startAtLogin = this.#settings.startAtLogin } = change
      const isChanged = startAtLogin !== this.#settings.startAtLogin
      await this.#save({ ...this.#settings, startAtLogin })
      this.#loginFailed = false
      if (isChanged) {
        try {
          await this.#needs.controls.configureLoginItem(startAtLogin, () => this.#assertRunning())
        } catch {
          this.#assertRunning()
          // The preference stands; the snapshot says that the system did not follow it.
          this.#loginFailed = true
        }
      }
      return this.#refresh()
    })
  }

  openLoginSettings() {
    return this.#needs.controls.openLoginSettings()
  }

  setRoutinePause(paused: boolean) {
    return this.#inOrder(async () => {
      if (!this.shouldKeepRunning || paused === this.#settings.routinesPaused) return
      await this.#save({ ...this.#settings, routinesPaused: paused })
      const changed = this.#needs.routines.pauseRoutines(paused)
      // Awaited only after the tray has followed, and a failure meanwhile must not go unheard.
      changed.catch(() => {})
      await this.#refresh()
      try {
        await changed
      } finally {
        await this.#refresh()
      }
    })
  }

  snapshot(): BackgroundOperationState {
    return {
      revision: this.#revision,
      preferences: { startAtLogin: this.#settings.startAtLogin },
      routinesPaused: this.#settings.routinesPaused,
      login: { ...this.#login },
      residentReady: this.#residentReady,
      issue: this.#issue(),
    }
  }

  /** Stops all work, then asks to quit again; every caller gets the same run. */
  prepareQuit() {
    this.#quitRun ??= this.#quit()
    return this.#quitRun
  }

  async #quit() {
    try {
      await this.#needs.routines.stop()
    } finally {
      this.#prepared = true
      this.#needs.controls.dispose()
      this.#needs.controls.quit()
    }
  }

  async #refresh() {
    const { controls, onChange } = this.#needs
    this.#login = await this.#readLogin()
    const { supported, requiresApproval, enabled } = this.#login
    if (supported && !requiresApproval && enabled === this.#settings.startAtLogin) {
      this.#loginFailed = false
    }
    this.#residentReady = await controls.residentControls(this.#trayActions()).catch(() => false)
    this.#revision += 1
    const snapshot = this.snapshot()
    onChange(snapshot)
    return snapshot
  }

  #readLogin() {
    return this.#needs.controls.loginState().catch(() => noLogin)
  }

  #trayActions(): TrayActions | null {
    if (!this.shouldKeepRunning) return null
    const { controls } = this.#needs
    const { routinesPaused } = this.#settings
    return {
      routinesPaused,
      open: () => controls.openMainWindow(),
      toggleRoutines: () => this.setRoutinePause(!routinesPaused),
      quit: () => controls.quit(),
    }
  }

  #issue(): BackgroundOperationState['issue'] {
    const { supported, requiresApproval, enabled } = this.#login
    const { startAtLogin } = this.#settings
    if (!this.#residentReady) return 'controls-unavailable'
    if (this.#loginFailed || (startAtLogin && !supported)) return 'login-unavailable'
    if (startAtLogin && requiresApproval) return 'login-approval'
    if (supported && enabled !== startAtLogin) return 'login-mismatch'
    return null
  }

  async #save(settings: BackgroundOperationSettings) {
    await this.#needs.settings.saveBackgroundConfiguration(settings)
    this.#assertRunning()
    this.#settings = settings
  }

  #assertRunning() {
    if (!this.shouldKeepRunning) throw new ProductError('cancelled', 'Tavrin is closing.')
  }

  // Refreshes, updates and pauses read and change the same state, so one waits for the other.
  #inOrder<T>(work: () => Promise<T>): Promise<T> {
    const result = this.#last.then(work)
    this.#last = result.catch(() => {})
    return result
  }
}
