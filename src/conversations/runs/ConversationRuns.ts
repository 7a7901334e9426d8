import { randomUUID } from 'node:crypto'
import { configureRun } from '../../runtime/profiles/configureRun.ts'
import type { AiCapacityArbiter } from '../../runtime/registry/AiCapacityArbiter.ts'
import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ConversationRunStart } from '../../shared/records/conversationRunStart.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { RunAttachment, RunRequest } from '../../shared/records/runRequests.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import type { ConversationOperations } from '../ConversationOperations.ts'
import type { ComposerHistoryStore } from '../store/ComposerHistoryStore.ts'
import type { ConversationStore } from '../store/ConversationStore.ts'
import { recordFailure } from '../store/recordFailure.ts'
import type { HistoryChangeGuard } from '../transfer/HistoryChangeGuard.ts'
import type { ActiveConversationRuns, ConversationRun } from './ActiveConversationRuns.ts'
import { admitConversationRun } from './admitConversationRun.ts'
import { buildContinuationPackage } from './buildContinuationPackage.ts'
import { endAbandonedRun } from './endAbandonedRun.ts'
import { conversationTitleFrom, newConversation } from './newConversation.ts'
import { resumableSession } from './providerSessions.ts'
import { readLastEvent } from './readLastEvent.ts'
import {
  type MessageContexts,
  type MessageSources,
  maximumContexts,
  resolveMessageContexts,
} from './resolveMessageContexts.ts'

/** What the conversations' runs may use comes from other services, which put their part in here. */
export interface ConversationPorts extends MessageSources {
  /** The tools and accounts that the user lets conversations with this provider use. */
  resolveAllowedConnectorAccess?(
    providerId: string,
  ): Promise<Pick<RunRequest, 'allowedConnectorTools' | 'externalAccounts'>>
}

interface Needs {
  workspaceId: string
  workspacePath: string
  /** Aborted when another workspace opens. */
  signal: AbortSignal
  store: ConversationStore
  history: ComposerHistoryStore
  operations: ConversationOperations
  activeRuns: ActiveConversationRuns
  historyGuard: HistoryChangeGuard
  registry: RuntimeRegistry
  capacity: AiCapacityArbiter
  aiDefaults: { readonly conversationProfile: RunProfile; readonly switches: number }
  ports: ConversationPorts
}

/** A message that is ready for the AI, and what it was prepared upon. */
interface PreparedRun {
  request: RunRequest & { contexts: RunAttachment[] }
  profile: RunProfile
  conversationId: string
  /** Null for a new conversation. */
  stored: ConversationRecord | null
  historyRevision: number
  switches: number
}

/** Answers the user's messages in one workspace. */
export class ConversationRuns {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The runs under way, and how many conversations may be answered at once. */
  async active() {
    const { activeRuns, workspaceId, capacity, aiDefaults } = this.#needs
    return {
      runs: activeRuns.ofWorkspace(workspaceId),
      capacity: await capacity.capacity(aiDefaults.conversationProfile),
    }
  }

