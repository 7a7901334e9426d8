import { LongWork } from '../../shared/node/LongWork.ts'
import {
  adoptKnownThreadId,
  mailAccountIdentity,
} from '../../shared/node/mail/mailThreadIdentity.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  type MailAccount,
  type MailMessage,
  type MailReadTarget,
  type MailThread,
  mailMessageSchema,
} from '../../shared/records/emailTriage.ts'
import { MailBodies } from './MailBodies.ts'
import { gmailThreadLink } from './mailWebLink.ts'
import { mergeMailMessage, mergeMailThread, withMessages } from './mergeMailThread.ts'
import { type MailAnswer, readMailAnswers } from './readMailAnswers.ts'
import type { FoundMessage } from './readMailMessage.ts'
import { ThreadIndex } from './ThreadIndex.ts'

interface Options {
  /** Threads whose ids new copies take over. */
  known?: readonly MailThread[]
  /** Only messages of which no more is to be had than this. */
  bodiesOnly?: boolean
  /** The answers are those of reads, not of a search. */
  verifiedRead?: boolean
  /** Messages that have no text, however often they are read. */
  withoutText?: readonly string[]
  bodies?: MailBodies
}

export interface MailGrouping {
  recognized: boolean
  cursor: string | null
  threads: MailThread[]
  /** What finds each thread and message that was named. */
  targets: MailReadTarget[]
  /** How many of them gave neither a message nor a thread. */
  unresolved: number
  unresolvedTargets: MailReadTarget[]
  /** The messages of which no more is to be had. */
  settledMessageIds: string[]
  /** Messages that turned out to be drafts. */
  retiredTargets: MailReadTarget[]
}

interface Sorted extends Pick<FoundMessage, 'groupingKey' | 'webLink'> {
  message: MailMessage
}

/** Makes threads of whatever a connector has answered. */
export async function groupMailThreads(
  answers: readonly MailAnswer[],
  account: MailAccount,
  options: Options = {},
): Promise<MailGrouping> {
  const { known = [], bodiesOnly, verifiedRead = false, withoutText = [] } = options
  const { bodies = new MailBodies() } = options
  const found = readMailAnswers(answers, account, verifiedRead)
  const messages = new Map<string, Sorted>()
  const settled = new Set<string>()
  const work = new LongWork()
  for (const { message, body, threadId, groupingKey, webLink } of found.messages) {
    if (work.isPauseDue) await work.pause()
    const { messageId } = message
    const isSettled = body.settled || (verifiedRead && withoutText.includes(messageId))
    if (isSettled) settled.add(messageId)
    if (bodiesOnly && !isSettled) continue
    const text = await bodies.normalizeMailBody(body)
    const { data } = mailMessageSchema.safeParse({ ...message, ...text, bodyStatus: body.status })
    if (!data) continue
    const earlier = messages.get(messageId)
    messages.set(messageId, {
      message: mergeMailMessage(earlier?.message, data),
      groupingKey: threadId ?? earlier?.groupingKey ?? groupingKey,
      webLink: webLink ?? earlier?.webLink ?? null,
    })
  }

  const threads = joinThreads(makeThreads([...messages.values()], account), known)
  const resolved = new Set([
    ...messages.keys(),
    ...threads.map((thread) => thread.providerThreadId),
  ])
  for (const { groupingKey } of messages.values()) resolved.add(groupingKey)
  const unresolved = [...found.seen].filter(([id]) => !resolved.has(id))
  return {
    recognized: found.recognized,
    cursor: found.cursor,
    threads,
    targets: [...found.seen.values()].filter((target) => target !== undefined),
    unresolved: unresolved.length,
    unresolvedTargets: unresolved.flatMap(([, target]) => target ?? []),
    settledMessageIds: [...settled],
    retiredTargets: found.drafts,
  }
}

function makeThreads(messages: readonly Sorted[], account: MailAccount) {
  const accountIdentity = mailAccountIdentity(account)
  const groups = new Map<string, Sorted[]>()
  for (const sorted of messages) {
    const group = groups.get(sorted.groupingKey)
    if (group) group.push(sorted)
    else groups.set(sorted.groupingKey, [sorted])
  }
  return [...groups].map(([providerThreadId, group]) => {
    const { address, accountId, provider } = account
    const thread = withMessages(
      {
        threadId: sha256Hex(`${accountIdentity}\0${providerThreadId}`),
        accountId,
        accountIdentity,
        providerThreadId,
        subject: '',
        messages: [],
        openUrl:
          group.find(({ webLink }) => webLink !== null)?.webLink ??
          (provider === 'gmail' ? gmailThreadLink(address, providerThreadId) : null),
        complete: true,
      },
      group.map(({ message }) => message),
    )
    return { ...thread, subject: thread.messages.at(-1)!.subject }
  })
}

/** Each thread under the id that it is known by; copies of one thread become one. */
export function joinThreads(threads: readonly MailThread[], known: readonly MailThread[]) {
  const knownIndex = new ThreadIndex(known)
  const joinedIndex = new ThreadIndex()
  const joined = new Map<string, MailThread>()
  for (const thread of threads) {
    const named = adoptKnownThreadId(thread, knownIndex.copiesOf(thread))
    const same = adoptKnownThreadId(named, joinedIndex.copiesOf(named))
    const whole = mergeMailThread(joined.get(same.threadId), same)
    joined.set(whole.threadId, whole)
    joinedIndex.add(whole)
  }
  return [...joined.values()]
}
