/*
 * Works out, without saving anything, what a run becomes once its turn was stopped. A cancel by
 * the user comes first, a run that has already settled only moves to a new turn, and a pause with
 * no unsettled routines puts the run back in the queue. Any other stop ends the run: a receipt is
 * built for each routine that its receipts don't prove, and whether there are such receipts
 * decides between failed and completed. The run passed in stays unchanged, as each path returns a
 * copy.
 */
import type { DispatchInterruption } from '../../shared/node/routineStore/dispatchInterruption.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type {
  ProblemSupervision,
  RoutineProblem,
  StepReceipt,
} from '../../shared/records/routineProgress.ts'
import type { RoutineId, RoutineState } from '../../shared/records/routines.ts'
import { isUnfinishedCaptureStep } from '../../shared/records/taskCapture.ts'
import { needsDecision } from '../../shared/routines/allowsAutomaticRetry.ts'
import { isRoutineProven, recoveringText } from '../../shared/routines/interruptedRuns.ts'
import { routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import { issueCodeForProblem } from '../../shared/routines/stepReceiptProblem.ts'
import {
  routineOfStep,
  substituteReceipt,
  withEarlierReceipts,
} from '../../shared/routines/stepReceipts.ts'

/**
 * A run after its turn was stopped: it waits for its next turn, or it has ended and leaves to
 * recovery what it hasn't done. Each stop ends the turn, so that it can't save anything any more.
 */
export function requeueInterruptedTurn(
  run: RoutineOccurrence,
  interruption: DispatchInterruption,
  unsettledRoutines: Set<RoutineId>,
): RoutineOccurrence {
  const { reason, stoppedAt } = interruption
  // The higher turn is what shuts out the stopped one: assertDispatchCurrent refuses a save whose
  // turn is below the stored one. A run stopped in turn 1 is stored with turn 2, so a late save
  // from turn 1 fails. A run without a dispatch counts as turn 0 and gets 1.
  const dispatch = {
    queuedAt: run.dispatch?.queuedAt ?? stoppedAt,
    startedAt: run.dispatch?.startedAt ?? run.startedAt,
    turn: (run.dispatch?.turn ?? 0) + 1,
  }
  if (reason === 'user-cancelled') {
    return {
      ...run,
      dispatch,
      state: 'cancelled',
      completedAt: stoppedAt,
      interruptionReason: reason,
      attention: 'none',
      message: 'Routine cancelled by the user.',
    }
  }
  // State, completion time and receipts stay as they were. This comes after the user's cancel,
  // which therefore replaces even a settled state.
  if (settledStates.has(run.state)) return { ...run, dispatch }
  // One unsettled routine is enough to keep a paused run out of the queue; it is then ended below,
  // and that routine's receipt asks for reconciling.
  if (isPause(reason) && !unsettledRoutines.size) {
    return {
      ...run,
      dispatch: { ...dispatch, queuedAt: stoppedAt },
      state: 'queued',
      completedAt: null,
      interruptionReason: reason,
      attention: 'none',
      message: 'Progress saved. Waiting to continue.',
    }
  }

  // The set gives a routine that is listed twice one receipt, and the empty array drops routines
  // that are proven.
  const unfinished = [...new Set(run.routineIds)].flatMap(
    (routineId) =>
      unfinishedReceipt(run, interruption, routineId, unsettledRoutines.has(routineId)) ?? [],
  )
  // Reasons other than a pause are all stored as 'runtime-cancelled'. A timeout can still be told
  // apart by the problem in the receipts.
  return {
    ...run,
    dispatch,
    completedAt: stoppedAt,
    interruptionReason: isPause(reason) ? reason : 'runtime-cancelled',
    stepReceipts: withEarlierReceipts(run.stepReceipts, unfinished),
    ...(unfinished.length
      ? {
          state: 'failed',
          attention: 'partial',
          message: 'Saved results are kept. Recovering unfinished work.',
        }
      : { state: 'completed', attention: 'none', message: 'Saved results verified.' }),
  }
}

const settledStates = new Set<RoutineState>([
  'completed',
  'partial',
  'failed',
  'cancelled',
  'skipped',
])

type PauseReason = 'foreground-requested' | 'setup-paused' | 'scheduler-stopped'

function isPause(reason: DispatchInterruption['reason']): reason is PauseReason {
  return ['foreground-requested', 'setup-paused', 'scheduler-stopped'].includes(reason)
}

/** What a routine has left undone; nothing when its receipts prove all its work. */
function unfinishedReceipt(
  run: RoutineOccurrence,
  { reason, stoppedAt, failures }: DispatchInterruption,
  routineId: RoutineId,
  isUnsettled: boolean,
): StepReceipt | null {
  const receipts = run.stepReceipts.filter(({ stepId }) => routineOfStep(run, stepId) === routineId)
  if (isRoutineProven(run, routineId, receipts)) return null

  // A step that neither completed nor was skipped takes precedence, even over a later capture step
  // that is unfinished.
  const last =
    receipts.findLast(({ outcome }) => outcome !== 'completed' && outcome !== 'skipped') ??
    receipts.findLast(isUnfinishedCaptureStep)
  // The cause is picked in this order: the step's own earlier problem if it outlasts the stop,
  // then the failure reported for this routine, then a general one for a timeout or an
  // interruption.
  const known = last?.problem && outlastsInterruption(last.problem) ? last.problem : null
  const failure = failures?.[routineId]
  const problem =
    known ??
    failure ??
    routineProblemForFailure(routineId, reason === 'timeout' ? reason : 'interrupted', true)
  const mayRetry =
    !isUnsettled && problem.automaticRetry !== false && !needsDecision.has(problem.code)

  // Left in, the old verification would be spread into the new receipt.
  const { verification: _, ...kept }: Partial<StepReceipt> = last ?? {}
  // The order of the fields matters: those above the spread are defaults for when no earlier step
  // was found, those below it replace what that step had said.
  return substituteReceipt({
    stepId: routineId,
    title: 'Unfinished routine',
    startedAt: run.startedAt ?? run.scheduledFor,
    failedTargetIds: run.retry?.targetIds ?? [],
    ...kept,
    outcome: 'partial',
    summary: known && last ? last.summary : recoveringText,
    completedAt: stoppedAt,
    counts: { ...kept.counts, ...(isUnsettled && { unverifiedEffects: 1 }) },
    issueCode:
      known && last ? last.issueCode : (issueCodeForProblem(failure) ?? 'runtime-unavailable'),
    retryable: mayRetry && (!known || last?.retryable === true),
    problem: known ?? {
      ...problem,
      automaticRetry: mayRetry,
      ...((isUnsettled || mayRetry || isSupervised(problem)) && {
        supervision: newSupervision(isUnsettled),
      }),
    },
  })
}

/** Whether a step had failed for a reason of its own before it was stopped. */
function outlastsInterruption(problem: RoutineProblem) {
  // A problem with none of these marks gives way to the one that describes the stop.
  const { supervision, automaticRetry, diagnostics, automaticRetryTargetIds, code } = problem
  return (
    supervision?.userActionRequired === true ||
    automaticRetry === false ||
    diagnostics !== undefined ||
    automaticRetryTargetIds !== undefined ||
    needsDecision.has(code)
  )
}

function isSupervised({ code }: RoutineProblem) {
  return code === 'permission-blocked' || code === 'integrity'
}

function newSupervision(isUnsettled: boolean): ProblemSupervision {
  return {
    incidentIds: [],
    status: isUnsettled ? 'reconcile' : 'recovering',
    userActionRequired: false,
    materialImpact: 'none',
  }
}
