/*
 * Turns gathered sources into the saved briefing of one date. Once the evidence is gathered, the
 * usable earlier briefing and draft are read, and the generator runs with two callbacks: one
 * proves a single item, the other commits a finished meeting to the draft. When the generator is
 * done, its whole result is proven again, the final snapshot is written and the draft is cleared.
 * The maps and sets of a Briefing carry state between these steps, so one instance serves one run.
 * The store gets a guard with its writes, so that an aborted or superseded run can be refused.
 */
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { RoutineProviderRequired } from '../shared/node/runProviderFree.ts'
import type {
  BriefingEvidence,
  BriefingMeeting,
  BriefingSnapshot,
} from '../shared/records/briefing.ts'
import type { SystemClock } from '../shared/SystemClock.ts'
import { buildBriefingSnapshot } from './buildBriefingSnapshot.ts'
import type {
  BriefingEvidenceBundle,
  BriefingEvidenceCollector,
} from './evidence/BriefingEvidenceCollector.ts'
import { isIntact } from './evidence/briefingEvidence.ts'
import type { Gathered, GatheredEvidence } from './GatheredEvidence.ts'
import { joinReasons } from './generation/cleanBriefingText.ts'
import type { DailyBriefingGenerator } from './generation/DailyBriefingGenerator.ts'
import {
  assertCurrent,
  type BriefingGenerationResult,
  type GeneratedMeeting,
  type GenerationRequest,
} from './generation/Generation.ts'
import { citedBy, joinBriefings, joinDraft } from './joinBriefings.ts'
import { keepCalendarBackedMeeting, reuseMeetingPreparation } from './keepProvenBriefs.ts'
import type { BriefingStore } from './storage/BriefingStore.ts'

export interface BriefingNeeds {
  store: BriefingStore
  evidence: Pick<BriefingEvidenceCollector, 'rememberResearch'>
  gathered: GatheredEvidence
  generator: Pick<DailyBriefingGenerator, 'generate'>
  clock: Pick<SystemClock, 'now'>
}

export interface BriefingRequest
  extends Pick<
    GenerationRequest,
    | 'runProfile'
    | 'signal'
    | 'rebuild'
    | 'execution'
    | 'attempt'
    | 'calendarRecovery'
    | 'onCalendarCollected'
    | 'onStageFinished'
  > {
  localDate: string
  timezone: string
  /** After each meeting that is saved. */
  onMeetingCommitted?(progress: CommittedMeeting): void
}

interface CommittedMeeting extends Pick<GeneratedMeeting, 'completed' | 'total'> {
  /** The brief is ready, and was written just now. */
  isNew: boolean
}

/**
 * The generator's loose meetings and evidence give way to the snapshot, which holds only what
 * passed the last proof.
 */
export interface BriefingResult
  extends Omit<BriefingGenerationResult, 'meetings' | 'evidence' | 'calendarReadObserved'> {
  snapshot: BriefingSnapshot
}

const unprovenReason = 'Some supporting sources were unavailable.'

/** Makes the briefing of one date. Each meeting is saved as soon as it is ready. */
export async function generateBriefing(needs: BriefingNeeds, request: BriefingRequest) {
  const gathered = await needs.gathered.gather(request)
  await assertCurrent(request)
  return new Briefing(needs, request, gathered).generate()
}

/** One briefing that is being made. */
class Briefing {
  #needs: BriefingNeeds
  #request: BriefingRequest
  #bundle: BriefingEvidenceBundle
  #resolve: Gathered['resolve']
  #previous: BriefingSnapshot | null = null
  /** The last turn's draft: it stays until its meetings come again. */
  #draft: BriefingSnapshot | null = null
  /** What earlier briefings have proven, by fingerprint. */
  #trusted = new Map<string, BriefingEvidence>()
  /**
   * By meetingId. A second commit of the same meeting replaces the first, and each draft is built
   * from the whole map, not just from the newest meeting.
   */
  #committed = new Map<string, BriefingMeeting>()
  /**
   * Proven evidence by evidenceId. It grows with each commit, because a draft is written whole and
   * still needs the sources of the meetings before.
   */
  #known = new Map<string, BriefingEvidence>()
  #reused = new Set<string>()
  /**
   * Meetings whose research was stored. An id is added only on success, so a failed attempt during
   * a commit gets a second chance after the final write.
   */
  #remembered = new Set<string>()

