import type { RoutineOccurrence } from '../../records/routineOccurrence.ts'
import { sha256Hex } from '../sha256Hex.ts'

/** Identity of a run in the measurements of its dispatches. */
export function dispatchScopeKey({
  workspaceId,
  occurrenceId,
  generation = 0,
}: Pick<RoutineOccurrence, 'workspaceId' | 'occurrenceId' | 'generation'>) {
  return sha256Hex(JSON.stringify([workspaceId, occurrenceId, generation]))
}
