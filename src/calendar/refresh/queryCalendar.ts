/*
 * Answers from the stored state which events fall in a range and how fresh each account's part is.
 * Events and coverage are both looked up by the account's identity key, but independently: events
 * are returned even where the freshness is `missing`. An account without state still gets its
 * entry.
 */
import {
  type CalendarAccount,
  type CalendarCoverage,
  type CalendarRange,
  type CalendarSnapshot,
  type CalendarStateFile,
  localDateOfInstant,
  overlapsRange,
} from '../../shared/records/calendar.ts'
import { freshnessExpired } from '../../shared/records/routineProgress.ts'
import { isWholeAccountIssue } from '../state/calendarIssues.ts'

interface Question {
  range: CalendarRange
  timezone: string
  now: Date
  /** A range that is over needs no new look. */
  historical?: boolean
}

/** What the stored copy says of some days, and how far it can be trusted. */
export function queryCalendar(
  { accounts: states }: CalendarStateFile,
  accounts: CalendarAccount[],
  { range, timezone, now, historical }: Question,
): CalendarSnapshot {
  const isInRange = overlapsRange(range, timezone)
  const today = localDateOfInstant(now.toISOString(), timezone)
  // A range counts as over once its `to` day has come, so one that ends on 2026-03-15 needs no age
  // check on that day.
  const needsNoAge = historical && range.to <= today
  const isStale = ({ complete, refreshedAt, timezone: zone }: CalendarCoverage) =>
    !complete ||
    zone !== timezone ||
    (needsNoAge
      ? Date.parse(refreshedAt) > now.getTime()
      : freshnessExpired('calendar-refresh', refreshedAt, now))
  return {
    range,
    timezone,
    today,
    events: accounts.flatMap(({ accountId, identityKey }) =>
      (states[identityKey]?.events ?? [])
        .filter(isInRange)
        .map((event) => ({ ...event, accountId })),
    ),
    accounts: accounts.map((account) => {
      const { coverage = [], issue = null } = states[account.identityKey] ?? {}
      // A single entry must span the whole range; two that cover it only together leave it
      // `missing`. Of several, the last in the list decides.
      const covering = coverage.findLast((entry) => containsRange(entry.range, range))
      const isDoubtful = covering && (isWholeAccountIssue(issue) || isStale(covering))
      return {
        ...account,
        freshness: covering ? (isDoubtful ? 'stale' : 'current') : 'missing',
        refreshedAt: covering?.refreshedAt ?? null,
        issue,
      }
    }),
  }
}

/**
 * Comparing strings works because dates written as year-month-day sort in calendar order.
 */
export function containsRange(outer: CalendarRange, inner: CalendarRange) {
  return outer.from <= inner.from && outer.to >= inner.to
}
