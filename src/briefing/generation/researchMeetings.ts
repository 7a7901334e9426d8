/*
 * Publishes briefs for the meetings of one turn: first those whose earlier brief still holds, one
 * by one, then the others through lanes that may overlap. Each piece of research starts from its
 * own evidence plus what publisher.shared holds at that moment, so later ones can build on earlier
 * ones. A failure costs only its own meeting, which gets its earlier brief or a fallback marked
 * for retry, unless the run was aborted or the failure ends the generation. The result says
 * whether meetings were left for another turn.
 */
import { runKeyedWorkLanes } from '../../routines/runKeyedWorkLanes.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { BriefingEvidence, BriefingMeetingPreparation } from '../../shared/records/briefing.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { truncateLabel } from '../../shared/truncateLabel.ts'
import { uniqueEvidence } from '../evidence/briefingEvidence.ts'
import type { MeetingIdentity } from './briefingPrompts.ts'
import type { MailCheck } from './checkMail.ts'
import { BriefingContinuation, endsGeneration } from './failures.ts'
import type { Generation } from './Generation.ts'
import { adoptMeetingIdentity, fallbackBrief, rankMeetingEvidence } from './meetingBriefs.ts'
import { joinPrior, type PriorBrief } from './PriorBrief.ts'
import type { Publisher } from './Publisher.ts'
import { type Researched, researchMeeting } from './researchMeeting.ts'

/** A meeting of the date, with what is known of it before the research. */
export interface MeetingWork {
  meeting: MeetingIdentity
  evidence: BriefingEvidence[]
  inputFingerprint: string
  prior?: PriorBrief
  /** The earlier brief rests on the same as a new one would. */
  isReusable: boolean
  /** An earlier turn of this run has finished it. */
  isDone: boolean
}

/** In one turn of a routine: more would not be done before its end. */
const mostNewMeetings = 2

/** Gives every meeting its brief: the earlier one where it still holds, else a new one. */
export async function researchMeetings(
  generation: Generation,
  publisher: Publisher,
  { works, mail }: { works: readonly MeetingWork[]; mail: MailCheck },
) {
  const { needs, request, configuration, communication } = generation
  // A brief without a recorded style revision counts as "default". A failed mail check counts as
  // no change, since it shows none; publishUnchanged then marks the brief for another check.
  const isUnchanged = ({ isReusable, prior, meeting }: MeetingWork) =>
    isReusable &&
    (prior?.meeting.preparation.communicationRevision ?? 'default') === communication.revision &&
    (mail.hasFailed || !mail.changed.has(meeting.meetingId))
  const others = works.filter((work) => !isUnchanged(work))
  // They come first: the turn may end while another meeting is being researched.
  for (const work of works.filter(isUnchanged)) {
    await publishUnchanged(generation, publisher, { work, mail })
  }

  let effectiveProfile: RunProfile | undefined
  let hasFailed = false
  // With 5 meetings left in a routine, 2 are researched now and isUnfinished is true because 2 <
  // 5. Without an execution all 5 are done.
  const now = request.execution ? others.slice(0, mostNewMeetings) : others
  await runKeyedWorkLanes({
    items: now,
    signal: request.signal,
    // Whoever meets the same people next can use what is found out about them.
    keys: ({ meeting }) => [peopleOf(meeting)],
    // A function, so that a failure in one lane is seen whenever another lane is considered.
    allowExtra: () => !request.execution?.localOnly && !hasFailed,
    acquireExtra: () => needs.acquireExtraMeeting(configuration.effective),
    async work(work) {
      const startedAt = performance.now()
      // Read when the work starts, not once for all, to include what other meetings have added by
      // then.
      const shared = [...publisher.shared.values()]
      const evidence = rankMeetingEvidence(
        uniqueEvidence([...work.evidence, ...shared]),
        work.meeting,
      )
      const researched = await tryResearch(generation, { ...work, evidence }, mail)
      // One failure is enough: a later success doesn't set it back.
      hasFailed ||= !researched
      // A kept earlier brief has no profile and must not erase that of a brief written before it.
      effectiveProfile = researched?.effectiveProfile ?? effectiveProfile
      const brief = researched ?? earlierOrFallback(work, evidence)
      // Here reused is true only when the research itself chose to keep the earlier brief. After a
      // failure it is false, even if an earlier brief is what gets published.
      await publisher.publish({
        meeting: { ...brief.meeting, preparation: preparationOf(generation, work, researched) },
        evidence: brief.evidence,
        reused: researched !== undefined && !researched.effectiveProfile,
      })
      // Only after publishing: if that throws, the kept result of the pass has not been given up.
      await researched?.release()
      diagnostics.emit('briefing.meeting', {
        routineId: 'daily-briefing',
        durationMs: performance.now() - startedAt,
        outcome: researched ? 'completed' : 'partial',
      })
    },
  })
  return { effectiveProfile, isUnfinished: now.length < others.length }
}

