/*
 * Joins a stored thread with its account: access and record are fetched side by side and matched
 * by mailbox identity, and the record passes through `settleDraftSave` before it goes out.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { mailAccountIdentity } from '../../shared/node/mail/mailThreadIdentity.ts'
import type { EmailThreadDetail } from '../../shared/records/emailTriage.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { type FindDraftSave, settleDraftSave } from './drafts/settleDraftSave.ts'
import type { TriageContext } from './TriageContext.ts'

/** A stored thread, as long as its mailbox may be read through this AI; without one, the selected AI. */
export async function findThread(
  { store, source }: Pick<TriageContext, 'store' | 'source'>,
  findDraftSave: FindDraftSave,
  { threadId, runProfile }: { threadId: string; runProfile?: RunProfile },
): Promise<EmailThreadDetail> {
  const [{ accounts }, record] = await Promise.all([
    source.access(runProfile),
    store.record(threadId),
  ])
  const account = accounts.find(
    (each) => mailAccountIdentity(each) === record?.thread.accountIdentity,
  )
  // An unknown thread and a closed mailbox give the same error, so the caller can't tell them
  // apart.
  if (!record || !account) {
    const message = 'This email is outside current account access.'
    throw new ProductError('policy-blocked', message)
  }
  // Comes after the access check, so nothing is settled for a refused thread.
  return { account, record: await settleDraftSave(store, record, findDraftSave) }
}
