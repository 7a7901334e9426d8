import { latestTimestamp } from '../../shared/errors/latestTimestamp.ts'
import type { CalendarScanResult } from '../sources/CalendarSource.ts'
import { uniqueReferences } from './eventReferences.ts'
import { addUnreadable, uniqueEvents } from './mergeCalendarEvents.ts'

/** What two tries have found together, none of which came to the end. */
export function mergeCalendarScanResults(
  first: CalendarScanResult,
  second: CalendarScanResult,
): CalendarScanResult {
  if (first.sourceIdentityKey !== second.sourceIdentityKey) return second
  const failure = second.failure ?? first.failure
  const retryNotBefore = latestTimestamp(
    first.failure?.retryNotBefore,
    second.failure?.retryNotBefore,
  )
  const effectiveProfile = second.effectiveProfile ?? first.effectiveProfile
  return {
    ...second,
    events: uniqueEvents([...first.events, ...second.events]),
    cancelled: uniqueReferences([...first.cancelled, ...second.cancelled]),
    unreadable: addUnreadable(first, second.unreadable ?? [], second.events),
    complete: false,
    ...(failure && { failure: { ...failure, ...(retryNotBefore && { retryNotBefore }) } }),
    ...(effectiveProfile && { effectiveProfile }),
    fallbackReason: second.fallbackReason ?? first.fallbackReason,
  }
}
