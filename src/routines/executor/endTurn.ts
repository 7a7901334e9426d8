/*
 * Closes a turn by turning its end into the saved state of the run. A waiting run goes back to the
 * queue with its progress kept, while an ended run is verified and gets its completion time. Both
 * are then saved, recorded as an attempt and announced, in that order. Diagnostics are sent only
 * for ended runs.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { receiptsWithProblems, routineOfStep } from '../../shared/routines/stepReceipts.ts'
import type { OngoingRun } from './OngoingRun.ts'
import type { TurnEnd } from './TurnEnd.ts'

/** Saves the run as the turn leaves it, with what is left of its claims once they are verified. */
export async function endTurn(ongoing: OngoingRun, end: TurnEnd): Promise<RoutineOccurrence> {
  const { works } = ongoing
  // Reports still being saved must be through first, or an older progress could land after the
  // final state.
  await ongoing.settleReports()
  if (end.state === 'queued') {
    ongoing.change(waitingRun(ongoing, end))
  } else {
    const completedAt = ongoing.now().toISOString()
    // The end is spread over the run, so its state, attention and message win before the claims
    // are verified.
    const run = await works.verifyAttempt({ ...ongoing.run, ...end, completedAt })
    ongoing.change({ ...run, stepReceipts: receiptsWithProblems(run) })
  }
  await ongoing.save()
  await works.recordAttempt(ongoing.run)
  ongoing.announceEnd()
  if (end.state !== 'queued') tellResults(ongoing.run)
  return ongoing.run
}

function waitingRun(
  ongoing: OngoingRun,
  { reached, ...end }: Extract<TurnEnd, { state: 'queued' }>,
): Partial<RoutineOccurrence> {
  // Later spreads win: defaults, then the saved progress, then what this turn reached. With 2 of 5
  // saved and no new figures, 2 of 5 stays, and only phase, message and time change.
  const { progress } = ongoing.run
  return {
    ...end,
    completedAt: null,
    attention: 'none',
    ...((progress || reached) && {
      progress: {
        completed: 0,
        total: 0,
        currentStep: 'Routine',
        ...progress,
        ...reached,
        phase: 'queued',
        message: cutText(end.message, 500),
        checkpointAt: ongoing.now().toISOString(),
      },
    }),
  }
}

const events = {
  failed: 'routine.failed',
  partial: 'routine.issue',
  blocked: 'routine.issue',
  completed: 'routine.result',
} as const

function tellResults(run: RoutineOccurrence) {
  for (const receipt of run.stepReceipts) {
    const { outcome, issueCode, problem, retryable } = receipt
    // These two outcomes have no event name in the table above.
    if (outcome === 'cancelled' || outcome === 'skipped') continue
    diagnostics.emit(events[outcome], {
      routineId: routineOfStep(run, receipt.stepId),
      outcome,
      retryable,
      failedTargets: receipt.failedTargetIds.length,
      completedTargets: receipt.completedTargetIds.length,
      ...(issueCode && { issueCode }),
      ...(problem && {
        problemCode: problem.code,
        recoveryAction: problem.action,
        automaticRetry: problem.automaticRetry,
      }),
    })
  }
}
