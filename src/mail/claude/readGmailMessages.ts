/*
 * Reads the text of Gmail messages one by one and accounts for what was wanted but not had.
 * `findMessages` first turns the targets into message ids: it lists threads that are named without
 * messages, and falls back on saved messages or a search where the connector refuses a thread. One
 * planned run then reads those ids, and the answers are grouped into threads. Ids that are neither
 * settled nor retired afterwards are returned as unfinished, each with a reason.
 */
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type { MailReadTarget } from '../../shared/records/emailTriage.ts'
import type { UnfinishedMailRead } from '../MailSource.ts'
import { groupMailThreads } from '../threads/groupMailThreads.ts'
import { messagesToRead } from '../threads/messagesToRead.ts'
import { makeReadTarget, sameProviderId } from '../threads/readTargets.ts'
import type { ConnectorRuns } from './ConnectorRuns.ts'
import { getMessage } from './claudeMailTools.ts'
import { isThreadRefusal, listedThreads, listGmailThreads } from './listGmailThreads.ts'
import { locateGmailThreads } from './locateGmailThreads.ts'
import { type MailReading, notRead, type ReadingRequest, withoutText } from './MailReading.ts'
import { answerWhenComplete, lines, mailReadPreamble } from './mailPrompts.ts'

/** Reads messages of Gmail by their ids. Of a target that names only its thread, those that are new. */
export async function readGmailMessages(
  runs: ConnectorRuns,
  request: ReadingRequest,
): Promise<MailReading> {
  const { account, known, bodies, readOnceMessageIds = [] } = request
  const threads = await findMessages(runs, request)
  const wanted = threads.messages
  // Two targets may name the same message; it is read only once.
  const messageIds = [...new Set(wanted.flatMap((target) => target.messageIds))]
  const prompt = lines(
    mailReadPreamble,
    threads.partial.size > 0
      ? `The Gmail thread-read endpoint failed. Read each of the verified messageIds below exactly once with get_message for ${account.address}, including received and sent messages. These IDs came from this account's observed mail; never substitute a thread ID for a message ID. Do not search, retry get_thread, switch accounts, or request broader permissions. Do not transcribe mail.`
      : `Read only the supplied messages of ${account.address}, received and sent, with the planned get_message calls. Do not rescan the inbox, and never substitute a thread ID for a message ID.`,
    answerWhenComplete,
  )
  const plan = messageIds.map((messageId) => ({ toolName: getMessage, input: { messageId } }))
  const { observed, readFailures, failure } = await runs.readPlanned({ ...request, prompt }, plan)

  const found = await groupMailThreads(observed, account, {
    known: known.map(({ thread }) => thread),
    bodiesOnly: true,
    verifiedRead: true,
    withoutText: readOnceMessageIds,
    bodies,
  })
  // An answer is tied to the id that was asked for, even if nothing in it could be used.
  const given = observed.map(({ input }) => `${input.messageId}`)
  const drafts = found.retiredTargets.flatMap((target) => target.messageIds)
  // Retired messages need no further reading, so they must not come back as unfinished.
  const done = [...found.settledMessageIds, ...drafts]
  // An error of the message's own call comes first. Without one, an answered call means that no
  // text was found, and an unanswered one that the message was not read.
  const explain = (id: string): SourceFailure => {
    const own = readFailures.find(({ input }) => input.messageId === id)
    return own?.failure ?? (given.includes(id) ? withoutText : notRead)
  }
  return {
    threads: found.threads.map((thread) => ({
      ...thread,
      complete: !threads.partial.has(thread.providerThreadId),
    })),
    readMessageIds: found.settledMessageIds,
    retiredTargets: [...threads.retired, ...found.retiredTargets],
    unfinishedReads: [
      ...threads.unfinished,
      ...wanted.flatMap(({ providerThreadId, messageIds }) =>
        messageIds
          .filter((id) => !done.some((its) => sameProviderId(its, id)))
          .map((id) => ({
            target: makeReadTarget(providerThreadId, [id]),
            failure: explain(id),
          })),
      ),
    ],
    failure: threads.failure ?? failure,
  }
}

/**
 * What `findMessages` hands over: the ids to read, and the threads that are already dealt with or
 * that could not be resolved.
 */
