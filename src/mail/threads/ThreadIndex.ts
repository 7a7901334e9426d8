import type { MailThread } from '../../shared/records/emailTriage.ts'

/** Threads with a key in common are one, under whatever ids their copies came. */
export function threadKeys({ accountIdentity, providerThreadId, messages }: MailThread) {
  return [
    `${accountIdentity}:thread:${providerThreadId}`,
    ...messages.map(({ messageId }) => `${accountIdentity}:message:${messageId}`),
    ...messages.flatMap(({ internetMessageId }) =>
      internetMessageId ? `${accountIdentity}:internet-message:${internetMessageId}` : [],
    ),
  ]
}

/** Finds copies of a thread among thousands. */
export class ThreadIndex {
  #byKey = new Map<string, MailThread>()

  constructor(threads: readonly MailThread[] = []) {
    for (const thread of threads) this.add(thread)
  }

  /** In place of an earlier copy with the same keys. */
  add(thread: MailThread) {
    for (const key of threadKeys(thread)) this.#byKey.set(key, thread)
  }

  copiesOf(thread: MailThread) {
    return [...new Set(threadKeys(thread).flatMap((key) => this.#byKey.get(key) ?? []))]
  }
}
