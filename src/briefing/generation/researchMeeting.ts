/*
 * Makes the brief of one meeting with one research pass, or keeps the earlier brief when that pass
 * fails for a narrow reason. An earlier brief is joined with the evidence and goes in as the text
 * to update or, when only the style has changed, also as a draft to rewrite. AnswerCheck
 * accompanies the pass: isUsable judges an answer and notes its unproven sources, refusals names
 * them in the repair prompt, and the same notes decide afterwards whether the earlier brief may
 * stand in. The caller publishes the result first and calls release after that.
 */
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { findQuote } from '../../shared/findQuote.ts'
import type {
  BriefingEvidence,
  BriefingMeeting,
  BriefingSource,
} from '../../shared/records/briefing.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { uniqueEvidence } from '../evidence/briefingEvidence.ts'
import { citedBy } from '../joinBriefings.ts'
import {
  type BriefUpdate,
  type MeetingIdentity,
  meetingRepairPrompt,
  meetingResearchPrompt,
  omittedMailNote,
} from './briefingPrompts.ts'
import { boundedMailSources } from './freshnessBatches.ts'
import { type Generation, stageKey } from './Generation.ts'
import { researchTools } from './mailTools.ts'
import { adoptMeetingIdentity } from './meetingBriefs.ts'
import { joinPrior, type PriorBrief } from './PriorBrief.ts'
import { normalizeBriefingCitations, parseBriefingResponse } from './parseBriefingResponse.ts'
import { sourceText } from './RunObservations.ts'
import { runPass } from './StagePass.ts'
import { rebindEvidence, rebindSources } from './sourceReferences.ts'

export interface Research {
  meeting: MeetingIdentity
  /**
   * Names the checkpoint of the pass, and tells whether the earlier brief rests on the same input.
   */
  inputFingerprint: string
  /** What is known before the research. */
  evidence: readonly BriefingEvidence[]
  prior?: PriorBrief
  /** New mail since the earlier brief; nothing when there is none. */
  newMail: readonly BriefingSource[] | undefined
  mailCheckedAt: string | undefined
  /** Only the style has changed: the earlier brief is written anew. */
  isRewrite: boolean
}

export interface Researched {
  meeting: BriefingMeeting
  evidence: BriefingEvidence[]
  /** Up to then its sources count as read. */
  sourceCheckedAt: string
  /** Missing when the earlier brief is kept. */
  effectiveProfile?: RunProfile
  /** To be called when the brief is published. */
  release(): Promise<void>
}

const researchLimitedReason =
  'Research time was limited; this brief uses the evidence gathered before the research window ended.'
const optionalSourcesReason =
  'Optional supporting sources were unavailable; verified preparation was kept.'

