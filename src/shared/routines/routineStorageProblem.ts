/*
 * Picks the words for storage that keeps routines from saving, by the reason alone. Damaged data
 * is left for the user to report and is not retried; other reasons allow an automatic retry and
 * differ only in whether disk space has to be freed.
 */
import type { RoutineProblem } from '../records/routineProgress.ts'
import type { RoutineStorageReason } from '../records/routineStorage.ts'

/** What the user reads while routines cannot save their work. */
export function routineStorageProblem(reason: RoutineStorageReason): RoutineProblem {
  if (reason === 'integrity') {
    return {
      code: 'integrity',
      summary: 'Routine storage needs recovery',
      resolution:
        'Your notes are still available. Report the problem; the saved routine data has been kept. To go on at once, restore a backup or reset tracking.',
      action: 'report-problem',
      automaticRetry: false,
    }
  }
  const isFull = reason === 'storage-full'
  // The reason becomes the problem's code unchanged. This type-checks only while each reason left
  // after the 'integrity' branch is also a code of RoutineProblem, so a new reason has to be known
  // there too.
  return {
    code: reason,
    summary: isFull ? 'Routines need more disk space' : 'Routines are waiting for local storage',
    resolution: isFull
      ? 'Free some disk space. Tavrin will resume automatically when storage is available.'
      : 'Your notes are still available. Tavrin will check again automatically.',
    action: 'check-storage',
    automaticRetry: true,
  }
}
