import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type {
  CalendarAccount,
  CalendarAccountState,
  CalendarCoverage,
  CalendarRange,
} from '../../shared/records/calendar.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { isWholeAccountIssue } from './calendarIssues.ts'
import { eventText } from './keptEvents.ts'

/** What a work has collected from one account. */
export interface CalendarCollection {
  operation: string
  account: Pick<CalendarAccount, 'accountId' | 'identityKey'>
  range: CalendarRange
  timezone: string
  profile: RunProfile
}

/** Names what was to be collected, and with which AI. */
export function calendarCollectionScope(collection: CalendarCollection) {
  const { operation, account, range, timezone, profile } = collection
  const { providerId, connectionId = null, accountScope = null } = profile
  return sha256Hex(
    JSON.stringify([
      ...[operation, account.accountId, account.identityKey, range.from, range.to, timezone],
      ...[providerId, connectionId, accountScope, profile.modelId, profile.reasoningOptionId],
    ]),
  )
}

/** Changes with every event of the account, whatever its time. */
export function calendarCoverageEvidence(
  { events }: Pick<CalendarAccountState, 'events'>,
  { range, timezone, refreshedAt, complete }: CalendarCoverage,
) {
  const sorted = events.toSorted((a, b) => (a.eventKey < b.eventKey ? -1 : 1))
  const about = [{ from: range.from, to: range.to }, timezone ?? null, refreshedAt, complete]
  return sha256Hex(`${JSON.stringify(about).slice(0, -1)},[${sorted.map(eventText).join(',')}]]`)
}

/** Whether what a work has collected still stands as it was read. */
export function calendarCollectionCurrent(
  state: CalendarAccountState,
  coverage: CalendarCoverage,
  collection: CalendarCollection,
) {
  const { account, range, timezone, operation } = collection
  const { collection: proof, complete } = coverage
  return (
    !isWholeAccountIssue(state.issue) &&
    state.accountId === account.accountId &&
    state.identityKey === account.identityKey &&
    complete &&
    coverage.range.from === range.from &&
    coverage.range.to === range.to &&
    coverage.timezone === timezone &&
    proof?.operation === operation &&
    proof.scope === calendarCollectionScope(collection) &&
    proof.evidence === calendarCoverageEvidence(state, coverage)
  )
}
