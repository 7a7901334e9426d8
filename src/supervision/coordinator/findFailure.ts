/*
 * Finds the stored run and step receipt behind a notice, for one target or for the whole step.
 * targetsOf splits the notice, and findFailure holds each part against the run: its state,
 * workspace, access and receipts. Where one of them doesn't fit, there is no failure to recover.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import type { RoutineProblem, StepReceipt } from '../../shared/records/routineProgress.ts'
import { accessScopeKey } from '../../shared/routines/issueKeys.ts'
import { pendingTargetFailureReceipts } from '../../shared/routines/pendingTargetFailureReceipts.ts'
import { receiptsWithProblems, routineNeedsAttention } from '../../shared/routines/stepReceipts.ts'
import { targetObservedAt } from '../../shared/routines/targetCompletion.ts'

/** Null stands for the whole step. */
export type RecoveryTarget = string | null

/** A failure that a notice tells of, where it was seen last. */
export interface Failure {
  issue: RoutineIssue
  target: RecoveryTarget
  run: RoutineOccurrence
  receipt: StepReceipt
  problem: RoutineProblem
  firstSeenAt: string
  observedAt: string
}

/**
 * A notice without targets still gives one entry, so that a loop over the result runs once for the
 * step.
 */
export function targetsOf({ targetIds }: RoutineIssue): RecoveryTarget[] {
  return targetIds.length ? targetIds : [null]
}

/** The failure behind a notice; nothing once the run that met it says something else. */
export async function findFailure(
  issue: RoutineIssue,
  target: RecoveryTarget,
  /** Whose access counts. */
  asked: RoutineOccurrence,
  readRun: (id: string) => Promise<RoutineOccurrence | null>,
): Promise<Failure | undefined> {
  // What is recorded for the target goes before what the notice says as a whole, since its targets
  // may have failed in different runs.
  const known = target === null ? undefined : issue.targetRecovery?.[target]
  const problem = known?.problem ?? issue.problem
  const run = await readRun(known?.sourceOccurrenceId ?? issue.occurrenceId)
  const isOver = run?.state === 'cancelled' || run?.state === 'skipped'
  if (!problem || !run || isOver || run.workspaceId !== issue.workspaceId) return undefined
  if (accessScopeKey(run) !== accessScopeKey(asked)) return undefined

  // A missing or empty time of the target falls back to that of the notice.
  const observedAt = (target !== null && issue.targetLastSeenAt?.[target]) || issue.lastSeenAt
  const firstSeenAt = (target !== null && issue.targetFirstSeenAt?.[target]) || issue.firstSeenAt
  const receipts = [...receiptsWithProblems(run), ...pendingTargetFailureReceipts(run)]
  const receipt = receipts.find(
    (receipt) =>
      receipt.stepId === issue.stepId &&
      (target === null || showsFailure(receipt, target, observedAt)),
  )
  if (!receipt) return undefined
  return { issue, target, run, receipt, problem, firstSeenAt, observedAt }
}

/**
 * The times are compared as instants, so two spellings of the same moment match. One that can't be
 * parsed gives NaN, which equals nothing, and the receipt doesn't count.
 */
function showsFailure(receipt: StepReceipt, target: string, observedAt: string) {
  return (
    routineNeedsAttention(receipt) &&
    receipt.failedTargetIds.includes(target) &&
    Date.parse(targetObservedAt(receipt, target)) === Date.parse(observedAt)
  )
}
