/*
 * Sorts a thrown failure into one of three ways. Failures of a stopped turn and cancellations are
 * thrown on, a local turn that needed the AI is queued again with permission to use it, and
 * everything else ends the run as failed. For the last way a receipt is built that keeps what was
 * already proved and says whether the run may be retried automatically.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { RoutineProviderRequired } from '../../shared/node/runProviderFree.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import { isLocalOnlyContinuation, type RoutineId } from '../../shared/records/routines.ts'
import { allowsAutomaticRetry } from '../../shared/routines/allowsAutomaticRetry.ts'
import { routineProblem } from '../../shared/routines/routineProblem.ts'
import { issueCodeForProblem } from '../../shared/routines/stepReceiptProblem.ts'
import { settledTargets, substituteReceipt } from '../../shared/routines/stepReceipts.ts'
import type { OngoingRun } from './OngoingRun.ts'
import type { TurnEnd } from './TurnEnd.ts'

/**
 * What becomes of a run whose work has thrown. Whoever has stopped the turn records how it ended, and
 * a cancellation that nobody asked for is recovered like any other stop: both are thrown on.
 */
export async function settleFailure(ongoing: OngoingRun, failure: unknown): Promise<TurnEnd> {
  const { turn, run } = ongoing
  const isCancelled = failure instanceof ProductError && failure.code === 'cancelled'
  if (!turn.isCurrent() || isCancelled) throw failure
  // Both conditions matter: the same error in a turn that was not local is treated as an ordinary
  // failure.
  if (failure instanceof RoutineProviderRequired && isLocalOnlyContinuation(run)) {
    return withProviderNextTime(run)
  }

  const [routineId] = run.routineIds
  diagnostics.capture('routine.failed', failure, { routineId, outcome: 'failed' })
  const receipt = failureReceipt(ongoing, failure)
  ongoing.add(receipt)
  return {
    state: 'failed',
    attention: 'failure',
    message: receipt.problem?.summary ?? 'Routine failed.',
  }
}

/** The saved results were not enough to finish without the AI provider. */
function withProviderNextTime({ dispatch }: RoutineOccurrence): TurnEnd {
  // Only the flag is added; the rest of the dispatch is kept, so the next turn belongs to the same
  // work.
  const localContinuation = { ...dispatch!.localContinuation!, needsProvider: true }
  return {
    state: 'queued',
    message: 'Progress saved. Waiting to continue.',
    dispatch: { ...dispatch!, localContinuation },
  }
}

function failureReceipt(ongoing: OngoingRun, failure: unknown): StepReceipt {
  const { run, receipts, preparing, profile } = ongoing
  const { retry, routineIds, stepReceipts, startedAt, scheduledFor } = run
  const problem = routineProblem(routineIds[0]!, failure, { providerId: profile.providerId })
  // Any action or repair receipt means that something was already changed, and a second run could
  // do it again.
  const hasActed = receipts.some(
    ({ actionReceiptIds, repairReceiptIds }) => actionReceiptIds.length || repairReceiptIds.length,
  )
  // The problem must allow a retry and nothing may have been acted on. Beyond that, a failure
  // while preparing the runtime is enough, because the handler had not begun; otherwise every
  // routine must be repeatable.
  const mayRetry =
    allowsAutomaticRetry(problem) &&
    !hasActed &&
    (preparing === 'runtimePreparation' || routineIds.every((id) => repeatable.has(id)))
  // A retry writes its failure to the step it was meant to repair; any other run uses the general
  // step.
  const stepId = retry?.stepId ?? 'run'
  // What the retried step has done before it failed stays proved.
  const earlier = stepReceipts.find((receipt) => receipt.stepId === stepId)
  const done = earlier ? settledTargets(earlier) : []
  // The old verification is dropped, as it spoke for the receipt before this failure.
  const { verification: _, ...kept }: Partial<StepReceipt> = earlier ?? {}
  // The kept fields come early, so the new outcome, times and problem replace them while other
  // evidence stays. If a retry had targets a, b and c and the earlier receipt has settled a, then
  // a is completed and b and c are failed. Without a retry the failed list is empty.
  return substituteReceipt({
    startedAt: startedAt ?? scheduledFor,
    ...kept,
    stepId,
    title: 'Routine interrupted',
    outcome: 'failed',
    summary: 'The routine could not finish.',
    completedAt: ongoing.now().toISOString(),
    counts: { ...kept.counts, ...(preparing && { [preparing]: 1 }) },
    issueCode: issueCodeForProblem(problem),
    problem: { ...problem, automaticRetry: mayRetry },
    retryable: mayRetry,
    completedTargetIds: done,
    failedTargetIds: retry?.targetIds.filter((id) => !done.includes(id)) ?? [],
  })
}

/** Routines that find out by themselves what is still to do. */
const repeatable = new Set<RoutineId>([
  'daily-briefing',
  'calendar-refresh',
  'email-triage',
  'task-capture',
  'working-picture',
])
