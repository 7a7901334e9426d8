import { randomUUID } from 'node:crypto'
import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import type { EndOfRun } from '../../shared/conversations/isEndOfRun.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { QueuedRunStart } from '../../shared/records/conversationRunStart.ts'
import type { ConversationQueueStore } from '../store/ConversationQueueStore.ts'
import type { ConversationStore } from '../store/ConversationStore.ts'
import type { ActiveConversationRuns, ConversationRun } from './ActiveConversationRuns.ts'
import type { ConversationRuns } from './ConversationRuns.ts'
import { readLastEvent } from './readLastEvent.ts'
import { type MessageSources, resolveMessageContexts } from './resolveMessageContexts.ts'

interface Needs {
  workspaceId: string
  store: ConversationStore
  queue: ConversationQueueStore
  activeRuns: ActiveConversationRuns
  registry: Pick<RuntimeRegistry, 'captureProfile'>
  runs: ConversationRuns
  ports: MessageSources
  /** Tells the window that other messages wait now. */
  queueChanged(conversationId: string): void
}

interface Start {
  runId: string
  started: ReturnType<ConversationRuns['start']>
}

/** Messages that the user sends while an answer is still being written. Each runs when it is its turn. */
export class QueuedMessages {
  #needs: Needs
  /** By message, so that no message is sent twice. */
  #starts = new Map<string, Start>()
  /** The queue may still hold them: a full disk keeps it from changing. */
  #sent = new Set<string>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async list(conversationId: string) {
    const messages = await this.#needs.queue.list(this.#needs.workspaceId, conversationId)
    return messages.filter(({ id }) => !this.#sent.has(id))
  }

  async enqueue(message: QueuedRunStart) {
    const { workspaceId, store, queue, registry, ports, queueChanged } = this.#needs
    const { conversationId, prompt, contexts } = message
    if (!(await store.describe(workspaceId, conversationId))) {
      throw new ProductError('not-found', 'Conversation not found')
    }
    if (!this.#activeRun(conversationId)) {
      throw new ProductError(
        'conflict',
        'Send this message now because the conversation is not currently running.',
      )
    }
    const queued = {
      id: randomUUID(),
      conversationId,
      prompt,
      contexts,
      runProfile: await registry.captureProfile(message.runProfile),
      ...(await resolveMessageContexts(message, ports)),
      queuedAt: new Date().toISOString(),
    }
    await queue.enqueue(workspaceId, queued)
    ports.attachments.release(contexts.map(({ id }) => id))
    queueChanged(conversationId)
    this.#inBackground(this.#continueIfAnswered(conversationId))
    return queued
  }

  async update(messageId: string, prompt: string) {
    const { workspaceId, queue, queueChanged } = this.#needs
    const wasBeginning = await this.#holdBack(messageId)
    const message = await queue.update(workspaceId, messageId, prompt)
    queueChanged(message.conversationId)
    if (wasBeginning) this.#inBackground(this.runQueuedMessage(messageId))
    return message
  }

  /** Answers whether it was still waiting. */
  async remove(messageId: string) {
    const { workspaceId, queue, queueChanged } = this.#needs
    const wasBeginning = await this.#holdBack(messageId)
    const message = await queue.find(workspaceId, messageId)
    const isRemoved = await queue.remove(workspaceId, messageId)
    if (message && isRemoved) queueChanged(message.conversationId)
    if (message && wasBeginning) this.#inBackground(this.#runNextIfAny(message.conversationId))
    return isRemoved
  }

  /** Runs a message now, in place of the answer that is being written. */
  async guide(messageId: string) {
    const { runs, activeRuns } = this.#needs
    const run = this.#activeRun((await this.#find(messageId)).conversationId)
    // The answer that begins may be its own.
    if (!run || this.#starts.has(messageId)) return void (await this.runQueuedMessage(messageId))
    const hasBegun = runs.hasBegun(run.runId)
    activeRuns.guide(run.runId, messageId)
    try {
      await runs.cancel(run.runId)
    } catch (failure) {
      activeRuns.guide(run.runId, null)
      throw failure
    }
    // Otherwise the message follows the end of the answer.
    if (!(await hasBegun)) await this.runQueuedMessage(messageId)
  }

  async runNext(conversationId: string) {
    const [next] = await this.list(conversationId)
    if (next) return this.runQueuedMessage(next.id)
    throw new ProductError('not-found', 'No queued message to run')
  }

  /** After a complete answer the next message follows. After a failure the user decides. */
  continueAfter(
    { conversationId }: ConversationRun,
    end: EndOfRun,
    guidedMessageId: string | null,
  ) {
    if (guidedMessageId) this.#inBackground(this.#runGuided(guidedMessageId, conversationId))
    else if (end.type === 'completed') this.#inBackground(this.#runNextIfAny(conversationId))
  }

  runQueuedMessage(messageId: string) {
    const underWay = this.#starts.get(messageId)
    if (underWay) return underWay.started
    const runId = randomUUID()
    const started = this.#start(messageId, runId).finally(() => this.#starts.delete(messageId))
    this.#starts.set(messageId, { runId, started })
    return started
  }

  /** What the user takes back or rewrites must not be sent as it was. Answers whether it waits again. */
  async #holdBack(messageId: string) {
    const start = this.#starts.get(messageId)
    if (!start) return false
    this.#inBackground(this.#needs.runs.cancel(start.runId))
    return start.started.then(
      () => false,
      () => true,
    )
  }

  async #start(messageId: string, runId: string) {
    const { workspaceId, queue, runs, queueChanged } = this.#needs
    const message = await this.#find(messageId)
    const run = await runs.start({ ...message, runId }, message)
    this.#sent.add(messageId)
    await queue.remove(workspaceId, messageId).catch(recordStorageFailure)
    queueChanged(message.conversationId)
    return run
  }

  async #runGuided(messageId: string, conversationId: string) {
    const { workspaceId, queue, queueChanged } = this.#needs
    try {
      // The user may have taken it out meanwhile.
      if (await queue.find(workspaceId, messageId)) await this.runQueuedMessage(messageId)
    } catch (failure) {
      // The window waits for it to go, but it is a message like the others again.
      queueChanged(conversationId)
      throw failure
    }
  }

  async #runNextIfAny(conversationId: string) {
    const [next] = await this.list(conversationId)
    if (next) await this.runQueuedMessage(next.id)
  }

  /** While a message was on its way into the queue, the answer for which it was to wait may have ended. */
  async #continueIfAnswered(conversationId: string) {
    if (this.#activeRun(conversationId)) return
    const last = await readLastEvent(this.#needs.store, this.#needs.workspaceId, conversationId)
    if (last?.type === 'completed') await this.#runNextIfAny(conversationId)
  }

  async #find(messageId: string) {
    const message = await this.#needs.queue.find(this.#needs.workspaceId, messageId)
    if (message && !this.#sent.has(messageId)) return message
    throw new ProductError('not-found', 'Queued message not found')
  }

  #activeRun(conversationId: string) {
    return this.#needs.activeRuns.ofConversation(this.#needs.workspaceId, conversationId)
  }

  /** A message that could not be sent stays in the queue. */
  #inBackground(work: Promise<unknown>) {
    work.catch((failure) => diagnostics.capture('runtime.failed', failure))
  }
}
