/*
 * Turns the result of one calendar refresh into the result of a routine turn. The constructor
 * works out the problems and joins the outcomes settled earlier with the new ones. The caller then
 * picks one ending: yield while accounts remain, endAccounts for a run about single accounts,
 * endRange for a range done in one turn. The endings only read this state, and yield hands the
 * outcomes on in its continuation so that the next turn can build on them.
 */
import type {
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../../routines/handlers/RoutineHandler.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineProblem, TargetOutcome } from '../../shared/records/routineProgress.ts'
import { sourceUnavailableProblem } from '../../shared/routines/sourceUnavailableProblem.ts'
import type { CalendarRefreshResult } from './CalendarRefresh.ts'
import { calendarAccountTarget } from './calendarTarget.ts'
import {
  accountProblems,
  connectorNames,
  mainProblem,
  runProblem,
  withRetryTargets,
} from './refreshProblems.ts'
import type { RefreshTargets } from './refreshTargets.ts'
import { eventsOf, idsOf, observationTimes, problemEntry } from './targetOutcomes.ts'

interface Refreshed {
  refresh: CalendarRefreshResult
  now: Date
}

/** What a refresh has done, as the routine's records tell it. */
export class RefreshTurn {
  /** Of this turn and all before it. */
  readonly outcomes: TargetOutcome[]
  #request: RoutineHandlerRequest
  #targets: RefreshTargets
  #refresh: CalendarRefreshResult
  #problem: RoutineProblem | undefined

