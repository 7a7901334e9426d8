/*
 * Replays routine runs to find the failures that are still open, for single targets, whole steps
 * or whole runs. The constructor does all the work in two passes over the runs, which must come
 * oldest first: one notes when targets were made good, the other clears and adds entries run by
 * run. Both passes share the map of completions, which lets a failure be dropped before it becomes
 * an entry. Afterwards all() only reads the result.
 */
import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import type { RoutineIssue } from '../records/routineOverview.ts'
import type { RoutineProblem, StepReceipt } from '../records/routineProgress.ts'
import type { RoutineId } from '../records/routines.ts'
import { sourceAccessScopeKey } from '../records/sources.ts'
import { allowsAutomaticRetry } from './allowsAutomaticRetry.ts'
import { issueIdOf, retirementScopeKey, runIssueKey, withoutKind } from './issueKeys.ts'
import { limitsOf, type ShownRun, type ShownStep, showRun } from './showRun.ts'
import {
  isFailureState,
  receiptHasEffects,
  routineNeedsAttention,
  routineOfStep,
} from './stepReceipts.ts'
import { targetObservedAt } from './targetCompletion.ts'

/** One failure that no later work has made up for: of a target, or of a whole step. */
export interface IssueEntry {
  /** Its notice, still without targets. */
  issue: RoutineIssue
  targetId: string | null
  /** The runs that showed it. */
  occurrenceIds: Set<string>
  /** The targets of interrupted runs that are still to do; empty: the routine's whole scope. */
  runTargetIds: Set<string>
}

/**
 * What #add needs to know of a failure. The receipt is missing when a run failed and no step shows
 * why.
 */
interface Failure {
  key: string
  issueId: string
  targetId: string | null
  at: string
  summary: string
  problem?: RoutineProblem | null
  receipt?: StepReceipt
}

/** A target of a notice, or null for a notice without any, and when it was made good since. */
export interface SettledTarget {
  issueId: string
  targetId: string | null
  completedAt: string
}

/** Whether the user's settings have ended the notices of a failure. */
export type IsRetired = (
  routineId: RoutineId,
  scope: string,
  stepId: string,
  targetId: string | null,
  at: string,
) => boolean

/** Goes through runs from the oldest to the latest, and keeps the failures that are still open. */
export class IssueEntries {
  /**
   * The key joins step, source access and target, with '*' for a whole step; a failed run has a
   * key of its own.
   */
  readonly #entries = new Map<string, IssueEntry>()
  /** When each target, or a whole step, was last made good. */
  readonly #completions = new Map<string, number>()
  readonly #isRetired: IsRetired

  constructor(runs: RoutineOccurrence[], isRetired: IsRetired, settled: SettledTarget[]) {
    this.#isRetired = isRetired
    for (const { issueId, targetId, completedAt } of settled) {
      // #add looks completions up by entry key, so this key has to take the same form.
      this.#noteCompletion(withoutKind(issueId) + (targetId ?? '*'), completedAt)
    }
    const shownRuns = runs.map(showRun)
    // All completions are noted before any failure is followed: a target that failed at 9:00 and
    // was done by a later run at 10:00 never gets an entry.
    for (const run of shownRuns) this.#noteCompletions(run)
    for (const run of shownRuns) this.#follow(run)
  }

  all() {
    return [...this.#entries.values()]
  }

  /**
   * Notes single targets only; a whole step gets a completion from the settled list alone.
   */
  #noteCompletions({ occurrence, steps }: ShownRun) {
    if (!hasResults(occurrence.state)) return
    for (const { receipt, stepKey, completed } of steps) {
      if (!hasResults(receipt.outcome)) continue
      for (const targetId of completed) {
        this.#noteCompletion(stepKey + targetId, targetObservedAt(receipt, targetId))
      }
    }
  }

