import type { ProcessGone } from '../../platform/Desktop.ts'

interface Actions {
  /** False once the application quits or the window is gone. */
  available: () => boolean
  /** Milliseconds of a clock that never goes back. */
  now: () => number
  reload: () => Promise<void>
  /** Asks the user; resolves when the question was dismissed. */
  prompt: () => Promise<void>
}

const crashWindow = 60_000
const quietCrashes = 2

/** Brings a dead page back, and asks first when it keeps dying. */
export class RendererCrashRecovery {
  #actions: Actions
  #crashes: number[] = []
  #recovery: Promise<void> | null = null

  constructor(actions: Actions) {
    this.#actions = actions
  }

  recover({ reason }: ProcessGone): Promise<void> {
    if (reason === 'clean-exit' || !this.#actions.available()) return Promise.resolve()
    if (this.#recovery) return this.#recovery
    const now = this.#actions.now()
    this.#crashes = [...this.#crashes.filter((time) => now - time <= crashWindow), now]
    const asks = this.#crashes.length > quietCrashes
    this.#recovery = this.#bringBack(asks).finally(() => {
      this.#recovery = null
    })
    return this.#recovery
  }

  async #bringBack(asks: boolean) {
    // The notice of the death must have reached everyone before the page starts again.
    await new Promise(setImmediate)
    if (asks && this.#actions.available()) await this.#actions.prompt()
    if (this.#actions.available()) await this.#actions.reload()
  }
}
