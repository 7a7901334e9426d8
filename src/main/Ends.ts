import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'

const patienceMs = 15_000

/**
 * Closes what was made, the last first, since it may still need what was made before it. Whoever
 * makes something that must be closed adds its end in the same place.
 */
export class Ends {
  #waiting: (() => unknown)[] = []
  #isOver = false

  get count() {
    return this.#waiting.length
  }

  add(end: () => unknown) {
    // It comes from work that took too long to be waited for, and nobody would close it later.
    if (this.#isOver) void settled(end)
    else this.#waiting.push(end)
  }

  async run() {
    await this.runDownTo(0)
    this.#isOver = true
  }

  /** Each is waited for. When that takes too long, the rest are still called. Never fails. */
  async runDownTo(count: number) {
    let timer: NodeJS.Timeout | undefined
    const tired = new Promise((resolve) => {
      timer = setTimeout(resolve, patienceMs)
    })
    while (this.#waiting.length > count) {
      await Promise.race([settled(this.#waiting.pop()!), tired])
    }
    clearTimeout(timer)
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
