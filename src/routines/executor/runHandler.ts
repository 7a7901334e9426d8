/*
 * Carries one turn through the handler of a single routine. It reports the start, gathers the
 * execution context, lets the sources be prepared and calls the handler. The result then goes one
 * of two ways: a yielded turn hands its continuation to the next turn, any other outcome becomes
 * the receipt of the step and ends the run. What the handler throws is not caught here but passes
 * to the caller.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { dispatchScopeKey } from '../../shared/node/supervision/dispatchScopeKey.ts'
import { type StepReceipt, stepReceiptSchema } from '../../shared/records/routineProgress.ts'
import { isLocalOnlyContinuation } from '../../shared/records/routines.ts'
import { isUnfinishedCaptureStep } from '../../shared/records/taskCapture.ts'
import { issueCodeForProblem } from '../../shared/routines/stepReceiptProblem.ts'
import { substituteReceipt } from '../../shared/routines/stepReceipts.ts'
import type { SourceAccessGate } from '../../supervision/turn/SourceAccessGate.ts'
import type { SourcePreparation } from '../../supervision/turn/SourcePreparation.ts'
import type { RoutineExecutionContext, RoutineHandlerResult } from '../handlers/RoutineHandler.ts'
import type { RoutineHandlerRegistry } from '../handlers/RoutineHandlerRegistry.ts'
import type { OngoingRun } from './OngoingRun.ts'
import type { TurnEnd } from './TurnEnd.ts'

export interface HandlerNeeds {
  handlers: RoutineHandlerRegistry
  sourceAccess: SourceAccessGate
  /** Without it, handlers find only accounts that are known already. */
  sources?: SourcePreparation
}

/** Lets the handler of a routine do one turn, and takes its result into the run. */
export async function runHandler(ongoing: OngoingRun, needs: HandlerNeeds): Promise<TurnEnd> {
  const { definitions, turn, profile } = ongoing
  const [definition, ...others] = definitions
  // A run must name exactly one routine here; none or several are refused.
  if (!definition || others.length) {
    throw new ProductError('validation-failed', 'Routine handler is not available.')
  }
  const { id: routineId, title, handlerKind } = definition
  ongoing.change({ requestedProfile: profile })
  ongoing.report({
    phase: routineId === 'daily-briefing' ? 'collecting' : 'generating',
    completed: 0,
    total: 1,
    currentStep: title,
    message:
      routineId === 'working-picture'
        ? 'Identifying your priorities and next actions…'
        : `Running ${title}.`,
  })
  const startedAt = ongoing.now().toISOString()
  const execution = await contextOf(ongoing, needs.sourceAccess)
  const { signal } = turn
  // Read after the profile was changed above, so that source preparation and the handler work from
  // the updated run.
  const { run } = ongoing
  // Marks the stretch in which a failure counts as one of source preparation. If prepare throws,
  // the mark stays for the failure receipt.
  ongoing.preparing = 'sourcePreparation'
  await needs.sources?.prepare({ occurrence: run, profile, signal, ...execution })
  ongoing.preparing = undefined

  const { occurrenceId, setup, targetIds, historyRange, rebuild = false, continuation } = run
  const result = await needs.handlers.handler(handlerKind).run({
    occurrenceId,
    routineId,
    execution,
    setup,
    targetIds,
    historyRange,
    rebuild,
    signal,
    ...(continuation && { continuation }),
    runProfile: profile,
    onProgress: (report) => ongoing.report(report),
  })
  // Must come before the result is taken over: a handler can answer after its turn was stopped,
  // and that late result must not change the run.
  ongoing.assertCurrent()
  // A handler that names no other AI resets both fields to null, so nothing from an earlier turn
  // lingers.
  const { effectiveProfile = null, fallbackReason = null } = result
  ongoing.change({ effectiveProfile, fallbackReason })
  const step = { stepId: routineId, title, startedAt, completedAt: ongoing.now().toISOString() }
  return result.outcome === 'yielded'
    ? yieldTurn(ongoing, result, step)
    : finishStep(ongoing, result, result.outcome, step)
}

