import { type TokenTotals, tokenTotalsDecreased } from './CodexTurnUsageTracker.ts'

interface Remembered {
  /** Null when the counts can't be trusted any more. */
  tokens: TokenTotals | null
  /** What the agent still says of this turn comes too late. */
  lastTurnId: string | null
}

const mostThreads = 256

/** What the next turn of a thread has to know of the earlier ones. */
export class ThreadMemory {
  #threads = new Map<string, Remembered>()

  get(threadId: string) {
    return this.#threads.get(threadId)
  }

  set(threadId: string, remembered: Remembered) {
    this.#threads.delete(threadId)
    this.#threads.set(threadId, remembered)
    if (this.#threads.size <= mostThreads) return
    const [oldest] = this.#threads.keys()
    this.#threads.delete(oldest!)
  }

  /** Totals that arrive while no turn is under way. */
  noteTokens(threadId: string, totals: TokenTotals) {
    const earlier = this.get(threadId)
    const isDoubtful = earlier && (!earlier.tokens || tokenTotalsDecreased(earlier.tokens, totals))
    const tokens = isDoubtful ? null : totals
    this.set(threadId, { tokens, lastTurnId: earlier?.lastTurnId ?? null })
  }

  clear() {
    this.#threads.clear()
  }
}