  /** Begins the answer to a message. One that waited in the queue has its contexts already. */
  async start(message: ConversationRunStart, queued?: MessageContexts) {
    const prepared = await this.#prepare(message, queued)
    const run = await this.#admit(prepared)
    try {
      await this.#record(run, prepared, queued !== undefined)
      const { events } = await this.#launch(run, prepared.request)
      readToEnd(events).catch((failure) => diagnostics.capture('runtime.failed', failure))
    } catch (failure) {
      // What was stopped after its first words stands, and its end comes like that of any other.
      if (!(await this.#hasSpoken(run).catch(() => false))) {
        await this.#takeBack(run, prepared).catch(recordFailure)
        throw failure
      }
    }
    if (!queued) this.#needs.ports.attachments?.release(message.contexts.map(({ id }) => id))
    const { runId, conversationId, startedAt } = run
    return { runId, conversationId, startedAt }
  }

  async cancel(runId: string) {
    const { registry, activeRuns } = this.#needs
    this.#requireActive(runId, 'Active conversation run not found')
    // One that is still being prepared finds itself gone, and never begins.
    if (!registry.signalForRun(runId)) activeRuns.end(runId)
    await registry.cancel(runId)
  }

  /** Answers what a run has asked the user. */
  async respond(runId: string, requestId: string, answers: Record<string, string[]>) {
    this.#requireActive(runId, 'Active conversation not found.')
    await this.#needs.registry.respondToInteraction(runId, requestId, answers)
    this.#needs.activeRuns.answer(runId, requestId, answers)
  }

  #requireActive(runId: string, message: string) {
    const run = this.#needs.activeRuns.find(runId)
    if (run?.workspaceId !== this.#needs.workspaceId) throw new ProductError('not-found', message)
  }

  async #prepare(message: ConversationRunStart, queued?: MessageContexts): Promise<PreparedRun> {
    const { workspaceId, workspacePath, operations, historyGuard, aiDefaults } = this.#needs
    const { registry, ports } = this.#needs
    // All conversations may just be moving to another AI, which then answers this message, too.
    await operations.runWorkspaceOperation(() => {})
    historyGuard.assertUnchanged(workspaceId)
    const historyRevision = historyGuard.revision(workspaceId)
    const { switches } = aiDefaults

    const stored = message.conversationId ? await this.#read(message.conversationId) : null
    const profile = await registry.bindProfile(
      message.runProfile ?? stored?.runProfile ?? aiDefaults.conversationProfile,
    )
    const [runConfiguration, access, { resolvedContexts, transientAuthorizedRoots }] =
      await Promise.all([
        configureRun(registry, profile, workspacePath),
        ports.resolveAllowedConnectorAccess?.(profile.providerId),
        queued ?? resolveMessageContexts(message, ports),
      ])
    const conversationId = stored?.conversationId ?? randomUUID()
    const resumeSessionId = stored ? resumableSession(stored, profile) : undefined
    const request = {
      runId: randomUUID(),
      workspaceId,
      workspacePath,
      mode: 'interactive' as const,
      prompt: message.prompt,
      contexts: resolvedContexts,
      transientAuthorizedRoots,
      runConfiguration,
      ...access,
    }
    return {
      request: resumeSessionId
        ? { ...request, resumeSessionId }
        : await this.#withHistory(request, conversationId, 'the imported conversation'),
      ...{ profile, conversationId, stored, historyRevision, switches },
    }
  }

