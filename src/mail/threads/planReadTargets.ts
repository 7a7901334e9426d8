/*
 * Decides which targets to read next. Discovered and pending targets are first merged by thread,
 * then stripped of what is deferred, then of messages already read. A target that overlaps a
 * pending one is owed: it skips the deferral and is kept even when its messages were read.
 */
import type { MailReadTarget } from '../../shared/records/emailTriage.ts'
import type { KnownThread } from '../MailSource.ts'
import { makeReadTarget, messageIdOfUri, sameProviderId } from './readTargets.ts'
import { TargetIndex } from './TargetIndex.ts'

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
  const owed = new TargetIndex(pending)
  const withoutDeferred = deferredFilter(deferred)
  return mergeByThread([...discovered, ...pending], known).flatMap((target) => {
    const isOwed = owed.overlaps(target)
    const [wanted] = isOwed ? [target] : withoutDeferred(target)
    if (!wanted) return []
    const unread = wanted.messageIds.filter((id) => !read.has(id))
    // Also true for a target without message ids (0 equals 0), which passes through whole. With
    // `m1` read, a target of `m1` and `m2` is narrowed to `m2`.
    if (unread.length === wanted.messageIds.length) return [wanted]
    if (unread.length > 0) return [narrowToMessages(wanted, unread)]
    return isOwed ? [wanted] : []
  })
}

/** Leaves out what must not be read again by itself; nothing may be left of a target. */
function deferredFilter(deferred: readonly MailReadTarget[]) {
  const all = new TargetIndex(deferred)
  // A lookup names neither messages nor places, so it can only be compared with other deferred
  // lookups, not with targets that merely share its thread.
  const isLookup = ({ messageIds, resourceUris }: MailReadTarget) =>
    messageIds.length === 0 && !resourceUris?.length
  const lookups = new TargetIndex(deferred.filter(isLookup))
  return (target: MailReadTarget): MailReadTarget[] => {
    const { providerThreadId, messageIds, resourceUris = [], internetMessageIds } = target
    const uris = resourceUris.filter((uri) => !all.hasResource(uri))
    // A deferred message may be tried again at a new place. If `m1` was deferred at one URI and
    // now comes with a second, `m1` is kept with the second alone. With several messages, the
    // place can't be tied to one of them.
    const hasNewPlace = messageIds.length === 1 && uris.length > 0
    const ids = messageIds.filter((id) => hasNewPlace || !all.hasMessage(id))
    const isLeft = isLookup(target) ? !lookups.overlaps(target) : ids.length + uris.length > 0
    // A target that had messages is dropped once none is left, even if a URI remains.
    if (!isLeft || (messageIds.length > 0 && ids.length === 0)) return []
    return [makeReadTarget(providerThreadId, ids, uris, internetMessageIds)]
  }
}

/** The target with some of its messages, and without the places of the others. */
export function narrowToMessages(target: MailReadTarget, messageIds: readonly string[]) {
  const { providerThreadId, resourceUris = [], internetMessageIds } = target
  const uris = resourceUris.filter((uri) => {
    const id = messageIdOfUri(uri)
    // A URI from which no message id can be told is kept, since it may belong to a wanted message.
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
    // The first message with a known thread decides, and only where the target names no thread
    // itself.
    const knownId = messageIds.map((id) => threadOf.get(id)).find((id) => id !== undefined)
    const threadId = target.providerThreadId ?? knownId ?? null
    // Without a thread, targets merge only when they list the same message ids in the same order.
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
