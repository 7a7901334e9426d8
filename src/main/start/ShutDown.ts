import { Ends } from '../Ends.ts'
import type { ShellState } from '../ShellState.ts'

/** Ends the services of the application when it quits. */
export class ShutDown {
  #shell: ShellState
  #ends = new Ends()
  #run: Promise<void> | null = null
  /** The start of the application: an early quit must not cut off the first writing of a file. */
  start: Promise<unknown> | null = null

  constructor(shell: ShellState) {
    this.#shell = shell
  }

  /** To be called where a service is made. */
  onEnd(end: () => unknown) {
    this.#ends.add(end)
  }

  /** Never fails; every caller gets the same run. */
  shutdownApplication() {
    this.#run ??= this.#end()
    return this.#run
  }

  async #end() {
    this.#shell.quitting = true
    this.#ends.add(() => this.start)
    // The last letters of a message may still be on their way, and a closed workspace takes none.
    this.#ends.add(() => this.#shell.mainWindow?.caughtUp())
    await this.#ends.run()
  }
}
