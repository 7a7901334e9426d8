import { compareTexts } from '../../shared/compareTexts.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { findRecords } from './findRecords.ts'

/** The states of work that something is still to be done for. */
export const unfinishedStates = [
  'pending',
  'active',
  'waiting',
  'reconcile',
] satisfies WorkRecord['state'][]

/** The unfinished work of a workspace, what may go on first at the front. */
export function pendingWork(
  database: RoutineDatabase,
  workspaceId: string,
  state?: string,
): WorkRecord[] {
  if (state !== undefined && state !== 'reconcile') {
    throw new ProductError('validation-failed', 'Invalid pending work state.')
  }
  // They come by their ids, which also decide between equal times.
  return findRecords(database, 'work', { workspaceId, state: state ?? unfinishedStates }).sort(
    (a, b) => compareTexts(a.nextEligibleAt, b.nextEligibleAt),
  )
}
