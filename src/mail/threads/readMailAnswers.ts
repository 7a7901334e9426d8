import { asMap } from '../../shared/asMap.ts'
import type { MailAccount, MailReadTarget } from '../../shared/records/emailTriage.ts'
import { firstText, headerValue } from './extractMailBody.ts'
import { type FoundMessage, readMailMessage } from './readMailMessage.ts'
import { makeReadTarget } from './readTargets.ts'

/** What a connector has answered to one call, as its value. */
export interface MailAnswer {
  value: unknown
  /** The message that was asked for, where the answer doesn't name it. */
  resourceUri?: string
  /** The folder that was searched. */
  folderName?: string
}

/** All that lies in the answers, before it is joined to threads. */
interface FoundMail {
  /** The answers look like mail, if only like none. */
  recognized: boolean
  /** Where the list goes on. */
  cursor: string | null
  /** Each thread and message that is named, by its id, with what finds it. */
  seen: Map<string, MailReadTarget | undefined>
  messages: FoundMessage[]
  /** Messages that turned out to be drafts. */
  drafts: MailReadTarget[]
}

interface Place {
  depth: number
  threadId?: string
  resourceUri?: string
}

const mostLevels = 18

/** `isRead` when the answers are those of reads, whose drafts are no mail to care for. */
export function readMailAnswers(
  answers: readonly MailAnswer[],
  account: MailAccount,
  isRead: boolean,
): FoundMail {
  const found: FoundMail = {
    recognized: false,
    cursor: null,
    seen: new Map(),
    messages: [],
    drafts: [],
  }

  const visit = (value: unknown, place: Place) => {
    const { depth, threadId } = place
    if (depth > mostLevels) return
    if (Array.isArray(value)) {
      if (value.length === 0 && depth <= 1) found.recognized = true
      for (const item of value) visit(item, { ...place, depth: depth + 1 })
      return
    }
    const fields = asMap(value)
    if (!fields) return
    const { uri, resourceUri: ownUri, resource_uri } = fields
    const resourceUri = firstText(uri, ownUri, resource_uri, place.resourceUri)
    const here = { depth, threadId, resourceUri }
    noteListed(fields, here, found)
    const position = nextPositionOf(fields)
    if (position !== undefined) found.cursor = position
    const isMessage = noteMessage(fields, here, found, account, isRead)
    // What a stranger has written lies within a message, and is no answer of the connector.
    if (isMessage) return
    const listed = Array.isArray(fields.messages) && firstText(fields.threadId, fields.id)
    const inner = { depth: depth + 1, threadId: listed || threadId, resourceUri }
    for (const child of Object.values(fields)) visit(child, inner)
  }

  for (const { value, resourceUri } of answers) visit(value, { depth: 0, resourceUri })
  return found
}

/** Where a list goes on after this page. */
export function nextPositionOf(fields: Record<string, unknown>) {
  const { nextPageToken, nextCursor, nextOffset } = fields
  const position = [nextPageToken, nextCursor, nextOffset, fields['@odata.nextLink']].find(
    (value) => value !== undefined && value !== null && value !== '',
  )
  return typeof position === 'string' || typeof position === 'number' ? `${position}` : undefined
}

function noteListed(fields: Record<string, unknown>, place: Place, found: FoundMail) {
  const { messages, threads, value } = fields
  if (messages !== undefined || threads !== undefined || Array.isArray(value)) {
    found.recognized = true
  }
  for (const list of [messages, threads, value]) {
    if (!Array.isArray(list)) continue
    for (const item of list.map(asMap)) {
      if (!item || isDraft(item)) continue
      const { id, messageId, message_id, threadId, thread_id, conversationId } = item
      const identity = firstText(id, messageId, message_id, threadId, item.internetMessageId)
      if (!identity) {
        found.seen.set('missing-source-identity', undefined)
        continue
      }
      const isThread = list === threads
      const inherited = isThread
        ? identity
        : list === messages && firstText(fields.threadId, fields.id, place.threadId)
      const target = makeReadTarget(
        firstText(threadId, thread_id, conversationId, inherited) ?? null,
        isThread ? [] : [identity],
        [firstText(item.uri, item.resourceUri, item.resource_uri, place.resourceUri)],
        [firstText(item.internetMessageId, item.internet_message_id)],
      )
      found.seen.set(identity, target)
    }
  }
}

/** Whether the object is a message, with all that lies in it. */
function noteMessage(
  fields: Record<string, unknown>,
  place: Place,
  found: FoundMail,
  account: MailAccount,
  isRead: boolean,
) {
  if (Array.isArray(fields.messages)) return false
  const { id, messageId, message_id, internetMessageId } = fields
  const ownId = firstText(messageId, message_id, id, internetMessageId)
  if (!ownId) return false
  const headers = asMap(fields.payload)?.headers
  const sender = fields.from ?? fields.sender ?? headerValue(headers, 'from')
  const isMessage = Boolean(
    isDraft(fields) || sender || fields.body !== undefined || fields.payload !== undefined,
  )
  if (isDraft(fields)) {
    if (isRead) {
      found.recognized = true
      found.drafts.push(makeReadTarget(null, [ownId], [place.resourceUri], [internetIdOf(fields)]))
    }
    return isMessage
  }
  const { threadId, thread_id, conversationId } = fields
  const itsThread = firstText(threadId, thread_id, conversationId, place.threadId)
  if (isMessage || fields.uri) {
    found.recognized = true
    const target = makeReadTarget(
      itsThread ?? null,
      [ownId],
      [place.resourceUri],
      [internetIdOf(fields)],
    )
    found.seen.set(ownId, target)
  }
  if (!isMessage) return false
  const message = readMailMessage(fields, {
    messageId: ownId,
    threadId: itsThread,
    resourceUri: place.resourceUri,
    internetMessageId: internetIdOf(fields),
    sender,
    account,
    isGmailRead: isRead && account.provider === 'gmail',
  })
  if (message) found.messages.push(message)
  return true
}

function isDraft({ isDraft, labelIds }: Record<string, unknown>) {
  return isDraft === true || (Array.isArray(labelIds) && labelIds.includes('DRAFT'))
}

function internetIdOf({
  internetMessageId,
  internet_message_id,
  payload,
}: Record<string, unknown>) {
  const header = headerValue(asMap(payload)?.headers, 'message-id')
  return firstText(internetMessageId, internet_message_id, header)
}
