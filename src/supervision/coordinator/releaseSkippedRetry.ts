import { canGoOn } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { episodeOf } from '../recovery/RecoveryBooks.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

/**
 * Marks the works of a retry that was skipped before it began: the next plan for them is another one,
 * which is queued anew. Answers whether there were any.
 */
export async function releaseSkippedRetry(context: RecoveryContext, run: RoutineOccurrence) {
  const { store } = context
  const { occurrenceId, retry, dispatch } = run
  const hasBegun = run.startedAt !== null || dispatch?.startedAt || run.stepReceipts.length > 0
  if (run.state !== 'skipped' || hasBegun) return false
  let isReleased = false
  for (const workId of retry?.supervision?.workIds ?? []) {
    const work = await store.readSupervision('work', workId)
    const episode = work && (await episodeOf(context, work))
    if (!work || !episode || !canGoOn(work)) continue
    if (work.checkpoint.retiredAdmission === occurrenceId) continue
    const isSaved = await store.commitSupervision({
      work: {
        ...work,
        revision: work.revision + 1,
        checkpoint: { ...work.checkpoint, retiredAdmission: occurrenceId },
      },
      expectedRevisions: {
        [`work:${workId}`]: work.revision,
        [`episode:${episode.id}`]: episode.revision,
      },
    })
    isReleased ||= isSaved
  }
  return isReleased
}
