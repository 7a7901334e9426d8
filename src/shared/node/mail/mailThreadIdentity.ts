import type {
  EmailTriageFile,
  MailAccount,
  MailMessage,
  MailThread,
} from '../../records/emailTriage.ts'
import { sha256Hex } from '../sha256Hex.ts'

/** Equal for the same mailbox only. */
export function mailAccountIdentity({ accountId, provider, address }: MailAccount) {
  return sha256Hex([accountId, provider, address.toLowerCase()].join('\0'))
}

/** Whether the mailbox is still one of these. */
export function isListedMailbox(account: MailAccount, accounts: readonly MailAccount[]) {
  const identity = mailAccountIdentity(account)
  return accounts.some((listed) => mailAccountIdentity(listed) === identity)
}

/** Changes when a message is added, removed or dated anew, and not when a body is read. */
export function mailMessagesRevision(messages: readonly MailMessage[]) {
  const stamps = messages.map(({ messageId, sentAt, incoming }) => ({
    messageId,
    sentAt,
    incoming,
  }))
  return sha256Hex(JSON.stringify(stamps))
}

/** Changes when somebody else writes, and not when the mailbox's owner answers. */
export function mailIncomingVersion(messages: readonly MailMessage[]) {
  return sha256Hex(messages.findLast(({ incoming }) => incoming)?.messageId ?? '')
}

export function isSameMailThread(known: MailThread, thread: MailThread) {
  return (
    known.accountIdentity === thread.accountIdentity &&
    (known.providerThreadId === thread.providerThreadId ||
      someMessagesMatch(known, thread, isSameMessage))
  )
}

/** For providers that give a message new ids: the same subject, sender and time. */
export function isLikelySameMailThread(known: MailThread, thread: MailThread) {
  return (
    known.accountIdentity === thread.accountIdentity &&
    someMessagesMatch(known, thread, isLikelySameMessage)
  )
}

export function usesMessageIdAsThreadId({ providerThreadId, messages }: MailThread) {
  return messages.some(({ messageId }) => messageId === providerThreadId)
}

/** The thread under the id that it is already known by. */
export function adoptKnownThreadId(thread: MailThread, knownThreads: readonly MailThread[]) {
  const known = knownThreads.find((known) => isSameMailThread(known, thread))
  if (!known) return thread
  const knowsRealId = usesMessageIdAsThreadId(thread) && !usesMessageIdAsThreadId(known)
  const { providerThreadId } = knowsRealId ? known : thread
  return { ...thread, threadId: known.threadId, providerThreadId }
}

/** As `adoptKnownThreadId`, but a thread without a match may take the one that it resembles. */
export function matchKnownThread(thread: MailThread, knownThreads: readonly MailThread[]) {
  const adopted = adoptKnownThreadId(thread, knownThreads)
  if (adopted !== thread) return adopted
  const [likely, ...others] = knownThreads.filter((known) => isLikelySameMailThread(known, thread))
  return likely && others.length === 0 ? { ...thread, threadId: likely.threadId } : thread
}

/** The id of the record that holds a thread today, after any merges. */
export function resolveThreadAlias({ aliases }: Pick<EmailTriageFile, 'aliases'>, id: string) {
  const visited = new Set<string>()
  let current = id
  while (Object.hasOwn(aliases, current) && !visited.has(current)) {
    visited.add(current)
    current = aliases[current]!
  }
  return current
}

function someMessagesMatch(
  known: MailThread,
  thread: MailThread,
  match: (a: MailMessage, b: MailMessage) => boolean,
) {
  return known.messages.some((a) => thread.messages.some((b) => match(a, b)))
}

function isSameMessage(a: MailMessage, b: MailMessage) {
  return (
    a.messageId === b.messageId ||
    (typeof a.internetMessageId === 'string' && a.internetMessageId === b.internetMessageId)
  )
}

function isLikelySameMessage(a: MailMessage, b: MailMessage) {
  return (
    a.sentAt === b.sentAt &&
    a.subject === b.subject &&
    a.from.address.toLowerCase() === b.from.address.toLowerCase()
  )
}
