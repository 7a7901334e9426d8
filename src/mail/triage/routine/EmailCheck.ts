/*
 * Keeps the progress of one email check over many turns and turns it into the results of the
 * routine. Each turn builds an EmailCheck from the request, whose continuation holds what earlier
 * turns have reached, and add takes in the outcome of a refresh. After that, yield packs the state
 * into a new continuation, or finish or fail closes the check. The outcomes per target are the
 * shared core: they are kept in the order they were settled, and lists are cut to the newest from
 * the end.
 */
import type {
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../../../routines/handlers/RoutineHandler.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import type { MailSourceFailure } from '../../../shared/errors/sourceFailure.ts'
import { emailTriageProblem } from '../../../shared/mail/emailTriageProblem.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type {
  RoutineContinuation,
  RoutineProblem,
  TargetOutcome,
} from '../../../shared/records/routineProgress.ts'
import type { RunConfiguration } from '../../../shared/records/runProfiles.ts'
import type { SourceObservation } from '../../../shared/records/sources.ts'
import { allowsAutomaticRetry } from '../../../shared/routines/allowsAutomaticRetry.ts'
import type { RefreshResult } from '../refresh/RefreshRequest.ts'
import type { TriageOverview } from '../state/EmailTriageStore.ts'
import { mergeMailFailures } from './mergeMailFailures.ts'
import { recoveryProblem } from './recoveryStatus.ts'

/**
 * The bound for each list of IDs and for the stored outcomes, so a continuation doesn't grow with
 * the size of the mailbox.
 */
const mostKept = 1000
const outputReferences = ['email-triage']

/** What a check has done so far, over all its turns. */
export class EmailCheck {
  targetIds: string[]
  /**
   * Set from outside, and possibly never. The results name an effective profile just when it is
   * there.
   */
  configuration: RunConfiguration | undefined
  #request: RoutineHandlerRequest
  #outcomes: Map<string, TargetOutcome>
  #failures: MailSourceFailure[]
  #observations: SourceObservation[]
  #accounts: number
  #classified: number
  #sourceScopes: RoutineContinuation['sourceScopes']

  constructor(request: RoutineHandlerRequest) {
    const { continuation, targetIds } = request
    const { counts = {}, targetOutcomes = [] } = continuation ?? {}
    this.#request = request
    // The continuation wins even with an empty list, which means that nothing is left. The
    // request's own targets count for the first turn alone.
    this.targetIds = continuation?.targetIds ?? targetIds
    // The stored list goes from oldest to newest, and the map keeps that order.
    this.#outcomes = new Map(targetOutcomes.map((outcome) => [outcome.targetId, outcome]))
    this.#failures = continuation?.diagnostics ?? []
    this.#observations = continuation?.sourceObservations ?? []
    this.#accounts = counts.accounts ?? 0
    this.#classified = counts.classified ?? 0
    this.#sourceScopes = continuation?.sourceScopes
  }

  get failedTargetIds() {
    return this.#idsOf('failed')
  }

  /** Takes in what a turn has done. */
  add(result: RefreshResult, overview: TriageOverview, now: Date) {
    const { failed, completedTargetIds, remainingTargetIds, sourceState } = result
    const { providerId } = this.#request.runProfile
    // Later turns may see fewer mailboxes because some are done. The largest number stands: 3 and
    // then 1 remain 3, where a sum would count a mailbox again in each turn.
    this.#accounts = Math.max(this.#accounts, result.accounts)
    this.#classified += result.classified
    for (const observation of result.sourceObservations) this.#observe(observation)
    // A hash of the places reached replaces the one before. It changes when a cursor moves or a
    // recovery item comes or goes, even if no thread was judged.
    this.#sourceScopes = { 'email-triage': sha256Hex(JSON.stringify(reachedIn(overview))) }
    this.targetIds = remainingTargetIds
    // A target with work left has no outcome yet, so an earlier one is taken back.
    for (const targetId of remainingTargetIds) this.#outcomes.delete(targetId)
    const observedAt = now.toISOString()
    for (const targetId of completedTargetIds) {
      // A target can be named as completed and as remaining in one turn, and then the work that
      // remains counts.
      if (remainingTargetIds.includes(targetId)) continue
      this.#settle({ targetId, observedAt, outcome: 'completed', counts: {}, problem: null })
    }
    // Failures are settled after the completed targets, so an ID in both lists ends up as failed.
    for (const [targetId, { failure, problem }] of failed) {
      if (failure) this.#failures = mergeMailFailures([...this.#failures, failure])
      // The problem of a target is made from its own failure alone, while the merged list above
      // serves the summary of the whole check. A problem that came ready-made is taken as it is.
      const found = emailTriageProblem(failure ? [failure] : [], sourceState, providerId)
      const own = problem ?? recoveryProblem(found, [targetId], overview, providerId)
      this.#settle({ targetId, observedAt, outcome: 'failed', counts: {}, problem: own })
    }
  }

