import type {
  EmailTriageFile,
  EmailTriageRecord,
  MailThread,
} from '../../../shared/records/emailTriage.ts'
import { mergeMailThread } from '../../threads/mergeMailThread.ts'
import { readOf } from './consolidateTriageRecords.ts'

/** A thread of which nothing is known but its mail. */
const unjudged: Omit<EmailTriageRecord, 'thread'> = {
  classification: null,
  classifiedRevision: null,
  classifiedAt: null,
  contextRevision: '',
  readMessageIds: [],
  dismissedThrough: null,
  draft: null,
}

/** Puts what was found of a thread to what is stored under its id, and answers the whole. */
export function keepFoundThread(
  records: EmailTriageFile['records'],
  found: MailThread,
  newlyRead: Iterable<string>,
) {
  const stored = records[found.threadId]
  const thread = mergeMailThread(stored?.thread, found)
  const read = new Set([...(stored?.readMessageIds ?? []), ...newlyRead])
  records[found.threadId] = {
    ...(stored ?? unjudged),
    thread,
    readMessageIds: readOf(thread, read),
  }
  return thread
}
