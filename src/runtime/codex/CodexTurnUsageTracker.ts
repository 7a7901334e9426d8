import { emptyTokenUsage, type TokenUsage } from '../../shared/records/runProfiles.ts'

/** What a thread has used since its beginning. */
export type TokenTotals = Pick<TokenUsage, (typeof counted)[number]>

const counted = ['inputTokens', 'outputTokens', 'cachedInputTokens', 'reasoningTokens'] as const

export const noTokens: TokenTotals = {
  inputTokens: 0,
  outputTokens: 0,
  cachedInputTokens: 0,
  reasoningTokens: 0,
}

/** Nothing when the agent reported neither what went in nor what came out. */
export function parseCodexTokenTotals(total: Record<string, unknown>): TokenTotals | null {
  const totals = {
    inputTokens: count(total.inputTokens),
    outputTokens: count(total.outputTokens),
    cachedInputTokens: count(total.cachedInputTokens),
    reasoningTokens: count(total.reasoningOutputTokens),
  }
  return totals.inputTokens === null && totals.outputTokens === null ? null : totals
}

/** Totals only grow: lower ones mean that the agent has begun to count anew. */
export function tokenTotalsDecreased(earlier: TokenTotals, later: TokenTotals) {
  return counted.some((name) => (later[name] ?? Number.POSITIVE_INFINITY) < (earlier[name] ?? 0))
}

/** Finds out what one turn has used, from the totals of its thread. */
export class CodexTurnUsageTracker {
  #baseline: TokenTotals | null
  #latest: TokenTotals | null = null
  #wasReset = false

  /** Without a baseline, the thread's earlier use is unknown. */
  constructor(baseline: TokenTotals | null) {
    this.#baseline = baseline
  }

  update(totals: TokenTotals) {
    const earlier = this.#latest ?? this.#baseline
    if (earlier && tokenTotalsDecreased(earlier, totals)) this.#wasReset = true
    this.#latest = totals
  }

  /** From which the thread's next turn is counted. */
  get total() {
    return this.#wasReset ? null : (this.#latest ?? this.#baseline)
  }

  finish(failed: boolean): TokenUsage | null {
    const [from, to] = [this.#baseline, this.#latest]
    if (!from || !to || this.#wasReset) return null
    const usage = { ...emptyTokenUsage }
    for (const name of counted)
      usage[name] = count((to[name] ?? Number.NaN) - (from[name] ?? Number.NaN))
    const { inputTokens, outputTokens } = usage
    if (inputTokens === null && outputTokens === null) return null
    const isComplete = !failed && inputTokens !== null && outputTokens !== null
    return { ...usage, scope: 'thread-delta', coverage: isComplete ? 'complete' : 'partial' }
  }
}

function count(value: unknown) {
  return Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : null
}