  #noteCompletion(key: string, time: string) {
    const at = Date.parse(time)
    this.#completions.set(key, Math.max(at, this.#completions.get(key) ?? at))
  }

  #follow(run: ShownRun) {
    const { occurrence, steps } = run
    // Such a run proves nothing, so it neither clears nor adds entries.
    if (occurrence.state === 'cancelled' || occurrence.state === 'skipped') return
    const succeeded =
      hasResults(occurrence.state) && !steps.some(({ receipt }) => routineNeedsAttention(receipt))
    for (const routineId of new Set(occurrence.routineIds)) {
      const runKey = runIssueKey(routineId, run.accessScope)
      // An entry that still lists targets is not cleared here, but target by target in
      // #clearRunIssue.
      if (succeeded && run.isWhole && !this.#entries.get(runKey)?.runTargetIds.size) {
        this.#entries.delete(runKey)
      }
      for (const step of steps.filter((step) => step.routineId === routineId)) {
        // Clearing comes before adding: a failure reported again continues its old entry, with its
        // first date, unless that entry was just cleared.
        this.#clearRunIssue(run, step, runKey)
        this.#clearCompleted(run, step)
        if (routineNeedsAttention(step.receipt)) this.#addFailures(run, step)
      }
    }
    // A failed run gets its own entry only if none of its steps failed; otherwise the steps'
    // entries tell of it.
    const isUnexplained = !steps.some(({ receipt }) => isFailureState(receipt.outcome))
    if (isFailureState(occurrence.state) && isUnexplained) this.#addUnexplainedFailure(run)
  }

  /**
   * Only the step that bears the routine's own ID counts. If a, b and c are still to do and a
   * later receipt completes a and b, the entry stays open for c.
   */
  #clearRunIssue({ occurrence }: ShownRun, step: ShownStep, runKey: string) {
    const { receipt, routineId, completed } = step
    const entry = this.#entries.get(runKey)
    if (!entry || receipt.stepId !== routineId) return
    if (occurrence.retry?.discovery && receipt.failedTargetIds.length) {
      // The run now has failures of single targets to show instead.
      this.#entries.delete(runKey)
    } else if (
      entry.runTargetIds.size &&
      hasResults(receipt.outcome) &&
      isLater(receipt.completedAt, entry.issue.lastSeenAt)
    ) {
      for (const targetId of completed) entry.runTargetIds.delete(targetId)
      if (!entry.runTargetIds.size) this.#entries.delete(runKey)
    }
  }

  #clearCompleted({ isWhole }: ShownRun, { receipt, stepKey, completed }: ShownStep) {
    for (const targetId of completed) {
      const seenAt = this.#entries.get(stepKey + targetId)?.issue.lastSeenAt
      // A completion at the same moment as the failure still clears it; an earlier one does not.
      if (seenAt && !isLater(seenAt, targetObservedAt(receipt, targetId))) {
        this.#entries.delete(stepKey + targetId)
      }
    }
    // Finished targets do not clear the failure of a whole step; that takes a run of the whole
    // scope whose step needs no attention.
    const wholeStep = this.#entries.get(`${stepKey}*`)
    if (
      wholeStep &&
      isWhole &&
      hasResults(receipt.outcome) &&
      !routineNeedsAttention(receipt) &&
      isMadeGood(receipt, wholeStep.issue)
    ) {
      this.#entries.delete(`${stepKey}*`)
    }
  }

  #addFailures(run: ShownRun, { receipt, stepKey }: ShownStep) {
    // A step that failed without naming targets gives one entry for itself.
    const targetIds = receipt.failedTargetIds.length ? receipt.failedTargetIds : [null]
    for (const targetId of targetIds) {
      const { problem, at } = failureOf(receipt, targetId)
      const key = `${stepKey}${sourceAccessScopeKey(problem?.sourceAccess)}${targetId ?? '*'}`
      this.#add(run, {
        key,
        issueId: issueIdOf(stepKey, receipt, problem, targetId),
        targetId,
        at,
        summary: receipt.summary,
        problem,
        receipt,
      })
    }
  }

  #addUnexplainedFailure(run: ShownRun) {
    const { message, completedAt, scheduledFor } = run.occurrence
    const key = runIssueKey(routineOfStep(run.occurrence), run.accessScope)
    // A run that never completed is dated by its schedule.
    const at = completedAt ?? scheduledFor
    this.#add(run, { key, issueId: key, targetId: null, at, summary: message })
  }

  #add({ occurrence, accessScope }: ShownRun, failure: Failure) {
    const { key, targetId, at, problem, receipt } = failure
    const { occurrenceId, workspaceId, retry } = occurrence
    const stepId = receipt?.stepId ?? 'run'
    const routineId = routineOfStep(occurrence, stepId)
    const scope = retirementScopeKey(accessScope, problem?.sourceAccess)
    if (this.#isRetired(routineId, scope, stepId, targetId, at)) return
    // Only a later completion drops the failure; without any, 0 lets it through.
    if ((this.#completions.get(key) ?? 0) > Date.parse(at)) return

    const earlier = this.#entries.get(key)
    // This adds to the earlier entry's own set, so the run is counted even if the rest stays as it
    // was.
    const occurrenceIds = (earlier?.occurrenceIds ?? new Set()).add(occurrenceId)
    if (earlier && isOnlySeenAgain(earlier, failure, occurrence)) {
      // Runs can report out of order, so the first sighting may move back.
      const isFirst = isLater(earlier.issue.firstSeenAt, at)
      const issue = isFirst ? { ...earlier.issue, firstSeenAt: at } : earlier.issue
      this.#entries.set(key, { ...earlier, issue })
      return
    }

    // A retry aimed at other targets is no attempt at this one: a third attempt for a leaves the
    // count of b alone.
    const retriedOthers = retry?.targetIds.length && !retry.targetIds.includes(targetId ?? '')
    const attempts = retriedOthers ? 0 : automaticRetryAttempt(occurrence)
    // A whole step must also have a problem that allows automatic retry.
    const isRetryable = targetId !== null || receipt?.problem?.automaticRetry === true
    // The latest failure replaces the details, while the first sighting and the highest attempt
    // count carry over. Once the step has had effects, automatic retry is switched off.
    this.#entries.set(key, {
      targetId,
      occurrenceIds,
      runTargetIds: stepId === 'run' ? openRunTargets(earlier, occurrence) : new Set(),
      issue: {
        id: failure.issueId,
        workspaceId,
        routineId,
        stepId,
        occurrenceId,
        ...(targetId === null && {
          firstOccurrenceId: earlier?.issue.firstOccurrenceId ?? occurrenceId,
        }),
        code: receipt?.issueCode ?? 'unknown',
        summary: failure.summary,
        targetIds: [],
        retryable: receipt?.retryable === true && isRetryable,
        firstSeenAt: earlier?.issue.firstSeenAt ?? at,
        lastSeenAt: at,
        occurrenceCount: 1,
        recovering: false,
        automaticRetryAt: null,
        automaticRetryAttempts: Math.max(earlier?.issue.automaticRetryAttempts ?? 0, attempts),
        ...(receipt?.captureReceipt && { captureReceipt: receipt.captureReceipt }),
        ...(problem && {
          problem:
            receipt && receiptHasEffects(receipt) ? { ...problem, automaticRetry: false } : problem,
        }),
      },
    })
  }
}

