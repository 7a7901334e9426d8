import { randomUUID } from 'node:crypto'
import { configureRun } from '../../runtime/profiles/configureRun.ts'
import type { AiCapacityArbiter } from '../../runtime/registry/AiCapacityArbiter.ts'
import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ConversationRunStart } from '../../shared/records/conversationRunStart.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import { whileWanted } from '../../shared/whileWanted.ts'
import type { ConversationOperations } from '../ConversationOperations.ts'
import type { HistoryChangeGuard } from '../transfer/HistoryChangeGuard.ts'
import type { ActiveConversationRuns, ConversationRun } from './ActiveConversationRuns.ts'
import { admitConversationRun } from './admitConversationRun.ts'
import { resumableSession } from './providerSessions.ts'
import type { AiDefaults, RunRecords } from './RunRecords.ts'
import {
  type MessageContexts,
  type MessageSources,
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
  records: RunRecords
  operations: ConversationOperations
  activeRuns: ActiveConversationRuns
  historyGuard: HistoryChangeGuard
  registry: RuntimeRegistry
  capacity: AiCapacityArbiter
  aiDefaults: AiDefaults
  ports: ConversationPorts
}

type MessageOfRun = ConversationRunStart & { runId: string }
type PreparedRequest = RunRequest & Required<Pick<RunRequest, 'contexts' | 'runConfiguration'>>

