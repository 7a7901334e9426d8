/*
 * Imports selected conversations from a source as one batch, reports progress, and keeps what is
 * needed to take the batch back. applyBatch admits one batch per workspace and hands it to
 * #runBatch, which lets #importOne extract and import the choices in turn and gathers items for a
 * receipt. Each change carries its own undo function, held in memory, while the receipt also goes
 * to the receipt store. undoBatch first checks that updated conversations are as the batch left
 * them, then undoes the changes. Choosing a file or refreshing a source requires that no batch
 * runs in any workspace.
 */
import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { compareTexts } from '../../shared/compareTexts.ts'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { Notices } from '../../shared/Notices.ts'
import type {
  ImportApplyResult,
  ImportProgress,
  ImportReceipt,
  ImportReceiptItem,
  ImportSelection,
  ImportSelectionItem,
  ImportUndoResult,
} from '../../shared/records/conversationImports.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type { ConversationDescriptor, ConversationStore } from '../store/ConversationStore.ts'
import type { ConversationImporter, ImportChange } from './ConversationImporter.ts'
import type { ImportCatalog } from './ImportCatalog.ts'
import type { ImportReceiptStore } from './ImportReceiptStore.ts'
import type { ImportSource } from './ImportSource.ts'

interface Needs {
  catalog: ImportCatalog
  importer: ConversationImporter
  store: ConversationStore
  receipts: ImportReceiptStore
}

interface Batch {
  workspaceId: string
  /**
   * Replaced by a new object on undo, not altered.
   */
  receipt: ImportReceipt
  /** By the ids of the conversations. */
  changes: Map<string, ChangedConversation>
}

/**
 * The undo it inherits is a function and can't be stored with the receipt, so a batch can be taken
 * back just as long as this object lives.
 */
interface ChangedConversation extends ImportChange {
  /** As the import left it, when only that may be taken back. */
  leftAs: ConversationState | null
}

type ConversationState = ReturnType<typeof stateOf>

interface Options {
  /** Waits for an import that is under way, instead of failing. */
  waits?: boolean
}