  constructor(
    request: RoutineHandlerRequest,
    targets: RefreshTargets,
    { refresh, now }: Refreshed,
  ) {
    this.#request = request
    this.#targets = targets
    this.#refresh = refresh
    const { providerId } = request.runProfile
    const problem = runProblem(refresh, providerId)
    const problems = accountProblems(refresh, providerId)
    const byTarget = [...problems].map(
      ([accountId, own]) => [this.#targetOf(accountId), own] as const,
    )
    // Must be set before the outcomes are made, because a failed account without a problem of its
    // own takes this one. With two or more account problems it is also given their targets.
    this.#problem = problem && problems.size > 1 ? withRetryTargets(problem, byTarget) : problem
    this.outcomes = [...targets.settled, ...this.#newOutcomes(problems, now.toISOString())]
  }

  /** Some accounts go on in the next turn. */
  yield(): RoutineHandlerResult & { counts: Record<string, number> } {
    const { remainingAccounts, accountEventCounts } = this.#refresh
    const { continuation } = this.#request
    // Events of half-read accounts count too: outcomes with 5 and 3 events and a remaining account
    // with 20 give 3 accounts and 28 events.
    const remaining = remainingAccounts.reduce((sum, id) => sum + (accountEventCounts[id] ?? 0), 0)
    const counts = {
      accounts: this.outcomes.length + remainingAccounts.length,
      events: eventsOf(this.outcomes) + remaining,
    }
    // Failures are not reported yet: failedTargetIds is empty and problem null, while the failed
    // outcomes travel in targetOutcomes until the run ends. The first yield has batch 1, the next
    // 2.
    return {
      ...this.#source(),
      outcome: 'yielded',
      summary: 'Calendar progress saved.',
      counts,
      problem: null,
      failedTargetIds: [],
      completedTargetIds: idsOf(this.outcomes, 'completed'),
      continuation: {
        sourceObservations: this.#source().sourceObservations,
        targetIds: remainingAccounts.map((accountId) => this.#targetOf(accountId)),
        targetOutcomes: this.outcomes,
        counts,
        batch: (continuation?.batch ?? 0) + 1,
      },
    }
  }

  /** The run was about single accounts, or has become so. */
  endAccounts(): RoutineHandlerResult {
    const { outcomes } = this
    const completed = idsOf(outcomes, 'completed')
    // Outcomes without a problem drop out; the rest become pairs of target and problem, as
    // Object.fromEntries needs them below.
    const problems = outcomes.flatMap((each) => (each.problem ? [problemEntry(each)] : []))
    const main = mainProblem(problems.map(([, problem]) => problem))
    const events = eventsOf(outcomes)
    // Even when no account has completed, events that were counted make the outcome partial
    // instead of failed.
    const hasResult = completed.length > 0 || events > 0
    const failure = hasResult ? 'partial' : 'failed'
    const done = `${completed.length} of ${outcomes.length} accounts completed.`
    // The summary loses its final period before a new one is added, so that there are never two.
    // With 2 of 3 accounts done it ends in "2 of 3 accounts completed."
    return {
      ...this.#source(),
      outcome: problems.length === 0 ? 'completed' : failure,
      summary: main ? `${main.summary.replace(/\.$/, '')}. ${done}` : updated(events),
      counts: { accounts: outcomes.length, events },
      completedTargetIds: completed,
      failedTargetIds: idsOf(outcomes, 'failed'),
      targetProblems: Object.fromEntries(problems),
      targetObservedAt: observationTimes(outcomes),
      problem: main ? withRetryTargets(main, problems) : null,
    }
  }

  /** A whole range was refreshed in this one turn. */
  endRange(): RoutineHandlerResult {
    // The counts and the outcome come straight from the refresh, as there are no earlier turns to
    // add.
    const { accounts, events, outcome, failures } = this.#refresh
    const { range } = this.#targets
    const { targetIds } = this.#request
    const failed = idsOf(this.outcomes, 'failed')
    const problems = this.outcomes.flatMap((each) => (each.problem ? [problemEntry(each)] : []))
    // A set, so that a connector with several failed accounts is named once.
    const names = new Set(failures.map(({ connectorId }) => connectorNames[connectorId]))
    const unfinished = `${[...names].join(' and ')} could not finish. Calendar coverage is incomplete.`
    // The problem of the whole run goes first; the connector names serve only when there is none.
    const summary = failed.length > 0 ? (this.#problem?.summary ?? unfinished) : updated(events)
    // Without any account there is no account target to report as failed, so the targets of the
    // request stand in, or else the first and last day of the range.
    const asked = targetIds.length > 0 ? targetIds : [range.from, range.to]
    return {
      ...this.#source(),
      outcome,
      summary: accounts === 0 ? noAccount : summary,
      counts: { accounts, events },
      completedTargetIds: idsOf(this.outcomes, 'completed'),
      failedTargetIds: accounts === 0 ? asked : failed,
      targetProblems: Object.fromEntries(problems),
      targetObservedAt: observationTimes(this.outcomes),
      problem: this.#problem ?? null,
    }
  }

  #source() {
    const { sourceObservations, effectiveProfile, fallbackReason } = this.#refresh
    // A yield stores the joined list, so each turn puts the earlier observations first and adds
    // only its own.
    const earlier = this.#request.continuation?.sourceObservations ?? []
    return {
      sourceObservations: [...earlier, ...sourceObservations],
      effectiveProfile,
      fallbackReason,
      outputReferences: ['calendar'],
    }
  }

  #targetOf(accountId: string) {
    return calendarAccountTarget(this.#targets.range, accountId)
  }

  #newOutcomes(problems: Map<string, RoutineProblem>, now: string): TargetOutcome[] {
    const { completedAccounts, failed, remainingAccounts, ...refresh } = this.#refresh
    const observed = (accountId: string, problem: RoutineProblem | null): TargetOutcome => {
      const observedAt = refresh.accountObservedAt[accountId]
      // A completed or failed account must have an observation time. The turn throws without one,
      // instead of passing off the present as the time of reading.
      if (!observedAt) {
        const message = 'Calendar account observation is unavailable.'
        throw new ProductError('validation-failed', message)
      }
      return {
        targetId: this.#targetOf(accountId),
        observedAt,
        problem,
        outcome: problem ? 'failed' : 'completed',
        counts: { events: refresh.accountEventCounts[accountId] ?? 0 },
      }
    }
    // Nothing was read for this target, so it gets the time of the turn and no counts.
    const missed = (targetId: string, problem: RoutineProblem): TargetOutcome => ({
      targetId,
      observedAt: now,
      outcome: 'failed',
      counts: {},
      problem,
    })
    // A failed account takes its own problem or else that of the run. A deferred one brings its
    // problem along and is recorded as failed without an observation.
    const found = [
      ...completedAccounts.map((accountId) => observed(accountId, null)),
      ...failed.map((accountId) => observed(accountId, problems.get(accountId) ?? this.#problem!)),
      ...refresh.deferredAccounts.map(({ accountId, problem }) =>
        missed(this.#targetOf(accountId), problem),
      ),
    ]
    // Remaining accounts have no outcome yet but are known all the same; otherwise they would be
    // recorded as unavailable while they wait for the next turn.
    const known = new Set([
      ...found.map(({ targetId }) => targetId),
      ...remainingAccounts.map((accountId) => this.#targetOf(accountId)),
    ])
    // With targets A, B and C, A completed and B remaining, only C is left here. It gets a failed
    // outcome, so that no target asked for drops out of the record.
    const unoffered = this.#targets.accountTargets.filter((targetId) => !known.has(targetId))
    return [
      ...found,
      ...unoffered.map((targetId) =>
        missed(targetId, sourceUnavailableProblem('calendar-refresh')),
      ),
    ]
  }
}

const noAccount =
  'No authorized calendar account is available. Check Tools & Connectors in Settings.'

const updated = (events: number) => `Calendar updated · ${events} events.`