/** Lets the AI look for what the user should know before one meeting. */
export async function researchMeeting(
  generation: Generation,
  research: Research,
): Promise<Researched> {
  const { access, request, observations, troubles, communication } = generation
  const { meeting, inputFingerprint, newMail, mailCheckedAt, isRewrite } = research
  const { localDate } = request.evidence
  // New mail and newly found evidence are bound to this id, so that their references point to this
  // run.
  const runId = crypto.randomUUID()
  const prior = research.prior && joinPrior(research.prior, research.evidence)
  const isUpdate = !request.rebuild && canBeUpdated(research)
  // An update goes on from a text that already cites sources, so the prompt and the citation check
  // need the joined evidence. A brief from scratch gets only what was gathered for it now.
  const evidence = isUpdate && prior ? prior.evidence : research.evidence
  const mail = boundedMailSources(rebindSources(runId, newMail ?? []))
  // The new mail is handed over in the prompt, not read by the model, so it is recorded as
  // captured before the pass starts. Reads of calendar and mail begin as not observed.
  observations.restore(runId, {
    capturedSources: mail.sources,
    calendarReadObserved: false,
    mailReadConnectorIds: [],
  })
  const checkedAt = research.prior?.meeting.preparation.checkedAt
  const update: BriefUpdate | undefined =
    isUpdate && prior
      ? { briefMarkdown: prior.meeting.briefMarkdown, checkedAt: checkedAt!, newMail: textOf(mail) }
      : undefined
  // An update with new mail counts as checked when the mail was; one without keeps the earlier
  // time, as nothing newer was looked at. A brief from scratch passes no time, and the one that
  // the pass returns stands.
  const sourceCheckedAt = update && (newMail ? mailCheckedAt : checkedAt)
  const answers = new AnswerCheck(generation, { runId, meeting, evidence })
  try {
    const result = await runPass(generation, {
      stage: 'research',
      parts: inputFingerprint,
      runId,
      keep: 'until-published',
      prompt: meetingResearchPrompt({
        localDate,
        runId,
        meeting,
        evidence,
        ...(update && { update }),
      }),
      // Runs after an answer was refused, so refusals() speaks of the sources that the latest
      // isUsable call could not prove.
      repairPrompt: (observed) =>
        meetingRepairPrompt({ localDate, meeting, evidence, observed, isUpdate }) +
        answers.refusals(),
      access: { ...access, allowedConnectorTools: researchTools(access.allowedConnectorTools) },
      requiredCapabilities: ['email.search', 'email.read'],
      ...(isRewrite && prior && { writingDraft: draftOf(prior) }),
      ...(sourceCheckedAt && { sourceCheckedAt }),
      normalize: (answer) => normalizeBriefingCitations(answer, evidence),
      isUsable: (answer) => answers.isUsable(answer),
    })
    // Read once more because isUsable tells the pass only yes or no.
    const { brief, found, partialReason } = answers.read(result.answer)
    if (partialReason) troubles.reasons.push(partialReason)
    if (result.researchLimited) troubles.reasons.push(researchLimitedReason)
    // The spread carries sourceCheckedAt, effectiveProfile and release of the pass; only meeting
    // and evidence are replaced.
    return { ...result, meeting: brief, evidence: uniqueEvidence([...found, ...evidence]) }
  } catch (failure) {
    const earlier = research.prior?.meeting.preparation
    // The earlier brief can stand in only if it was finished, from the same input and in the
    // present style.
    const stillHolds =
      earlier?.status === 'ready' &&
      earlier.inputFingerprint === inputFingerprint &&
      earlier.communicationRevision === communication.revision
    const isUnproven =
      failure instanceof RoutineStageError && failure.failureCode === 'invalid-structured-output'
    // All four conditions are needed. If the last answer cited a mail and a web page that nobody
    // could prove, the earlier brief is kept; if one of its unproven sources was a calendar entry,
    // the failure goes on to the caller.
    if (!prior || !stillHolds || !isUnproven || !answers.lacksOnlyOptionalSources) throw failure
    troubles.reasons.push(optionalSourcesReason)
    // The failed pass returned no release, so the key is built here from the same stage and parts
    // that the pass was given.
    const key = stageKey(generation, 'research', inputFingerprint)
    // Without effectiveProfile the caller sees that nothing new was written, and keeps the earlier
    // times and style revision.
    return {
      meeting: adoptMeetingIdentity(meeting, prior.meeting, prior.evidence),
      evidence: prior.evidence,
      sourceCheckedAt: earlier.checkedAt,
      release: () => generation.checkpoints.remove(localDate, key),
    }
  }
}

/**
 * A brief waiting for a retry can still be updated if it once had content: status "retry" with
 * contentReady true qualifies when the fingerprint is the same. Without an earlier brief all
 * fields are undefined and the result is false.
 */
function canBeUpdated({ prior, inputFingerprint }: Research) {
  const {
    status,
    contentReady,
    retryStage,
    inputFingerprint: earlier,
  } = prior?.meeting.preparation ?? {}
  const hasContent = status === 'ready' || contentReady || retryStage === 'freshness'
  return hasContent === true && earlier === inputFingerprint
}

