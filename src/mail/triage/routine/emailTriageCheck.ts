/*
 * Decides whether the targets that a receipt calls completed are borne out by the triage store.
 * Each target is looked up as finished work first and then as the accountId of a mailbox that must
 * have been read far enough. Only if each one is proven, and there is at least one, is the result
 * verified; otherwise it needs recovery and still lists what was proven.
 */
import { dispatchScopeKey } from '../../../shared/node/supervision/dispatchScopeKey.ts'
import type { CompletionCheck } from '../../../supervision/completion/CompletionVerifier.ts'
import type { EmailTriageStore } from '../state/EmailTriageStore.ts'
import { findCompletedWork } from '../state/findCompletedWork.ts'
import { emailCollectionCurrent, historyKey } from '../state/mailCollection.ts'

/** A check is done when the mailboxes were read as far as it says, and each thread is judged. */
export function emailTriageCheck(
  store: Pick<EmailTriageStore, 'overview' | 'headsOfReviews' | 'readDigest'>,
): CompletionCheck {
  return {
    async verify({ receipt, occurrence }) {
      const { completedTargetIds, startedAt } = receipt
      const { historyRange, requestedProfile: runProfile } = occurrence
      const [{ accounts, historyRanges }, completed] = await Promise.all([
        store.overview(),
        findCompletedWork(store, completedTargetIds),
      ])
      const targets: string[] = []
      const evidence: unknown[] = []
      // Adds to both lists at once, so a target and its evidence share the same index.
      const prove = (targetId: string, ...proof: unknown[]) => {
        targets.push(targetId)
        evidence.push(proof)
      }
      for (const targetId of completedTargetIds) {
        const done = completed.get(targetId)
        if (done) {
          prove(targetId, targetId, done)
          continue
        }
        const [accountIdentity, account] =
          Object.entries(accounts).find(([, { accountId }]) => accountId === targetId) ?? []
        if (!accountIdentity || account?.state !== 'ready') continue
        const range = historyRange && historyRanges[historyKey(accountIdentity, historyRange)]
        // For a history range only that range's own progress counts. A recent check of the mailbox
        // proves nothing about older mail.
        if (historyRange) {
          if (range?.completedAt && range.cursor === null) {
            prove(targetId, accountIdentity, account, range)
          }
          continue
        }
        if (account.cursor !== null) continue
        const { lastCompletedAt } = account
        const isNew = lastCompletedAt && Date.parse(lastCompletedAt) >= Date.parse(startedAt)
        const operation = dispatchScopeKey(occurrence)
        // A check that ended at or after the start of this run is enough. An older one counts only
        // if the run has a profile and emailCollectionCurrent accepts it for this operation.
        const isProven =
          isNew ||
          (runProfile &&
            (await emailCollectionCurrent(store, {
              operation,
              accountIdentity,
              runProfile,
              historyRange,
            })))
        if (isProven) prove(targetId, accountIdentity, account, null)
      }
      // Each pass of the loop proves its target at most once, so equal lengths mean that none was
      // passed over.
      const isDone = targets.length > 0 && targets.length === completedTargetIds.length
      return { status: isDone ? 'verified' : 'needs-recovery', evidence, targets }
    },
  }
}
