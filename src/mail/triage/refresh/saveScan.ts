/*
 * Turns the result of a mailbox scan into changes of the stored triage and into a list of what is
 * still to do. saveScannedThreads changes the given records in place: it first drops or empties
 * threads that are gone, then merges in the found ones. unfinishedScan changes nothing and answers
 * recovery items for refused reads and for a search that has not reached its end.
 */
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { mergeSourceFailures, type SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import { isSameJson } from '../../../shared/isSameJson.ts'
import { adoptKnownThreadId } from '../../../shared/node/mail/mailThreadIdentity.ts'
import type {
  EmailRecoveryItem,
  EmailTriageFile,
  MailThread,
} from '../../../shared/records/emailTriage.ts'
import type { MailScanResult } from '../../MailSource.ts'
import { sameProviderId, targetMatchesThread } from '../../threads/readTargets.ts'
import { ThreadIndex } from '../../threads/ThreadIndex.ts'
import { keepFoundThread } from '../state/keepFoundThread.ts'
import { emailRecoveryItem } from '../state/recoveryItems.ts'

/** Puts what a scan has found to the stored threads, which were selected by it. */
export function saveScannedThreads(
  records: EmailTriageFile['records'],
  accountIdentity: string,
  {
    threads,
    readMessageIds,
    retiredTargets,
  }: Pick<MailScanResult, 'threads' | 'readMessageIds' | 'retiredTargets'>,
) {
  // Retired threads go first, so that the index below no longer knows the deleted ones. A thread
  // with a draft stays, but loses its judgment.
  for (const [threadId, record] of Object.entries(records)) {
    if (!isRetired(record.thread, retiredTargets)) continue
    // What the user has written is kept, whatever becomes of the mail.
    if (record.draft) records[threadId] = { ...record, ...unjudged }
    else delete records[threadId]
  }
  const known = new ThreadIndex(Object.values(records).map(({ thread }) => thread))
  for (const found of threads) {
    if (found.accountIdentity !== accountIdentity) {
      throw new ProductError('policy-blocked', 'Mail source returned another account.')
    }
    const thread = adoptKnownThreadId(found, known.copiesOf(found))
    // The kept thread goes into the index at once, so a later thread of the same scan is compared
    // with it too.
    known.add(keepFoundThread(records, thread, readMessageIds))
  }
}

const unjudged = { classification: null, classifiedRevision: null, classifiedAt: null }

/** Nothing of the thread is mail any more. */
function isRetired(thread: MailThread, retired: MailScanResult['retiredTargets']) {
  const own = retired.filter((target) => targetMatchesThread(target, thread))
  // A target that names the thread itself retires it whole, whichever messages it lists.
  if (own.some(({ providerThreadId }) => providerThreadId === thread.providerThreadId)) return true
  // Otherwise each message must be gone. With m1 retired, a thread of m1 and m2 stays; with both
  // it goes. Without any matching target, an empty thread would pass the test below, hence the
  // check of the length.
  const gone = own.flatMap(({ messageIds }) => messageIds)
  return (
    own.length > 0 &&
    thread.messages.every(({ messageId }) => gone.some((id) => sameProviderId(id, messageId)))
  )
}

interface ScanWork {
  accountIdentity: string
  threads: readonly MailThread[]
  /** It looked for new mail, and not only for single ones. */
  isSearch: boolean
  isComplete: boolean
}

/** What a scan has left to do. */
export function unfinishedScan(
  { unfinishedReads, failures = [], cursor, discoveryPerformed }: MailScanResult,
  { accountIdentity, threads, isSearch, isComplete }: ScanWork,
): EmailRecoveryItem[] {
  const reads = unfinishedReads.map(({ target, failure }) => {
    const thread = threads.find((thread) => targetMatchesThread(target, thread))
    const threadId = thread?.threadId ?? null
    // The thread may not be stored yet. The target is kept along with the ID, so the read can be
    // repeated even when that is null.
    return emailRecoveryItem(accountIdentity, 'read', failure, { threadId, target })
  })
  const own = [...failures]
  // A refused read already has its own item, so its failure is taken out of the scan's list, once
  // per read. Two equal failures and one such read leave one for the scan.
  for (const { failure } of unfinishedReads) {
    const place = own.findIndex((other) => isSameJson(other, failure))
    if (place >= 0) own.splice(place, 1)
  }
  // An unfinished search must not vanish silently. When no failure explains it, one is made up: it
  // goes on if there is a cursor or the search never began, and is incomplete otherwise.
  if (isSearch && !isComplete && own.length === 0) {
    const goesOn = cursor !== null || discoveryPerformed === false
    own.push(goesOn ? searchGoesOn : searchIncomplete)
  }
  const scans = mergeSourceFailures(own).map((failure) =>
    emailRecoveryItem(accountIdentity, 'scan', failure),
  )
  // Items with the same ID become one, and the last of them counts.
  return [...new Map([...reads, ...scans].map((item) => [item.id, item])).values()]
}

export const searchIncomplete: SourceFailure = { stage: 'scan', code: 'incomplete', count: 1 }
const searchGoesOn: SourceFailure = { ...searchIncomplete, issue: 'batch-incomplete' }