  /** The work goes on in the next turn. */
  yield(): RoutineHandlerResult {
    diagnostics.emit('routine.continuing', {
      routineId: 'email-triage',
      count: this.targetIds.length,
      completedTargets: this.#classified,
    })
    // A target may have failed in a turn and still have work left. Its outcome is held back from
    // the continuation, as it isn't final.
    const remaining = new Set(this.targetIds)
    return {
      ...this.#common(),
      outcome: 'yielded',
      summary: 'Email progress saved.',
      problem: null,
      failedTargetIds: [],
      continuation: {
        sourceObservations: this.#observations,
        // Without it, turns that only list or read on would seem to have done nothing.
        ...(this.#sourceScopes && { sourceScopes: this.#sourceScopes }),
        targetIds: this.targetIds,
        completedTargetIds: this.#idsOf('completed'),
        failedTargetIds: this.failedTargetIds,
        diagnostics: this.#failures,
        targetOutcomes: this.#keptOutcomes().filter(({ targetId }) => !remaining.has(targetId)),
        counts: this.#counts,
        batch: (this.#request.continuation?.batch ?? 0) + 1,
      },
    }
  }

  /** Nothing is left to do, or nothing more can be done now. */
  finish(result: RefreshResult, overview: TriageOverview): RoutineHandlerResult {
    const { providerId } = this.#request.runProfile
    const failed = this.#keptOutcomes().filter(({ outcome }) => outcome === 'failed')
    const problems = failed.flatMap(({ problem }) => problem ?? [])
    const failedTargetIds = failed.map(({ targetId }) => targetId)
    // A check that had a mailbox, or completed a target without one, has reached something. This
    // decides below between partial and blocked.
    const isReached = this.#accounts > 0 || this.#idsOf('completed').length > 0
    let problem: RoutineProblem | null = null
    if (failed.length > 0) {
      const all = emailTriageProblem(this.#failures, result.sourceState, providerId)
      // Mail failures give the common problem. Without them, the failed targets brought problems
      // of their own, and the first one speaks for all.
      const found =
        this.#failures.length > 0
          ? recoveryProblem(all, failedTargetIds, overview, providerId)
          : problems[0]!
      // A problem that no automatic retry can solve goes before the common one, so the user hears
      // of what needs them even if other targets may recover alone.
      problem = problems.find((each) => !allowsAutomaticRetry(each)) ?? found
      problem = withRetries(problem, failed)
    } else if (!isReached) problem = emailTriageProblem([], result.sourceState, providerId)
    // Used just when there is a problem; without one the check is completed.
    const failure = isReached ? 'partial' : 'blocked'
    return {
      ...this.#common(),
      outcome: problem ? failure : 'completed',
      summary: problem?.summary ?? 'Email triage completed.',
      problem,
      failedTargetIds,
      targetProblems: Object.fromEntries(
        failed.flatMap(({ targetId, problem }) => (problem ? [[targetId, problem]] : [])),
      ),
      targetObservedAt: this.#observedAt(),
    }
  }

  /** A turn that could not even save why it has failed. */
  fail(problem: RoutineProblem, overview: Pick<TriageOverview, 'accounts'>): RoutineHandlerResult {
    const { providerId } = this.#request.runProfile
    // Besides what had failed already, each target still open counts as failed, since no further
    // turn will come to it. The set keeps an ID found in both lists from appearing twice.
    const failedTargetIds = [...new Set([...this.failedTargetIds, ...this.targetIds])]
    return {
      ...this.#common(),
      outcome: 'failed',
      summary: problem.summary,
      failedTargetIds,
      problem: recoveryProblem(
        { ...problem, automaticRetry: allowsAutomaticRetry(problem) },
        failedTargetIds,
        overview,
        providerId,
      ),
    }
  }

  #common() {
    const { effective, fallbackReason } = this.configuration ?? {}
    return {
      counts: this.#counts,
      completedTargetIds: this.#idsOf('completed'),
      sourceObservations: this.#observations,
      ...(effective && { effectiveProfile: effective, fallbackReason }),
      outputReferences,
    }
  }

  get #counts() {
    return { accounts: this.#accounts, classified: this.#classified }
  }

  #settle(outcome: TargetOutcome) {
    // The newest are the last ones.
    this.#outcomes.delete(outcome.targetId)
    // Setting a known key would leave it at its old place in the map, so it was deleted first.
    // With a and b settled and a settled again, the order is b, a.
    this.#outcomes.set(outcome.targetId, outcome)
  }

  /**
   * The IDs come oldest first, and beyond 1000 the oldest are left out.
   */
  #idsOf(wanted: TargetOutcome['outcome']) {
    return [...this.#outcomes.values()]
      .filter(({ outcome }) => outcome === wanted)
      .map(({ targetId }) => targetId)
      .slice(-mostKept)
  }

  /** All that failed, and of the others the newest: more doesn't fit. */
  #keptOutcomes() {
    const outcomes = [...this.#outcomes.values()]
    const failed = outcomes.filter(({ outcome }) => outcome === 'failed').slice(-mostKept)
    // With 200 failed and 950 others, room is 800: the newest 800 others are kept, followed by the
    // 200.
    const room = mostKept - failed.length
    const others = outcomes.filter(({ outcome }) => outcome !== 'failed')
    // slice(-0) would answer the whole list, so a room of 0 needs its own case.
    return [...(room > 0 ? others.slice(-room) : []), ...failed]
  }

  #observedAt() {
    return Object.fromEntries(
      this.#keptOutcomes().map(({ targetId, observedAt }) => [targetId, observedAt]),
    )
  }