  constructor(needs: BriefingNeeds, request: BriefingRequest, { bundle, resolve }: Gathered) {
    this.#needs = needs
    this.#request = request
    this.#bundle = bundle
    this.#resolve = resolve
  }

  async generate(): Promise<BriefingResult> {
    const { generator, store, clock } = this.#needs
    // The two callbacks' neighbours are taken out here: the generator gets neither the date and
    // time zone nor the progress callback, and reads the date from the evidence bundle instead.
    // What remains still has the signal and the execution that assertCurrent needs.
    const { localDate, onMeetingCommitted: _, timezone: __, ...request } = this.#request
    await this.#readPrevious()
    const result = await generator.generate({
      ...request,
      evidence: this.#bundle,
      previous: this.#previous,
      verifyEvidence: async (item) => {
        // An item that can't be proven is left out of the list, so the first place is then empty
        // and the answer becomes null.
        const [proven = null] = await this.#prove([item])
        return proven
      },
      onMeetingGenerated: (generated) => this.#commit(generated),
    })
    await assertCurrent(request)
    const { meetings, evidence, hasLost, mustRetry } = await this.#verify(result)
    // No meetings is a valid answer for a free day, but only if a calendar was really read.
    // Otherwise an empty briefing would claim more than is known.
    if (!meetings.length && !result.calendarReadObserved) {
      const message = 'No authorized calendar coverage was available for this day.'
      throw new ProductError('runtime-unavailable', message)
    }
    const partialReason = hasLost
      ? joinReasons([result.partialReason, unprovenReason])
      : result.partialReason
    const snapshot = buildBriefingSnapshot({
      ...this.#frame(meetings),
      meetings,
      evidence,
      partialReason,
      now: clock.now(),
      calendarReadObserved: result.calendarReadObserved,
      calendarCoverageComplete: result.calendarWork.complete,
    })
    // The order matters: the draft goes only after the snapshot is written. If the run ends
    // between the two, the finished meetings exist twice rather than nowhere.
    await store.write(snapshot, this.#guard)
    await store.clearDraft(localDate, this.#guard)
    for (const meeting of snapshot.meetings) await this.#remember(meeting, snapshot.evidence)
    await assertCurrent(request)
    const { effectiveProfile, fallbackReason, runtimeProblem, calendarWork } = result
    return {
      snapshot,
      effectiveProfile,
      fallbackReason,
      partialReason,
      calendarWork,
      ...(runtimeProblem && { runtimeProblem }),
      analysisRetryRequired:
        result.analysisRetryRequired ||
        mustRetry ||
        snapshot.meetings.some(({ preparation }) => preparation?.status === 'retry'),
    }
  }

  async #readPrevious() {
    const { store } = this.#needs
    const { localDate, timezone } = this.#request
    // A briefing in another time zone or for another profile counts as none. A missing one fails
    // the first comparison and gives null as well.
    const isUsable = (briefing: BriefingSnapshot | null) =>
      briefing?.timezone === timezone && briefing.profile === this.#bundle.profile ? briefing : null
    const saved = isUsable(await store.read(localDate))
    const draft = isUsable(await store.readDraft(localDate))
    await assertCurrent(this.#request)
    this.#previous = joinDraft(draft, saved)
    // Compared by identity: when the join hands back the saved briefing itself, the draft has
    // added nothing and isn't carried into new drafts.
    this.#draft = this.#previous === saved ? null : draft
    for (const item of this.#previous?.evidence ?? []) {
      // Items that are no longer intact stay out, so they have to be resolved at their source
      // again.
      if (isIntact(item)) this.#trusted.set(item.fingerprint, item)
    }
  }

  /** Calls come one after the other. */
  async #commit(generated: GeneratedMeeting) {
    const { completed, total, reused } = generated
    await assertCurrent(this.#request)
    const all = byName(generated.evidence)
    const proven = byName(await this.#prove([...all.values()]))
    const sources = { proven, all, previous: this.#previous }
    const meeting = keepCalendarBackedMeeting(
      reuseMeetingPreparation(generated.meeting, sources),
      proven,
    )
    // A meeting that keepCalendarBackedMeeting drops is neither saved nor reported, and the
    // generator learns from the empty list that none of its evidence is kept.
    if (!meeting) return []
    const { meetingId } = meeting
    // Must be set before the research is remembered, since that step skips reused meetings.
    if (reused) this.#reused.add(meetingId)
    this.#committed.set(meetingId, meeting)
    for (const [name, item] of proven) this.#known.set(name, item)
    await this.#saveDraft()
    const cited = citedBy(meeting, [...proven.values()])
    await this.#remember(meeting, cited)
    await assertCurrent(this.#request)
    const isNew = !reused && meeting.preparation?.status === 'ready'
    // Reported only after the draft is written and the run is still current, so that progress
    // never runs ahead of what is stored.
    this.#request.onMeetingCommitted?.({ completed, total, isNew })
    return cited
  }

  /** With what the turn before has finished: after a crash, nothing else would know of it. */
  async #saveDraft() {
    const meetings = [...this.#committed.values()]
    const made = { meetings, evidence: [...this.#known.values()] }
    const draft = this.#draft ? joinBriefings(made, this.#draft) : made
    const now = this.#needs.clock.now()
    const frame = this.#frame(meetings)
    const snapshot = buildBriefingSnapshot({
      ...frame,
      ...draft,
      now,
      partialReason: null,
      isDraft: true,
    })
    await this.#needs.store.writeDraft(snapshot, this.#guard)
  }

  #frame(meetings: readonly BriefingMeeting[]) {
    const { localDate, timezone, execution } = this.#request
    const { profile, coverage } = this.#bundle
    const now = this.#needs.clock.now()
    // Only local work states a cutoff. It can throw RoutineProviderRequired, which then ends the
    // draft or the final snapshot before anything is written.
    const cutoff = execution?.localOnly
      ? localSourceCutoff({ meetings, previous: this.#previous, now })
      : undefined
    return {
      localDate,
      timezone,
      profile,
      coverage,
      ...(cutoff && { sourceCutoff: cutoff }),
    }
  }

  /** The last look at everything, since sources may have gone while other meetings were prepared. */
  async #verify({ meetings, evidence }: BriefingGenerationResult) {
    const all = byName(evidence)
    const proven = byName(await this.#prove([...all.values()]))
    await assertCurrent(this.#request)
    // The kinds of all cited items that weren't proven. If a brief cites a calendar item and a
    // mail and only the mail is gone, this is ['mail']: the briefing becomes partial, but asks for
    // no retry. An id without any evidence gives undefined, which does ask for one.
    const lost = meetings
      .flatMap(({ evidenceIds }) => evidenceIds)
      .filter((id) => !proven.has(id))
      .map((id) => all.get(id)?.kind)
    const sources = { proven, all, previous: this.#previous }
    const kept = meetings
      .map((meeting) => reuseMeetingPreparation(meeting, sources))
      .map((meeting) => keepCalendarBackedMeeting(meeting, proven))
      .filter((meeting) => meeting !== undefined)
    // Had there been no meetings at all, the empty list would pass. Losing every one of them is a
    // failure, and it is thrown before the stored briefing is replaced.
    if (meetings.length && !kept.length) {
      const message = 'The briefing could not be verified against its sources.'
      throw new ProductError('validation-failed', message)
    }
    return {
      meetings: kept,
      evidence: [...proven.values()],
      hasLost: lost.length > 0,
      // A brief does without a mail or a page, but not without its meeting.
      mustRetry:
        kept.length < meetings.length || lost.some((kind) => kind !== 'mail' && kind !== 'public'),
    }
  }

  async #prove(items: readonly BriefingEvidence[]) {
    await assertCurrent(this.#request)
    const startedAt = performance.now()
    // Waits for every item even if one fails, so that the measured time covers them all and no
    // check is still running when the failure is thrown.
    const outcomes = await Promise.allSettled(items.map((item) => this.#proveOne(item)))
    diagnostics.emit('briefing.verification', {
      routineId: 'daily-briefing',
      count: items.length,
      durationMs: performance.now() - startedAt,
    })
    // Asked before the outcomes are looked at: a stopped run then ends as stopped, not with the
    // failure that the stop may have caused.
    await assertCurrent(this.#request)
    return outcomes.flatMap((outcome) => {
      // A failed check isn't the same as an unproven item. It ends the whole proof, while null
      // only leaves the item out; the others keep their order.
      if (outcome.status === 'rejected') throw outcome.reason
      return outcome.value ?? []
    })
  }

  async #proveOne(item: BriefingEvidence) {
    // A match saves the trip to the source. The item itself is returned, not the trusted one, so
    // the name that the current meetings cite stays valid.
    const trusted = this.#trusted.get(item.fingerprint)
    // It may have another name by now, but it has the same source and the same words.
    const isSame = trusted?.kind === item.kind && trusted.url === item.url && isIntact(item)
    return isSame ? item : this.#resolve(item)
  }

  /** Other meetings with the same people need not look for them again. */
  async #remember(meeting: BriefingMeeting, evidence: readonly BriefingEvidence[]) {
    const { meetingId, attendees, preparation } = meeting
    if (this.#reused.has(meetingId) || this.#remembered.has(meetingId)) return
    // A brief that has to be made again isn't passed on to other meetings as finished research.
    if (preparation?.status === 'retry') return
    try {
      const cited = citedBy(meeting, evidence)
      await this.#needs.evidence.rememberResearch(attendees, cited, this.#guard)
      this.#remembered.add(meetingId)
    } catch (failure) {
      // Remembering is only a shortcut for later, so its failure is recorded and the briefing goes
      // on. A stopped run must still end here, hence the check first.
      await assertCurrent(this.#request)
      const event = { routineId: 'daily-briefing', stage: 'storage' } as const
      diagnostics.capture('briefing.research-cache-issue', failure, event)
    }
  }

  /**
   * An arrow function, so that it keeps its instance when the stores call it.
   */
  #guard = () => assertCurrent(this.#request)
}

function byName(evidence: readonly BriefingEvidence[]) {
  // If two items share an evidenceId, the later one wins.
  return new Map(evidence.map((item) => [item.evidenceId, item]))
}

interface Checked {
  meetings: readonly BriefingMeeting[]
  previous: BriefingSnapshot | null
  now: Date
}

/** Work that is finished without the AI must not claim newer sources than it has. */
function localSourceCutoff({ meetings, previous, now }: Checked) {
  // A missing time becomes NaN, which fails the comparison below, so one unknown time is enough to
  // refuse. The earlier briefing's own cutoff counts too.
  const times = [
    ...meetings.map(({ preparation }) => preparation?.checkedAt),
    ...(previous ? [previous.sourceCutoff] : []),
  ].map((time) => Date.parse(time ?? ''))
  // Without any times there is nothing to vouch for, and the minimum of an empty list would be no
  // valid date.
  const isKnown = times.length > 0 && times.every((time) => time <= now.getTime())
  if (!isKnown) throw new RoutineProviderRequired()
  // The oldest time wins: with meetings checked at 09:00 and 08:00 and an earlier cutoff of 07:30,
  // the answer is 07:30.
  return new Date(Math.min(...times)).toISOString()
}
