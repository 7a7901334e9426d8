import type { DiagnosticEvent } from '../records/diagnosticEvents.ts'
import type { DiagnosticContext, DiagnosticRecord } from '../records/diagnostics.ts'

export interface Repeats {
  event: DiagnosticEvent
  context: DiagnosticContext
  count: number
}

const countedForMs = 60_000
const maximumFailures = 1000

/** Keeps one failure that comes again and again from filling the log: its repeats are counted. */
export class RepeatedFailures {
  #failures = new Map<string, Repeats & { until: number }>()

  /** Whether the same failure of the same operation was recorded a short time ago. */
  isRepeat({ event, context, operation, fields, error }: DiagnosticRecord, now: number) {
    const { stage, provider, routineId } = fields
    const key = JSON.stringify([event, operation, error, stage, provider, routineId, context])
    const failure = this.#failures.get(key)
    if (failure && now < failure.until) {
      failure.count++
      return true
    }
    if (failure || this.#failures.size < maximumFailures) {
      // A count that is complete but not given out yet, as after a sleep, goes on.
      const count = failure?.count ?? 0
      this.#failures.set(key, { event, context, count, until: now + countedForMs })
    }
    return false
  }

  /** Gives out the counts that are complete, and forgets them. */
  takeEnded(now: number) {
    const ended: Repeats[] = []
    for (const [key, { until, ...repeats }] of this.#failures) {
      if (until > now) continue
      this.#failures.delete(key)
      if (repeats.count > 0) ended.push(repeats)
    }
    return ended
  }

  clear() {
    this.#failures.clear()
  }
}
