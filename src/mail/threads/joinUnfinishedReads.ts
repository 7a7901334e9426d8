/*
 * Merges unfinished reads that belong to one thread, gathering their message ids, resource URIs
 * and internet message ids in one target. The thread is the one the target names, or else the
 * known thread of its first message.
 */
import { isRetryableSourceFailure, type SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type { KnownThread, UnfinishedMailRead } from '../MailSource.ts'
import { makeReadTarget } from './readTargets.ts'

/**
 * One unfinished read for each thread, as they are kept: of several, only the last would stay. It has
 * the failure after which most can still be done.
 */
export function joinUnfinishedReads(
  reads: readonly UnfinishedMailRead[],
  known: readonly KnownThread[] = [],
): UnfinishedMailRead[] {
  const threadOf = new Map(
    known.flatMap(({ thread }) =>
      thread.messages.map(({ messageId }) => [messageId, thread.providerThreadId] as const),
    ),
  )
  const joined = new Map<string, UnfinishedMailRead>()
  for (const { target, failure } of reads) {
    const { messageIds, resourceUris = [], internetMessageIds = [] } = target
    const threadId = target.providerThreadId ?? threadOf.get(messageIds[0] ?? '') ?? null
    // Without a thread the whole target is the key, so only reads with equal targets are joined.
    const key = JSON.stringify(threadId ?? target)
    const earlier = joined.get(key)
    joined.set(key, {
      target: makeReadTarget(
        threadId,
        [...(earlier?.target.messageIds ?? []), ...messageIds],
        [...(earlier?.target.resourceUris ?? []), ...resourceUris],
        [...(earlier?.target.internetMessageIds ?? []), ...internetMessageIds],
      ),
      failure: earlier && urgency(earlier.failure) >= urgency(failure) ? earlier.failure : failure,
    })
  }
  return [...joined.values()]
}

/**
 * A higher number wins, and a tie keeps the earlier failure. A retryable failure (2) followed by
 * `missing-item` (1) leaves the first in place; one that can't be retried (0) yields to both.
 */
function urgency(failure: SourceFailure) {
  if (!isRetryableSourceFailure(failure)) return 0
  return failure.issue === 'missing-item' ? 1 : 2
}