async function contextOf(
  ongoing: OngoingRun,
  sourceAccess: SourceAccessGate,
): Promise<RoutineExecutionContext> {
  const { run, works, retries, definitions } = ongoing
  // One journal serves the commit guard, the stages and the source targets, so all of them belong
  // to the same turn.
  const journal = works.journal(run)
  const recoveryStrategy = run.retry?.supervision?.strategy
  const { stages, acquisitionStages, acquisitionScopes, publication } = journal
  return {
    ...(recoveryStrategy && { recoveryStrategy }),
    dependencies: sourceAccess.forOccurrence(run),
    localOnly: isLocalOnlyContinuation(run),
    sourceOperation: dispatchScopeKey(run),
    deadlineAt: ongoing.deadlineOf(...definitions),
    now: () => ongoing.now(),
    retries,
    commitGuard: journal,
    stages,
    acquisitionStages,
    acquisitionScopes,
    publication,
    sourceTargets: await journal.sourceTargets(),
    sourceDiscoveryTargets: await journal.sourceDiscoveryTargets(),
  }
}

type Step = Pick<StepReceipt, 'stepId' | 'title' | 'startedAt' | 'completedAt'>

async function yieldTurn(
  ongoing: OngoingRun,
  { continuation, problem, ...result }: RoutineHandlerResult,
  step: Step,
): Promise<TurnEnd> {
  // Without a continuation the next turn would not know where to go on, and with a problem the
  // turn must end in a receipt instead.
  if (!continuation || problem) {
    const message = 'Continuation requires a saved checkpoint without a failure.'
    throw new ProductError('validation-failed', message)
  }
  const { run, works } = ongoing
  // The run is not finished, but this batch is: its receipt counts as completed and carries no
  // failed targets.
  const receipt = receiptOf({ ...result, failedTargetIds: [] }, 'completed', step)
  // Only an unfinished capture step has its batch saved now. For other routines this receipt is
  // dropped and just the continuation goes on.
  if (isUnfinishedCaptureStep(receipt)) {
    // Waits for pending reports, so that they can't be saved over the checkpoint that follows.
    await ongoing.settleReports()
    ongoing.change(await works.checkpointCaptureBatch(run, receipt, continuation))
  }
  return { state: 'queued', message: result.summary, continuation }
}

/**
 * A blocked run asks for the same attention as a partial one; only a failed run counts as a
 * failure.
 */
const attentions = {
  completed: 'none',
  partial: 'partial',
  blocked: 'partial',
  failed: 'failure',
} as const

function finishStep(
  ongoing: OngoingRun,
  result: RoutineHandlerResult,
  state: keyof typeof attentions,
  step: Step,
): TurnEnd {
  // The receipt must be added before the end is returned, since endTurn saves the receipts
  // together with the state.
  ongoing.add(receiptOf(result, state, step))
  return { state, attention: attentions[state], message: result.summary }
}

function receiptOf(
  result: RoutineHandlerResult,
  outcome: StepReceipt['outcome'],
  step: Step,
): StepReceipt {
  // These three belong to the run and not to the receipt, so they are taken out before the rest is
  // spread.
  const { continuation: _, effectiveProfile: __, fallbackReason: ___, ...done } = result
  const { problem = null, failedTargetIds } = done
  // The step and the outcome come after the handler's fields and win over them. One failed target
  // such as thread-1 is enough to make the receipt retryable, even without a problem; with no
  // failed target, the problem must allow an automatic retry.
  const receipt = substituteReceipt({
    ...done,
    ...step,
    outcome,
    problem,
    issueCode: issueCodeForProblem(problem),
    retryable: failedTargetIds.length > 0 || problem?.automaticRetry === true,
  })
  // The store would refuse the whole run.
  return stepReceiptSchema.parse(receipt)
}
