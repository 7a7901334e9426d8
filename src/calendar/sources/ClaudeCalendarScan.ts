/*
 * Reads a calendar through a queue of slices of the range, kept in the progress as
 * `pendingSlices`. `run` takes the first slice, `#read` has `SliceRuns` read it, merges the events
 * and puts what remains of it at the end of the queue; an empty queue means complete. Progress is
 * reported after each read, so a later scan can start from it. The scan also ends when runs, time
 * or retries are used up, and `#end` then adds a continuation or the failure.
 */
import { routineBatchSize } from '../../runtime/stages/routineBatchSize.ts'
import { claimRetryOrYield, hasTimeForStage } from '../../runtime/stages/stageBudgets.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import type {
  CalendarRange,
  CalendarScanProgress,
  CalendarScanSlice,
} from '../../shared/records/calendar.ts'
import { checkScanProgress } from '../state/checkScanProgress.ts'
import { mergeCalendarEvents } from '../state/mergeCalendarEvents.ts'
import { freshCalendarSlice, nextCalendarSlices, nextPage } from '../state/nextCalendarSlices.ts'
import type { CalendarSliceRead } from './CalendarSliceRead.ts'
import type { CalendarScanRequest, CalendarScanResult } from './CalendarSource.ts'
import { isFinalFailure } from './isFinalFailure.ts'
import { isRetrySpent } from './isRetrySpent.ts'
import type { SliceRuns } from './SliceRuns.ts'

const mostSlices = 4

/** One scan: a queue of slices, each of which is read by a run and then done, gone on with or split. */
export class ClaudeCalendarScan {
  #request: CalendarScanRequest
  #runs: SliceRuns
  #progress: CalendarScanProgress
  /**
   * Serves two ends: its length counts the runs of this scan, and its entries show when a slice
   * comes back unchanged.
   */
  #taken: CalendarScanSlice[] = []
  #last: CalendarSliceRead | undefined
  /**
   * Stays set when later reads succeed, since the slice that failed may still be waiting; `#end`
   * drops it once all is read.
   */
  #failure: SourceFailure | undefined
  #needsRetry = false

  constructor(request: CalendarScanRequest, runs: SliceRuns) {
    this.#request = request
    this.#runs = runs
    const saved = resumable(request)
    this.#progress = saved ?? newProgress(request)
    if (saved) {
      const count = saved.events.length
      diagnostics.emit('calendar.scan-progress', { count, outcome: 'ready' })
    }
  }