/** What a step tells of one target, else of itself. */
function failureOf(receipt: StepReceipt, targetId: string | null) {
  const own = targetId !== null && receipt.targetProblems?.[targetId]
  if (!own) return { problem: receipt.problem, at: receipt.completedAt }
  // A target's own problem may retry that target alone.
  return {
    problem: { ...own, automaticRetryTargetIds: allowsAutomaticRetry(own) ? [targetId] : [] },
    at: targetObservedAt(receipt, targetId),
  }
}

/** The number of the automatic attempt that a run is; 0 for any other run. */
function automaticRetryAttempt({ retry }: RoutineOccurrence) {
  return retry?.automatic ? (retry.attempt ?? 1) : 0
}

/** Whether a failure adds nothing to what is known of it, except that another run met it. */
function isOnlySeenAgain(
  { issue }: IssueEntry,
  { targetId, at, problem }: Failure,
  { retry }: RoutineOccurrence,
) {
  // A failure older than the last sighting brings no news.
  if (isLater(issue.lastSeenAt, at)) return true
  // At the same time, it is a repeat only if the retry was for other targets and code and cause
  // are unchanged.
  return (
    targetId !== null &&
    !isLater(at, issue.lastSeenAt) &&
    retry !== null &&
    !retry.targetIds.includes(targetId) &&
    issue.problem?.code === problem?.code &&
    JSON.stringify(issue.problem?.cause) === JSON.stringify(problem?.cause)
  )
}

/** A run of the whole scope leaves more to do than any list of targets. */
function openRunTargets(earlier: IssueEntry | undefined, run: RoutineOccurrence) {
  // An empty set means the whole scope and stays so: {a} and a run limited to b give {a, b}, but
  // an unlimited run gives the empty set.
  const targetIds = limitsOf(run)
  const isLimited = targetIds.length > 0 && (!earlier || earlier.runTargetIds.size > 0)
  return new Set(isLimited ? [...(earlier?.runTargetIds ?? []), ...targetIds] : [])
}

/** The checkpoint of memory maintenance says itself what it has left. */
export function isMadeGood({ stepId, counts, completedAt }: StepReceipt, issue: RoutineIssue) {
  if (stepId !== 'maintenance-checkpoint') return true
  // A missing count is not 0, so the notice stays open.
  if (issue.code !== 'repair-failed') return counts.remainingCandidates === 0
  return counts.repairFailuresRemaining === 0 && isLater(completedAt, issue.lastSeenAt)
}

export function hasResults(state: RoutineOccurrence['state'] | StepReceipt['outcome']) {
  return state === 'completed' || state === 'partial'
}

/**
 * Compares instants, not text: 10:00+02:00 is earlier than 09:00Z. Equal or unreadable times give
 * false.
 */
export function isLater(time: string, other: string) {
  return Date.parse(time) > Date.parse(other)
}
