import { createHash } from 'node:crypto'
import { LongWork } from '../../shared/node/LongWork.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type {
  CalendarAccount,
  CalendarAccountState,
  CalendarCoverage,
  CalendarEvent,
  CalendarRange,
} from '../../shared/records/calendar.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { isWholeAccountIssue } from './calendarIssues.ts'
import { eventText } from './keptEvents.ts'

/** What a work has collected from one account. */
interface CalendarCollection {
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
      operation,
      account.accountId,
      account.identityKey,
      range.from,
      range.to,
      timezone,
      providerId,
      connectionId,
      accountScope,
      profile.modelId,
      profile.reasoningOptionId,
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
  return digestEvents(sorted, about)
}

/** The digest of a list that ends in the events. Others work in between, as there may be thousands. */
export async function digestEvents(events: CalendarEvent[], about: unknown[] = []) {
  const digest = createHash('sha256')
  const work = new LongWork()
  digest.update(about.length ? `${JSON.stringify(about).slice(0, -1)},[` : '[')
  for (const [index, event] of events.entries()) {
    if (work.isPauseDue) await work.pause()
    digest.update(index ? `,${eventText(event)}` : eventText(event))
  }
  return digest.update(about.length ? ']]' : ']').digest('hex')
}

/** Whether what a work has collected still stands as it was read. */
export async function calendarCollectionCurrent(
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
    proof.evidence === (await calendarCoverageEvidence(state, coverage))
  )
}
