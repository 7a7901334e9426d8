import type { MailReadTarget } from '../../shared/records/emailTriage.ts'
import type { KnownThread } from '../MailSource.ts'
import { plainId, plainUri } from './readTargets.ts'

/** `findKnown` of a scan, for threads that lie in memory. */
export function findKnownAmong(known: readonly KnownThread[]) {
  const byKey = new Map<string, KnownThread>()
  for (const each of known) {
    const { providerThreadId, messages } = each.thread
    byKey.set(`thread:${providerThreadId}`, each)
    for (const { messageId, resourceUri, internetMessageId } of messages) {
      byKey.set(`message:${plainId(messageId)}`, each)
      if (resourceUri) byKey.set(`resource:${plainUri(resourceUri)}`, each)
      if (internetMessageId) byKey.set(`internet:${internetMessageId}`, each)
    }
  }
  return async (targets: readonly MailReadTarget[]) => [
    ...new Set(targets.flatMap(keysOf).flatMap((key) => byKey.get(key) ?? [])),
  ]
}

function keysOf(target: MailReadTarget) {
  const { providerThreadId, messageIds, resourceUris = [], internetMessageIds = [] } = target
  return [
    ...(providerThreadId === null ? [] : [`thread:${providerThreadId}`]),
    ...messageIds.map((id) => `message:${plainId(id)}`),
    ...resourceUris.map((uri) => `resource:${plainUri(uri)}`),
    ...internetMessageIds.map((id) => `internet:${id}`),
  ]
}
