import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type { MailReadTarget, MailThread } from '../../shared/records/emailTriage.ts'
import type { KnownThread, MailRequest, UnfinishedMailRead } from '../MailSource.ts'
import type { MailBodies } from '../threads/MailBodies.ts'

/** What to read in one go. */
export interface ReadingRequest extends MailRequest {
  targets: readonly MailReadTarget[]
  known: readonly KnownThread[]
  readOnceMessageIds?: readonly string[]
  bodies: MailBodies
}

/** What came of it. */
export interface MailReading {
  threads: MailThread[]
  readMessageIds: string[]
  retiredTargets: MailReadTarget[]
  unfinishedReads: UnfinishedMailRead[]
  /** Of the runs themselves. */
  failure?: SourceFailure
}

export const notRead: SourceFailure = { stage: 'read', code: 'incomplete', count: 1 }

/** The mailbox has given the message, but no text of it: it may have none. */
export const withoutText: SourceFailure = { ...notRead, issue: 'missing-item' }
