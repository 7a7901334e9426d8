/*
 * Turns a thread into a small object for the prompt and measures its JSON in bytes. While that is
 * too large, it first shortens the texts, then keeps only the newest message, and at last falls
 * back to a minimal form. The result says whether something was cut and how many messages are left
 * out, so that the model can tell an excerpt from the whole.
 */
import type { MailAddress, MailMessage, MailThread } from '../../../shared/records/emailTriage.ts'
import { mailPromptBudget, trimEvidenceMiddle } from './promptBudget.ts'

const longestWhole = 8
const longestText = 6000
const shortestLimit = 128
const shownRecipients = 4

/** A thread as the model reads it: never more than its share of a prompt. */
export function threadEvidence(thread: MailThread) {
  const { messages } = thread
  // The first message shows how the thread began, and the seven newest where it stands.
  let shown = messages.length > longestWhole ? [messages[0]!, ...messages.slice(-7)] : messages
  let limit = longestText
  for (;;) {
    const evidence = showThread(thread, shown, limit)
    if (Buffer.byteLength(JSON.stringify(evidence)) <= mailPromptBudget.threadBytes) return evidence
    // The limit goes 6000, 3000, 1500, 750, 375, 187, 93. Only then are messages dropped, and the
    // last one is tried with 93 characters.
    if (limit > shortestLimit) limit = Math.floor(limit / 2)
    else if (shown.length > 1) shown = shown.slice(-1)
    else return shortestEvidence(thread)
  }
}

function showThread(thread: MailThread, shown: readonly MailMessage[], limit: number) {
  const { threadId, sourceRevision, subject, latestAt, complete, messages } = thread
  const omittedMessages = messages.length - shown.length
  return {
    threadId,
    sourceRevision,
    subject,
    latestAt,
    sourceComplete: complete,
    evidenceTruncated: omittedMessages > 0 || shown.some((message) => isCut(message, limit)),
    omittedMessages,
    messages: shown.map(({ messageId, sentAt, from, to, cc, text, ...message }) => ({
      messageId,
      sentAt,
      from: showPerson(from),
      to: to.slice(0, shownRecipients).map((person) => showPerson(person)),
      cc: cc.slice(0, shownRecipients).map((person) => showPerson(person)),
      incoming: message.incoming,
      unread: message.unread,
      bodyStatus: message.bodyStatus,
      text: trimEvidenceMiddle(text, limit),
    })),
  }
}

/**
 * Recipients and status are left out here, and even the subject is shortened, which no earlier
 * step does.
 */
function shortestEvidence({ threadId, sourceRevision, subject, latestAt, messages }: MailThread) {
  const { messageId, sentAt, from, text } = messages.at(-1)!
  return {
    threadId,
    sourceRevision,
    subject: trimEvidenceMiddle(subject, 256),
    latestAt,
    evidenceTruncated: true,
    omittedMessages: messages.length - 1,
    messages: [
      { messageId, sentAt, from: showPerson(from, 64), text: trimEvidenceMiddle(text, 128) },
    ],
  }
}

/**
 * Has to use the same limits as showThread and showPerson, or an excerpt would pass for the whole
 * text.
 */
function isCut({ text, from, to, cc }: MailMessage, limit: number) {
  return (
    text.length > limit ||
    to.length > shownRecipients ||
    cc.length > shownRecipients ||
    [from, ...to, ...cc].some(({ address, name }) => address.length > 320 || name.length > 300)
  )
}

function showPerson({ address, name }: MailAddress, longestName = 300) {
  return { address: trimEvidenceMiddle(address, 320), name: trimEvidenceMiddle(name, longestName) }
}
