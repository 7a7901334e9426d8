/*
 * Files conversations by writing partial changes to their records, and deletes for good what lay
 * in the trash. Renaming, pinning, archiving, trashing and restoring first ask the history guard;
 * then, like read marks, they run as an operation of the conversation that reads the record,
 * updates it and answers a list row. Archiving and trashing refuse a conversation with an active
 * run before anything is written. Both ways of clearing the trash share one routine, which picks
 * records from a listing and tests each again inside its own operation.
 */
import { readStateUpdate } from '../../shared/conversations/readState.ts'
import { eachInParallel } from '../../shared/eachInParallel.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type { ConversationOperations } from '../ConversationOperations.ts'
import type { ActiveConversationRuns } from '../runs/ActiveConversationRuns.ts'
import type { ConversationQueueStore } from '../store/ConversationQueueStore.ts'
import type { ConversationStore } from '../store/ConversationStore.ts'
import type { UnsentMessageStore } from '../store/UnsentMessageStore.ts'
import type { HistoryChangeGuard } from '../transfer/HistoryChangeGuard.ts'
import { conversationListRow } from './conversationListRow.ts'

interface Needs {
  store: ConversationStore
  queue: ConversationQueueStore
  unsent: UnsentMessageStore
  operations: ConversationOperations
  activeRuns: ActiveConversationRuns
  historyGuard: HistoryChangeGuard
  /** Tells the window that messages of a conversation no longer wait. */
  queueChanged(conversationId: string): void
}

/**
 * Holds just the fields to write. Null is a value here: it takes a pin, an archive date or a trash
 * date off.
 */
type Change = Partial<ConversationRecord>

const trashRetentionMs = 30 * 24 * 60 * 60_000

/** Files conversations as the user wishes. Each change answers the conversation's new list row. */
export class ConversationOrganizer {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Goes straight to #change, so the history guard is not asked for a read mark. The update is
   * worked out from the record as the operation finds it.
   */
  setRead(workspaceId: string, conversationId: string, read: boolean) {
    return this.#change(workspaceId, conversationId, (record) =>
      readStateUpdate(record, read, now()),
    )
  }

  /**
   * The new updatedAt also moves the conversation in lists sorted by time. Pinning and archiving
   * pass no such date.
   */
  rename(workspaceId: string, conversationId: string, title: string) {
    return this.#organize(workspaceId, conversationId, {
      title,
      titleSource: 'user',
      updatedAt: now(),
    })
  }

  /**
   * The pin is a date rather than a flag, because lists put the latest pin first. Pinning again
   * renews it.
   */
  pin(workspaceId: string, conversationId: string, pinned: boolean) {
    return this.#organize(workspaceId, conversationId, { pinnedAt: pinned ? now() : null })
  }

  async archive(workspaceId: string, conversationId: string, archived: boolean) {
    if (archived) this.#assertIdle(workspaceId, conversationId)
    // The pin goes in both directions, so taking a conversation out of the archive does not bring
    // an old pin back.
    return this.#organize(workspaceId, conversationId, {
      archivedAt: archived ? now() : null,
      pinnedAt: null,
    })
  }

  async trash(workspaceId: string, conversationId: string) {
    this.#assertIdle(workspaceId, conversationId)
    const row = await this.#organize(workspaceId, conversationId, {
      trashedAt: now(),
      pinnedAt: null,
    })
    // Comes after the record is marked: if that update fails, the waiting messages stay in the
    // queue.
    await this.#clearQueue(workspaceId, conversationId)
    return row
  }

  /**
   * Clears both dates, so a conversation that was archived before it was trashed returns to
   * neither place.
   */
  restore(workspaceId: string, conversationId: string) {
    return this.#organize(workspaceId, conversationId, { trashedAt: null, archivedAt: null })
  }

  /** Deletes what has been in the trash for 30 days. */
  async purgeExpiredTrash(workspaceId: string) {
    // On 31 March at 12:00 UTC this is 1 March at 12:00. What was trashed at 11:59 that day is
    // deleted, what was trashed at 12:00 exactly stays.
    const latest = Date.now() - trashRetentionMs
    await this.#deleteTrashed(workspaceId, (trashedAt) => Date.parse(trashedAt) < latest)
  }

  /** Answers how many conversations were deleted for good. */
  async emptyConversationTrash(workspaceId: string) {
    // The trash is listed just once, so operations under way are waited for before that.
    await this.#needs.operations.waitForConversationOperations(workspaceId)
    return this.#deleteTrashed(workspaceId, () => true)
  }

  async #organize(workspaceId: string, conversationId: string, change: Change) {
    this.#needs.historyGuard.assertUnchanged(workspaceId)
    return this.#change(workspaceId, conversationId, () => change)
  }

  #change(
    workspaceId: string,
    conversationId: string,
    changeFor: (record: ConversationRecord) => Change,
  ) {
    // Reading, working out the change and writing share one operation. A conversation that is not
    // there is refused before changeFor is called.
    const { store, operations } = this.#needs
    return operations.runConversationOperation(workspaceId, conversationId, async () => {
      const described = await store.describe(workspaceId, conversationId)
      if (!described) throw new ProductError('not-found', 'Conversation not found')
      const change = changeFor(described.metadata)
      const metadata = await store.updateMetadata(workspaceId, conversationId, change)
      return conversationListRow({ metadata, statistics: described.statistics })
    })
  }

  #assertIdle(workspaceId: string, conversationId: string) {
    if (this.#needs.activeRuns.ofConversation(workspaceId, conversationId)) {
      throw new ProductError('conflict', 'Stop the active response before moving this conversation')
    }
  }

  async #clearQueue(workspaceId: string, conversationId: string) {
    const count = await this.#needs.queue.clearConversation(workspaceId, conversationId)
    // The window is told only when something was really taken out of the queue.
    if (count > 0) this.#needs.queueChanged(conversationId)
  }

  async #deleteTrashed(workspaceId: string, isDue: (trashedAt: string) => boolean) {
    const { store, operations, unsent } = this.#needs
    // Serves the listing and the second test alike, age included: one that was restored and
    // trashed anew has a fresh date and outlives a purge.
    const isTrashed = ({ trashedAt }: ConversationRecord) => trashedAt !== null && isDue(trashedAt)
    const trashed = (await store.listMetadata(workspaceId)).filter(isTrashed)
    let count = 0
    const remove = ({ conversationId }: ConversationRecord) =>
      operations.runConversationOperation(workspaceId, conversationId, async () => {
        const described = await store.describe(workspaceId, conversationId)
        // The user may have restored it in the meantime.
        if (!described || !isTrashed(described.metadata)) return
        // Queue and unsent message go first. If either step fails, the conversation is still in
        // the trash and a later call can find it again.
        await this.#clearQueue(workspaceId, conversationId)
        await unsent.save(workspaceId, { conversationId, text: '', attachments: [] })
        await store.deletePermanently(workspaceId, conversationId)
        count++
      })
    await eachInParallel(trashed, remove, 16)
    return count
  }
}

function now() {
  return new Date().toISOString()
}