  #read(conversationId: string) {
    const { workspaceId, store, operations, activeRuns } = this.#needs
    return operations.runConversationOperation(workspaceId, conversationId, async () => {
      await endAbandonedRun(store, activeRuns, workspaceId, conversationId)
      const conversation = await store.describe(workspaceId, conversationId)
      if (!conversation) throw new ProductError('not-found', 'Conversation not found')
      const { archivedAt, trashedAt } = conversation.metadata
      if (archivedAt === null && trashedAt === null) return conversation.metadata
      throw new ProductError('conflict', 'Restore this conversation before continuing it')
    })
  }

  /** For a model that does not know what was said before. */
  async #withHistory<Request extends PreparedRun['request']>(
    request: Request,
    conversationId: string,
    name: string,
  ): Promise<Request> {
    const conversation = await this.#needs.store.load(this.#needs.workspaceId, conversationId)
    const history = conversation && (await buildContinuationPackage(conversation, request.prompt))
    if (!history) return request
    if (request.contexts.length < maximumContexts) {
      return { ...request, contexts: [...request.contexts, history] }
    }
    const message = `Remove one attachment to make room for ${name}, then try again.`
    throw new ProductError('validation-failed', message)
  }

  async #admit({ request, profile, conversationId, historyRevision }: PreparedRun) {
    const { workspaceId, activeRuns, historyGuard } = this.#needs
    const capacity = await this.#needs.capacity.capacity(profile)
    const assertAdmitted = () => {
      this.#assertOpen()
      historyGuard.assertUnchanged(workspaceId, historyRevision)
      admitConversationRun(activeRuns, workspaceId, conversationId, capacity)
    }
    assertAdmitted()
    const lease = await this.#needs.capacity.acquireRunCapacity('interactive', profile)
    if (!lease) {
      const message = `Up to ${capacity} provider runs can be active. Stop one or wait for it to finish.`
      throw new ProductError('conflict', message)
    }
    try {
      // Another message of the same conversation may have begun during the wait.
      assertAdmitted()
    } catch (refusal) {
      lease.release()
      throw refusal
    }
    const startedAt = new Date().toISOString()
    const run = { runId: request.runId, conversationId, workspaceId, startedAt, profile, lease }
    activeRuns.begin(run, request.prompt)
    return run
  }

  /** In turn with a switch of all conversations to another AI, so that this one does not miss it. */
  #record(run: ConversationRun, { request, stored, switches }: PreparedRun, keepsProfile: boolean) {
    const { store, history, operations, aiDefaults } = this.#needs
    const { workspaceId, conversationId, runId, startedAt, profile } = run
    // Before the AI has it, for what the user wrote must survive whatever happens next.
    history.append(workspaceId, request.prompt).catch(recordFailure)
    return operations.runWorkspaceOperation(async () => {
      this.#assertWanted(run)
      const isSwitched = aiDefaults.switches !== switches
      if (!stored) {
        const title = conversationTitleFrom(request.prompt, request.contexts)
        const runProfile = isSwitched ? aiDefaults.conversationProfile : profile
        return store.create(newConversation(run, title, runProfile))
      }
      await operations.runConversationOperation(workspaceId, conversationId, () =>
        store.updateMetadata(workspaceId, conversationId, {
          latestRunId: runId,
          lastViewedAt: startedAt,
          ...(!keepsProfile && !isSwitched && { runProfile: profile }),
        }),
      )
    })
  }

  async #launch(run: ConversationRun, request: PreparedRun['request']) {
    const { registry } = this.#needs
    const start = (request: RunRequest) => {
      this.#assertWanted(run)
      return registry.start(request)
    }
    try {
      return await start(request)
    } catch (failure) {
      const { resumeSessionId, ...fresh } = request
      const isGone = failure instanceof ProductError && failure.code === 'not-found'
      if (!resumeSessionId || !isGone) throw failure
      return start(await this.#withHistory(fresh, run.conversationId, 'the previous messages'))
    }
  }

  async #hasSpoken({ workspaceId, conversationId, runId }: ConversationRun) {
    const { store } = this.#needs
    if (!(await store.describe(workspaceId, conversationId))) return false
    return (await readLastEvent(store, workspaceId, conversationId))?.runId === runId
  }

  /** Leaves everything as if the message had never been sent. */
  async #takeBack(
    { runId, workspaceId, conversationId }: ConversationRun,
    { stored }: PreparedRun,
  ) {
    const { store, activeRuns } = this.#needs
    activeRuns.end(runId)
    if (!stored) return store.deletePermanently(workspaceId, conversationId)
    const { latestRunId } = stored
    await store.updateMetadata(workspaceId, conversationId, { latestRunId })
  }

  #assertWanted({ runId }: ConversationRun) {
    this.#assertOpen()
    if (!this.#needs.activeRuns.find(runId)) throw new ProductError('cancelled', 'Run cancelled.')
  }

  #assertOpen() {
    if (!this.#needs.signal.aborted) return
    const message = 'Return to this workspace before starting its conversation.'
    throw new ProductError('conflict', message)
  }
}

/** The events come through the sink, but a run that nobody reads would count as left behind. */
async function readToEnd(events: AsyncIterable<RunEvent>) {
  for await (const _ of events);
}
