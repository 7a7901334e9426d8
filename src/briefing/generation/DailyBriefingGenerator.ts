/*
 * Runs one turn of preparing a day's meetings. The calendar is read first, meetings are selected
 * from it, and each becomes a work item that is matched with its earlier brief by identity and
 * input fingerprint. Briefs that still hold are checked for newer mail before the research stage
 * gets all the work. Earlier briefs from calendars that couldn't be read are then carried over,
 * marked for retry. A turn that can't finish ends by throwing, through the shared troubles, so a
 * result is returned only when no calendar work is pending.
 */
import { setImmediate as eventLoopTurn } from 'node:timers/promises'
import { RetryAllowance } from '../../runtime/stages/RetryAllowance.ts'
import { compareTexts } from '../../shared/compareTexts.ts'
import {
  type BriefingMeetingPreparation,
  sortBriefingMeetings,
} from '../../shared/records/briefing.ts'
import type { DayCalendar } from '../calendar/BriefingCalendarReader.ts'
import { uniqueEvidence } from '../evidence/briefingEvidence.ts'
import { nameAttendees } from '../knownNames.ts'
import { meetingIdentityKey } from '../meetingIdentity.ts'
import { MemoryBriefingStageStore } from './BriefingStageStore.ts'
import { checkMail } from './checkMail.ts'
import { joinReasons } from './cleanBriefingText.ts'
import { BriefingContinuation, CalendarWorkUnfinished } from './failures.ts'
import {
  assertCurrent,
  type BriefingGenerationResult,
  type Generation,
  type GenerationRequest,
  type GeneratorNeeds,
} from './Generation.ts'
import { meetingInputFingerprint, rankMeetingEvidence } from './meetingBriefs.ts'
import { type PriorBrief, priorBriefs } from './PriorBrief.ts'
import { Publisher } from './Publisher.ts'
import { type CallAllowance, prepareGeneration } from './prepareGeneration.ts'
import { RunObservations } from './RunObservations.ts'
import { type MeetingWork, researchMeetings } from './researchMeetings.ts'
import { type Discovery, selectMeetings } from './selectMeetings.ts'

/**
 * Ten minutes in milliseconds. It sets the deadline only when the request brings no execution of
 * its own.
 */
const turnMs = 600_000

/** Prepares the meetings of one date: finds them, looks for news about them, and researches the rest. */
export class DailyBriefingGenerator {
  #needs: GeneratorNeeds
  #observations: RunObservations
  /**
   * Belongs to the generator and not to one call, so its progress outlasts a single generate.
   */
  #ownCheckpoints = new MemoryBriefingStageStore()
  /**
   * Held weakly by signal: calls with the same signal share their retries, and an entry can go
   * once its signal is no longer used.
   */
  #allowances = new WeakMap<AbortSignal, CallAllowance>()

  constructor(needs: GeneratorNeeds) {
    this.#needs = needs
    this.#observations = new RunObservations(needs)
  }

  async generate(request: GenerationRequest): Promise<BriefingGenerationResult> {
    const generation = await prepareGeneration({
      needs: this.#needs,
      request,
      observations: this.#observations,
      ownCheckpoints: this.#ownCheckpoints,
      allowance: this.#allowanceOf(request),
    })
    const calendar = await readCalendar(generation)
    // Without a currently read account there is nothing to select from. The work list is then
    // empty, and only carried-over briefs can fill the result.
    const discovery = calendar.currentAccountIds.length
      ? await selectMeetings(generation, calendar).catch((failure) => {
          // The continuation is made anew so that it carries the calendar coverage of this turn.
          // Other failures pass unchanged.
          const isLater = failure instanceof BriefingContinuation
          throw isLater ? new BriefingContinuation(calendar.work) : failure
        })
      : undefined
    const prior = priorBriefs(request.previous, generation.scope)
    const works = await worksOf(generation, discovery, prior)
    const publisher = new Publisher(generation, { discovery, total: works.length })
    const mail = await checkMail(generation, candidatesOf(works))
    const done = await researchMeetings(generation, publisher, { works, mail })
    const { troubles } = generation
    // This throws in any case, so nothing below runs while research is unfinished. A failure noted
    // earlier is thrown in place of the continuation.
    if (done.isUnfinished) troubles.continueLater(new BriefingContinuation(calendar.work))

    // Comes before the check for pending calendars, so that the carried-over briefs are published
    // even if the turn then ends early.
    await keepUnread(publisher, { calendar, works, prior })
    await assertCurrent(request)
    const { work } = calendar
    if (work.pendingTargetIds.length) troubles.continueLater(new BriefingContinuation(work))
    // With no account read, carried-over briefs are still worth returning. With neither, there is
    // no result to give.
    if (!calendar.currentAccountIds.length && !publisher.meetings.length) {
      throw new CalendarWorkUnfinished(work)
    }
    const { effective, fallbackReason } = generation.configuration
    const mustRetry = publisher.meetings.some(({ preparation }) => preparation?.status === 'retry')
    return {
      meetings: sortBriefingMeetings(publisher.meetings),
      evidence: uniqueEvidence(publisher.evidence),
      calendarReadObserved: calendar.currentAccountIds.length > 0,
      effectiveProfile: done.effectiveProfile ?? effective,
      fallbackReason,
      partialReason: joinReasons(troubles.reasons),
      analysisRetryRequired: troubles.retryRequired || mustRetry,
      ...(troubles.problem && { runtimeProblem: troubles.problem }),
      calendarWork: work,
    }
  }

