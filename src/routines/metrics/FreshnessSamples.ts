/*
 * Passes on a sample of data age for an inspected account unless the same state was recorded
 * shortly before. `note` hashes routine, profile, account and range into a scope, compares the
 * state with the last one kept for that scope, and hands new samples to the callback from the
 * constructor.
 */
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { type FreshnessRoutineId, freshnessTargets } from '../../shared/records/routineProgress.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'

/** What somebody has seen of the data that a routine has fetched from the user's accounts. */
export interface EvidenceInspection {
  accounts: { key: string; observedAt: string | null }[]
  /** The dates that were looked at. */
  range?: unknown
}

interface FreshnessSample {
  routineId: FreshnessRoutineId
  scope: string
  observedAt: string | null
}

const repeatAfterMs = 5 * 60_000
const mostScopes = 2000

/** Records how old data was when somebody looked: each age once, and again after a while. */
export class FreshnessSamples {
  #clock: Pick<SystemClock, 'now'>
  #add: (sample: FreshnessSample, at: Date) => void
  #recorded = new Map<string, { atMs: number; state: string }>()

  constructor(clock: Pick<SystemClock, 'now'>, add: (sample: FreshnessSample, at: Date) => void) {
    this.#clock = clock
    this.#add = add
  }

  note(
    routineId: FreshnessRoutineId,
    { providerId, connectionId, accountScope }: RunProfile,
    { accounts, range = null }: EvidenceInspection,
  ) {
    const now = this.#clock.now()
    for (const { key, observedAt } of accounts) {
      const scope = sha256Hex(
        JSON.stringify([routineId, providerId, connectionId, accountScope, key, range]),
      )
      // The age class belongs to the state, so data that turns from fresh to stale is recorded at
      // once, although its date is the same.
      const state = JSON.stringify([observedAt, ageOf(routineId, observedAt, now)])
      const earlier = this.#recorded.get(scope)
      const sinceMs = earlier ? now.getTime() - earlier.atMs : Number.POSITIVE_INFINITY
      // A negative span means that the clock was set back; then the sample is recorded again.
      if (earlier?.state === state && sinceMs >= 0 && sinceMs < repeatAfterMs) continue
      this.#recorded.set(scope, { atMs: now.getTime(), state })
      // A Map keeps the order of first insertion, and setting a known key doesn't move it. So the
      // scope that was added first goes, not the one unused for longest.
      if (this.#recorded.size > mostScopes) {
        this.#recorded.delete(this.#recorded.keys().next().value!)
      }
      this.#add({ routineId, scope, observedAt }, now)
    }
  }
}

function ageOf(routineId: FreshnessRoutineId, observedAt: string | null, now: Date) {
  const { soft, material } = freshnessTargets[routineId]
  const ageMs = now.getTime() - Date.parse(observedAt ?? '')
  // A date that can't be parsed gives NaN, which fails the comparison, and one in the future gives
  // a negative age. Both end here.
  if (!(ageMs >= 0)) return 'unknown'
  if (ageMs < soft) return 'fresh'
  return ageMs < material ? 'soft-stale' : 'material-stale'
}
