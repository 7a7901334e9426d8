import type {
  BriefingEvidence,
  BriefingMeeting,
  BriefingMeetingPreparation,
  BriefingSnapshot,
} from '../../shared/records/briefing.ts'
import { uniqueEvidence } from '../evidence/briefingEvidence.ts'
import { renameEvidence } from '../evidence/renameEvidence.ts'
import { citedBy } from '../joinBriefings.ts'
import { meetingIdentityKey } from '../meetingIdentity.ts'

/** The earlier brief of a meeting, with what it cites. */
export interface PriorBrief {
  meeting: BriefingMeeting & { preparation: BriefingMeetingPreparation }
  evidence: BriefingEvidence[]
}

/** By meeting. Briefs that were made with other accounts, tools or in another time zone don't count. */
export function priorBriefs(
  previous: Pick<BriefingSnapshot, 'meetings' | 'evidence'> | null,
  scope: string,
) {
  const briefs = new Map<string, PriorBrief>()
  for (const { preparation, ...meeting } of previous?.meetings ?? []) {
    if (preparation?.scopeFingerprint !== scope) continue
    const evidence = citedBy(meeting, previous!.evidence)
    const key = meetingIdentityKey(meeting)
    briefs.set(key, { meeting: { ...meeting, preparation }, evidence })
  }
  return briefs
}

/** The earlier brief on top of what is known now, so that each name stands for one source. */
export function joinPrior({ meeting, evidence }: PriorBrief, known: readonly BriefingEvidence[]) {
  const byName = new Map(known.map((item) => [item.evidenceId, item]))
  // What the calendar and the memory say of the same thing now counts.
  const isReplaced = ({ kind, evidenceId }: BriefingEvidence) =>
    kind !== 'mail' && kind !== 'public' && byName.has(evidenceId)
  const kept = evidence.filter((item) => !isReplaced(item))
  const renamed = renameEvidence({ meeting, evidence: kept }, byName)
  return { meeting: renamed.meeting, evidence: uniqueEvidence([...known, ...renamed.evidence]) }
}