/** Answers the user's messages in one workspace. */
export class ConversationRuns {
  #needs: Needs
  /** Of the runs that have not begun. */
  #starts = new Map<string, { stop: AbortController; started: Promise<unknown> }>()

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
    const { runId = randomUUID() } = message
    if (this.#starts.has(runId)) {
      throw new ProductError('conflict', 'This run is already active.')
    }
    const stop = new AbortController()
    const started = this.#start({ ...message, runId }, stop.signal, queued)
    this.#starts.set(runId, { stop, started })
    try {
      return await started
    } finally {
      this.#starts.delete(runId)
    }
  }

  /** Whether a run under way gets to tell its end, which one that is stopped at its start may not. */
  async hasBegun(runId: string) {
    const start = this.#starts.get(runId)
    return (
      start === undefined ||
      start.started.then(
        () => true,
        () => false,
      )
    )
  }

  async cancel(runId: string) {
    const { registry, activeRuns } = this.#needs
    const start = this.#starts.get(runId)?.stop
    if (start?.signal.aborted) return
    start?.abort(runCancelled())
    // It has no place among the active runs yet, and never gets one.
    if (start && !activeRuns.find(runId)) return
    this.#requireActive(runId, 'Active conversation run not found')
    // One that is still being prepared finds itself gone, and never begins. One that has begun and
    // was stopped before still has to tell its end.
    if (start && !registry.signalForRun(runId)) activeRuns.end(runId)
    await registry.cancel(runId)
  }

  /** Answers what a run has asked the user. */
  async respond(runId: string, requestId: string, answers: Record<string, string[]>) {
    this.#requireActive(runId, 'Active conversation not found.')
    await this.#needs.registry.respondToInteraction(runId, requestId, answers)
    this.#needs.activeRuns.answer(runId, requestId, answers)
  }

  async #start(message: MessageOfRun, signal: AbortSignal, queued?: MessageContexts) {
    const { workspaceId, operations, historyGuard, records, aiDefaults } = this.#needs
    // All conversations may just be moving to another AI, which then answers this message, too.
    await operations.runWorkspaceOperation(() => {})
    const { switches } = aiDefaults
    historyGuard.assertUnchanged(workspaceId)
    const historyRevision = historyGuard.revision(workspaceId)

    // The agent's program is asked for what it offers, and may hang.
    const request = await whileWanted(this.#prepare(message, queued), signal)
    const run = await this.#admit(request, historyRevision, signal, message.conversationId)
    try {
      const { prompt, contexts } = request
      const isNewConversation = message.conversationId === undefined
      const facts = { isNewConversation, decidesProfile: !queued, switches }
      const before = await records.begin({ run, prompt, contexts, ...facts })
      await this.#launch(run, request, before)
    } catch (failure) {
      this.#needs.activeRuns.end(run.runId)
      throw failure
    }
    if (!queued) this.#needs.ports.attachments.release(message.contexts.map(({ id }) => id))
    const { runId, conversationId, startedAt } = run
    return { runId, conversationId, startedAt }
  }

  #requireActive(runId: string, message: string) {
    const run = this.#needs.activeRuns.find(runId)
    if (run?.workspaceId !== this.#needs.workspaceId) throw new ProductError('not-found', message)
  }

  async #prepare(message: MessageOfRun, queued?: MessageContexts): Promise<PreparedRequest> {
    const { workspaceId, workspacePath, records, registry, aiDefaults, ports } = this.#needs
    const stored = message.conversationId ? await records.read(message.conversationId) : null
    const chosen = message.runProfile ?? stored?.runProfile ?? aiDefaults.conversationProfile
    // The user's next account may read the conversation, though not go on in its session.
    const profile = await registry.bindProfile({ ...chosen, accountScope: undefined })
    const [runConfiguration, access, contexts] = await Promise.all([
      configureRun(registry, profile, workspacePath),
      ports.resolveAllowedConnectorAccess?.(profile.providerId),
      queued ?? resolveMessageContexts({ ...message, runProfile: profile }, ports),
    ])
    return {
      runId: message.runId,
      workspaceId,
      workspacePath,
      mode: 'interactive',
      prompt: message.prompt,
      contexts: contexts.resolvedContexts,
      transientAuthorizedRoots: contexts.transientAuthorizedRoots,
      runConfiguration,
      ...access,
    }
  }

  async #admit(
    { runId, prompt, runConfiguration }: PreparedRequest,
    historyRevision: number,
    signal: AbortSignal,
    conversationId: string = randomUUID(),
  ): Promise<ConversationRun> {
    const { workspaceId, activeRuns, historyGuard, capacity } = this.#needs
    const profile = runConfiguration.requested
    const mostRuns = await capacity.capacity(profile)
    const assertAdmitted = () => {
      signal.throwIfAborted()
      this.#assertOpen()
      historyGuard.assertUnchanged(workspaceId, historyRevision)
      admitConversationRun(activeRuns, workspaceId, conversationId, mostRuns)
    }
    assertAdmitted()
    const lease = await capacity.acquireRunCapacity('interactive', profile)
    if (!lease) {
      const message = `Up to ${mostRuns} provider runs can be active. Stop one or wait for it to finish.`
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
    const run = { runId, conversationId, workspaceId, startedAt, profile, lease }
    activeRuns.begin(run, prompt)
    return run
  }

  async #launch(run: ConversationRun, request: PreparedRequest, before: ConversationRecord | null) {
    const { records } = this.#needs
    try {
      const { events } = await this.#continue(run, request, before)
      readToEnd(events).catch((failure) => diagnostics.capture('runtime.failed', failure))
    } catch (failure) {
      // What was stopped after its first words stands, and its end comes like that of any other.
      if (await records.hasBegun(run).catch(() => false)) return
      await records.takeBack(run, before).catch(recordStorageFailure)
      throw failure
    }
  }

  /** In the session that knows what was said. Where there is none, the model is told. */
  async #continue(
    run: ConversationRun,
    request: PreparedRequest,
    before: ConversationRecord | null,
  ) {
    const start = (request: RunRequest) => {
      this.#assertWanted(run)
      return this.#needs.registry.start(request)
    }
    if (!before) return start(request)
    const resumeSessionId = resumableSession(before, run.profile)
    try {
      if (resumeSessionId) return await start({ ...request, resumeSessionId })
    } catch (failure) {
      const isGone = failure instanceof ProductError && failure.code === 'not-found'
      if (!isGone) throw failure
    }
    return start(await this.#needs.records.withHistory(request, before))
  }

  #assertWanted({ runId }: ConversationRun) {
    this.#assertOpen()
    if (!this.#needs.activeRuns.find(runId)) throw runCancelled()
  }

  #assertOpen() {
    if (!this.#needs.signal.aborted) return
    const message = 'Return to this workspace before starting its conversation.'
    throw new ProductError('conflict', message)
  }
}

function runCancelled() {
  return new ProductError('cancelled', 'Run cancelled.')
}

/** The events come through the sink, but a run that nobody reads would count as left behind. */
async function readToEnd(events: AsyncIterable<RunEvent>) {
  for await (const _ of events);
}
