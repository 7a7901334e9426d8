import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { RunAttachment, RunRequest } from '../../shared/records/runRequests.ts'
import type { ConversationOperations } from '../ConversationOperations.ts'
import type { ComposerHistoryStore } from '../store/ComposerHistoryStore.ts'
import type { ConversationStore } from '../store/ConversationStore.ts'
import type { ActiveConversationRuns, ConversationRun } from './ActiveConversationRuns.ts'
import { buildContinuationPackage } from './buildContinuationPackage.ts'
import { endAbandonedRun } from './endAbandonedRun.ts'
import { conversationTitleFrom, newConversation } from './newConversation.ts'
import { readLastEvent } from './readLastEvent.ts'
import { maximumContexts } from './resolveMessageContexts.ts'

/** What new AI work starts with, and how often all work was moved to another AI. */
export interface AiDefaults {
  readonly conversationProfile: RunProfile
  readonly switches: number
}

interface Needs {
  workspaceId: string
  store: ConversationStore
  history: ComposerHistoryStore
  operations: ConversationOperations
  activeRuns: ActiveConversationRuns
  aiDefaults: AiDefaults
}

interface NewRun {
  run: ConversationRun
  prompt: string
  contexts: RunAttachment[]
  isNewConversation: boolean
  /** The conversation goes on with this run's AI. */
  decidesProfile: boolean
  /** As it was when the message came. */
  switches: number
}

/** Keeps the stored conversations of a workspace in step with the runs that begin in them. */
export class RunRecords {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Fails for a conversation that can't go on. */
  read(conversationId: string) {
    const { workspaceId, store, operations, activeRuns } = this.#needs
    return operations.runConversationOperation(workspaceId, conversationId, async () => {
      await endAbandonedRun(store, activeRuns, workspaceId, conversationId)
      return this.#requireOpen(conversationId)
    })
  }

  /**
   * Answers the conversation as it was before; null for a new one. In turn with a switch of all
   * conversations to another AI, which would miss this one otherwise.
   */
  begin({ run, prompt, contexts, switches, ...options }: NewRun) {
    const { workspaceId, store, history, operations, aiDefaults } = this.#needs
    const { conversationId, runId, startedAt, profile } = run
    // Before the AI has it, for what the user wrote must survive whatever happens next.
    history.append(workspaceId, prompt).catch(recordStorageFailure)
    return operations.runWorkspaceOperation(async () => {
      const isSwitched = aiDefaults.switches !== switches
      if (options.isNewConversation) {
        const title = conversationTitleFrom(prompt, contexts)
        const runProfile = isSwitched ? aiDefaults.conversationProfile : profile
        await store.create(newConversation(run, title, runProfile))
        return null
      }
      return operations.runConversationOperation(workspaceId, conversationId, async () => {
        // The user may have put it away while the run was being prepared.
        const before = await this.#requireOpen(conversationId)
        await store.updateMetadata(workspaceId, conversationId, {
          latestRunId: runId,
          lastViewedAt: startedAt,
          ...(options.decidesProfile && !isSwitched && { runProfile: profile }),
        })
        return before
      })
    })
  }

  /** Leaves the conversation as if the run had never been wanted. */
  async takeBack({ conversationId }: ConversationRun, before: ConversationRecord | null) {
    const { workspaceId, store } = this.#needs
    if (!before) return store.deletePermanently(workspaceId, conversationId)
    const { latestRunId } = before
    await store.updateMetadata(workspaceId, conversationId, { latestRunId })
  }

  /** Whether the run has told anything yet. */
  async hasBegun({ conversationId, runId }: ConversationRun) {
    const last = await readLastEvent(this.#needs.store, this.#needs.workspaceId, conversationId)
    return last?.runId === runId
  }

  /** The request for a model that does not know what was said before. */
  async withHistory<Request extends Pick<RunRequest, 'prompt' | 'contexts'>>(
    request: Request,
    { conversationId, importOrigin }: ConversationRecord,
  ): Promise<Request> {
    const { workspaceId, store } = this.#needs
    const { prompt, contexts = [] } = request
    const conversation = await store.load(workspaceId, conversationId)
    const history = conversation && (await buildContinuationPackage(conversation, prompt))
    if (!history) return request
    if (contexts.length < maximumContexts) return { ...request, contexts: [...contexts, history] }
    const name = importOrigin ? 'the imported conversation' : 'the previous messages'
    const message = `Remove one attachment to make room for ${name}, then try again.`
    throw new ProductError('validation-failed', message)
  }

  async #requireOpen(conversationId: string) {
    const conversation = await this.#needs.store.describe(this.#needs.workspaceId, conversationId)
    if (!conversation) throw new ProductError('not-found', 'Conversation not found')
    const { archivedAt, trashedAt } = conversation.metadata
    if (archivedAt === null && trashedAt === null) return conversation.metadata
    throw new ProductError('conflict', 'Restore this conversation before continuing it')
  }
}
