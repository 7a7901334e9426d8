/*
 * Turns the loose fields that a connector gives for one message into a `FoundMessage`. The caller
 * has already settled the ids, the account and the raw sender; the rest is looked up here, first
 * among the plain fields and then, for date, recipients, subject and thread, in the headers of
 * `payload`. The time decides first: without a usable one there is no message at all. The body is
 * handed on as extracted, since its conversion to text comes later.
 */
import { asMap } from '../../shared/asMap.ts'
import { isRecordableInstant } from '../../shared/errors/latestTimestamp.ts'
import type { MailAccount, MailAddress, MailMessage } from '../../shared/records/emailTriage.ts'
import { extractMailBody, firstText, headerValue, type MailBody } from './extractMailBody.ts'
import { mailWebLink } from './mailWebLink.ts'
import { parseMailAddresses } from './parseMailAddresses.ts'

/** A message as a connector tells it, before its text is converted. */
export interface FoundMessage {
  message: Omit<MailMessage, 'text' | 'markdown' | 'bodyStatus'>
  body: MailBody
  /** Missing where the connector gives messages without their threads. */
  threadId: string | undefined
  /** The thread, else the message that this one answers, else itself. */
  groupingKey: string
  webLink: string | null
}

interface Known {
  messageId: string
  threadId: string | undefined
  resourceUri: string | undefined
  internetMessageId: string | undefined
  /**
   * Kept raw, because `unknownSender` still searches it for a name when no address can be parsed
   * from it.
   */
  sender: unknown
  account: MailAccount
  isGmailRead: boolean
}

const longestSubject = 2000
const longestName = 300

export function readMailMessage(
  fields: Record<string, unknown>,
  known: Known,
): FoundMessage | undefined {
  const { messageId, threadId, resourceUri, internetMessageId, account } = known
  const headers = asMap(fields.payload)?.headers
  const header = (name: string) => headerValue(headers, name)
  const sentAt = timeOf(fields, header('date'))
  if (!sentAt) return
  // The first parsed address counts as the sender; the fallback keeps `from` filled, which the
  // `incoming` comparison below relies on.
  const from = parseMailAddresses(known.sender)[0] ?? unknownSender(known.sender)
  const { toRecipients, recipients, to, ccRecipients, cc, labelIds } = fields
  const isLabelledUnread = Array.isArray(labelIds) && labelIds.includes('UNREAD')
  const subject = typeof fields.subject === 'string' ? fields.subject : header('subject')
  return {
    message: {
      messageId,
      sentAt,
      from,
      to: parseMailAddresses(toRecipients ?? recipients ?? to ?? header('to')),
      cc: parseMailAddresses(ccRecipients ?? cc ?? header('cc')),
      subject: (firstText(subject) ?? '').slice(0, longestSubject),
      resourceUri: resourceUri ?? null,
      internetMessageId: internetMessageId ?? null,
      incoming: from.address.toLowerCase() !== account.address.toLowerCase(),
      unread: fields.isRead === false || fields.unread === true || isLabelledUnread,
    },
    body: extractMailBody(fields, known.isGmailRead),
    threadId,
    groupingKey: threadId ?? firstText(fields.inReplyTo, header('in-reply-to')) ?? messageId,
    webLink:
      [fields.webLink, fields.webUrl, fields.url].map(mailWebLink).find((link) => link !== null) ??
      null,
  }
}

/**
 * Servers write colleagues without an address, and bounces without a sender. Such mail counts, too: the
 * address is one that nobody can have.
 */
function unknownSender(sender: unknown): MailAddress {
  const { emailAddress, name, address } = asMap(sender) ?? {}
  // A nested `emailAddress` object wins over `name` and `address` beside it.
  const words = asMap(emailAddress) ?? { name, address }
  const text = firstText(sender, words.name, words.address) ?? ''
  return { address: 'unknown@sender.invalid', name: text.slice(0, longestName) }
}

function timeOf(fields: Record<string, unknown>, dateHeader: unknown) {
  const { receivedDateTime, sentDateTime, internalDate, date, sentAt } = fields
  for (const given of [receivedDateTime, sentDateTime, internalDate, date, sentAt, dateHeader]) {
    if (typeof given !== 'string' && typeof given !== 'number') continue
    // Twelve or more digits are read as milliseconds since 1970, as text or as a number:
    // '1700000000000' becomes 2023-11-14T22:13:20.000Z. Anything else goes through `Date.parse`.
    // The first value that gives a recordable instant wins.
    const instant = /^\d{12,}$/.test(`${given}`) ? Number(given) : Date.parse(`${given}`)
    if (isRecordableInstant(instant)) return new Date(instant).toISOString()
  }
}
