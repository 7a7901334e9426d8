/*
 * Searches a mailbox, plans which threads to read and reads them in batches. With `retryTargets`
 * the search is skipped and those targets are the plan. Each batch takes its targets out of
 * `#unfinished` and adds what it got to `#threads`, `#readIds`, `#retired` and `#failures`.
 * `#result` builds the answer from these fields at each checkpoint and at the end, so a scan that
 * stops early still tells what is done and what is left. The fields belong to one scan: a second
 * `run` would add to the results of the first.
 */
import { RetryAllowance } from '../../runtime/stages/RetryAllowance.ts'
import { routineBatchSize } from '../../runtime/stages/routineBatchSize.ts'
import { hasTimeForStage } from '../../runtime/stages/stageBudgets.ts'
import { isRetryDeferred, type SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type { MailReadTarget, MailThread } from '../../shared/records/emailTriage.ts'
import type {
  KnownThread,
  MailScanRequest,
  MailScanResult,
  UnfinishedMailRead,
} from '../MailSource.ts'
import { spreadRetryNotBefore } from '../retryTimes.ts'
import { groupMailThreads, joinThreads, type MailGrouping } from '../threads/groupMailThreads.ts'
import { joinUnfinishedReads } from '../threads/joinUnfinishedReads.ts'
import type { MailBodies } from '../threads/MailBodies.ts'
import { mergeMailThread } from '../threads/mergeMailThread.ts'
import { planReadTargets } from '../threads/planReadTargets.ts'
import { makeReadTarget } from '../threads/readTargets.ts'
import type { ConnectorRuns } from './ConnectorRuns.ts'
import { isThreadRefusal, listedThreads, listGmailThreads } from './listGmailThreads.ts'
import { readGmailMessages } from './readGmailMessages.ts'
import { readOutlookMessages } from './readOutlookMessages.ts'
import { type MailSearch, searchMailbox } from './searchMailbox.ts'

const longestScanMs = 20 * 60_000
/** As many as a search names of a thread, always the oldest. */
const messagesInSearch = 5
const threadsAtOnce = { gmail: 8, 'microsoft-mail': 4 }

/** One look into a mailbox through Claude's agent: what is new, and then the texts of that. */
export class ClaudeMailScan {
  #request: MailScanRequest
  #runs: ConnectorRuns
  #bodies: MailBodies
  /**
   * These values stay in place for a retry, which runs no search: nothing counts as missing, and
   * there is no new cursor.
   */
  #search: Pick<MailSearch, 'isComplete' | 'cursor' | 'failures'> = {
    isComplete: true,
    cursor: null,
    failures: [],
  }
  #known: readonly KnownThread[] = []
  /** Threads that may have more messages than were listed. */
  #partial: ReadonlySet<string> = new Set()
  #plan: readonly MailReadTarget[] = []
  /** Of the plan; what a batch leaves over takes its place. */
  #unfinished: UnfinishedMailRead[] = []
  #threads = new Map<string, MailThread>()
  #readIds = new Set<string>()
  #retired: MailReadTarget[] = []
  /** Of runs that read. */
  #failures: SourceFailure[] = []

  constructor(request: MailScanRequest, runs: ConnectorRuns, bodies: MailBodies) {
    const deadlineAt = Date.now() + longestScanMs
    const execution = { deadlineAt, now: () => new Date(), retries: new RetryAllowance() }
    // The request is spread last, so an `execution` of its own replaces this default with its 20
    // minutes.
    this.#request = { execution, ...request }
    this.#runs = runs
    this.#bodies = bodies
  }

  async run() {
    const { retryTargets, findKnown } = this.#request
    if (retryTargets) {
      this.#known = (await findKnown?.(retryTargets)) ?? []
      this.#planReads(retryTargets)
    } else await this.#discover()
    // Reports the plan before the first read, with its targets still unfinished, so the caller
    // knows what was found even if the reads break off.
    await this.#checkpoint()
    if (!this.#search.failures.some(stopsReadBatches)) await this.#readAll()
    return this.#result()
  }

  async #discover() {
    const { account, findKnown, pendingTargets = [], deferredReadTargets } = this.#request
    const search = await searchMailbox(this.#runs, this.#request)
    this.#search = search
    // Must come after `#search` is set, because the listing adds its failures to that field.
    const { answers, unlisted } = await this.#listLongThreads(search)
    const found = this.#withoutOlder(await groupMailThreads(answers, account), unlisted)
    this.#known = (await findKnown?.([...found.targets, ...pendingTargets])) ?? []
    const known = this.#known.map(({ thread }) => thread)
    const threads = joinThreads(found.threads, known)
    this.#takeSeenAgain(threads)
    const plan = planReadTargets({
      discovered: found.targets,
      known: this.#known,
      pending: pendingTargets,
      deferred: deferredReadTargets,
    })
    // The search may name just the oldest messages of an unlisted thread. Its target is therefore
    // dropped here and put at the end of the plan without message IDs.
    const isListed = ({ providerThreadId }: MailReadTarget) => !unlisted.includes(providerThreadId!)
    this.#planReads([
      ...plan.filter(isListed),
      ...unlisted.map((threadId) => makeReadTarget(threadId, [])),
    ])
    // What was found is enough to find it again, should it be moved before it is read.
    this.#known = [...this.#known, ...threads.map((thread) => ({ thread, readMessageIds: [] }))]
  }

  /** Gmail's connector lists whole days. */
  #withoutOlder(found: MailGrouping, unlisted: readonly string[]) {
    const { notBefore } = this.#request
    if (!notBefore) return found
    // An unlisted or partial thread may have newer messages than those at hand, so its age can't
    // be judged and it stays.
    const isWhole = (id: string) => !unlisted.includes(id) && !this.#partial.has(id)
    const isOlder = ({ providerThreadId, messages }: MailThread) =>
      isWhole(providerThreadId) &&
      messages.every(({ sentAt }) => Date.parse(sentAt) < Date.parse(notBefore))
    // One message at or after `notBefore` keeps the whole thread. With a limit of noon, a thread
    // from 9:00 and 13:00 stays, while one from 9:00 and 10:00 goes together with its target.
    const older = new Set(found.threads.filter(isOlder).map((thread) => thread.providerThreadId))
    return {
      threads: found.threads.filter(({ providerThreadId }) => !older.has(providerThreadId)),
      targets: found.targets.filter(({ providerThreadId }) => !older.has(providerThreadId!)),
    }
  }

  /** The newest messages of a long thread are in no search. */
  async #listLongThreads({ answers }: MailSearch) {
    const { account, query, execution } = this.#request
    // Five named messages may be the whole thread or just its beginning, so a thread counts as
    // long from five on. For Outlook the set is empty and the answers pass unchanged.
    const long = new Set(
      (account.provider === 'gmail' ? listedThreads(answers) : [])
        .filter(({ messageIds }) => messageIds.length >= messagesInSearch)
        .map(({ threadId }) => threadId),
    )
    // Somebody waits for what a query finds, and has no use for whole threads.
    if (query) this.#partial = long
    if (query || long.size === 0) return { answers, unlisted: [] }
    if (!hasTimeForStage(execution, 'read')) return { answers, unlisted: [...long] }
    const listing = await listGmailThreads(this.#runs, this.#request, [...long])
    const failures = [...listing.failures]
    // A refused thread keeps what the search gave, is marked partial and adds no failure. Other
    // failures make a thread unlisted and are reported. If A is refused and B fails otherwise,
    // `#partial` holds A and `unlisted` holds B.
    const refused = failures.filter(([, failure]) => isThreadRefusal(failure))
    this.#partial = new Set(refused.map(([threadId]) => threadId))
    const unlisted = failures.filter(([threadId]) => !this.#partial.has(threadId))
    this.#search = {
      ...this.#search,
      failures: [...this.#search.failures, ...unlisted.map(([, failure]) => failure)],
    }
    return {
      answers: [...answers, ...listing.answers],
      unlisted: unlisted.map(([threadId]) => threadId),
    }
  }

  /** Whether they are read may have changed. */
  #takeSeenAgain(seen: readonly MailThread[]) {
    // Just `unread` is taken from the fresh copy, so the stored texts survive. A message that the
    // search did not name keeps its old flag.
    const byId = new Map(seen.map((thread) => [thread.threadId, thread]))
    for (const { thread } of this.#known) {
      const copies = byId.get(thread.threadId)?.messages
      if (!copies) continue
      const messages = thread.messages.map((message) => ({
        ...message,
        unread:
          copies.find(({ messageId }) => messageId === message.messageId)?.unread ?? message.unread,
      }))
      // This puts the thread in the result even if no read of it follows; a later batch merges
      // into the entry.
      this.#threads.set(thread.threadId, { ...thread, messages })
    }
  }

  #planReads(targets: readonly MailReadTarget[]) {
    this.#plan = targets
    this.#unfinished = targets.map((target) => ({ target, failure: waitsForBatch }))
  }

  async #readAll() {
    const { account, execution, maximumThreads, maximumReadBatches, yieldAfterBatch, signal } =
      this.#request
    // `slice(0, undefined)` takes the whole plan, so a retry is not cut to `maximumThreads`.
    // Targets past the limit stay unfinished.
    const targets = this.#plan.slice(0, this.#request.retryTargets ? undefined : maximumThreads)
    const size = routineBatchSize(execution?.recoveryStrategy, threadsAtOnce[account.provider])
    for (let start = 0; start < targets.length; start += size) {
      signal?.throwIfAborted()
      // `start / size` is the number of batches done: with a size of 8 and a limit of 2, the loop
      // ends at `start` 16.
      if (maximumReadBatches !== undefined && start / size >= maximumReadBatches) return
      if (yieldAfterBatch && !hasTimeForStage(execution, 'read')) return
      const failures = await this.#readBatch(targets.slice(start, start + size))
      // Comes before the check for failures, so that what a failing batch did read is reported
      // too.
      await this.#checkpoint()
      if (failures.some(stopsReadBatches)) return
    }
  }

  async #readBatch(targets: readonly MailReadTarget[]) {
    const { account, readOnceMessageIds } = this.#request
    const readMessages = account.provider === 'gmail' ? readGmailMessages : readOutlookMessages
    const reading = await readMessages(this.#runs, {
      ...this.#request,
      targets,
      known: this.#known,
      readOnceMessageIds,
      bodies: this.#bodies,
    })
    for (const thread of reading.threads) {
      const { threadId, providerThreadId } = thread
      // A partial thread can be read without a failure and still lack messages, so it must not
      // pass as complete.
      const complete = thread.complete && !this.#partial.has(providerThreadId)
      const whole = mergeMailThread(this.#threads.get(threadId), { ...thread, complete })
      this.#threads.set(threadId, whole)
    }
    for (const id of reading.readMessageIds) this.#readIds.add(id)
    this.#retired.push(...reading.retiredTargets)
    const { failure, unfinishedReads } = reading
    if (failure) this.#failures.push(failure)
    const failures = [...unfinishedReads.map((read) => read.failure), ...(failure ? [failure] : [])]
    // Targets are matched by identity, so a batch must hold the very objects of `#plan`; copies
    // would stay behind as waiting. The whole batch is taken out, and what it left unfinished is
    // put back.
    this.#unfinished = spreadRetryNotBefore(
      [...this.#unfinished.filter(({ target }) => !targets.includes(target)), ...unfinishedReads],
      failures,
    )
    return failures
  }

  async #checkpoint() {
    await this.#request.onCheckpoint?.(this.#result())
  }

  #result(): MailScanResult {
    const { isComplete, cursor } = this.#search
    const unfinishedReads = joinUnfinishedReads(this.#unfinished, this.#known)
    // Counts targets, not messages: 10 planned with 3 unfinished give a progress of 7 of 10.
    const total = this.#plan.length
    const failures = [...this.#describeSearch(), ...this.#failures]
    return {
      threads: [...this.#threads.values()],
      readMessageIds: [...this.#readIds],
      retiredTargets: this.#retired,
      cursor,
      scanComplete: isComplete,
      discoveryPerformed: this.#request.retryTargets === undefined,
      progress: { completed: Math.max(0, total - unfinishedReads.length), total, unit: 'threads' },
      complete: isComplete && [...failures, ...unfinishedReads].length === 0,
      unfinishedReads,
      failures: [...failures, ...unfinishedReads.map(({ failure }) => failure)],
    }
  }

  #describeSearch(): SourceFailure[] {
    const { isComplete, cursor, failures } = this.#search
    // An incomplete search that names no failure still needs a reason in the result, which is made
    // below.
    if (isComplete || failures.length > 0) return failures
    const { maximumThreads, yieldAfterBatch } = this.#request
    const hasMoved = cursor !== null && cursor !== this.#request.cursor
    // A search that got further under a limit has merely reached the end of its batch. With no
    // limit, or with a cursor that is null or unchanged, it is plainly incomplete.
    const isPlanned = hasMoved && (maximumThreads !== undefined || yieldAfterBatch)
    const failure = { stage: 'scan', code: 'incomplete', count: 1 } as const
    return [isPlanned ? { ...failure, issue: 'batch-incomplete' } : failure]
  }
}

/**
 * The waiting targets share this one object, so it must not be changed in place.
 */
const waitsForBatch: SourceFailure = {
  stage: 'read',
  code: 'incomplete',
  count: 1,
  issue: 'batch-incomplete',
}

/** Whether the next reads would fail as well. */
function stopsReadBatches(failure: SourceFailure) {
  // A failed read of one thread lets the next batch go ahead, unless its retry is deferred.
  // Runtime failures end the batches, except 'incomplete'.
  return isRetryDeferred(failure) || (failure.stage === 'runtime' && failure.code !== 'incomplete')
}
