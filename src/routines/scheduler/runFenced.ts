import { randomUUID } from 'node:crypto'
import type { DispatchInterruption } from '../../shared/node/routineStore/dispatchInterruption.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { BuiltInRoutines } from '../../shared/routines/BuiltInRoutines.ts'
import { executionBudgetMs } from '../../shared/routines/executionBudget.ts'
import { routineProblem } from '../../shared/routines/routineProblem.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { StopReason } from '../RoutineExecution.ts'
import type { Interruptions } from './Interruptions.ts'
import type { Turn } from './Turn.ts'

interface Needs {
  clock: SystemClock
  interruptions: Interruptions
}

/** How long stopped work may take to end by itself. */
const graceMs = 2000

/**
 * Gives the work of a turn its time and not more. Whatever it does, also when it hangs or answers
 * late, the run is left in the store as ended or waiting, and the next one can begin. Answers it.
 */
export async function runFenced(
  turn: Turn,
  work: () => Promise<RoutineOccurrence>,
  { clock, interruptions }: Needs,
): Promise<RoutineOccurrence | null> {
  const budgetMs = executionBudgetMs(turn.occurrence, BuiltInRoutines)
  const endBudget = clock.after(budgetMs, () => turn.stop('timeout'))
  let endGrace = () => {}
  const outOfPatience = new Promise<'stopped'>((resolve) => {
    turn.signal.addEventListener('abort', () => {
      endGrace = clock.after(graceMs, () => resolve('stopped'))
    })
  })
  let failures: DispatchInterruption['failures']
  try {
    turn.signal.throwIfAborted()
    const result = await Promise.race([work(), outOfPatience])
    if (result !== 'stopped' && !turn.stopReason) return result
  } catch (failure) {
    if (!turn.stopReason) failures = failuresOf(turn.occurrence, failure)
  } finally {
    endBudget()
    endGrace()
    turn.end()
  }
  return saveStop(turn, failures, { clock, interruptions })
}

async function saveStop(
  turn: Turn,
  failures: DispatchInterruption['failures'],
  { clock, interruptions }: Needs,
) {
  const { occurrenceId, workspaceId, generation = 0, dispatch } = turn.occurrence
  let reason: StopReason | null
  let saved: RoutineOccurrence | null
  do {
    reason = turn.stopReason
    saved = await interruptions.save({
      occurrenceId,
      workspaceId,
      generation,
      turn: dispatch?.turn ?? 0,
      stoppedAt: clock.now().toISOString(),
      fenceToken: randomUUID(),
      ...(reason ? { reason } : { reason: 'dispatch-failed', failures }),
    })
    // The user may stop it for good while another stop is being saved.
  } while (turn.stopReason !== reason)
  return saved
}

/** A failure that nobody foresaw: what was going on is only partly known, so recovery looks at it. */
function failuresOf({ routineIds, ...run }: RoutineOccurrence, failure: unknown) {
  const providerId = (run.requestedProfile ?? run.effectiveProfile)?.providerId ?? 'anthropic'
  const problems = routineIds.map((routineId) => {
    const problem = routineProblem(routineId, failure, { retryable: true, providerId })
    const mayPass = problem.code === 'unknown' || problem.code === 'interrupted'
    return [routineId, mayPass ? { ...problem, automaticRetry: true } : problem]
  })
  return Object.fromEntries(problems) as NonNullable<DispatchInterruption['failures']>
}
