import type { KnownThread, UnfinishedMailRead } from '../MailSource.ts'

/** The messages of a thread whose texts are still to read. */
export function messagesToRead({ thread, readMessageIds }: KnownThread) {
  const read = new Set(readMessageIds)
  return thread.messages.filter(({ messageId }) => !read.has(messageId))
}

/**
 * The messages that were read whole, but without a text. When the next read gives none either, the
 * mailbox has none: `readOnceMessageIds` of a scan lets it know.
 */
export function messagesWithoutText(reads: readonly UnfinishedMailRead[]) {
  return reads
    .filter(({ failure }) => failure.issue === 'missing-item')
    .flatMap(({ target }) => target.messageIds)
}
