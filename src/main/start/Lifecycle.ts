import type { DesktopApplication } from '../../platform/Desktop.ts'
import { inBackground } from '../inBackground.ts'
import type { ResidentModeController } from '../resident/ResidentModeController.ts'
import type { ShellState } from '../ShellState.ts'
import type { ShutDown } from './ShutDown.ts'

interface Needs {
  application: DesktopApplication
  shell: ShellState
  shutDown: ShutDown
  showMainWindow: () => Promise<void>
}

/** Answers the desktop's notices to the application as a whole: come forward, and quit. */
export class Lifecycle {
  /** Null until start-up has made it; from then on it decides about quitting. */
  resident: ResidentModeController | null = null
  #needs: Needs
  #stopped = false

  constructor(needs: Needs) {
    this.#needs = needs
    const { application, shell } = needs
    application.on('secondLaunch', (launch) => {
      // Before it ends anything else, a quit may wait for routines for a while.
      const isQuitting = shell.quitting || this.resident?.shouldKeepRunning === false
      if (isQuitting) launch.refuse()
      else this.#comeForward()
    })
    application.on('activate', () => this.#comeForward())
    application.on('allWindowsClosed', () => {
      if (!shell.quitting && !this.resident?.shouldKeepRunning) this.requestQuit()
    })
    application.on('beforeQuit', (quit) => {
      if (this.resident?.readyToQuit || this.#stopped) return
      quit.refuse()
      inBackground(this.#stopThenQuit())
    })
  }

  /** Never quits inside the caller's own turn, so that an answer can still leave. */
  requestQuit = () => {
    setImmediate(() => this.#needs.application.quit())
  }

  async #stopThenQuit() {
    if (this.resident) return this.resident.prepareQuit()
    await this.#needs.shutDown.shutdownApplication()
    if (this.#stopped) return
    this.#stopped = true
    this.requestQuit()
  }

  #comeForward() {
    this.#needs.shell.windowRequested = true
    if (this.resident) inBackground(this.#needs.showMainWindow())
  }
}