/** Imports conversations in batches that can be cancelled and taken back. */
export class ConversationImportCoordinator {
  #needs: Needs
  #notices = new Notices<{ progress: (progress: ImportProgress) => void }>()
  /** The batches under way, by their workspaces. */
  #running = new Map<string, Promise<ImportReceipt>>()
  /**
   * By the ids of the batches, and just while their conversations are being worked through.
   */
  #cancels = new Map<string, AbortController>()
  /** A file that is being read for a source. */
  #selection: Promise<void> | null = null
  /** The files that were chosen, by their sources: these forget them when the application ends. */
  #selectedFiles = new Map<string, string>()
  /** Those of this run of the application: no other can be taken back. */
  #batches = new Map<string, Batch>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  onProgress(listener: (progress: ImportProgress) => void) {
    // Returns a function that takes the listener off again.
    return this.#notices.on('progress', listener)
  }

  async selectFile(workspaceId: string, sourceId: string, path: string) {
    const { catalog } = this.#needs
    const source = catalog.find(sourceId)
    this.#assertIdle('choosing another export')
    if (!source.selectFile) {
      throw new ProductError('unsupported', 'This source does not accept export files.')
    }
    // Set before the first await, so that a batch started meanwhile sees that the file is still
    // being read.
    this.#selection = source.selectFile(path)
    try {
      await this.#selection
      // Reached after a successful read, so a file that failed to load doesn't replace the one
      // remembered before.
      this.#selectedFiles.set(sourceId, path)
    } finally {
      this.#selection = null
    }
    return catalog.listContainers(workspaceId, sourceId)
  }

  /** Null for a source that needs no file, or has none yet. */
  selectedFile(sourceId: string) {
    return this.#selectedFiles.get(sourceId) ?? null
  }

  async refresh(workspaceId: string, sourceId: string) {
    const { catalog } = this.#needs
    const source = catalog.find(sourceId)
    this.#assertIdle('refreshing its source')
    await source.refresh()
    return catalog.listContainers(workspaceId, sourceId)
  }

  async applyBatch(
    workspaceId: string,
    selection: ImportSelection,
    { waits = false }: Options = {},
  ): Promise<ImportReceipt> {
    for (;;) {
      // Looked up again after each wait: of two callers that wake together, the first starts its
      // batch and the second has to wait once more. There is no await between this check and the
      // entry in #running, so both can't get through.
      const running = this.#running.get(workspaceId)
      const busy = running ?? this.#selection
      if (!busy) break
      if (!waits) {
        throw conflict(
          running
            ? "Wait for this workspace's current import to finish."
            : 'Wait for the selected export to finish loading.',
        )
      }
      // A failure belongs to whoever started that work; here it matters only that it has ended.
      await busy.catch(() => {})
    }
    const batch = this.#runBatch(workspaceId, selection)
    this.#running.set(workspaceId, batch)
    try {
      // The await keeps the workspace marked as busy until the batch has ended. Without it,
      // finally would run at once.
      return await batch
    } finally {
      this.#running.delete(workspaceId)
    }
  }

  /** Imports one conversation alone. */
  async apply(
    workspaceId: string,
    sourceId: string,
    externalConversationId: string,
  ): Promise<ImportApplyResult> {
    const { catalog, store } = this.#needs
    // The preview tells which container the conversation is in, since a batch refuses one that
    // belongs to another.
    const { candidate, sourceFingerprint } = await catalog
      .find(sourceId)
      .preview(externalConversationId)
    const { items } = await this.applyBatch(workspaceId, {
      sourceId,
      containerId: candidate.containerId,
      selections: [{ externalConversationId, lifecycle: 'preserve' }],
    })
    const { conversationId, message, messageCount, operation } = items[0]!
    const conversation = conversationId && (await store.describe(workspaceId, conversationId))
    // A failed item has no conversation id, so its message becomes the error here. An incompatible
    // one that names its conversation is returned like the others.
    if (!conversation) throw conflict(message)
    const { title, createdAt, importOrigin } = conversation.metadata
    return {
      sourceId,
      externalConversationId,
      conversationId,
      title,
      messageCount,
      sourceFingerprint: importOrigin?.sourceFingerprint ?? sourceFingerprint,
      importedAt: importOrigin?.importedAt ?? createdAt,
      alreadyImported: operation === 'current',
    }
  }

  /** The conversation at hand is still imported, those after it are not. */
  cancel(batchId: string) {
    // Does nothing for a batch that is unknown or has ended.
    this.#cancels.get(batchId)?.abort()
  }

  /** Refuses before anything is changed when the user has gone on with a conversation. */
  async undoBatch(workspaceId: string, batchId: string): Promise<ImportUndoResult> {
    const batch = this.#batches.get(batchId)
    // Also refuses batches that changed nothing, were undone already or belong to another
    // workspace.
    if (!batch?.receipt.undoAvailable || batch.workspaceId !== workspaceId) {
      throw conflict('This import batch can no longer be undone')
    }
    const { store } = this.#needs
    // A copy, because entries leave batch.changes during the second loop while the counts at the
    // end still need them.
    const changes = [...batch.changes]
    // Checks everything before the first undo: if the third of three conversations has changed,
    // the first two must not be taken back either.
    for (const [conversationId, { leftAs }] of changes) {
      if (!leftAs) continue
      const conversation = await store.describe(workspaceId, conversationId)
      if (!conversation) throw new ProductError('not-found', 'Conversation not found')
      if (!isDeepStrictEqual(stateOf(conversation), leftAs)) {
        throw conflict('A conversation changed after this import. Undo will not remove newer work.')
      }
    }
    for (const [conversationId, change] of changes) {
      // The user may have deleted it for good.
      if (await store.describe(workspaceId, conversationId)) await change.undo()
      // What is taken back already must not stop a second try.
      batch.changes.delete(conversationId)
    }
    const undoneAt = new Date().toISOString()
    // The receipt that applyBatch returned is the old object, which its caller may still hold, so
    // it stays as it was.
    batch.receipt = { ...batch.receipt, undoAvailable: false, undoneAt }
    await this.#save(batch)
    // What the batch created went to the trash, the rest to its former state. With three changes
    // of which one is new, that makes 1 trashed and 2 restored.
    const trashedCount = changes.filter(([, { isNew }]) => isNew).length
    return { batchId, restoredCount: changes.length - trashedCount, trashedCount, undoneAt }
  }

  /** The latest imports first, also those before the application was started. */
  async listActivity(workspaceId: string): Promise<ImportReceipt[]> {
    const receipts = new Map(
      (await this.#needs.receipts.list(workspaceId)).map((receipt) => [receipt.batchId, receipt]),
    )
    // The receipts in memory replace stored ones of the same id, so the list is right even where
    // saving one has failed.
    for (const batch of this.#batches.values()) {
      if (batch.workspaceId === workspaceId) receipts.set(batch.receipt.batchId, batch.receipt)
    }
    // ISO times in UTC sort as text in the order of time; b before a puts the newest first.
    return [...receipts.values()]
      .sort((a, b) => compareTexts(b.completedAt, a.completedAt))
      .slice(0, 500)
  }

  /** Lets every batch end after the conversation at hand. */
  async close() {
    // Aborts all batches before waiting for any. A batch that fails doesn't cut the waiting short.
    for (const cancel of this.#cancels.values()) cancel.abort()
    await Promise.allSettled(this.#running.values())
  }

  /**
   * Looks at every workspace, not just one, because they share the sources.
   */
  #assertIdle(intention: string) {
    if (this.#running.size > 0 || this.#selection) {
      throw conflict(`Wait for the current import to finish before ${intention}.`)
    }
  }

  async #runBatch(workspaceId: string, selection: ImportSelection): Promise<ImportReceipt> {
    const { catalog } = this.#needs
    const { sourceId, containerId, selections } = selection
    const batchId = randomUUID()
    const startedAt = new Date().toISOString()
    const total = selections.length
    const tell = (phase: ImportProgress['phase'], completed: number, message: string) =>
      this.#notices.emit('progress', { batchId, phase, completed, total, message })
    const cancel = new AbortController()
    // Registered before the first progress is told: listeners learn the batch id from it and may
    // cancel right away.
    this.#cancels.set(batchId, cancel)

    const items: ImportReceiptItem[] = []
    const changes: Batch['changes'] = new Map()
    try {
      const source = catalog.find(sourceId)
      // Read once for the batch; #importOne then adds what it imports, so later choices see it.
      const imported = await catalog.findImported(workspaceId, sourceId)
      const importOne = (chosen: ImportSelectionItem) =>
        this.#importOne({ workspaceId, containerId, source, imported, changes }, chosen)
      tell('preparing', 0, 'Preparing conversation import')
      // One after the other, with an item for each choice in the order of the selection. Cancelled
      // during the first of three, the items are that one's result and two cancelled ones.
      for (const [index, chosen] of selections.entries()) {
        if (cancel.signal.aborted) {
          items.push(failedItem(chosen, 'cancelled', 'Cancelled before import'))
          continue
        }
        tell('extracting', index, `Reading conversation ${index + 1} of ${total}`)
        items.push(await importOne(chosen))
        tell('writing', index + 1, `${index + 1} of ${total} processed`)
      }
    } finally {
      this.#cancels.delete(batchId)
    }

    const count = (operation: ImportReceiptItem['operation']) =>
      items.filter((item) => item.operation === operation).length
    // undoAvailable follows from the changes, not the items: a batch that found everything current
    // has nothing to take back.
    const receipt: ImportReceipt = {
      batchId,
      sourceId,
      containerId,
      startedAt,
      completedAt: new Date().toISOString(),
      importedCount: count('imported'),
      updatedCount: count('updated'),
      currentCount: count('current'),
      incompatibleCount: count('incompatible'),
      failedCount: count('failed'),
      cancelledCount: count('cancelled'),
      undoAvailable: changes.size > 0,
      undoneAt: null,
      items,
    }
    const batch = { workspaceId, receipt, changes }
    // Kept before saving, so the batch can be undone even if its receipt can't be written.
    this.#batches.set(batchId, batch)
    await this.#save(batch)
    // Tells the total even after a cancel; the counts in the receipt show how much was really
    // done.
    tell('complete', total, 'Conversation import finished')
    return receipt
  }

  /** A conversation that can't be imported doesn't stop the others. */
  async #importOne(
    { workspaceId, containerId, source, imported, changes }: BatchContext,
    chosen: ImportSelectionItem,
  ): Promise<ImportReceiptItem> {
    const { externalConversationId, lifecycle } = chosen
    try {
      const extraction = await source.extract(externalConversationId)
      if (extraction.candidate.containerId !== containerId) {
        throw conflict('Conversation no longer belongs to the selected project')
      }
      // Undefined when it was not imported before. For a conversation chosen twice it is the one
      // made the first time.
      const known = imported.get(externalConversationId)?.conversationId
      const { conversationId, operation, message, change } = await this.#needs.importer.import({
        workspaceId,
        extraction,
        lifecycle,
        conversationId: known,
      })
      // Read after the import, because undo later compares with exactly this state.
      const conversation = (await this.#needs.store.describe(workspaceId, conversationId))!
      imported.set(externalConversationId, conversation.metadata)
      if (change) {
        // Chosen twice, it goes back to what it was before the first time.
        const { isNew, undo } = changes.get(conversationId) ?? change
        // A new conversation without a native record gets no state to compare, so undo trashes it
        // even if the user went on with it. Updates and native records are checked first.
        const isOwnHistory = !isNew || extraction.nativeRecord
        const leftAs = isOwnHistory ? stateOf(conversation) : null
        // The undo of the first change stays, but leftAs is renewed; otherwise the batch's own
        // second change would look like newer work.
        changes.set(conversationId, { isNew, undo, leftAs })
      }
      // Counts the messages in the source, which can differ from those in the stored conversation.
      const messageCount = extraction.messages.length
      return { externalConversationId, conversationId, operation, messageCount, message }
    } catch (failure) {
      // Anything thrown that is not an Error, or has an empty message, gets the general text.
      // Longer messages are cut to 500 characters.
      const { message } = failure instanceof Error ? failure : { message: '' }
      return failedItem(chosen, 'failed', message.slice(0, 500) || 'Conversation import failed')
    }
  }

  /** The conversations are there already, so a failure must not look as if they were not. */
  async #save({ workspaceId, receipt }: Batch) {
    try {
      await this.#needs.receipts.save(workspaceId, receipt)
    } catch (error) {
      recordStorageFailure(error)
    }
  }
}

/**
 * The maps imported and changes are shared by the whole batch, and #importOne writes to both.
 */
interface BatchContext {
  workspaceId: string
  containerId: string
  source: ImportSource
  imported: Map<string, ConversationRecord>
  changes: Batch['changes']
}

function failedItem(
  { externalConversationId }: ImportSelectionItem,
  operation: 'failed' | 'cancelled',
  message: string,
): ImportReceiptItem {
  return { externalConversationId, conversationId: null, operation, messageCount: 0, message }
}

/** By this a conversation that the user has gone on with is told from one left alone. */
function stateOf({ metadata, statistics }: ConversationDescriptor) {
  // Just these fields and the statistics count: renaming, pinning or archiving after an update
  // blocks its undo as new messages do, while other metadata may change freely.
  const { title, pinnedAt, archivedAt, trashedAt } = metadata
  return { statistics, title, pinnedAt, archivedAt, trashedAt }
}

function conflict(message: string) {
  return new ProductError('conflict', message)
}
