import type { RoutineId } from '../../../shared/records/routines.ts'
import { accountTargetRange } from '../../../shared/routines/calendarTargets.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** The last run of a routine that was about a date; null while runs can't be looked up. */
export async function findLatestRun(
  { services, manifest }: WorkspaceOpening,
  routineId: RoutineId,
  localDate: string,
) {
  const { client, gates } = services.routines ?? {}
  if (!client || gates?.storage.read().state !== 'ready') return null
  // Also runs that the user has cleared from the list have made briefings.
  const { items } = await client.store.query({ routineIds: [routineId], limit: 50 })
  const isOfDate = (target: string) => (accountTargetRange(target)?.[0] ?? target) === localDate
  const run = items.find(
    ({ workspaceId, targetIds }) =>
      workspaceId === manifest.workspaceId && (targetIds.length === 0 || targetIds.some(isOfDate)),
  )
  return run ? { occurrenceId: run.occurrenceId, state: run.state } : null
}
