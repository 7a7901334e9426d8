/*
 * Lists one page of a mailbox, or takes up targets left over from before, then reads the messages
 * that still need it in batches and groups them into threads. The steps of a run share private
 * fields: one settles the ids, the next ones retire ids or gather answers and failures, and the
 * result is worked out afresh from all of them at each checkpoint. Their order matters, for
 * batches are cut from the ids found first, and the second attempt looks at what the first left
 * missing. Since these fields only build up, an instance is meant for a single run.
 */
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { routineBatchSize } from '../../runtime/stages/routineBatchSize.ts'
import { claimRetryOrYield, hasTimeForStage } from '../../runtime/stages/stageBudgets.ts'
import { asMap } from '../../shared/asMap.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import { classifySourceFailure } from '../../shared/node/errors/classifySourceFailure.ts'
import type { MailReadTarget } from '../../shared/records/emailTriage.ts'
import type {
  KnownThread,
  MailScanRequest,
  MailScanResult,
  UnfinishedMailRead,
} from '../MailSource.ts'
import { spreadRetryNotBefore } from '../retryTimes.ts'
import { completeInlineBodies, type ReadAttachment } from '../threads/completeInlineBodies.ts'
import { groupMailThreads } from '../threads/groupMailThreads.ts'
import { joinUnfinishedReads } from '../threads/joinUnfinishedReads.ts'
import type { MailBodies } from '../threads/MailBodies.ts'
import { planReadTargets } from '../threads/planReadTargets.ts'
import { type AskMailbox, listCodexMail, nextIndexOf } from './listCodexMail.ts'

interface Needs {
  ask: AskMailbox
  readAttachment: ReadAttachment
  bodies: MailBodies
}

/**
 * Bounds the ids that one run takes from given targets. Of 620 ids, 500 go on to the plan and 120
 * are handed back as unfinished.
 */
const mostReadAgain = 500
const messagesAtOnce = 20
const draftPages = 5
const draftsOnPage = 100

/** One look into a mailbox through ChatGPT's apps: a page of its list, and the texts of what is new. */
export class CodexMailScan {
  #request: MailScanRequest
  #needs: Needs
  #cursor: string | null
  #isListing: boolean
  #known: readonly KnownThread[] = []
  /** The messages to read. */
  #ids: string[] = []
  /** What can't be read now, or by nothing that is known of it. */
  #setAside: MailReadTarget[] = []
  /**
   * Raw answers, kept for the whole run because each result is grouped from all of them.
   */
  #answers: unknown[] = []
  /**
   * Ids that were part of a batch, whether or not it succeeded. This separates a message the
   * mailbox left out from one that was never asked for.
   */
  #sent = new Set<string>()
  /** No text is to be expected of them any more. */
  #withoutText: Set<string>
  /**
   * Ids that need no more reading, such as drafts, trash and messages that are gone. Their
   * messages are left out when answers are grouped.
   */
  #retired = new Set<string>()
  #failures = new Map<string, SourceFailure>()
  /**
   * Batches begun, failed ones included, which count against the allowance before the second
   * attempt.
   */
  #batches = 0

  constructor(request: MailScanRequest, needs: Needs) {
    this.#request = request
    this.#needs = needs
    this.#cursor = request.cursor ?? null
    // Empty lists count as no targets. When there are targets, nothing is listed and the request's
    // cursor is returned unchanged.
    this.#isListing = !request.retryTargets?.length && !request.pendingTargets?.length
    this.#withoutText = new Set(request.readOnceMessageIds)
  }

  async run() {
    await this.#findMessages()
    // Drafts are retired before the first batch, so that no read is spent on them. The checkpoint
    // that follows reports the list position and the total before any text has been fetched.
    if (this.#ids.length > 0 && this.#mayHoldDrafts) await this.#retireDrafts()
    await this.#checkpoint()
    // A failed batch rules out the second attempt as well.
    if (await this.#readAll()) await this.#readMissingAgain()
    return this.#result()
  }

  async #findMessages() {
    const { retryTargets = [], pendingTargets = [], deferredReadTargets, findKnown } = this.#request
    const targets = [...retryTargets, ...pendingTargets]
    let ids = [...new Set(targets.flatMap(({ messageIds }) => messageIds))]
    if (this.#isListing) {
      const page = await this.#listPage()
      this.#cursor = page.cursor
      ids = [...new Set(page.messageIds)]
    } else {
      // Targets without ids can't be fetched at all; they are set aside to be reported, as are the
      // ids beyond the limit.
      this.#setAside = targets.filter(({ messageIds }) => messageIds.length === 0)
      this.#setAside.push(...ids.slice(mostReadAgain).map(messageTarget))
      ids = ids.slice(0, mostReadAgain)
    }
    const discovered = ids.map(messageTarget)
    this.#known = (await findKnown?.(discovered)) ?? []
    // Known threads enter the plan only if the request has no retryTargets field; even an empty
    // list keeps them out. They serve the grouping in any case.
    const isNew = this.#request.retryTargets === undefined
    const known = isNew ? this.#known.map(withoutThread) : []
    // Deferrals are not applied to a retry, which asks for its messages now.
    const deferred = retryTargets.length > 0 ? [] : deferredReadTargets
    this.#ids = planReadTargets({ discovered, known, deferred }).flatMap(
      (target) => target.messageIds,
    )
  }

