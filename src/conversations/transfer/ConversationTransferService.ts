/*
 * Streams conversations from the store into export and backup files, and restores backups into the
 * store. Both ways of writing share a generator that loads one conversation at a time while the
 * file is written, and a wrapper that reports the outcome to the diagnostics. Restoring collects
 * records in small groups, adds those whose conversation is missing and remembers their ids, so
 * that a failure, or the caller later on, can take them back.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { eachInParallel } from '../../shared/eachInParallel.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { ConversationBundleFile } from '../../shared/node/conversations/ConversationBundleFile.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type {
  ConversationBundleHeader,
  ConversationTransferRecord,
  TransferSelection,
  TransferSummary,
} from '../../shared/records/conversationTransfers.ts'
import { sortConversations } from '../lists/sortConversations.ts'
import type { ConversationStore } from '../store/ConversationStore.ts'
import { compareHistories, fromTransferRecord, toTransferRecord } from './transferRecords.ts'

/** As many as one file takes. */
const maximumExported = 10_000

/** Most of the time goes into waiting for the disk, which takes several conversations as fast as one. */
const restoredTogether = 16

/** Takes whole conversations out of the store and, from a backup, brings them back. */
export class ConversationTransferService {
  #store: ConversationStore
  #exports = new ConversationBundleFile('export')
  #backups = new ConversationBundleFile('backup')

  constructor(store: ConversationStore) {
    this.#store = store
  }

  /** What can be exported, the latest first. */
  async catalog(workspaceId: string) {
    const conversations = await this.#store.listDescriptors(workspaceId)
    // Sorting and leaving out the trash come before the cut, so the limit drops the oldest
    // conversations and trashed ones use up no places.
    return sortConversations(conversations, { sort: 'recent', prioritizePinned: false })
      .map(({ metadata }) => metadata)
      .filter(({ trashedAt }) => trashedAt === null)
      .slice(0, maximumExported)
      .map(({ conversationId, title, updatedAt, archivedAt }) => ({
        conversationId,
        title,
        updatedAt,
        archived: archivedAt !== null,
      }))
  }

  /**
   * A selection with an unavailable id fails before the writing begins, and so outside the
   * diagnostics as well.
   */
  async export(
    workspaceId: string,
    path: string,
    selection: TransferSelection,
    signal?: AbortSignal,
  ) {
    const kept = (await this.#store.listMetadata(workspaceId)).filter(
      ({ trashedAt }) => trashedAt === null,
    )
    // Calling the generator loads nothing yet. Conversations are read as the file asks for them,
    // so refuseMissing throws in the middle of the writing and makes it fail.
    const records =
      selection.scope === 'all'
        ? this.#read(kept)
        : this.#read(select(kept, selection.conversationIds), refuseMissing)
    return recordTransfer(() => this.#exports.write(path, workspaceId, records, signal), signal)
  }

  /** Everything, also what lies in the trash. */
  async writeSnapshot(workspaceId: string, path: string, signal?: AbortSignal) {
    const hasAny = await this.#store.hasConversations(workspaceId)
    const records = this.#read(hasAny ? await this.#store.listMetadata(workspaceId) : [])
    return recordTransfer(() => this.#backups.write(path, workspaceId, records, signal), signal)
  }

  /** Adds what is missing. A conversation that has gone on since the backup stays as it is. */
  async restoreSnapshot(workspaceId: string, path: string, signal?: AbortSignal) {
    // Holds the ids that this restore has created, never those it found, so a rollback doesn't
    // delete a conversation that was there before.
    const created: string[] = []
    const rollback = async () => {
      for (const id of created.reverse()) await this.#store.deletePermanently(workspaceId, id)
    }
    let conversationCount = 0
    let waiting: ConversationTransferRecord[] = []
    const restoreWaiting = async () => {
      const restore = async (record: ConversationTransferRecord) => {
        if (await this.#restore(workspaceId, record)) created.push(record.conversationId)
      }
      await eachInParallel(waiting, restore, restoredTogether)
      waiting = []
    }
    // The header comes with each record, so a backup of another workspace fails at its first one,
    // before anything is stored.
    const take = async (record: ConversationTransferRecord, header: ConversationBundleHeader) => {
      if (header.workspaceId !== workspaceId) {
        throw new ProductError(
          'validation-failed',
          'Conversation backup belongs to a different workspace.',
        )
      }
      conversationCount++
      // The push answers the new length. Of 40 records, 16 and 16 are restored here, and the last
      // 8 wait for the call after the reading.
      if (waiting.push(record) === restoredTogether) await restoreWaiting()
    }
    try {
      await this.#backups.read(path, take, signal)
      await restoreWaiting()
    } catch (error) {
      await rollback()
      throw error
    }
    // The count covers all records in the file, also those already present. The rollback lets the
    // caller undo a restore that succeeded.
    return { conversationCount, rollback }
  }

  /** Answers whether the conversation was missing. */
  async #restore(workspaceId: string, record: ConversationTransferRecord) {
    const { conversationId } = record
    const stored = await this.#store.load(workspaceId, conversationId)
    if (!stored) {
      await this.#store.createRecord(fromTransferRecord(record, workspaceId, conversationId))
      return true
    }
    // The stored conversation is brought into the form of the backup first, so that like is
    // compared with like. Any result but present ends the whole restore.
    if (compareHistories(toTransferRecord(stored), record) === 'present') return false
    throw new ProductError(
      'conflict',
      'This profile already has different history for this workspace. Restore on a separate installation, or import selected conversations to merge them without replacing current history.',
    )
  }

  /**
   * One after the other, for together they may be larger than the memory. One that was deleted a
   * moment ago, or is damaged, keeps the others only from an export in which the user named it.
   */
  async *#read(conversations: ConversationRecord[], onMissing = () => {}) {
    for (const { workspaceId, conversationId } of conversations) {
      const stored = await this.#store.load(workspaceId, conversationId)
      if (stored) yield toTransferRecord(stored)
      else onMissing()
    }
  }
}

function refuseMissing() {
  throw new ProductError('conflict', 'A conversation changed during export. Try again.')
}

/**
 * The measured time includes loading the conversations, since that happens during the writing. A
 * failure after the caller has aborted isn't captured as an error, but is thrown on like any
 * other.
 */
async function recordTransfer(write: () => Promise<TransferSummary>, signal?: AbortSignal) {
  const startedAt = performance.now()
  try {
    const summary = await write()
    diagnostics.emit('conversation.transfer', {
      outcome: 'completed',
      count: summary.conversationCount,
      durationMs: Math.round(performance.now() - startedAt),
    })
    return summary
  } catch (error) {
    if (!signal?.aborted) {
      diagnostics.capture('conversation.transfer-failed', error, { outcome: 'failed' })
    }
    throw error
  }
}

/**
 * The set removes repeated ids, so its size is the number of conversations that must be found: b
 * twice needs one, while a and a trashed c need two and find one. The result keeps the order of
 * the list, not that of the selection.
 */
function select(conversations: ConversationRecord[], conversationIds: string[]) {
  const ids = new Set(conversationIds)
  const selected = conversations.filter(({ conversationId }) => ids.has(conversationId))
  if (selected.length === ids.size) return selected
  throw new ProductError(
    'conflict',
    'Some selected conversations are no longer available. Refresh the list and try again.',
  )
}
