import type { ConnectorRead, ReadWatcher } from '../../runtime/policy/connectorPorts.ts'
import { routineBatchSize } from '../../runtime/stages/routineBatchSize.ts'
import { claimRetryOrYield, hasTimeForStage } from '../../runtime/stages/stageBudgets.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  isRetryDeferred,
  type SourceFailure,
  type SourceFailureCode,
} from '../../shared/errors/sourceFailure.ts'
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
import type { CalendarScanRequest, CalendarScanResult, CalendarSource } from './CalendarSource.ts'
import { isRetrySpent } from './isRetrySpent.ts'
import { type SliceNeeds, SliceRuns } from './SliceRuns.ts'

const mostSlices = 4

/** Has Claude read a calendar, part by part: only its agent reaches the calendars connected there. */
export class CalendarScanner implements CalendarSource, ReadWatcher {
  #needs: SliceNeeds
  #runs: SliceRuns

  constructor(needs: SliceNeeds) {
    this.#needs = needs
    this.#runs = new SliceRuns(needs)
  }

  async accounts() {
    return (await this.#needs.access()).accounts
  }

  /** The events come from what the tools have answered, never from the model's words. */
  readSucceeded(read: ConnectorRead, output: unknown) {
    this.#runs.observe(read, output)
  }

  readFailed(read: ConnectorRead, failure: SourceFailure) {
    this.#runs.observeFailure(read, failure)
  }

  async scan(request: CalendarScanRequest): Promise<CalendarScanResult> {
    const { account, runProfile, execution, signal, timezone, onCheckpoint } = request
    const accounts = await this.accounts()
    const isListed = accounts.some(({ identityKey }) => identityKey === account.identityKey)
    if (runProfile.providerId !== 'anthropic' || !isListed) {
      throw new ProductError('policy-blocked', 'Calendar account access changed.')
    }
    const saved = resumable(request)
    let progress = saved ?? newProgress(request)
    if (saved) {
      const count = saved.events.length
      diagnostics.emit('calendar.scan-progress', { count, outcome: 'ready' })
      if (saved.complete) return saved
    }

    const taken: CalendarScanSlice[] = []
    let read: CalendarSliceRead | undefined
    let failure: SourceFailure | undefined
    let needsRetry = false
    const end = (more: Pick<CalendarScanResult, 'failure' | 'continuation'> = {}) => ({
      ...progress,
      ...more,
      ...(read?.effectiveProfile && { effectiveProfile: read.effectiveProfile }),
      ...(read?.fallbackReason !== undefined && { fallbackReason: read.fallbackReason }),
    })

    while (taken.length < routineBatchSize(execution?.recoveryStrategy, mostSlices)) {
      const [slice, ...others] = progress.pendingSlices ?? []
      if (!slice || taken.some((earlier) => isSameJson(earlier, slice))) break
      if (!hasTimeForStage(execution, 'read')) {
        if (failure) break
        await onCheckpoint?.(progress)
        return end({ continuation: { reason: 'time-budget', checkpoint: progress } })
      }
      try {
        if (needsRetry) await claimRetryOrYield(execution, signal)
      } catch (refusal) {
        if (!isRetrySpent(refusal)) throw refusal
        failure ??= { stage: 'scan', code: 'run-limit', count: 1 }
        break
      }
      taken.push(slice)
      read = await this.#runs.scanSlice(request, slice, progress.events.length > 0)
      const isTerminal = read.failure !== undefined && isFinal(read.failure)
      const next = remainingSlices(slice, read, isTerminal, timezone)
      needsRetry = read.failure !== undefined && !isOnTheWay(slice, read, next)
      if (needsRetry) failure = read.failure
      const pendingSlices = [...others, ...next]
      progress = checkScanProgress({
        ...progress,
        ...mergeCalendarEvents(progress, slice, read, timezone),
        pendingSlices,
        complete: pendingSlices.length === 0,
      })
      await onCheckpoint?.(progress)
      diagnostics.emit('calendar.scan-progress', {
        count: progress.events.length,
        remainingSlices: pendingSlices.length,
        outcome: progress.complete ? 'completed' : 'partial',
      })
      if (progress.complete || isTerminal) break
    }

    if (progress.complete) return end()
    if (failure) return end({ failure })
    diagnostics.emit('calendar.scan-coverage', {
      calendarScanReason: 'slice-budget',
      remainingSlices: progress.pendingSlices?.length ?? 0,
      outcome: 'partial',
    })
    return end({ continuation: { reason: 'page-limit', checkpoint: progress } })
  }
}

/** Only progress of the same calendar, and of nothing outside the range that is asked for now. */
function resumable({ checkpoint, account, range }: CalendarScanRequest) {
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

const finalCodes = new Set<SourceFailureCode>([
  'authentication',
  'permission',
  'rate-limit',
  'invalid-request',
  'not-found',
])

/** Whether asking again now would be of no use. */
export function isFinal(failure: SourceFailure) {
  return isRetryDeferred(failure) || finalCodes.has(failure.code)
}

function remainingSlices(
  slice: CalendarScanSlice,
  read: CalendarSliceRead,
  isTerminal: boolean,
  timezone: string,
) {
  if (read.complete) return []
  return isTerminal ? [slice] : nextCalendarSlices(slice, read, timezone)
}

/** The read has failed only in that there is more, or that some entries want a second look. */
function isOnTheWay(slice: CalendarScanSlice, read: CalendarSliceRead, next: CalendarScanSlice[]) {
  const { failure } = read
  if (failure?.code === 'incomplete') return nextPage(slice, read) !== undefined
  const isSecondLook = read.confirmed && !slice.isRepeated && next.every((part) => part.isRepeated)
  return failure?.code === 'invalid-output' && read.unresolved > 0 && isSecondLook
}
