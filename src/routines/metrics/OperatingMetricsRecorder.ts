/*
 * Turns scheduler passes, run turns and looks at account data into metric samples and puts them
 * into one `SampleQueue`, which writes them without being awaited. For availability, `observe`
 * keeps one earlier observation and emits a sample for the interval up to the present one. `reset`
 * drops that observation, so the next call merely starts a new interval. Dispatch and freshness
 * samples need no such state. Samples that are lost are counted in the queue and reported with the
 * next availability sample.
 */
import { isDeepStrictEqual } from 'node:util'
import {
  maximumIntervalMs,
  type OperatingMetricSample,
} from '../../shared/node/routineStore/operatingMetrics.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { dispatchScopeKey } from '../../shared/node/supervision/dispatchScopeKey.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { FreshnessRoutineId } from '../../shared/records/routineProgress.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { type EvidenceInspection, FreshnessSamples } from './FreshnessSamples.ts'
import type { ProcessResourceSampler, UsedResources } from './ProcessResourceSampler.ts'
import { SampleQueue } from './SampleQueue.ts'

interface Needs {
  workspaceId: string
  store: Pick<RoutineStore, 'recordOperatingMetrics'>
  clock: Pick<SystemClock, 'now' | 'monotonic'>
  sampler: Pick<ProcessResourceSampler, 'resources' | 'reset'>
  buildVersion: string
}

interface Observation {
  at: Date
  monotonicMs: number
  what: { runnable: RoutineId[]; excludedScopes: string[] }
}

/**
 * An unchanged observation is passed over until this much time has gone by; then it closes the
 * interval and begins another.
 */
const renewAfterMs = 20_000
const mostScopes = 1000
const unknownResources: UsedResources = { cpuSeconds: null, residentBytes: null, processes: null }

/** Measures how reliably the routines run. It never disturbs what it measures. */
export class OperatingMetricsRecorder {
  #needs: Needs
  #samples: SampleQueue
  #freshness: FreshnessSamples
  #sessionId = crypto.randomUUID()
  /**
   * Together with the session id this makes the id of each new sample differ from the others.
   */
  #sequence = 0
  #earlier: Observation | undefined

  constructor(needs: Needs) {
    this.#needs = needs
    this.#samples = new SampleQueue(needs.store)
    this.#freshness = new FreshnessSamples(needs.clock, (sample, at) =>
      this.#samples.add({ ...this.#newSample(at), kind: 'freshness', ...sample }),
    )
  }

  /** What could run is unknown from now until the next observation. */
  reset() {
    this.#earlier = undefined
    this.#needs.sampler.reset()
  }

  /** To be called in each pass: what could have run between two of them is what Tavrin owed. */
  async observe(given: { runnable: RoutineId[]; excludedOccurrences: RoutineOccurrence[] }) {
    const { clock } = this.#needs
    const what = {
      runnable: distinct(given.runnable),
      excludedScopes: distinct(given.excludedOccurrences.map(dispatchScopeKey)),
    }
    const now = { at: clock.now(), monotonicMs: clock.monotonic(), what }
    // Such an observation can't be used, so it counts as one lost sample, and no interval may
    // reach across it.
    if (what.excludedScopes.length > mostScopes) {
      this.#samples.lost++
      this.reset()
      return
    }
    const earlier = this.#earlier
    const elapsedMs = earlier ? now.monotonicMs - earlier.monotonicMs : 0
    if (earlier && elapsedMs < renewAfterMs && isDeepStrictEqual(what, earlier.what)) return
    // Set before the first await, so that a call that comes in during the reading compares with
    // this observation and not with an older one.
    this.#earlier = now
    // Read even when no sample follows, because the sampler needs a reading to measure the next
    // CPU time from.
    const resources = await this.#readResources()
    const lengthMs = earlier && lengthOf(earlier, now)
    if (!lengthMs) return
    const { lost } = this.#samples
    // The count moves into the sample. Should that one be lost as well, the queue adds it back:
    // with 3 told, the count becomes 4.
    this.#samples.lost = 0
    // The two lists are joined in opposite ways: a routine must have been runnable at both ends,
    // while a scope that was excluded at either end is excluded for the interval.
    this.#samples.add({
      ...this.#newSample(now.at),
      ...resources,
      kind: 'availability',
      from: new Date(now.at.getTime() - lengthMs).toISOString(),
      runnable: what.runnable.filter((id) => earlier.what.runnable.includes(id)),
      excludedScopes: distinct([...earlier.what.excludedScopes, ...what.excludedScopes]),
      lostSamples: lost,
    })
  }

  /** A run's turn begins: how long it has waited is measured. */
  dispatch(run: RoutineOccurrence) {
    const { queuedAt, startedAt, turn } = run.dispatch ?? {}
    if (!queuedAt || !startedAt) return
    const scope = dispatchScopeKey(run)
    const queued = new Date(queuedAt)
    // Waiting counts from the schedule if the run was queued ahead of it: queued at 07:50 for
    // 07:55, it is due at 07:55.
    const due = new Date(Math.max(queued.getTime(), Date.parse(run.scheduledFor)))
    for (const routineId of run.routineIds) {
      this.#samples.add({
        ...this.#newSample(new Date(startedAt)),
        // The same turn is counted once, however often it is told.
        id: sha256Hex(JSON.stringify([scope, turn, routineId])),
        kind: 'dispatch',
        routineId,
        scope,
        queuedAt: queued.toISOString(),
        dueAt: due.toISOString(),
      })
    }
  }

  /** To be called whenever somebody looks how old the data of accounts is. */
  noteFreshness(
    routineId: FreshnessRoutineId,
    profile: RunProfile,
    inspection: EvidenceInspection,
  ) {
    this.#freshness.note(routineId, profile, inspection)
  }

  async #readResources() {
    const { sampler } = this.#needs
    try {
      return await sampler.resources()
    } catch {
      // A failed reading costs the resource figures but not the availability sample, which goes on
      // with nulls.
      this.#samples.lost++
      sampler.reset()
      return unknownResources
    }
  }

  #newSample(
    at: Date,
  ): Omit<
    Extract<OperatingMetricSample, { kind: 'freshness' }>,
    'kind' | 'routineId' | 'scope' | 'observedAt'
  > {
    const { workspaceId, buildVersion } = this.#needs
    const id = sha256Hex(JSON.stringify([workspaceId, this.#sessionId, this.#sequence++]))
    return { id, workspaceId, buildVersion, at: at.toISOString(), policyVersion: 1 }
  }
}

function distinct<Text extends string>(texts: Text[]) {
  // Sorted, so that the deep comparison in `observe` doesn't take another order for a change.
  return [...new Set(texts)].sort()
}

/** The time between two observations; nothing when the computer slept or its clock was set. */
function lengthOf(earlier: Observation, now: Observation) {
  const elapsedMs = now.monotonicMs - earlier.monotonicMs
  const wallMs = now.at.getTime() - earlier.at.getTime()
  // Both clocks must agree within a second. 30,000 ms by the monotonic clock and 30,400 by the
  // wall clock give 30,000; with 90,000 by the wall clock the result is 0 and no sample is made.
  const isKnown = elapsedMs <= maximumIntervalMs && Math.abs(wallMs - elapsedMs) <= 1000
  return isKnown ? Math.max(0, Math.floor(Math.min(elapsedMs, wallMs))) : 0
}
