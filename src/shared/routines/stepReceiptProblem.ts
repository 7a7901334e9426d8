/*
 * Chooses the problem to show for a step that ended badly: the one stored in its receipt if there
 * is one, otherwise one derived from a failure code. For a task capture, the capture's own error
 * code goes before the step's. The table at the end leads the other way, from a problem's code to
 * a coarser issue code.
 */
import type { RoutineIssueCode, RoutineProblem, StepReceipt } from '../records/routineProgress.ts'
import type { RoutineId } from '../records/routines.ts'
import { problemForFailureCode } from './problemForFailureCode.ts'
import { routineProblemForFailure } from './routineProblem.ts'

/** What the user reads of a step that did not end well. */
export function stepReceiptProblem(
  routineId: RoutineId,
  receipt: StepReceipt,
  providerId: string | undefined,
): RoutineProblem {
  const captureError = routineId === 'task-capture' ? receipt.captureReceipt?.errorCode : null
  // A retryable receipt that names no failed target has nothing to continue with, so it counts as
  // false here.
  const canContinue = receipt.retryable && receipt.failedTargetIds.length > 0
  const problem =
    receipt.problem ??
    routineProblemForFailure(
      routineId,
      captureError ?? receipt.issueCode,
      canContinue,
      providerId ?? 'AI',
    )
  // An explicit automaticRetry, even false, is information and keeps the problem.
  const saysNothing =
    problem.code === 'unknown' && !problem.diagnostics && problem.automaticRetry === undefined
  if (saysNothing) return problemForFailureCode(routineId, null, canContinue)

  // The capture knows better than its step what went wrong, unless the step names the source.
  if (receipt.problem && captureError && providerId && !problem.sourceAccess) {
    // Only the summary is replaced; resolution, action and code stay those of the stored problem.
    const { summary } = routineProblemForFailure(
      routineId,
      captureError,
      receipt.retryable,
      providerId,
    )
    return { ...problem, summary }
  }
  return problem
}

/** The code under which failures of a step are gathered. */
export function issueCodeForProblem(
  problem: RoutineProblem | null | undefined,
): RoutineIssueCode | null {
  // A code without an entry, such as 'timeout', becomes 'unknown'; null is kept for no problem.
  return problem ? (issueCodes[problem.code] ?? 'unknown') : null
}

const issueCodes: Partial<Record<RoutineProblem['code'], RoutineIssueCode>> = {
  'service-delayed': 'service-delayed',
  'invalid-output': 'review-output-invalid',
  'invalid-evidence': 'review-evidence-invalid',
  'unsafe-change': 'review-operation-unsafe',
  'ai-unavailable': 'runtime-unavailable',
  'source-unavailable': 'policy-blocked',
  'permission-blocked': 'policy-blocked',
  'run-limit': 'budget-reached',
  'repair-failed': 'repair-failed',
  integrity: 'operation-failed',
}
