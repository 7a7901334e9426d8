import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { ShellState } from '../ShellState.ts'

const patience = 15_000

/**
 * Ends the services when the application quits. Whoever starts one registers its end in the same
 * place.
 */
export class ShutDown {
  #shell: ShellState
  #waits: (() => unknown)[] = []
  #releases: (() => unknown)[] = []
  #run: Promise<void> | null = null

  constructor(shell: ShellState) {
    this.#shell = shell
  }

  /** Work that should end before anything is released, if it ends in time. */
  waitFor(end: () => unknown) {
    this.#waits.push(end)
  }

  /** What is closed afterwards in any case, in this order. */
  release(close: () => unknown) {
    this.#releases.push(close)
  }

  /** Never fails; every caller gets the same run. */
  shutdownApplication() {
    this.#run ??= this.#end()
    return this.#run
  }

  async #end() {
    this.#shell.quitting = true
    let timer: NodeJS.Timeout | undefined
    const tired = new Promise((resolve) => {
      timer = setTimeout(resolve, patience)
    })
    await Promise.race([Promise.all(this.#waits.map(settled)), tired])
    clearTimeout(timer)
    for (const close of this.#releases) void settled(close)
  }
}

/** Resolves when the work has ended either way: one failure must not keep the rest running. */
async function settled(work: () => unknown) {
  try {
    await work()
  } catch (error) {
    diagnostics.capture('app.failed', error, { stage: 'shutdown' })
  }
}
