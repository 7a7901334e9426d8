/*
 * Merges copies of messages and threads, and recomputes what a thread derives from its messages.
 * `mergeMailThread` pairs messages by id, lets `mergeMailMessage` join each pair, and hands the
 * result to `withMessages`, which sorts, cuts and stamps it. The incoming copy wins, except where
 * the existing one holds more.
 */
import { compareTexts } from '../../shared/compareTexts.ts'
import {
  mailIncomingVersion,
  mailMessagesRevision,
} from '../../shared/node/mail/mailThreadIdentity.ts'
import type { MailMessage, MailThread } from '../../shared/records/emailTriage.ts'

const mostMessages = 500

/** Two copies of a message as one: a list gives only its beginning. */
export function mergeMailMessage(existing: MailMessage | undefined, incoming: MailMessage) {
  if (!existing) return incoming
  // `markdown` is taken out so that the spread below can't bring back the shorter copy.
  const { markdown: _, bodyStatus, ...message } = incoming
  const markdown = longer(existing.markdown, incoming.markdown)
  // Once a text was available, a later listing with a mere snippet can't lower the status.
  const status = existing.bodyStatus === 'available' ? existing.bodyStatus : bodyStatus
  const merged: MailMessage = {
    ...message,
    subject: incoming.subject || existing.subject,
    text: longer(existing.text, incoming.text) ?? '',
    ...(markdown !== undefined && { markdown }),
    ...(status && { bodyStatus: status }),
    resourceUri: incoming.resourceUri ?? existing.resourceUri ?? null,
    internetMessageId: incoming.internetMessageId ?? existing.internetMessageId ?? null,
  }
  return merged
}

export function mergeMailThread(
  existing: MailThread | undefined,
  incoming: MailThread,
): MailThread {
  const messages = new Map(existing?.messages.map((message) => [message.messageId, message]))
  for (const message of incoming.messages) {
    const { messageId } = message
    messages.set(messageId, mergeMailMessage(messages.get(messageId), message))
  }
  return withMessages(incoming, [...messages.values()])
}

/** The thread with other messages, and all that follows from them. */
export function withMessages(
  thread: Omit<MailThread, 'latestAt' | 'sourceRevision' | 'incomingVersion'>,
  given: readonly MailMessage[],
): MailThread {
  // Sorting comes before the cut, so the newest messages stay: of 501, the oldest one goes.
  const messages = given.toSorted(compareMessages).slice(-mostMessages)
  const latest = messages.at(-1)
  if (!latest) throw new Error('Mail grouping produced an empty thread')
  return {
    ...thread,
    messages,
    latestAt: latest.sentAt,
    sourceRevision: mailMessagesRevision(messages),
    incomingVersion: mailIncomingVersion(messages),
  }
}

function compareMessages(a: MailMessage, b: MailMessage) {
  // The id settles equal times, so the order, and the revision made from it, doesn't hang on the
  // order of arrival.
  return compareTexts(a.sentAt, b.sentAt) || compareTexts(a.messageId, b.messageId)
}

function longer(existing: string | undefined, incoming: string | undefined) {
  // At equal length the incoming text wins; a missing one counts as length 0.
  return (existing?.length ?? 0) > (incoming?.length ?? 0) ? existing : incoming
}
