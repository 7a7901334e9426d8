import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import { classifySourceFailure } from '../../shared/node/errors/classifySourceFailure.ts'
import type { CalendarEventReference, CalendarScanSlice } from '../../shared/records/calendar.ts'
import type { DiagnosticFields } from '../../shared/records/diagnosticFields.ts'
import type { CalendarToolParse } from '../events/parseCalendarToolOutput.ts'
import { idOf } from '../state/eventReferences.ts'
import type { CalendarSliceRead } from './CalendarSliceRead.ts'
import type { CalendarScanRequest } from './CalendarSource.ts'
import type { SliceAnswer } from './SliceAnswer.ts'

type SeenSlice = CalendarToolParse & Pick<CalendarSliceRead, 'skipped'>

interface Circumstances {
  request: CalendarScanRequest
  slice: CalendarScanSlice
  hasOthers: boolean
}

/**
 * An entry that a second look doesn't make readable costs only itself. When nothing at all can be
 * read, though, it isn't the entries that are odd.
 */
export function skipUnreadable(
  parse: CalendarToolParse,
  { request, slice, hasOthers }: Circumstances,
): SeenSlice {
  const { events, unreadable, unresolved } = parse
  const mayBeOdd = hasOthers || events.length > 0 || unreadable.length === 1
  const known = new Set((request.unreadable ?? []).map(idOf))
  const isDay = Date.parse(slice.range.to) - Date.parse(slice.range.from) === dayMs
  const isOdd = (entry: CalendarEventReference) =>
    known.has(idOf(entry)) ||
    (slice.isRepeated && (isDay || (entry.providerEventId !== '' && entry.start !== null)))
  const skipped = mayBeOdd ? unreadable.filter(isOdd) : []
  return {
    ...parse,
    skipped,
    unreadable: unreadable.filter((entry) => !skipped.includes(entry)),
    unresolved: unresolved - skipped.length,
  }
}

const dayMs = 86_400_000

/** The AI works, but doesn't reach the calendar: that is mended at the connector, not at the AI. */
export function failedRead(failure: SourceFailure) {
  if (failure.code !== 'authentication' && failure.code !== 'permission') {
    const message = 'The calendar could not be read. Try again later.'
    return new ProductError('runtime-unavailable', message, { failure })
  }
  return new ProductError('policy-blocked', 'The calendar may not be read.', {
    failure: { ...failure, code: 'permission' },
  })
}

type Reason = NonNullable<DiagnosticFields['calendarScanReason']>

export function reasonOf(answer: SliceAnswer, seen: SeenSlice, isCovered: boolean): Reason {
  if (answer.failure) return 'runtime-failed'
  if (!answer.isCompleted) return 'runtime-incomplete'
  if (!seen.recognized) return 'unrecognized-output'
  if (seen.unresolved > 0) return 'invalid-events'
  if (seen.hasMore) return 'pagination'
  if (answer.saysComplete === false) return 'provider-incomplete'
  if (answer.saysComplete !== true) return 'confirmation-missing'
  return isCovered ? 'complete' : 'uncovered-dates'
}

const unusable: Reason[] = ['invalid-events', 'unrecognized-output', 'confirmation-missing']

export function failureOf(
  reason: Reason,
  failure: RoutineStageError | SourceFailure | undefined,
  unresolved: number,
): SourceFailure | undefined {
  if (reason === 'complete') return undefined
  if (failure) {
    return failure instanceof RoutineStageError ? classifySourceFailure(failure, 'scan') : failure
  }
  const code = unusable.includes(reason) ? 'invalid-output' : 'incomplete'
  return { stage: 'scan', code, count: Math.max(1, unresolved) }
}
