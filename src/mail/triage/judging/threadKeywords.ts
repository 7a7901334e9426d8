/*
 * Collects sender addresses, whole sender names and subject words of at least five characters,
 * each once: "Plan" is dropped and "Plans" becomes "plans".
 */
import type { MailThread } from '../../../shared/records/emailTriage.ts'

/** Who writes and about what, in lower case. */
export function threadKeywords(threads: readonly Pick<MailThread, 'subject' | 'messages'>[]) {
  const words = threads.flatMap(({ subject, messages }) => [
    ...messages.flatMap(({ from }) => [from.address, from.name]),
    ...subject.split(/\W+/).filter((word) => word.length > 4),
  ])
  return [...new Set(words.filter(Boolean).map((word) => word.toLowerCase()))]
}