interface FoundMessages {
  /** With the ids of all messages to read. */
  messages: MailReadTarget[]
  retired: MailReadTarget[]
  unfinished: UnfinishedMailRead[]
  /** Threads that may have other messages. */
  partial: ReadonlySet<string>
  /**
   * Only a failure of the runtime; those of single threads are in `unfinished`.
   */
  failure?: SourceFailure
}

/** More would take too long, where a thread has to be read message by message. */
const mostRecovered = 40

async function findMessages(runs: ConnectorRuns, request: ReadingRequest): Promise<FoundMessages> {
  const { targets, known } = request
  // `filter` makes a new array, so the additions below don't touch the request. `found` holds this
  // same array and sees them.
  const messages = targets.filter(({ messageIds }) => messageIds.length > 0)
  const found: FoundMessages = { messages, retired: [], unfinished: [], partial: new Set() }
  const threadIds = targets.flatMap(({ providerThreadId, messageIds }) =>
    messageIds.length === 0 && providerThreadId ? providerThreadId : [],
  )
  if (threadIds.length === 0) return found

  const read = new Set(known.flatMap(({ readMessageIds }) => readMessageIds))
  const add = (threadId: string, messageIds: readonly string[]) => {
    // Messages read earlier are left out. A thread without anything new adds no target and is no
    // failure either.
    const unread = messageIds.filter((id) => !read.has(id))
    if (unread.length > 0) messages.push(makeReadTarget(threadId, unread))
  }
  const { answers, failures } = await listGmailThreads(runs, request, threadIds)
  for (const { threadId, messageIds, isExcluded } of listedThreads(answers)) {
    // Excluded threads are retired with all their listed ids, and none of their messages is read.
    if (isExcluded) found.retired.push(makeReadTarget(threadId, messageIds))
    else add(threadId, messageIds)
  }

  // Failures of another kind, such as an incomplete run, stay in the map and end up as unfinished.
  // The copy also lets the loops below delete from the map.
  const refused = [...failures].filter(([, failure]) => isThreadRefusal(failure))
  // Settled before any recovery, because saved messages or a search may not show all of a refused
  // thread. It stays incomplete even if every id found for it can be read.
  found.partial = new Set(refused.map(([threadId]) => threadId))
  const unknown: string[] = []
  let recovered = 0
  for (const [threadId] of refused) {
    const stored = known.find(({ thread }) => thread.providerThreadId === threadId)
    if (!stored) {
      unknown.push(threadId)
      continue
    }
    // A known thread is read by its saved messages, without a search.
    const unread = messagesToRead(stored)
    // One that is known shows at least that the thread is still there.
    const asked = unread.length > 0 ? unread : stored.thread.messages.slice(-1)
    messages.push(
      makeReadTarget(
        threadId,
        asked.map(({ messageId }) => messageId),
      ),
    )
    // Its messages are now to be read on their own, so the thread itself no longer counts as
    // failed.
    failures.delete(threadId)
  }
  const located = unknown.length > 0 ? await locateGmailThreads(runs, request, unknown) : new Map()
  // Threads that the search didn't find aren't visited here and keep their failure. A thread that
  // would exceed the limit keeps it too: after 30 messages, one of 15 is passed over, but a later
  // one of 10 still fits.
  for (const [threadId, { messageIds, isExcluded }] of located) {
    if (isExcluded) found.retired.push(makeReadTarget(threadId, messageIds))
    else if (recovered + messageIds.length > mostRecovered) continue
    else {
      add(threadId, messageIds)
      // Counts all located ids, including those that `add` leaves out as read. Messages of known
      // threads don't count.
      recovered += messageIds.length
    }
    failures.delete(threadId)
  }
  // The target has no message ids, since none could be learned; a reading that gets it again
  // starts with listing the thread.
  found.unfinished = [...failures].map(([threadId, failure]) => ({
    target: makeReadTarget(threadId, []),
    failure,
  }))
  // A runtime failure concerns the run as a whole, so it is also passed up and takes precedence
  // over that of the message run.
  found.failure = [...failures.values()].find(({ stage }) => stage === 'runtime')
  return found
}
