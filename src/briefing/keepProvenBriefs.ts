import type {
  BriefingEvidence,
  BriefingMeeting,
  BriefingSnapshot,
} from '../shared/records/briefing.ts'
import { isIntact } from './evidence/briefingEvidence.ts'
import { citedBy } from './joinBriefings.ts'
import { meetingIdentityKey } from './meetingIdentity.ts'

type Briefs = Pick<BriefingSnapshot, 'meetings' | 'evidence'>

/** By name. */
type Proven = Map<string, BriefingEvidence>

/**
 * Of a brief with sources that nothing proves, the earlier brief of the same meeting, if it is whole;
 * what that one cites joins what is proven. Otherwise the brief as it is.
 */
export function reuseMeetingPreparation(
  meeting: BriefingMeeting,
  { proven, all, previous }: { proven: Proven; all: Proven; previous: Briefs | null },
): BriefingMeeting {
  const unproven = meeting.evidenceIds.filter((id) => !proven.has(id))
  if (!unproven.length) return meeting
  const earlier = previous?.meetings.find(
    (other) => meetingIdentityKey(other) === meetingIdentityKey(meeting),
  )
  const [now, before] = [meeting.preparation, earlier?.preparation]
  if (!earlier || !now || before?.status !== 'ready') return meeting
  if (before.scopeFingerprint !== now.scopeFingerprint) return meeting
  const cited = citedBy(earlier, previous!.evidence)
  if (cited.length < earlier.evidenceIds.length || !cited.every(isIntact)) return meeting
  for (const item of cited) proven.set(item.evidenceId, item)

  const isOptional = (id: string) => ['mail', 'public'].includes(all.get(id)?.kind ?? '')
  const isReady =
    now.status === 'ready' &&
    now.inputFingerprint === before.inputFingerprint &&
    now.communicationRevision === before.communicationRevision &&
    unproven.every(isOptional)
  const { retryStage = 'research', ...preparation } = now
  const { inputFingerprint, communicationRevision, preparedAt } = before
  const kept = meeting.evidenceIds.filter((id) => !unproven.includes(id))
  return {
    ...meeting,
    summary: earlier.summary,
    briefMarkdown: earlier.briefMarkdown,
    evidenceIds: [...new Set([...kept, ...earlier.evidenceIds])].slice(0, 100),
    preparation: {
      ...preparation,
      inputFingerprint,
      communicationRevision,
      preparedAt,
      contentReady: true,
      ...(isReady ? { status: 'ready' } : { status: 'retry', retryStage }),
    },
  }
}

/** The meeting with what is proven of its sources; nothing when the calendar itself isn't. */
export function keepCalendarBackedMeeting(meeting: BriefingMeeting, proven: Proven) {
  const evidenceIds = meeting.evidenceIds.filter((id) => proven.has(id))
  const isBacked = evidenceIds.some((id) => proven.get(id)?.kind === 'calendar')
  return isBacked ? { ...meeting, evidenceIds } : undefined
}
