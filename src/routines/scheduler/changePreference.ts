import type { RoutineId, RoutinePreferencePatch } from '../../shared/records/routines.ts'
import { needsReadmission } from '../../shared/routines/occurrenceAdmission.ts'
import type { Scheduling } from './Scheduling.ts'

/** Changes the settings of a routine, and ends those of its runs that they no longer allow. */
export async function changePreference(
  { workspaceId, store, settings, turns, announce, queue }: Scheduling,
  routineId: RoutineId,
  patch: RoutinePreferencePatch,
) {
  const active = await store.activeOccurrences(workspaceId)
  const { previous, current } = await settings.change(routineId, patch)
  for (const run of active) {
    if (!needsReadmission(run, previous ?? undefined, current)) continue
    const turn = turns.get(run.occurrenceId)
    turn?.stop('user-cancelled')
    // The store has ended those that were waiting.
    const ended = turn ? null : await store.occurrence(run.occurrenceId)
    if (ended) announce(ended)
  }
  queue.requestPass()
  return current
}
