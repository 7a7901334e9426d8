/*
 * Joins what the store holds about the ids asked for: the accounts' open work, the heads of
 * reviews and the notes of completed recovery. Open work rules an id out, and a note counts only
 * where no review head was found.
 */
import type { CompletedRecovery } from '../../../shared/records/emailTriage.ts'
import type { EmailTriageStore } from './EmailTriageStore.ts'
import { isReviewed } from './ThreadHead.ts'

/** Of pieces of unfinished work, by their ids: those that are done, and still are. */
export async function findCompletedWork(
  store: Pick<EmailTriageStore, 'overview' | 'headsOfReviews'>,
  targetIds: readonly string[],
): Promise<Map<string, CompletedRecovery>> {
  const [{ accounts, completedRecovery }, reviews] = await Promise.all([
    store.overview(),
    store.headsOfReviews(targetIds),
  ])
  // Items whose retryMode is 'manual' are left out, so their ids can still be found completed; an
  // item without a retryMode counts as open.
  const open = new Set(
    Object.values(accounts)
      .flatMap(({ recovery }) => recovery)
      .filter(({ retryMode }) => retryMode !== 'manual')
      .map(({ id }) => id),
  )
  const found = new Map<string, CompletedRecovery>()
  for (const targetId of targetIds) {
    const review = reviews.get(targetId)
    const noted = completedRecovery[targetId]
    if (open.has(targetId)) continue
    if (review) {
      const { accountIdentity, threadId, sourceRevision, classifiedAt: completedAt } = review
      // New mail makes another judgment due.
      if (!accounts[accountIdentity] || !isReviewed(review) || !completedAt) continue
      found.set(targetId, {
        accountIdentity,
        completedAt,
        threadId,
        sourceRevision,
        disposition: 'reviewed',
      })
    } else if (noted && accounts[noted.accountIdentity] && noted.disposition !== 'reviewed') {
      // A note that says 'reviewed' doesn't count here, since there is no review head to check it
      // against.
      found.set(targetId, noted)
    }
  }
  return found
}
