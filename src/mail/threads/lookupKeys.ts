/*
 * Turns threads and read targets into prefixed text keys, so that one can be found by the other.
 * Both functions must write a key in the same way, or a known thread would no longer match its
 * target. The prefix keeps a thread id apart from an equal message id.
 */
import type { MailReadTarget, MailThread } from '../../shared/records/emailTriage.ts'
import { plainId, plainUri } from './readTargets.ts'

/** By what a thread is found, however its ids are written. Only within one mailbox. */
export function threadLookupKeys({ providerThreadId, messages }: MailThread) {
  const keys = new Set([`thread:${providerThreadId}`])
  for (const { messageId, resourceUri, internetMessageId } of messages) {
    keys.add(`message:${plainId(messageId)}`)
    if (resourceUri) keys.add(`resource:${plainUri(resourceUri)}`)
    if (internetMessageId) keys.add(`internet:${internetMessageId}`)
  }
  return keys
}

export function targetLookupKeys(target: MailReadTarget) {
  const { providerThreadId, messageIds, resourceUris = [], internetMessageIds = [] } = target
  // A target without a thread gets no thread key, since `thread:null` would tie unrelated targets
  // together.
  return [
    ...(providerThreadId === null ? [] : [`thread:${providerThreadId}`]),
    ...messageIds.map((id) => `message:${plainId(id)}`),
    ...resourceUris.map((uri) => `resource:${plainUri(uri)}`),
    ...internetMessageIds.map((id) => `internet:${id}`),
  ]
}
