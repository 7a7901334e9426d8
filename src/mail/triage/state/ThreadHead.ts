import { usesMessageIdAsThreadId } from '../../../shared/node/mail/mailThreadIdentity.ts'
import type { EmailTriageRecord, TriageDisposition } from '../../../shared/records/emailTriage.ts'
import { threadKeywords } from '../judging/threadKeywords.ts'

/** What decides whether a thread needs a judgment, without its texts. */
export interface ThreadHead {
  threadId: string
  accountIdentity: string
  latestAt: string
  sourceRevision: string
  disposition: TriageDisposition | null
  classifiedRevision: string | null
  classifiedAt: string | null
  contextRevision: string
  /** Gmail names a thread after the message with which it began. */
  hasFirstMessage: boolean
  /** By which memories are chosen for it. */
  keywords: string[]
}

export function headOf(record: EmailTriageRecord): ThreadHead {
  const { thread, classification } = record
  const { classifiedRevision, classifiedAt, contextRevision } = record
  return {
    threadId: thread.threadId,
    accountIdentity: thread.accountIdentity,
    latestAt: thread.latestAt,
    sourceRevision: thread.sourceRevision,
    disposition: classification?.disposition ?? null,
    classifiedRevision,
    classifiedAt,
    contextRevision,
    hasFirstMessage: usesMessageIdAsThreadId(thread),
    keywords: threadKeywords([thread]),
  }
}

/** Whether its judgment is of the thread as it is now. */
export function isReviewed({
  disposition,
  classifiedRevision,
  sourceRevision,
}: Pick<ThreadHead, 'disposition' | 'classifiedRevision' | 'sourceRevision'>) {
  return disposition !== null && classifiedRevision === sourceRevision
}