  #allowanceOf({ signal, attempt }: GenerationRequest) {
    // The first call with a signal settles the recovery scope; a later one with the same signal
    // keeps it, whatever its attempt says. Without a routine run, a random id keeps the scope
    // apart from others.
    const allowance = this.#allowances.get(signal) ?? {
      retries: new RetryAllowance(),
      recoveryScope: attempt?.occurrenceId ?? crypto.randomUUID(),
    }
    this.#allowances.set(signal, allowance)
    return allowance
  }
}

async function readCalendar({ needs, request, access, troubles, retries }: Generation) {
  const { evidence, runProfile, signal, calendarRecovery } = request
  const { localDate, timezone } = evidence
  const now = () => needs.clock.now()
  const calendar = await needs.calendar.read({
    localDate,
    timezone,
    runProfile,
    signal,
    externalAccounts: access.externalAccounts,
    ...(calendarRecovery && { recovery: calendarRecovery }),
    execution: request.execution ?? {
      now,
      deadlineAt: now().getTime() + turnMs,
      retries,
    },
  })
  // Reported before the checks below can throw, so the caller learns of the coverage even from a
  // turn that stops here.
  request.onCalendarCollected?.(calendar.work)
  for (const name of calendar.unreadNames) {
    troubles.reasons.push(`The calendar of ${name} could not be read.`)
  }
  const { currentAccountIds, work } = calendar
  // If at least one account was read, the turn goes on with it, and the pending rest is dealt with
  // at the end.
  if (!currentAccountIds.length && work.pendingTargetIds.length) {
    throw new BriefingContinuation(work)
  }
  return calendar
}

async function worksOf(
  { needs, request, scope }: Generation,
  discovery: Discovery | undefined,
  prior: ReadonlyMap<string, PriorBrief>,
) {
  const { meetings = [], evidence: found = [], completedMeetingIds = [] } = discovery?.content ?? {}
  const known = uniqueEvidence([...request.evidence.evidence, ...found])
  const attendees = meetings.flatMap((meeting) => meeting.attendees)
  const addresses = attendees.map((attendee) => attendee.toLowerCase())
  // Asked once for the attendees of all meetings, not once for each meeting.
  const names = await needs.names(addresses, request.runProfile)
  const works: MeetingWork[] = []
  for (const meeting of meetings) {
    // With a large memory each takes a while, and the window's questions wait for none of them.
    await eventLoopTurn()
    const evidence = rankMeetingEvidence(known, meeting)
    // Taken from the meeting as the calendar has it. The known names are filled in only
    // afterwards, so a newly learned name doesn't make a brief look outdated.
    const inputFingerprint = meetingInputFingerprint(meeting, evidence, scope)
    const earlier = prior.get(meetingIdentityKey(meeting))
    const { status, retryStage, inputFingerprint: same } = earlier?.meeting.preparation ?? {}
    const isDone = completedMeetingIds.includes(meeting.meetingId)
    // An earlier brief holds if it was ready, or lacked only the look for newer mail, and its
    // inputs are unchanged. Without an earlier brief the fingerprint is undefined and never
    // matches. On a rebuild, a brief that holds is reused only if this run has completed it
    // already; otherwise it is made afresh.
    const holds = (status === 'ready' || retryStage === 'freshness') && same === inputFingerprint
    works.push({
      meeting: nameAttendees(meeting, names),
      evidence,
      inputFingerprint,
      ...(earlier && { prior: earlier }),
      isReusable: holds && (isDone || !request.rebuild),
      isDone: holds && isDone,
    })
  }
  return works
}

/** What this run has finished already isn't looked at again, or a full day would never end. */
function candidatesOf(works: readonly MeetingWork[]) {
  // A reusable work always has an earlier brief, which is why its checkedAt can be read without a
  // test. Sorting by meetingId gives the same order whatever order the works come in.
  return works
    .filter(({ isReusable, isDone }) => isReusable && !isDone)
    .map(({ meeting: { meetingId, title, attendees }, prior }) => ({
      meetingId,
      title,
      attendees,
      checkedAt: prior!.meeting.preparation.checkedAt,
    }))
    .sort((one, other) => compareTexts(one.meetingId, other.meetingId))
}

interface Unread {
  calendar: DayCalendar
  works: readonly MeetingWork[]
  prior: ReadonlyMap<string, PriorBrief>
}

/** A calendar that can't be read says nothing against its meetings; what another one lacks is off. */
async function keepUnread(publisher: Publisher, { calendar, works, prior }: Unread) {
  const listed = new Set(works.map(({ meeting }) => meetingIdentityKey(meeting)))
  for (const [key, { meeting, evidence }] of prior) {
    const { accountId } = meeting.calendarSource ?? {}
    // Say account A was read and B was not. An earlier meeting of A that is no longer listed is
    // left out, while one of B is carried over.
    if (listed.has(key) || calendar.currentAccountIds.includes(accountId ?? '')) continue
    // The default applies to briefs that weren't ready and name no stage: they go back to
    // research.
    const { status, retryStage = 'research' } = meeting.preparation
    const preparation: BriefingMeetingPreparation = {
      ...meeting.preparation,
      status: 'retry',
      // What was ready needs no new research, only a look for newer mail.
      retryStage: status === 'ready' ? 'freshness' : retryStage,
    }
    await publisher.publish({ meeting: { ...meeting, preparation }, evidence, reused: true })
  }
}
