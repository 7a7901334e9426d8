import type { RoutineId, RoutinePreferenceChange } from '../../shared/records/routines.ts'
import { needsReadmission } from '../../shared/routines/occurrenceAdmission.ts'
import type { Scheduling } from './Scheduling.ts'
import { takeOver } from './takeOver.ts'

/**
 * Changes the settings of a routine, and ends those of its runs that they no longer allow. Another AI
 * takes over what is left to do.
 */
export async function changePreference(
  scheduling: Scheduling,
  routineId: RoutineId,
  change: Omit<RoutinePreferenceChange, 'defaults'>,
) {
  const { workspaceId, store, settings, turns, announce, queue, faults } = scheduling
  const active = await store.activeOccurrences(workspaceId)
  const told = await openIssues(scheduling, routineId)
  const { previous, current } = await settings.change(routineId, change)
  const ended = active.filter((run) => needsReadmission(run, previous ?? undefined, current))
  for (const { occurrenceId } of ended) {
    const turn = turns.get(occurrenceId)
    turn?.stop('user-cancelled')
    // The store has ended those that were waiting.
    const run = turn ? null : await store.occurrence(occurrenceId)
    if (run) announce(run)
  }
  if (!current.adaptiveRefresh) stopRefreshes(scheduling, routineId)
  await faults.apart(`settings:${routineId}`, async () => {
    const open = new Set((await openIssues(scheduling, routineId)).map(({ id }) => id))
    const gone = told.filter(({ id }) => !open.has(id))
    await takeOver(scheduling, current, ended, gone)
  })
  queue.requestPass()
  return current
}

/** Those that nobody asked for but the window. What only waits of them ends in the next pass. */
function stopRefreshes({ turns }: Scheduling, routineId: RoutineId) {
  for (const turn of turns.values()) {
    const { routineIds, demand } = turn.occurrence
    if (demand?.kind === 'freshness' && routineIds.includes(routineId)) turn.stop('user-cancelled')
  }
}

async function openIssues({ workspaceId, store }: Scheduling, routineId: RoutineId) {
  const issues = await store.issues(workspaceId)
  return issues.filter((issue) => issue.routineId === routineId)
}