  async #listPage() {
    const { ask } = this.#needs
    try {
      // The await is needed: without it a rejected listing would leave the method without passing
      // through the catch.
      return await listCodexMail(this.#request, ask)
    } catch (error) {
      // Positions get too old, and would be refused for ever.
      const isRefused = classifySourceFailure(error, 'scan').code === 'invalid-request'
      // Without a cursor the position can't be to blame, so the error goes up. Otherwise the list
      // is asked once more from its start, and a second error is not caught.
      if (!this.#request.cursor || !isRefused) throw error
      return listCodexMail({ ...this.#request, cursor: null }, ask)
    }
  }

  /** The list by date leaves them out, other ways don't. */
  get #mayHoldDrafts() {
    const { account, query } = this.#request
    return account.provider === 'microsoft-mail' && (!this.#isListing || query !== undefined)
  }

  async #retireDrafts() {
    const size = this.#batchSize(draftsOnPage)
    let offset = 0
    try {
      // Looks through five pages of 100 at most, before the recovery strategy adjusts both
      // numbers. Drafts further back are not found here.
      for (let page = 0; page < this.#batchSize(draftPages); page++) {
        const answer = await this.#needs.ask('list_messages', {
          filter: 'isDraft eq true',
          top: size,
          skip: offset,
        })
        const listed = answer.value ?? answer.messages
        if (!Array.isArray(listed)) return
        const drafts = new Set(listed.map((message) => asMap(message)?.id))
        for (const id of this.#ids) if (drafts.has(id)) this.#retired.add(id)
        const next = nextIndexOf(answer) ?? 0
        const isDone = this.#ids.every((id) => this.#retired.has(id))
        // An offset that doesn't grow would bring the same page again, so it ends the search like
        // a last page does.
        if (isDone || answer.has_more !== true || next <= offset) return
        offset = next
      }
    } catch (error) {
      // Cancelling is passed on, but any other error is only recorded: reading can go on without
      // this look, at the price of asking for some drafts.
      this.#request.signal?.throwIfAborted()
      diagnostics.capture('email.read-batch', error, { ...this.#fields, outcome: 'failed' })
    }
  }

  /** False when a batch has failed: the next ones would, too. */
  async #readAll() {
    const size = this.#batchSize(messagesAtOnce)
    for (let start = 0; start < this.#ids.length; start += size) {
      // With batches of 20, start 40 is batch number 2, so an allowance of two batches ends here.
      // Stopping for lack of room still returns true, unlike a failure.
      if (!this.#hasRoom(start / size)) break
      // Retired ids are taken out after slicing, which keeps the batch numbers in step with start.
      const batch = this.#ids.slice(start, start + size).filter((id) => !this.#retired.has(id))
      if (batch.length > 0 && !(await this.#readMessageBatch(batch, 0))) return false
    }
    return true
  }

  /** Answers now and then lack a message that is there. */
  async #readMissingAgain() {
    const { execution, signal } = this.#request
    const { unfinishedReads } = await this.#result()
    // Only ids that were asked for and got no answer qualify, and no more than one batch of them.
    const missing = unfinishedReads
      .filter(({ failure }) => failure.issue === 'missing-item')
      .flatMap(({ target }) => target.messageIds)
      .filter((id) => this.#sent.has(id))
      .slice(0, this.#batchSize(messagesAtOnce))
    if (missing.length === 0 || !this.#hasRoom(this.#batches)) return
    try {
      await claimRetryOrYield(execution, signal)
    } catch (error) {
      // A spent retry budget just ends this attempt, and the messages stay unfinished. Other
      // errors end the run.
      if (error instanceof RoutineStageError && error.failureCode === 'budget-reached') return
      throw error
    }
    if (!(await this.#readMessageBatch(missing, 1))) return
    // It is missing for the second time, and twice today: the mailbox doesn't have it any more.
    const { readMessageIds } = await this.#result()
    // Only ids that the request names as read once before are given up. Any other missing message
    // stays unfinished and can be asked for by a later run.
    for (const id of this.#request.readOnceMessageIds ?? []) {
      if (missing.includes(id) && !readMessageIds.includes(id)) this.#retired.add(id)
    }
  }

  async #readMessageBatch(batch: readonly string[], attempt: number) {
    const { account, signal } = this.#request
    const isGmail = account.provider === 'gmail'
    signal?.throwIfAborted()
    this.#batches++
    for (const id of batch) {
      // From the second time a message is asked for, the grouping is told to expect no text of it.
      // This has to be noted before the id enters #sent, or the first time would already count as
      // the second.
      if (this.#sent.has(id)) this.#withoutText.add(id)
      this.#sent.add(id)
    }
    const count = batch.length
    try {
      const operation = isGmail ? 'batch_read_email' : 'fetch_messages_batch'
      const answer = await this.#needs.ask(operation, { message_ids: batch })
      // The messages are completed and sifted before the answer is stored, because the next result
      // groups whatever is stored.
      if (isGmail && Array.isArray(answer.messages)) {
        answer.messages = await this.#completeMessages(answer.messages, batch, attempt)
      }
      this.#answers.push(answer)
    } catch (error) {
      signal?.throwIfAborted()
      const failure = classifySourceFailure(error, 'read')
      const { code, httpStatus, providerCode } = failure
      const isGone = code === 'not-found' && (httpStatus === 404 || providerCode === 'notFound')
      // Only in a batch of one does "not found" point to a certain message. It is retired and the
      // run goes on; in a larger batch the same error counts as a failure of all its ids.
      if (isGmail && count === 1 && isGone) {
        this.#retired.add(batch[0]!)
        await this.#checkpoint()
        return true
      }
      // The error doesn't say which message caused it, so each id of the batch carries it.
      for (const id of batch) this.#failures.set(id, failure)
      this.#reportFailure(error, { attempt, count, failure })
      await this.#checkpoint()
      return false
    }
    const { readMessageIds } = await this.#checkpoint()
    // Retired messages count as completed. Of 20 asked for, 17 read and 1 retired make 18
    // completed and 2 failed, and the outcome is 'partial'.
    const completed = batch.filter(
      (id) => this.#retired.has(id) || readMessageIds.includes(id),
    ).length
    diagnostics.emit('email.read-batch', {
      ...this.#fields,
      attempt,
      count,
      completedTargets: completed,
      failedTargets: count - completed,
      outcome: completed === count ? 'completed' : 'partial',
    })
    return true
  }

  /** Those that were asked for and are still mail, with texts that the app had left out. */
  async #completeMessages(messages: unknown[], batch: readonly string[], attempt: number) {
    const complete: unknown[] = []
    for (const message of messages.map(asMap)) {
      const id = message?.id
      // Messages that nobody asked for are ignored, as are entries without a text id.
      if (!message || typeof id !== 'string' || !batch.includes(id)) continue
      const { labelIds } = message
      if (Array.isArray(labelIds) && ['TRASH', 'DRAFT'].some((label) => labelIds.includes(label))) {
        this.#retired.add(id)
        continue
      }
      try {
        await completeInlineBodies(message, this.#needs.readAttachment, this.#request.signal)
        // Reached only when the bodies could be completed. Otherwise this message alone is left
        // out and keeps its failure, while the rest of the batch is still used.
        complete.push(message)
      } catch (error) {
        this.#request.signal?.throwIfAborted()
        const failure = classifySourceFailure(error, 'read')
        this.#failures.set(id, failure)
        this.#reportFailure(error, { attempt, count: 1, failure })
      }
    }
    return complete
  }

  async #checkpoint() {
    // The caller's handler is awaited, so the next batch doesn't begin before it has finished, and
    // an error it throws ends the run.
    const result = await this.#result()
    await this.#request.onCheckpoint?.(result)
    return result
  }

  async #result(): Promise<MailScanResult> {
    const { account } = this.#request
    const found = await groupMailThreads(
      this.#answers.map((value) => ({ value: this.#withoutRetired(value) })),
      account,
      {
        known: this.#known.map(({ thread }) => thread),
        bodiesOnly: true,
        verifiedRead: true,
        withoutText: [...this.#withoutText],
        bodies: this.#needs.bodies,
      },
    )
    // Working out a result also retires what the grouping found to be retired. This must happen
    // before the unfinished ids are picked below, or those would be reported as unread too.
    for (const id of found.retiredTargets.flatMap(({ messageIds }) => messageIds)) {
      this.#retired.add(id)
    }
    const read = new Set(found.settledMessageIds)
    const unfinished = this.#ids.filter((id) => !this.#retired.has(id) && !read.has(id))
    const isListed = this.#cursor === null
    // A finished listing alone isn't complete: no message may be unfinished, set aside or
    // unresolved. Progress counts retired messages as done, so 40 ids with 35 read and 3 retired
    // show 38 of 40.
    return {
      threads: found.threads,
      readMessageIds: found.settledMessageIds,
      retiredTargets: [...this.#retired].map(messageTarget),
      cursor: this.#cursor,
      scanComplete: isListed,
      threadsMayGrow: !isListed,
      discoveryPerformed: this.#isListing,
      progress: {
        completed: this.#ids.length - unfinished.length,
        total: this.#ids.length,
        unit: 'messages',
      },
      complete:
        isListed && unfinished.length === 0 && this.#setAside.length === 0 && !found.unresolved,
      unfinishedReads: this.#describeUnfinished(unfinished),
    }
  }

  #describeUnfinished(ids: readonly string[]) {
    // Without a failure of its own, a message that was asked for is a 'missing-item' and one that
    // was never sent is 'batch-incomplete'. The second attempt picks its messages by this
    // difference.
    const incomplete = (issue: 'missing-item' | 'batch-incomplete'): SourceFailure => ({
      stage: 'read',
      code: 'incomplete',
      count: 1,
      issue,
    })
    const reads: UnfinishedMailRead[] = [
      ...ids.map((id) => ({
        target: messageTarget(id),
        failure:
          this.#failures.get(id) ??
          incomplete(this.#sent.has(id) ? 'missing-item' : 'batch-incomplete'),
      })),
      ...this.#setAside.map((target) => ({
        target,
        failure: incomplete(target.messageIds.length > 0 ? 'batch-incomplete' : 'missing-item'),
      })),
    ]
    return joinUnfinishedReads(
      spreadRetryNotBefore(reads, [...this.#failures.values()]),
      this.#known,
    )
  }

  #withoutRetired(answer: unknown) {
    const fields = asMap(answer)
    if (!fields || !Array.isArray(fields.messages)) return answer
    // Filters into a new object, so the stored answer stays whole. Answers without a list of
    // messages pass unchanged.
    const isKept = (message: unknown) => !this.#retired.has(asMap(message)?.id as string)
    return { ...fields, messages: fields.messages.filter(isKept) }
  }

  /**
   * Takes the number of batches already behind: a maximum of 3 lets 0, 1 and 2 pass. The time left
   * matters only if the request asks to yield after a batch.
   */
  #hasRoom(batches: number) {
    const { maximumReadBatches, yieldAfterBatch, execution } = this.#request
    if (maximumReadBatches !== undefined && batches >= maximumReadBatches) return false
    return !yieldAfterBatch || hasTimeForStage(execution, 'read')
  }

  #batchSize(size: number) {
    return routineBatchSize(this.#request.execution?.recoveryStrategy, size)
  }

  #reportFailure(
    error: unknown,
    { attempt, count, failure }: { attempt: number; count: number; failure: SourceFailure },
  ) {
    diagnostics.capture('email.read-batch', error, {
      ...this.#fields,
      attempt,
      count,
      completedTargets: 0,
      failedTargets: count,
      outcome: 'failed',
      failureCode: failure.code,
      ...(failure.issue && { failureIssue: failure.issue }),
    })
  }

  get #fields() {
    const isGmail = this.#request.account.provider === 'gmail'
    return {
      provider: isGmail ? ('google' as const) : ('microsoft' as const),
      usageProvider: 'openai' as const,
      stage: 'read' as const,
    }
  }
}

function messageTarget(messageId: string): MailReadTarget {
  return { providerThreadId: null, messageIds: [messageId] }
}

/** So that each message stays a target of its own. */
function withoutThread({ thread, readMessageIds }: KnownThread): KnownThread {
  // The ids already read are kept; only the thread's messages are emptied, in a copy, so the known
  // thread used for grouping keeps its own.
  return { thread: { ...thread, messages: [] }, readMessageIds }
}
