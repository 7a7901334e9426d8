import type { BriefingMeeting, BriefingSnapshot } from '../shared/records/briefing.ts'
import { sealBriefing } from './sealBriefing.ts'

/** The briefing with these of its meetings, and what they cite. */
export function keepMeetings(briefing: BriefingSnapshot, meetings: BriefingMeeting[]) {
  const cited = new Set(meetings.flatMap(({ evidenceIds }) => evidenceIds))
  const evidence = briefing.evidence.filter(({ evidenceId }) => cited.has(evidenceId))
  return sealBriefing({ ...briefing, meetings, evidence })
}