/** Nothing when it has failed: the other meetings still get theirs. */
async function tryResearch(
  generation: Generation,
  { meeting, evidence, inputFingerprint, prior, isReusable }: MeetingWork,
  mail: MailCheck,
) {
  const { troubles, request } = generation
  const newMail = mail.changed.get(meeting.meetingId)
  try {
    // Reusable work gets here only for new mail or another style revision. With the mail checked
    // and nothing new in it, the style alone is left as the reason.
    return await researchMeeting(generation, {
      meeting,
      evidence,
      inputFingerprint,
      newMail,
      mailCheckedAt: mail.checkedAt,
      ...(prior && { prior }),
      isRewrite: isReusable && !mail.hasFailed && !newMail,
    })
  } catch (failure) {
    // Noted first, because the next line may throw the failure on.
    if (failure instanceof BriefingContinuation) troubles.continueLater(failure)
    if (request.signal.aborted || endsGeneration(failure)) throw failure
    troubles.note(failure, 'research')
    troubles.reasons.push(`Could not prepare ${meeting.title}: ${shortMessage(failure)}`)
    return undefined
  }
}

async function publishUnchanged(
  generation: Generation,
  publisher: Publisher,
  { work, mail }: { work: MeetingWork; mail: MailCheck },
) {
  // Work must come with an earlier brief, as prior is read without a check.
  const { isDone, meeting } = work
  const prior = joinPrior(work.prior!, work.evidence)
  // The old retryStage is taken out and set again only if mail failed this time; otherwise a brief
  // marked ready would still carry it.
  const { retryStage: _, ...preparation } = work.prior!.meeting.preparation
  // The time moves forward only if mail was really checked in this turn. With "freshness" as the
  // retry stage, canBeUpdated still sees a brief with content, so a later turn can update it
  // instead of starting from scratch.
  const keepsTime = isDone || mail.hasFailed || generation.request.execution?.localOnly
  await publisher.publish({
    meeting: {
      ...adoptMeetingIdentity(meeting, prior.meeting, prior.evidence),
      preparation: {
        ...preparation,
        checkedAt: keepsTime ? preparation.checkedAt : (mail.checkedAt ?? generation.startedAt),
        ...(mail.hasFailed && !isDone
          ? { status: 'retry', retryStage: 'freshness' }
          : { status: 'ready' }),
      },
    },
    evidence: prior.evidence,
    reused: true,
  })
}

/**
 * An earlier brief is worth more than a fallback, even if its input has changed since.
 */
function earlierOrFallback({ meeting, prior }: MeetingWork, evidence: BriefingEvidence[]) {
  if (!prior) return { meeting: fallbackBrief(meeting, evidence), evidence }
  const joined = joinPrior(prior, evidence)
  return {
    meeting: adoptMeetingIdentity(meeting, joined.meeting, joined.evidence),
    evidence: joined.evidence,
  }
}

/**
 * Describes either a new brief, a kept one or a failure, told apart by researched and its
 * effectiveProfile. Unless the brief is new, preparedAt and style revision stay those of the
 * earlier one, so a change of style is still noticed next time. A first failure without an earlier
 * brief gives contentReady false, and the next turn then starts from scratch.
 */
function preparationOf(
  { needs, scope, communication, startedAt }: Generation,
  { inputFingerprint, prior }: MeetingWork,
  researched: Researched | undefined,
): BriefingMeetingPreparation {
  const earlier = prior?.meeting.preparation
  const isNew = researched?.effectiveProfile !== undefined
  const communicationRevision = isNew ? communication.revision : earlier?.communicationRevision
  const hadContent = earlier?.status === 'ready' || earlier?.contentReady === true
  return {
    inputFingerprint,
    scopeFingerprint: scope,
    ...(communicationRevision && { communicationRevision }),
    preparedAt: (!isNew && earlier?.preparedAt) || needs.clock.now().toISOString(),
    checkedAt: researched?.sourceCheckedAt ?? earlier?.checkedAt ?? startedAt,
    contentReady: researched !== undefined || hadContent,
    ...(researched ? { status: 'ready' } : { status: 'retry', retryStage: 'research' }),
  }
}

/**
 * Order, case and outer spaces don't count: "Bob", "ann " and "Ann", "bob" give the same key. The
 * names are mapped into a new array first, so sorting leaves the meeting's own list alone.
 */
function peopleOf({ attendees }: MeetingIdentity) {
  const names = attendees.map((name) => name.normalize('NFKC').toLowerCase().trim())
  return names.sort().join('\0')
}

function shortMessage(failure: unknown) {
  return truncateLabel(failure instanceof Error ? failure.message : 'research failed', 160)
}
