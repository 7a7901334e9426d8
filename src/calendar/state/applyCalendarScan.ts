import { Temporal } from 'temporal-polyfill'
import {
  type CalendarAccount,
  type CalendarAccountState,
  type CalendarCoverage,
  type CalendarEvent,
  type CalendarEventReference,
  type CalendarRange,
  localDateOfInstant,
  overlapsRange,
} from '../../shared/records/calendar.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { isCalendarDate } from '../../shared/routines/calendarTargets.ts'
import type { CalendarScanResult } from '../sources/CalendarSource.ts'
import { calendarCollectionScope, calendarCoverageEvidence } from './calendarCollection.ts'
import { calendarIssues } from './calendarIssues.ts'
import { idOf, referredTo } from './eventReferences.ts'

interface Scan {
  account: CalendarAccount
  result: CalendarScanResult
  range: CalendarRange
  timezone: string
  refreshedAt: string
  profile: RunProfile
  /** The work for which it was read, if any. */
  operation?: string
}

const mostCoverage = 100
const keptMonths = 6

/** What is stored of an account after a scan. */
export async function applyCalendarScan(
  { scanCheckpoint, ...state }: CalendarAccountState,
  scan: Scan,
): Promise<CalendarAccountState> {
  const { account, result, range, refreshedAt } = scan
  const { accountId, connectorId } = account
  const { complete, continuation, unreadable } = result
  const events = recentEvents(mergeEvents(state.events, scan), scan)
  const isFine = complete ? !unreadable?.length : continuation !== undefined
  const coverage = await coverageOf(scan, events)
  const others = state.coverage.filter(
    (entry) => entry.range.from !== range.from || entry.range.to !== range.to,
  )
  return {
    ...state,
    accountId,
    connectorId,
    events,
    coverage: [...others, coverage].slice(-mostCoverage),
    lastAttemptAt: refreshedAt,
    issue: isFine ? null : calendarIssues.incomplete,
    unreadable: complete ? knownUnreadable(state, scan) : state.unreadable,
    ...(!complete && scanCheckpoint && { scanCheckpoint }),
  }
}

function mergeEvents(stored: CalendarEvent[], { account, result, range, timezone }: Scan) {
  const { complete, sourceIdentityKey, unreadable = [] } = result
  const isInRange = overlapsRange(range, timezone)
  const isForeign = (event: CalendarEvent) =>
    event.sourceIdentityKey !== undefined && event.sourceIdentityKey !== sourceIdentityKey
  // An unfinished read says nothing of what another way to the calendar has found.
  if (!complete && stored.some((event) => isInRange(event) && isForeign(event))) return stored

  const unreadableIds = new Set(unreadable.map((entry) => idOf({ ...entry, start: null })))
  const withoutStart = (event: CalendarEvent) => idOf({ ...event, start: null })
  const found = result.events.filter(
    (event) => event.accountId === account.accountId && isInRange(event),
  )
  // Occurrences of a series may share their id; any other event has only one time.
  const newest = new Map(
    found.map((event) => [event.recurring ? event.eventKey : withoutStart(event), event]),
  )
  const isCancelled = referredTo(result.cancelled)
  const kept = stored.filter(
    (event) =>
      !newest.has(withoutStart(event)) &&
      (!complete || !isInRange(event) || unreadableIds.has(withoutStart(event))),
  )
  const merged = new Map([...kept, ...newest.values()].map((event) => [event.eventKey, event]))
  return [...merged.values()].filter(
    (event) => event.sourceIdentityKey !== sourceIdentityKey || !isCancelled(event),
  )
}

function knownUnreadable({ unreadable = [] }: CalendarAccountState, scan: Scan) {
  const { result, range, timezone } = scan
  const isElsewhere = ({ start }: CalendarEventReference) => {
    const date = start && (isCalendarDate(start) ? start : localDateOfInstant(start, timezone))
    return date && (date < range.from || date >= range.to)
  }
  const known = [...unreadable.filter(isElsewhere), ...(result.unreadable ?? [])]
  return known.length > 0 ? known : undefined
}

function recentEvents(events: CalendarEvent[], { refreshedAt, timezone }: Scan) {
  const today = Temporal.PlainDate.from(localDateOfInstant(refreshedAt, timezone))
  const oldest = today.subtract({ months: keptMonths })
  const oldestMs = oldest.toZonedDateTime(timezone).epochMilliseconds
  const oldestDate = oldest.toString()
  return events.filter(({ allDay, end }) =>
    allDay ? end >= oldestDate : Date.parse(end) >= oldestMs,
  )
}

async function coverageOf(scan: Scan, events: CalendarEvent[]): Promise<CalendarCoverage> {
  const { account, result, range, timezone, refreshedAt, profile, operation } = scan
  const { complete, effectiveProfile = null, fallbackReason = null } = result
  const coverage = { range, timezone, refreshedAt, complete }
  if (!complete || !operation) return coverage
  const collected = { operation, account, range, timezone, profile }
  const scope = calendarCollectionScope(collected)
  const evidence = await calendarCoverageEvidence({ events }, coverage)
  return {
    ...coverage,
    collection: { operation, scope, evidence, effectiveProfile, fallbackReason },
  }
}
