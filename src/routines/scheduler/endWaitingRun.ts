import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { Scheduling } from './Scheduling.ts'

/** Records why a run that has not begun will not. Answers nothing, which is what is left to run. */
export async function endWaitingRun(
  { store, clock, recovery, announce }: Scheduling,
  run: RoutineOccurrence,
  state: 'cancelled' | 'skipped',
  message: string,
) {
  const completedAt = clock.now().toISOString()
  const ended: RoutineOccurrence = { ...run, state, completedAt, attention: 'none', message }
  await store.recordOccurrence(ended)
  if (state === 'skipped') await recovery.releaseSkippedAdmission(ended)
  announce(ended)
  return undefined
}