  /** Of each source the latest. */
  #observe(observation: SourceObservation) {
    const key = JSON.stringify(observation.access)
    // Two observations are of the same source if their access reads the same as JSON. The older
    // one is dropped and the new one goes to the end.
    const others = this.#observations.filter(({ access }) => JSON.stringify(access) !== key)
    this.#observations = [...others, observation]
  }
}

/** How far the mailboxes were listed and read. */
function reachedIn({ accounts, historyRanges }: TriageOverview) {
  // Recovery items count by their IDs alone, so another failure text for the same item doesn't
  // look like progress.
  const places = Object.values(accounts).map(({ cursor, recovery }) => [
    cursor,
    ...recovery.map(({ id }) => id),
  ])
  return [places, historyRanges]
}

/** As a whole, the check is tried again for those targets alone for which that may help. */
function withRetries(problem: RoutineProblem, failed: readonly TargetOutcome[]): RoutineProblem {
  // Of three failed targets where one needs the user, the other two are listed here. The check as
  // a whole is then retried for these two; with none left, automaticRetry is false.
  const automaticRetryTargetIds = failed
    .filter(({ problem }) => problem && allowsAutomaticRetry(problem))
    .map(({ targetId }) => targetId)
  return { ...problem, automaticRetry: automaticRetryTargetIds.length > 0, automaticRetryTargetIds }
}
