/*
 * Builds mail messages, threads, triage records and reply drafts with fixed defaults for tests.
 * The pieces nest: messages go into a thread and a thread goes into a triage record, so a test can
 * begin at the level it cares about. Messages, records and drafts spread the test's fields last,
 * so a given field wins over the default. A thread takes its messages and account instead.
 */
import { withMessages } from '../../src/mail/threads/mergeMailThread.ts'
import { mailAccountIdentity } from '../../src/shared/node/mail/mailThreadIdentity.ts'
import { sha256Hex } from '../../src/shared/node/sha256Hex.ts'
import type {
  EmailTriageRecord,
  MailAccount,
  MailMessage,
  MailThread,
  ReplyDraft,
} from '../../src/shared/records/emailTriage.ts'

export const mailAccount: MailAccount = {
  accountId: 'gmail-1',
  address: 'anna.berg@birkholm.example',
  provider: 'gmail',
  canSaveDraft: true,
}

/** A mail from Ben, unless something else is said. */
export function makeMailMessage(messageId: string, fields: Partial<MailMessage> = {}): MailMessage {
  return {
    messageId,
    sentAt: '2030-05-01T08:00:00Z',
    subject: 'Odense plan',
    from: { address: 'ben@ortiz-architects.example', name: 'Ben Ortiz' },
    to: [{ address: mailAccount.address, name: 'Anna Berg' }],
    cc: [],
    text: `Text of ${messageId}`,
    bodyStatus: 'available',
    incoming: true,
    unread: true,
    ...fields,
  }
}

/** With a single message, unless several are given. */
export function makeMailThread(
  id: string,
  messages: readonly MailMessage[] = [makeMailMessage(`${id}-1`)],
  account = mailAccount,
): MailThread {
  // The identity goes into the hash with the id, so threads with the same provider id stay apart
  // when the identities of their accounts differ.
  const accountIdentity = mailAccountIdentity(account)
  // The skeleton holds no messages, as `withMessages` gets them separately. The subject comes from
  // the first message, so an empty list throws here. `as never` switches off the type check, so a
  // field that becomes required is not reported at this place.
  return withMessages(
    {
      threadId: sha256Hex(`${accountIdentity}:${id}`),
      accountIdentity,
      accountId: account.accountId,
      providerThreadId: id,
      messages: [],
      subject: messages[0]!.subject,
      openUrl: null,
      complete: true,
    } as never,
    messages,
  )
}

/** As it is when nobody has judged it yet, although its mail was read. */
export function makeTriageRecord(
  thread: MailThread,
  fields: Partial<EmailTriageRecord> = {},
): EmailTriageRecord {
  return {
    thread,
    classification: null,
    classifiedRevision: null,
    classifiedAt: null,
    contextRevision: '',
    readMessageIds: thread.messages.map(({ messageId }) => messageId),
    dismissedThrough: null,
    draft: null,
    ...fields,
  }
}

export function makeReplyDraft(body: string, fields: Partial<ReplyDraft> = {}): ReplyDraft {
  // The revision follows the `body` argument: 'Yes' gives 'revision of Yes', and two drafts with
  // the same words share it. A body given through `fields` leaves the revision as it was.
  return {
    revision: `revision of ${body}`,
    body,
    mode: 'reply',
    to: [],
    cc: [],
    sourceRevision: 'source',
    updatedAt: '2030-05-01T08:00:00Z',
    saveState: 'local',
    mailboxDraftId: null,
    mailboxRevision: null,
    operationId: null,
    operationRevision: null,
    ...fields,
  }
}
