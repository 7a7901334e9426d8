import { ProductError } from '../../shared/errors/ProductError.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { headTime } from '../runs/resultHeads.ts'
import type { SnapshotRecords } from './SnapshotRecords.ts'

/** Throws when the latest results of a snapshot aren't what its runs say: nothing could be saved. */
export function assertResultHeads(snapshot: SnapshotRecords) {
  const workspaceId = snapshot.value('workspaceId')
  if (workspaceId === undefined) return
  for (const order of ['result', 'scheduled'] as const) {
    const list = snapshot.value(`result-heads:${order}:${workspaceId}`)
    const isSound = list?.heads.every(({ occurrenceId, routineId, time }) => {
      const run = snapshot.run(occurrenceId)
      // One that was damaged beyond repair leaves the list with the restore.
      if (!run) return true
      return (
        snapshot.runs.get(occurrenceId)?.excluded === 0 &&
        !isActiveOccurrence(run) &&
        run.routineIds.includes(routineId) &&
        headTime(order, run) === time
      )
    })
    if (isSound) continue
    throw new ProductError(
      'validation-failed',
      'Routine snapshot result metadata is incomplete or inconsistent.',
    )
  }
}