/**
 * The note on omitted mail tells the model that the list is not complete.
 */
function textOf({ sources, omitted }: ReturnType<typeof boundedMailSources>) {
  return [sourceText(sources), ...(omitted ? [omittedMailNote] : [])].join('\n')
}

/**
 * Has the shape of a model's answer, so the draft looks like what is to be returned. Only evidence
 * that the brief cites goes along, and the preparation record stays out.
 */
function draftOf({ meeting, evidence }: ReturnType<typeof joinPrior>) {
  const { preparation: _, ...brief } = meeting
  const additionalEvidence = citedBy(meeting, evidence)
  return JSON.stringify({ meetings: [brief], additionalEvidence, partialReason: null })
}

interface Asked {
  runId: string
  meeting: MeetingIdentity
  /** All that the model was given. */
  evidence: readonly BriefingEvidence[]
}

/** Reads a model's answer about one meeting, and remembers which of its sources nothing proves. */
class AnswerCheck {
  #generation: Generation
  #asked: Asked
  /**
   * Belongs to the latest answer checked, not to all answers of the pass.
   */
  #unproven: BriefingEvidence[] = []

  constructor(generation: Generation, asked: Asked) {
    this.#generation = generation
    this.#asked = asked
  }

  /**
   * The length matters: an answer without a readable brief leaves the list empty, and every()
   * alone would then call it a lack of optional sources.
   */
  get lacksOnlyOptionalSources() {
    const isOptional = ({ kind }: BriefingEvidence) => kind === 'mail' || kind === 'public'
    return this.#unproven.length > 0 && this.#unproven.every(isOptional)
  }

  async isUsable(answer: unknown) {
    // Emptied before reading, so that an answer that can't be read doesn't inherit the refusals of
    // the one before.
    this.#unproven = []
    try {
      const { brief, found } = this.read(answer)
      // Only new sources that the brief really cites need proof. Evidence the model was given is
      // not verified again, and uncited finds can't make an answer unusable.
      const cited = citedBy(brief, found)
      const { verifyEvidence } = this.#generation.request
      const proven = await Promise.all(cited.map(verifyEvidence))
      this.#unproven = cited.filter((_, index) => !proven[index])
      return this.#unproven.length === 0
    } catch (failure) {
      // The model gets another chance for what it has written, not for a run that is over.
      if (this.#generation.request.signal.aborted) throw failure
      return false
    }
  }

  /** Fails when the answer has no brief for the meeting. */
  read(answer: unknown) {
    const { runId, meeting, evidence } = this.#asked
    const { meetings, evidence: given, partialReason } = parseBriefingResponse(answer)
    // The first brief counts; any further ones are ignored.
    const [generated] = meetings
    if (!generated) {
      const message = `No usable brief was produced for ${meeting.title}.`
      throw new RoutineStageError('invalid-structured-output', message)
    }
    // Repeats of given evidence are left out here and so need no proof. An item that reuses a
    // known id with words not found in the known excerpt stays in as a new source and must be
    // proven.
    const found = rebindEvidence(
      runId,
      given.filter((item) => !evidence.some((known) => isSameSource(known, item))),
    )
    const brief = adoptMeetingIdentity(meeting, generated, [...evidence, ...found])
    return { brief, found, partialReason }
  }

  /** Without it, the model would cite the same again. */
  refusals() {
    if (!this.#unproven.length) return ''
    const sources = this.#unproven.map(({ evidenceId, label, url }) => ({ evidenceId, label, url }))
    return `\n\nThese sources could not be verified. Leave them out, with every claim that rests on them alone:\n${JSON.stringify(sources)}`
  }
}

/** Models also list what they were given, sometimes with fewer words of it. */
function isSameSource(known: BriefingEvidence, item: BriefingEvidence) {
  return known.evidenceId === item.evidenceId && findQuote(known.excerpt, item.excerpt) !== null
}
