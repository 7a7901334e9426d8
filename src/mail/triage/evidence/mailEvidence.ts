/*
 * Turns a triage record into evidence, either as a short text or as the fuller form for task
 * capture with segments and a source. Both forms draw on the same filter of messages, so what
 * wasn't read, is blank or is unavailable is quoted in neither. Both answer null when no message
 * is left, and callers drop the thread.
 */
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type { CaptureEvidence } from '../../../shared/records/captureEvidence.ts'
import type {
  EmailTriageRecord,
  MailAccount,
  MailMessage,
} from '../../../shared/records/emailTriage.ts'
import type { PictureEvidence } from '../../../shared/records/workingPicture.ts'

const longestText = 4000

type ReadThread = Pick<EmailTriageRecord, 'thread' | 'readMessageIds'>

/** What was read of a thread, in short; nothing when that is nothing. */
export function evidenceText(
  record: EmailTriageRecord,
  isWanted: (message: MailMessage) => boolean = () => true,
): PictureEvidence | null {
  const { threadId, accountId, subject, sourceRevision } = record.thread
  let text = ''
  for (const message of readMessages(record).filter(isWanted)) {
    const { sentAt, from } = message
    // The text is checked only after a message was added, and the overhang is cut below. With 3900
    // characters so far, a message of 500 makes 4400, cut to 4000; later messages are left out.
    text += `${text && '\n'}${sentAt} ${from.address}: ${message.text}`
    if (text.length >= longestText) break
  }
  if (!text) return null
  return {
    id: threadId,
    sourceId: accountId,
    kind: 'email',
    revision: sourceRevision,
    title: subject.slice(0, 500),
    text: text.slice(0, longestText),
  }
}

/** A thread in which task capture looks for tasks. */
export function captureEvidence(
  record: ReadThread,
  { provider }: Pick<MailAccount, 'provider'>,
): CaptureEvidence | null {
  const { threadId, subject, latestAt, messages, complete } = record.thread
  const read = readMessages(record)
  // Used twice, by index: in the body and in the context of each segment, so both name the writer
  // alike.
  const said = read.map(({ sentAt, from, incoming }) =>
    [sentAt, from.address, incoming ? '(incoming)' : '(sent by user)'].join(' '),
  )
  const body = read.map(({ text }, index) => `${said[index]}: ${text}`).join('\n\n')
  if (!body) return null
  const isRead = new Set(record.readMessageIds)
  // Every message counts here, not just the quoted ones. A blank message that was read doesn't
  // make the thread partial, though the body leaves it out.
  const isComplete =
    complete &&
    messages.every(
      ({ messageId, bodyStatus }) => isRead.has(messageId) && bodyStatus !== 'unavailable',
    )
  const coverage = isComplete
    ? 'complete'
    : 'partial; do not infer that a reply or delivery is absent'
  // The fingerprint depends on the thread id alone and stays the same when mails are added. Quote
  // and label are trimmed again after the cut, which may end in white space.
  return {
    content: `Thread coverage: ${coverage}.\n${body}`,
    contextComplete: isComplete,
    segments: read.map(({ sentAt, text, messageId, ...message }, index) => ({
      occurredAt: sentAt,
      content: text,
      speaker: { ...message.from, isUser: isSentByUser(message) },
      // Each message may come to another reader than its neighbours: it has to say who wrote it.
      context: `${said[index]}; message ${messageId}`,
    })),
    evidence: {
      sourceId: threadId,
      kind: 'email',
      occurredAt: latestAt,
      quote: read
        .map(({ text }) => text)
        .join('\n\n')
        .trim()
        .slice(0, 2000)
        .trim(),
      label: subject.trim().slice(0, 300).trim() || 'Reviewed email',
      fingerprint: sha256Hex(`email:${threadId}`),
      connectorId: provider,
      providerId: null,
      providerItemId: threadId,
      documentId: null,
      documentRevision: null,
    },
  }
}

/** A stranger can write the user's own address above a mail, and then it comes to the user alone. */
function isSentByUser({
  incoming,
  from,
  to,
  cc,
}: Pick<MailMessage, 'incoming' | 'from' | 'to' | 'cc'>) {
  // Needs one recipient besides the sender: a mail from an address to itself alone isn't taken as
  // the user's, even when it is not marked as incoming. Upper and lower case don't matter.
  const own = from.address.toLowerCase()
  return !incoming && [...to, ...cc].some(({ address }) => address.toLowerCase() !== own)
}

/**
 * Keeps the order of the thread, on which the indexes in `captureEvidence` rest.
 */
function readMessages({ thread, readMessageIds }: ReadThread) {
  const isRead = new Set(readMessageIds)
  return thread.messages.filter(
    ({ messageId, text, bodyStatus }) =>
      isRead.has(messageId) && text.trim() !== '' && bodyStatus !== 'unavailable',
  )
}
