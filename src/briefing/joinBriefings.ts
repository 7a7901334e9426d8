import type {
  BriefingEvidence,
  BriefingMeeting,
  BriefingSnapshot,
} from '../shared/records/briefing.ts'
import { renameEvidence } from './evidence/renameEvidence.ts'
import { meetingIdentityKey } from './meetingIdentity.ts'
import { sealBriefing } from './sealBriefing.ts'

type Briefs = Pick<BriefingSnapshot, 'meetings' | 'evidence'>

/** As many as a briefing may hold. */
export const mostMeetings = 50
export const mostEvidence = 500

/** What a run has prepared so far, with the earlier briefs of the meetings it hasn't come to yet. */
export function joinBriefings(newer: Briefs, older: Briefs): Briefs {
  const done = new Set(newer.meetings.map(meetingIdentityKey))
  const evidence = new Map(newer.evidence.map((item) => [item.evidenceId, item]))
  const meetings: BriefingMeeting[] = [...newer.meetings]
  for (const meeting of older.meetings) {
    const cited = citedBy(meeting, older.evidence)
    const hasRoom = meetings.length < mostMeetings && evidence.size + cited.length <= mostEvidence
    if (done.has(meetingIdentityKey(meeting)) || !hasRoom) continue
    const renamed = renameEvidence({ meeting, evidence: cited }, evidence)
    meetings.push(renamed.meeting)
    for (const item of renamed.evidence) evidence.set(item.evidenceId, item)
  }
  return { meetings, evidence: [...evidence.values()] }
}

/** The draft of a date on top of what is saved of it. One that is older than that counts for nothing. */
export function joinDraft(draft: BriefingSnapshot | null, saved: BriefingSnapshot | null) {
  if (!draft || !saved) return draft ?? saved
  if (draft.sourceCutoff < saved.sourceCutoff) return saved
  if (draft.timezone !== saved.timezone || draft.profile !== saved.profile) return draft
  return sealBriefing({ ...draft, ...joinBriefings(draft, saved) })
}

export function citedBy(
  { evidenceIds }: Pick<BriefingMeeting, 'evidenceIds'>,
  evidence: readonly BriefingEvidence[],
) {
  return evidence.filter(({ evidenceId }) => evidenceIds.includes(evidenceId))
}
