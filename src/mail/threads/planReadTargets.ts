import type { MailReadTarget } from '../../shared/records/emailTriage.ts'
import type { KnownThread } from '../MailSource.ts'
import {
  makeReadTarget,
  messageIdOfUri,
  sameProviderId,
  sameResourceUri,
  targetsShareLocator,
} from './readTargets.ts'

interface Sightings {
  discovered: readonly MailReadTarget[]
  known?: readonly KnownThread[]
  pending?: readonly MailReadTarget[]
  deferred?: readonly MailReadTarget[]
}

/** What is worth reading of all that was found: one target a thread, with the messages still unread. */
export function planReadTargets({
  discovered,
  known = [],
  pending = [],
  deferred = [],
}: Sightings) {
  const read = new Set(known.flatMap(({ readMessageIds }) => readMessageIds))
  return mergeByThread([...discovered, ...pending], known).flatMap((target) => {
    const isOwed = pending.some((owed) => targetsShareLocator(owed, target))
    const [wanted] = isOwed ? [target] : withoutDeferredTargets(target, deferred)
    if (!wanted) return []
    const unread = wanted.messageIds.filter((id) => !read.has(id))
    if (unread.length === wanted.messageIds.length) return [wanted]
    if (unread.length > 0) return [narrowToMessages(wanted, unread)]
    return isOwed ? [wanted] : []
  })
}

/** Leaves out what must not be read again by itself; nothing may be left. */
export function withoutDeferredTargets(
  target: MailReadTarget,
  deferred: readonly MailReadTarget[],
): MailReadTarget[] {
  const { providerThreadId, messageIds, resourceUris = [], internetMessageIds = [] } = target
  const uris = resourceUris.filter(
    (uri) =>
      !deferred.some((other) => other.resourceUris?.some((its) => sameResourceUri(its, uri))),
  )
  const hasNewPlace = messageIds.length === 1 && uris.length > 0
  const ids = messageIds.filter(
    (id) =>
      hasNewPlace ||
      !deferred.some((other) => other.messageIds.some((its) => sameProviderId(its, id))),
  )
  if (messageIds.length > 0) {
    if (ids.length === 0) return []
  } else if (resourceUris.length > 0) {
    if (uris.length === 0) return []
  } else if (deferred.some((other) => isSameLookup(other, target))) return []
  return [makeReadTarget(providerThreadId, ids, uris, internetMessageIds)]
}

/** The target with some of its messages, and without the places of the others. */
export function narrowToMessages(target: MailReadTarget, messageIds: readonly string[]) {
  const { providerThreadId, resourceUris = [], internetMessageIds } = target
  const uris = resourceUris.filter((uri) => {
    const id = messageIdOfUri(uri)
    return !id || messageIds.some((wanted) => sameProviderId(wanted, id))
  })
  return makeReadTarget(providerThreadId, messageIds, uris, internetMessageIds)
}

function mergeByThread(targets: readonly MailReadTarget[], known: readonly KnownThread[]) {
  const threadOf = new Map<string, string>()
  for (const { thread } of known) {
    for (const { messageId } of thread.messages) threadOf.set(messageId, thread.providerThreadId)
  }
  const merged = new Map<string, MailReadTarget>()
  for (const target of targets) {
    const { messageIds } = target
    const knownId = messageIds.map((id) => threadOf.get(id)).find((id) => id !== undefined)
    const threadId = target.providerThreadId ?? knownId ?? null
    const key = threadId ?? `message:${messageIds.join('\0')}`
    const earlier = merged.get(key)
    const both = (name: 'resourceUris' | 'internetMessageIds') => [
      ...(earlier?.[name] ?? []),
      ...(target[name] ?? []),
    ]
    merged.set(
      key,
      makeReadTarget(
        threadId,
        [...(earlier?.messageIds ?? []), ...messageIds],
        both('resourceUris'),
        both('internetMessageIds'),
      ),
    )
  }
  return [...merged.values()]
}

/** For targets that name no message: the same thread, or the same id of another mailbox. */
function isSameLookup(other: MailReadTarget, target: MailReadTarget) {
  if (other.messageIds.length > 0 || other.resourceUris?.length) return false
  return targetsShareLocator(other, target)
}
