import type { MailReadTarget, MailThread } from '../../shared/records/emailTriage.ts'

type Thread = Pick<MailThread, 'providerThreadId' | 'messages'>

/** Providers write one id in several ways: encoded for an address, or with other signs for two of them. */
export function sameProviderId(a: string, b: string) {
  return a === b || plainId(a) === plainId(b)
}

export function sameResourceUri(a: string, b: string) {
  return a === b || plainUri(a) === plainUri(b)
}

/** The same for all ways to write an address. */
export function plainUri(uri: string) {
  const id = messageIdOfUri(uri)
  return id ? `mail:///messages/${plainId(id)}` : decode(uri)
}

/** The message that an address of the connector names. */
export function messageIdOfUri(uri: string) {
  return /^mail:\/\/\/messages?\/([^?#]+)/i.exec(decode(uri))?.[1]
}

/** The address that the connector documents for a message. */
export function messageUri(messageId: string) {
  return `mail:///messages/${encodeURIComponent(messageId)}`
}

/** Whether the target is a thread, or one of its messages. */
export function targetMatchesThread(target: MailReadTarget, thread: Thread) {
  const { providerThreadId, messageIds, resourceUris = [], internetMessageIds = [] } = target
  if (providerThreadId !== null && providerThreadId === thread.providerThreadId) return true
  const holds = (ids: readonly string[], id: string) => ids.some((each) => sameProviderId(each, id))
  return thread.messages.some(
    ({ messageId, resourceUri, internetMessageId }) =>
      holds(messageIds, messageId) ||
      (resourceUri && resourceUris.some((uri) => sameResourceUri(uri, resourceUri))) ||
      (internetMessageId && holds(internetMessageIds, internetMessageId)),
  )
}

/** A target as the records want it: lists that say nothing are left out. */
export function makeReadTarget(
  providerThreadId: string | null,
  messageIds: Iterable<string>,
  resourceUris: Iterable<string | null | undefined> = [],
  internetMessageIds: Iterable<string | null | undefined> = [],
): MailReadTarget {
  const uris = distinct(resourceUris)
  const internetIds = distinct(internetMessageIds)
  return {
    providerThreadId,
    messageIds: distinct(messageIds),
    ...(uris.length > 0 && { resourceUris: uris }),
    ...(internetIds.length > 0 && { internetMessageIds: internetIds }),
  }
}

/** All that finds the messages of a thread. */
export function threadReadTarget({ providerThreadId, messages }: Thread) {
  return makeReadTarget(
    providerThreadId,
    messages.map(({ messageId }) => messageId),
    messages.map(({ resourceUri }) => resourceUri),
    messages.map(({ internetMessageId }) => internetMessageId),
  )
}

const mostInTarget = 500

function distinct(texts: Iterable<string | null | undefined>) {
  const given = new Set([...texts].filter((text) => typeof text === 'string' && text !== ''))
  return [...(given as Set<string>)].slice(0, mostInTarget)
}

/** The same for all ways to write an id. */
export function plainId(id: string) {
  const decoded = decode(id)
  const isBase64 = /^[A-Za-z0-9+/_-]{14,}={0,2}$/.test(decoded) && decoded.length >= 16
  return isBase64 ? decoded.replaceAll('-', '/').replaceAll('_', '+') : decoded
}

function decode(text: string) {
  let decoded = text.trim()
  for (let round = 0; round < 3; round++) {
    let next: string
    try {
      next = decodeURIComponent(decoded)
    } catch {
      return decoded
    }
    if (next === decoded) return decoded
    decoded = next
  }
  return decoded
}