  async run(): Promise<CalendarScanResult> {
    const { execution, onCheckpoint } = this.#request
    const mostRuns = routineBatchSize(execution?.recoveryStrategy, mostSlices)
    while (!this.#progress.complete && this.#taken.length < mostRuns) {
      const [slice] = this.#progress.pendingSlices ?? []
      // Whatever comes back as it was would come back again.
      if (!slice || this.#taken.some((earlier) => isSameJson(earlier, slice))) break
      if (!hasTimeForStage(execution, 'read')) {
        // A failure goes before the lack of time: the scan then ends with it and offers no
        // continuation.
        if (this.#failure) break
        await onCheckpoint?.(this.#progress)
        return this.#end('time-budget')
      }
      if (!(await this.#mayGoOn())) break
      await this.#read(slice)
      // A final failure would meet the other slices too, so no more runs are spent on them.
      if (this.#last?.failure && isFinalFailure(this.#last.failure)) break
    }
    // The continuation below is for a scan that has merely used up its runs or met a slice again.
    if (this.#progress.complete || this.#failure) return this.#end()
    diagnostics.emit('calendar.scan-coverage', {
      calendarScanReason: 'slice-budget',
      remainingSlices: this.#progress.pendingSlices?.length ?? 0,
      outcome: 'partial',
    })
    return this.#end('page-limit')
  }

  /** After a failure, each further run counts as a retry. */
  async #mayGoOn() {
    if (!this.#needsRetry) return true
    try {
      await claimRetryOrYield(this.#request.execution, this.#request.signal)
      return true
    } catch (refusal) {
      if (!isRetrySpent(refusal)) throw refusal
      // An earlier failure is kept, as it is the cause of the retry that was refused.
      this.#failure ??= { stage: 'scan', code: 'run-limit', count: 1 }
      return false
    }
  }

  async #read(slice: CalendarScanSlice) {
    const { timezone, onCheckpoint } = this.#request
    // Noted before the run, so that a run that throws is counted as well.
    this.#taken.push(slice)
    const hasOthers = this.#progress.events.length > 0
    const read = await this.#runs.scanSlice(this.#request, slice, hasOthers)
    this.#last = read
    const next = remainingSlices(slice, read, timezone)
    this.#needsRetry = read.failure !== undefined && !isOnTheWay(slice, read, next)
    if (this.#needsRetry) this.#failure = read.failure
    // With A and B waiting, and A split into A1 and A2, the queue becomes B, A1, A2. A difficult
    // slice thus doesn't keep the others from being read.
    const [, ...others] = this.#progress.pendingSlices ?? []
    const pendingSlices = [...others, ...next]
    const complete = pendingSlices.length === 0
    // Events and queue change in one step, so a checkpoint never drops a slice whose events it
    // lacks.
    this.#progress = checkScanProgress({
      ...this.#progress,
      ...mergeCalendarEvents(this.#progress, slice, read, timezone),
      pendingSlices,
      complete,
    })
    await onCheckpoint?.(this.#progress)
    diagnostics.emit('calendar.scan-progress', {
      count: this.#progress.events.length,
      remainingSlices: pendingSlices.length,
      outcome: complete ? 'completed' : 'partial',
    })
  }

  #end(reason?: 'page-limit' | 'time-budget'): CalendarScanResult {
    const { effectiveProfile, fallbackReason } = this.#last ?? {}
    // A complete scan has made up for its earlier failures, so they are not reported.
    const failure = this.#progress.complete ? undefined : this.#failure
    return {
      ...this.#progress,
      ...(failure && { failure }),
      ...(reason && { continuation: { reason, checkpoint: this.#progress } }),
      ...(effectiveProfile && { effectiveProfile }),
      ...(fallbackReason !== undefined && { fallbackReason }),
    }
  }
}

/** Only progress of the same calendar, and of nothing outside the range that is asked for now. */
function resumable({ checkpoint, account, range }: CalendarScanRequest) {
  // Bounds may coincide. A slice that reaches a day beyond the range makes the whole checkpoint
  // unusable, as its events would then be outside what was asked for.
  const isUsable =
    checkpoint?.sourceIdentityKey === account.identityKey &&
    (checkpoint.pendingSlices ?? []).every((slice) => isWithin(slice.range, range))
  return isUsable ? checkpoint : undefined
}

function isWithin(inner: CalendarRange, outer: CalendarRange) {
  return inner.from >= outer.from && inner.to <= outer.to
}

function newProgress({ account, range }: CalendarScanRequest): CalendarScanProgress {
  return {
    sourceIdentityKey: account.identityKey,
    events: [],
    cancelled: [],
    cursor: null,
    offset: 0,
    complete: false,
    pendingSlices: [freshCalendarSlice(range)],
  }
}

function remainingSlices(slice: CalendarScanSlice, read: CalendarSliceRead, timezone: string) {
  if (read.complete) return []
  // After a final failure the slice is kept as it is, neither split nor marked, so that a later
  // scan can read it in full.
  const isFinal = read.failure !== undefined && isFinalFailure(read.failure)
  return isFinal ? [slice] : nextCalendarSlices(slice, read, timezone)
}

/** The read has failed only in that there is more, or that some entries want a second look. */
function isOnTheWay(slice: CalendarScanSlice, read: CalendarSliceRead, next: CalendarScanSlice[]) {
  const { failure } = read
  // More to read is no failure as long as there is a next page to go to; without one, the next run
  // counts as a retry.
  if (failure?.code === 'incomplete') return nextPage(slice, read) !== undefined
  // Granted once per slice: the model has confirmed that it read everything, and what remains is
  // marked as repeated. If entries are still unresolved on that second look, it is a failure.
  const isSecondLook = read.confirmed && !slice.isRepeated && next.every((part) => part.isRepeated)
  return failure?.code === 'invalid-output' && read.unresolved > 0 && isSecondLook
}
