import type { BriefingSnapshot } from '../shared/records/briefing.ts'
import { sealBriefing } from './sealBriefing.ts'

/**
 * What is still to be shown of a briefing, since the user may have closed a calendar to Tavrin
 * meanwhile. What is saved stays, for the day on which it is open again. Nothing when all are closed:
 * nobody knows then whether the day has meetings.
 */
export function keepReadableMeetings(
  briefing: BriefingSnapshot,
  accountIds: ReadonlySet<string>,
): BriefingSnapshot | null {
  if (!accountIds.size) return null
  const meetings = briefing.meetings.filter(
    ({ calendarSource }) => !calendarSource || accountIds.has(calendarSource.accountId),
  )
  if (meetings.length === briefing.meetings.length) return briefing
  const cited = new Set(meetings.flatMap(({ evidenceIds }) => evidenceIds))
  const evidence = briefing.evidence.filter(({ evidenceId }) => cited.has(evidenceId))
  return sealBriefing({ ...briefing, meetings, evidence })
}
