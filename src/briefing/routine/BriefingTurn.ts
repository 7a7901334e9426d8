/*
 * Takes a routine run forward by its first eligible date, then either finishes the run or yields
 * with a continuation. The run method sets the deadline, #prepare calls the service, and
 * #takeResult or #takeFailure writes what came of it into the shared #progress, from which
 * #yieldWith and #finish build the answer. The next turn restores its progress from the
 * continuation alone, so whatever must outlive this turn has to be put in there.
 */
import type {
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../../routines/handlers/RoutineHandler.ts'
import { isNonRetryableFailure } from '../../runtime/stages/failureCodes.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { RoutineProviderRequired } from '../../shared/node/runProviderFree.ts'
import type { BriefingChange } from '../../shared/records/briefing.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import { routineProblem, routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import { dateOfTarget, parseCalendarAccountTarget } from '../calendar/calendarCoverage.ts'
import type { DailyBriefingService } from '../DailyBriefingService.ts'
import type { BriefingResult } from '../generateBriefing.ts'
import {
  BriefingContinuation,
  briefingCancelled,
  CalendarWorkUnfinished,
} from '../generation/failures.ts'
import { hasTimeForBriefingStage } from '../generation/stageTime.ts'
import { BriefingProgress } from './BriefingProgress.ts'
import { longDayName, plural } from './briefingDayNames.ts'
import { concludeBriefings } from './concludeBriefings.ts'

export interface BriefingTurnNeeds {
  service: Pick<DailyBriefingService, 'targetDates' | 'generate'>
  /** Some briefings are new. */
  changed(change: BriefingChange): void
}

/**
 * The handler sorts the targets into these two. Expired ones are never prepared here; #finish only
 * passes them on to the conclusion.
 */
interface Dates {
  /** Those that can be prepared, in their order. */
  eligible: string[]
  /** Targets whose days are over. */
  expired: string[]
}

/**
 * Ten minutes. It caps the deadline given to the service, even when the execution's own is further
 * off.
 */
const longestTurnMs = 600_000

/** One turn of the routine: prepares one date, and leaves the others to the next turns. */
export class BriefingTurn {
  #needs: BriefingTurnNeeds
  #request: RoutineHandlerRequest
  #dates: Dates
  #progress: BriefingProgress
  /**
   * Empty until the service returns a result in this turn, so spreading it after a failure adds
   * nothing.
   */
  #used: Pick<RoutineHandlerResult, 'effectiveProfile' | 'fallbackReason'> = {}

  constructor(needs: BriefingTurnNeeds, request: RoutineHandlerRequest, dates: Dates) {
    this.#needs = needs
    this.#request = request
    this.#dates = dates
    // The number of eligible dates counts only in a first turn; later ones take the total from the
    // continuation. Of five dates, four are left in the second turn, yet progress is still
    // reported out of five.
    this.#progress = new BriefingProgress(request, dates.eligible.length)
  }

  async run(): Promise<RoutineHandlerResult> {
    const [date, ...following] = this.#dates.eligible
    if (!date) return this.#finish()
    const { execution } = this.#request
    // The earlier of the two wins: with 25 minutes left the turn gets 10, with 4 left it gets 4.
    const deadlineAt = Math.min(execution.deadlineAt, execution.now().getTime() + longestTurnMs)
    const turn = { ...execution, deadlineAt }
    // Yields with the same dates, this one included, before anything is started or counted. A turn
    // that is local only asks for 0 ms here.
    if (!hasTimeForBriefingStage(turn, 'selection')) return this.#yieldWith([date, ...following])
    this.#report('generating', `Preparing ${longDayName(date)}`)
    const next = await this.#prepare(date, { turn, following })
    if (next === 'again') return this.#yieldWith([date, ...following])
    // Reached for failed dates too, but not for one that goes on, which would otherwise be counted
    // once a turn.
    this.#progress.processed += 1
    // After a stop the run finishes though dates are left, because #prepare has already settled
    // them for a retry.
    return next === 'on' && following.length ? this.#yieldWith(following) : this.#finish()
  }

  /** `again`: the date goes on in the next turn. `stop`: the other dates would fail as well. */
  async #prepare(
    date: string,
    { turn, following }: { turn: RoutineHandlerRequest['execution']; following: string[] },
  ): Promise<'on' | 'again' | 'stop'> {
    const { signal, runProfile, rebuild, occurrenceId } = this.#request
    if (signal.aborted) throw signal.reason ?? briefingCancelled()
    const progress = this.#progress
    // Known only if an earlier turn has read the calendars of this date. It lets the service tell
    // which calendars that work belongs to.
    const scope = progress.scopes[date]
    const recovery = this.#recoveryTargets(date)
    // Decides in the catch below who bears a failure: the calendar targets, or the date itself.
    let hasCalendar = false
    const takeCalendar = (work: BriefingResult['calendarWork']) => {
      hasCalendar = true
      progress.takeCalendarWork(date, work)
    }
    try {
      const result = await this.#needs.service.generate({
        localDate: date,
        runProfile,
        rebuild,
        signal,
        attempt: { occurrenceId },
        execution: turn,
        calendarRecovery: {
          ...(scope && { scope }),
          ...(recovery.length && { targetIds: recovery }),
          outcomes: progress.calendarOutcomes(date),
        },
        onCalendarCollected: takeCalendar,
        onStageFinished: () => {
          progress.stages += 1
        },
        // Only new briefs add to prepared. The sum travels in the counts when the date goes on in
        // another turn, and countBriefs later uses it to tell rebuilt briefs from reused ones.
        onMeetingCommitted: ({ completed, total, isNew }) => {
          progress.prepared += Number(isNew)
          this.#announce(date)
          const meetings = `${completed} of ${total} meetings processed for this day`
          this.#report('persisting', `Preparing ${longDayName(date)}`, meetings)
        },
      })
      this.#takeResult(date, result)
      return 'on'
    } catch (failure) {
      // Comes first, so that a cancelled run isn't recorded as a failure of the date.
      if (signal.aborted) throw signal.reason
      if (failure instanceof RoutineProviderRequired) throw failure
      // Not a failure: the calendar work is kept for the next turn, and the date stays unsettled.
      if (failure instanceof BriefingContinuation) {
        if (failure.calendarWork) takeCalendar(failure.calendarWork)
        return 'again'
      }
      // The date gets no state of its own here. The outcomes of its calendar accounts tell what is
      // missing, and the run goes on to the next date.
      if (failure instanceof CalendarWorkUnfinished) {
        takeCalendar(failure.calendarWork)
        return 'on'
      }
      // Once the calendars were collected, their outcomes are in the progress already and mustn't
      // be overwritten as failed, so the date takes the blame.
      const problem = this.#takeFailure(date, failure, hasCalendar ? [] : recovery)
      if (!isNonRetryableFailure(failure)) return 'on'
      // They share the problem without being tried, and aren't added to processed.
      for (const other of following) this.#settle(other, 'retry', problem)
      return 'stop'
    }
  }

  #takeResult(date: string, result: BriefingResult) {
    const { snapshot, calendarWork, analysisRetryRequired, partialReason } = result
    const progress = this.#progress
    progress.takeCalendarWork(date, calendarWork)
    progress.revisions[date] = snapshot.revision
    // With five ready meetings of which two are new, this adds two to rebuilt and three to reused,
    // then sets prepared back to 0 for the next date.
    progress.countBriefs(snapshot.meetings)
    const { effectiveProfile, fallbackReason } = result
    this.#used = { effectiveProfile, fallbackReason }
    if (partialReason) progress.limited.add(date)
    // No meetings alone proves nothing: the calendar must be among the sources, with no part
    // missing and no analysis left to do.
    const isEmpty =
      !snapshot.meetings.length &&
      snapshot.coverage.sourceKinds.includes('calendar') &&
      !partialReason &&
      !analysisRetryRequired
    // Has to come before #settle, which copies the limited and empty marks into the outcome's
    // counts. The next turn reads them back from there.
    if (isEmpty) progress.empty.add(date)
    // The briefing is saved and its revision recorded even so; only the date's state says that
    // more is to be done. When just the calendar work is incomplete, the date isn't settled at
    // all.
    if (analysisRetryRequired) {
      const problem = result.runtimeProblem ?? this.#problem('incomplete-coverage')
      this.#settle(date, 'retry', problem)
    } else if (calendarWork.complete) this.#settle(date, 'completed', null)
    this.#announce(date)
    const done = isEmpty ? 'Checked' : 'Processed'
    const note = isEmpty ? 'No external meetings need briefing' : undefined
    // The 1 stands for this date, since run raises processed only after #prepare returns.
    this.#report('persisting', `${done} ${longDayName(date)}`, note, 1)
  }

  #takeFailure(date: string, failure: unknown, recovery: string[]) {
    const { providerId } = this.#request.runProfile
    const about = { retryable: true, providerId, stage: 'runtime' } as const
    const problem = routineProblem('daily-briefing', failure, about)
    diagnostics.capture('routine.issue', failure, {
      routineId: 'daily-briefing',
      outcome: 'partial',
    })
    const now = this.#request.execution.now()
    for (const target of recovery) this.#progress.failCalendarTarget(target, problem, now)
    // With recovery targets the problem lies with them, and the date stays unsettled.
    if (!recovery.length) {
      const isBlocked =
        failure instanceof ProductError &&
        (failure.code === 'runtime-unavailable' || failure.code === 'policy-blocked')
      this.#settle(date, isBlocked ? 'blocked' : 'failed', problem)
    }
    this.#report('generating', `Could not prepare ${longDayName(date)}`, undefined, 1)
    return problem
  }

  #settle(
    date: string,
    state: Parameters<BriefingProgress['settleDate']>[1]['state'],
    problem: RoutineProblem | null,
  ) {
    this.#progress.settleDate(date, { state, problem, now: this.#request.execution.now() })
  }

  #problem(code: string) {
    const { providerId } = this.#request.runProfile
    return routineProblemForFailure('daily-briefing', code, true, providerId)
  }

  /**
   * Reads the request's targets, not the continuation's, because #yieldWith hands on plain dates
   * and the calendar targets would be lost.
   */
  #recoveryTargets(date: string) {
    return this.#request.targetIds.filter(
      (target) => parseCalendarAccountTarget(target)?.from === date,
    )
  }

  #announce(date: string) {
    this.#needs.changed({ localDates: [date], occurrenceId: this.#request.occurrenceId })
  }

  #report(phase: 'generating' | 'persisting', currentStep: string, note?: string, added = 0) {
    const { total, processed } = this.#progress
    const completed = processed + added
    const message = `${completed} of ${plural(total, 'day')} processed`
    this.#request.onProgress({
      phase,
      completed,
      total,
      currentStep,
      message: note ? `${message} · ${note}` : message,
    })
  }

  #yieldWith(dates: string[]): RoutineHandlerResult {
    const progress = this.#progress
    // Goes only into the continuation. The result itself names no failed targets, as a later turn
    // may still change them.
    const failed = [
      ...progress.datesIn('failed', 'blocked', 'retry'),
      ...progress.calendarTargets('failed'),
    ]
    // Dates and calendar accounts together, so this may exceed the number of days: one date with
    // two accounts makes three.
    const completed = [...progress.datesIn('completed'), ...progress.calendarTargets('completed')]
    const { total, processed, reused, rebuilt, prepared, stages, revisions } = progress
    const counts = {
      dates: total,
      completed: completed.length,
      processed,
      reused,
      rebuilt,
      prepared,
      stages,
    }
    diagnostics.emit('routine.continuing', {
      routineId: 'daily-briefing',
      count: dates.length,
      completedTargets: completed.length,
    })
    return {
      outcome: 'yielded',
      summary: 'Briefing progress saved.',
      problem: null,
      counts,
      completedTargetIds: completed,
      failedTargetIds: [],
      ...this.#used,
      outputReferences: progress.datesWithBriefing(),
      outputRevisions: revisions,
      continuation: {
        targetIds: dates,
        completedTargetIds: completed,
        failedTargetIds: failed,
        counts,
        // A date that goes on isn't settled, whatever an earlier turn has said.
        targetOutcomes: [...progress.outcomes.values()].filter(
          ({ targetId }) => !dates.includes(targetId),
        ),
        outputRevisions: revisions,
        sourceScopes: progress.scopes,
        batch: (this.#request.continuation?.batch ?? 1) + 1,
      },
    }
  }

  async #finish(): Promise<RoutineHandlerResult> {
    const progress = this.#progress
    const unfinished = [
      ...progress.datesIn('failed', 'blocked', 'retry'),
      ...progress.calendarTargets('failed'),
    ]
    // A date and its accounts may both be unfinished; the set asks for each day once.
    const dates = [...new Set(unfinished.map(dateOfTarget))]
    // Midnight may have come meanwhile.
    const current = dates.length ? await this.#needs.service.targetDates(dates) : []
    return {
      ...concludeBriefings(progress, {
        current,
        expired: this.#dates.expired,
        fallbackProblem: this.#problem('incomplete-coverage'),
      }),
      ...this.#used,
    }
  }
}
