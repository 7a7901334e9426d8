/*
 * Brings a conversation read from a source into the workspace, as a new record or as an addition
 * to the one it became before. Without a stored conversation, import has a record built and
 * created. With one, a native record is merged by comparing histories, while plain messages go
 * through compare, whose verdict leads to appending, marking as incompatible or refreshing the
 * origin. Additions are written by #extend, which replaces metadata and events together, and
 * changes without new events by #organize. Both can hand back an undo, which travels up in the
 * outcome's change.
 */
import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type { ExtractedConversation } from '../../shared/conversations/importProtocol.ts'
import { lastAnswerPosition } from '../../shared/conversations/readState.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type {
  ImportLifecycle,
  ImportPreview,
  ImportReceiptItem,
} from '../../shared/records/conversationImports.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type { ConversationTransferRecord } from '../../shared/records/conversationTransfers.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import type { ConversationOperations } from '../ConversationOperations.ts'
import type { ConversationStore, StoredConversation } from '../store/ConversationStore.ts'
import {
  compareHistories,
  findNewEvents,
  fromTransferRecord,
  toTransferRecord,
} from '../transfer/transferRecords.ts'
import { compareWithSource } from './compareWithSource.ts'
import { findReplacedAnswer } from './findReplacedAnswer.ts'
import { importedMessagesToEvents } from './importedMessagesToEvents.ts'
import { buildImportOrigin } from './importOrigin.ts'

interface Needs {
  store: ConversationStore
  operations: ConversationOperations
}

interface Order {
  workspaceId: string
  /**
   * A nativeRecord in it marks a bundle, whose events are converted from that record. Without one
   * the events are built from the messages.
   */
  extraction: ExtractedConversation
  lifecycle: ImportLifecycle
  /** The conversation that the source's one became before. */
  conversationId: string | undefined
}

interface ImportOutcome {
  operation: ImportReceiptItem['operation']
  message: string
  conversationId: string
  /**
   * Missing when there is nothing for the user to take back: the conversation was current, or only
   * its origin was rewritten.
   */
  change?: ImportChange
}

/** What the import of one conversation has changed. */
export interface ImportChange {
  isNew: boolean
  /** Brings back what was there before; for a new conversation, nothing. */
  undo(): Promise<unknown>
}

/**
 * Counted in events, not messages: one answer with two progress texts and three tools takes six.
 * Exactly 20,000 still passes.
 */
const maximumEvents = 20_000

/** Writes what a source has told into the workspace's conversations, each in one step. */
export class ConversationImporter {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async import(order: Order): Promise<ImportOutcome> {
    const { workspaceId, extraction, conversationId } = order
    // Without a known conversation there is no id to run an operation for, so the record is
    // created directly.
    if (!conversationId) return this.#create(order)
    const { store, operations } = this.#needs
    return operations.runConversationOperation(workspaceId, conversationId, async () => {
      // Described inside the operation, so that the choice below rests on the conversation as it
      // is now and not as it was when the order was made.
      const stored = await store.describe(workspaceId, conversationId)
      // It can have been deleted for good while the source was read.
      if (!stored) return this.#create(order)
      return extraction.nativeRecord
        ? this.#mergeBundle(stored.metadata, extraction.nativeRecord, order)
        : this.#followSource(stored.metadata, order)
    })
  }

  /** How a source's conversation stands to the one that came from it. */
  async compare(
    metadata: ConversationRecord,
    extraction: ExtractedConversation,
  ): Promise<ImportPreview['updateCompatibility']> {
    const { nativeRecord } = extraction
    // This needs the metadata alone. The history is loaded only for a bundle or when the metadata
    // says incompatible, since an answer that was imported half-written also changes the digest
    // and looks incompatible at first.
    const comparedWithSource = nativeRecord ? undefined : compareWithSource(metadata, extraction)
    if (comparedWithSource && comparedWithSource !== 'incompatible') return comparedWithSource
    const stored = await this.#needs.store.load(metadata.workspaceId, metadata.conversationId)
    if (!stored) return 'new'
    if (!nativeRecord) {
      const { events } = importedMessagesToEvents(extraction)
      // Position 0 is a valid result, given when the run to replace is the conversation's first,
      // so the test is against undefined and not for truthiness.
      return findReplacedAnswer(stored, events) === undefined ? 'incompatible' : 'append-only'
    }
    // Both sides are compared in the transfer form, because the stored history holds more than a
    // bundle carries.
    const comparison = compareHistories(toTransferRecord(stored), nativeRecord)
    return ({ present: 'current', newer: 'append-only', different: 'incompatible' } as const)[
      comparison
    ]
  }

  async #create(order: Order): Promise<ImportOutcome> {
    const { workspaceId, extraction } = order
    const conversation = extraction.nativeRecord
      ? fromBundle(extraction.nativeRecord, order)
      : fromMessages(order)
    const { store } = this.#needs
    // A transcript over the event limit has already thrown by now, so nothing of it is stored.
    await store.createRecord(conversation)
    const { conversationId } = conversation.metadata
    return {
      operation: 'imported',
      message: extraction.nativeRecord
        ? 'Imported Tavrin conversation.'
        : 'Imported complete visible transcript',
      conversationId,
      change: {
        isNew: true,
        // Taking back a new conversation moves it to the trash and does not delete it. Its pin and
        // archive time are cleared too, and the trash time is that of the undo, not of the import.
        undo: () =>
          store.updateMetadata(workspaceId, conversationId, {
            trashedAt: new Date().toISOString(),
            archivedAt: null,
            pinnedAt: null,
          }),
      },
    }
  }

  async #followSource(metadata: ConversationRecord, order: Order): Promise<ImportOutcome> {
    const { extraction, lifecycle } = order
    const { conversationId } = metadata
    const now = new Date().toISOString()
    const { lastActivityAt, archived } = extraction.candidate
    const archivedAt = lifecycleArchivedAt(lifecycle, archived, metadata.archivedAt, now)
    switch (await this.compare(metadata, extraction)) {
      case 'append-only':
        return this.#append(conversationId, archivedAt, order)
      case 'incompatible': {
        // The history stays untouched and only the time is noted, which importStateOf then reports
        // as source-incompatible. A later import that can follow the source again sets it back to
        // null.
        const importOrigin = { ...metadata.importOrigin!, incompatibleAt: now }
        return {
          operation: 'incompatible',
          message: 'Source changed outside the safe append-only update boundary',
          conversationId,
          change: await this.#organize(metadata, { archivedAt: metadata.archivedAt, importOrigin }),
        }
      }
      default: {
        // The fingerprint and digest of the last import stay, as no messages are taken over here.
        // Moving sourceUpdatedAt forward keeps importStateOf from calling the source newer when
        // only its activity time has changed.
        const importOrigin = {
          ...metadata.importOrigin!,
          sourceUpdatedAt: lastActivityAt,
          incompatibleAt: null,
        }
        const change = await this.#organize(metadata, { archivedAt, importOrigin })
        return change
          ? {
              operation: 'updated',
              message: 'Updated the imported conversation lifecycle',
              conversationId,
              change,
            }
          : { operation: 'current', message: 'Already imported and current', conversationId }
      }
    }
  }

  /** Adds what was said at the source since. */
  async #append(
    conversationId: string,
    archivedAt: string | null,
    { workspaceId, extraction }: Order,
  ): Promise<ImportOutcome> {
    const { store } = this.#needs
    const stored = (await store.load(workspaceId, conversationId))!
    const origin = stored.metadata.importOrigin!
    const imported = extraction.messages.slice(0, origin.importedMessageCount)
    const { events, latestRunId } = importedMessagesToEvents(extraction)
    // An append-only verdict covers two cases: new questions follow the imported messages, or the
    // last run is replaced because its answer was unfinished. Asking compareWithSource again tells
    // them apart, since compare answers the same for both.
    const isAddition = compareWithSource(stored.metadata, extraction) === 'append-only'
    // Where the new events begin in the source's list. A question and an answer without tools give
    // three events, the last being the completion. If the source now has two such pairs, there are
    // six events, known is 3 and events 3 to 5 are new. This holds because an addition starts with
    // a question, before which the earlier run is closed either way.
    const known = isAddition
      ? importedMessagesToEvents({ ...extraction, messages: imported }).events.length
      : findReplacedAnswer(stored, events)!
    const newEvents = events.slice(known)
    // An addition keeps all that is stored. A replaced answer keeps only what precedes its run:
    // with one finished run of three events before it, kept is 3 and the old last run gives way to
    // the source's version.
    const kept = isAddition ? stored.events.length : known
    if (kept + newEvents.length > maximumEvents) {
      throw new ProductError(
        'validation-failed',
        'This updated conversation produces too many events to store safely',
      )
    }
    const now = new Date().toISOString()
    // The time of the first import stays, while the new origin's count and digest cover all
    // messages, so that the next comparison starts from here.
    const change = await this.#extend(
      stored,
      newEvents,
      {
        latestRunId,
        updatedAt: extraction.candidate.lastActivityAt,
        archivedAt,
        importOrigin: buildImportOrigin(extraction, origin.importedAt, now),
      },
      kept,
    )
    const newCount = extraction.messages.length - imported.length
    const message = isAddition
      ? `Appended ${newCount} newer messages`
      : 'Completed the answer that was still being written'
    return { operation: 'updated', message, conversationId, change }
  }

  async #mergeBundle(
    { conversationId }: ConversationRecord,
    record: ConversationTransferRecord,
    { workspaceId, extraction, lifecycle }: Order,
  ): Promise<ImportOutcome> {
    const stored = (await this.#needs.store.load(workspaceId, conversationId))!
    const { metadata } = stored
    const newEvents = findNewEvents(toTransferRecord(stored), record)
    // Undefined means histories that can't be joined, an empty list one with nothing to add. An
    // empty array is truthy, so it passes this check and is handled below.
    if (!newEvents) {
      // Passing the metadata as its own target leaves archive time and origin alone, so all this
      // can do is bring the conversation back from the trash.
      return {
        operation: 'incompatible',
        message: 'Both copies have different history. Neither was overwritten.',
        conversationId,
        change: await this.#organize(metadata, metadata),
      }
    }
    const now = new Date().toISOString()
    const isArchived = record.archivedAt !== null
    if (newEvents.length === 0) {
      const archivedAt = lifecycleArchivedAt(lifecycle, isArchived, metadata.archivedAt, now)
      const change = await this.#organize(metadata, { ...metadata, archivedAt })
      return change
        ? {
            operation: 'updated',
            message: 'Updated conversation organization; history was unchanged.',
            conversationId,
            change,
          }
        : {
            operation: 'current',
            message: 'Already present; no duplicate was created.',
            conversationId,
          }
    }
    // The whole record is converted under the stored conversation's id and then cut to its tail:
    // of 10 events with 4 new ones, slice(6) leaves the last four. This needs the converted events
    // to line up one to one with the record's.
    const incoming = fromTransferRecord(record, workspaceId, conversationId)
    // Only what is new: a bundle lacks much of what the stored history has, such as its documents.
    const added = incoming.events.slice(record.events.length - newEvents.length)
    const { archivedAt, importOrigin } = metadata
    // A bundle that makes the conversation archived for the first time gives its own last update
    // as the archive time, not the time of the import.
    const change = await this.#extend(stored, added, {
      latestRunId: incoming.metadata.latestRunId,
      updatedAt: record.updatedAt,
      archivedAt: lifecycleArchivedAt(lifecycle, isArchived, archivedAt, record.updatedAt),
      // One that came from another program is still known by that.
      importOrigin:
        importOrigin && importOrigin.sourceId !== 'tav-export'
          ? importOrigin
          : buildImportOrigin(extraction, importOrigin?.importedAt ?? now, now),
    })
    return {
      operation: 'updated',
      message: 'Added newer history without overwriting existing messages.',
      conversationId,
      change,
    }
  }

  /**
   * Adds to a history in one step, out of the trash and with all that changes with it. What follows the
   * kept events gives way.
   */
  async #extend(
    stored: StoredConversation,
    newEvents: RunEvent[],
    change: Partial<ConversationRecord>,
    kept = stored.events.length,
  ): Promise<ImportChange> {
    const { store } = this.#needs
    const { metadata } = stored
    const { workspaceId, conversationId } = metadata
    // Held in memory for the undo, as the store no longer has them after the replace. Empty unless
    // an answer is being replaced.
    const replaced = stored.events.slice(kept)
    const events = [...stored.events.slice(0, kept), ...newEvents]
    // No session of an AI knows what was said elsewhere.
    const state = { ...asRead(events), trashedAt: null, providerSessions: [] }
    // The order of the spreads matters: the caller's change comes last and wins, while title, pin
    // and creation time come through from the old metadata.
    await store.replace({ metadata: { ...metadata, ...state, ...change }, events })
    return {
      isNew: false,
      // The events are read again: those of thousands of conversations would fill the memory.
      async undo() {
        // With 3 events kept, 3 replaced and 5 added, this reads 8, takes the first 3 and puts the
        // old 3 back. The old metadata returns whole, trash time and sessions included.
        const current = (await store.load(workspaceId, conversationId))!
        await store.replace({ metadata, events: [...current.events.slice(0, kept), ...replaced] })
      },
    }
  }

  /**
   * Takes the conversation out of the trash, and sets where it is kept and what it knows of its source.
   * Answers nothing when the user would see no difference.
   */
  async #organize(
    metadata: ConversationRecord,
    { archivedAt, importOrigin }: Pick<ConversationRecord, 'archivedAt' | 'importOrigin'>,
  ): Promise<ImportChange | undefined> {
    const { workspaceId, conversationId, ...before } = metadata
    const next = { archivedAt, trashedAt: null, importOrigin }
    const previous = {
      archivedAt: before.archivedAt,
      trashedAt: before.trashedAt,
      importOrigin: before.importOrigin,
    }
    // A deep comparison, since callers often build a new origin object with the same content. When
    // all three fields match, the store is not written.
    if (isDeepStrictEqual(previous, next)) return undefined
    const { store } = this.#needs
    await store.updateMetadata(workspaceId, conversationId, next)
    // The store has been written by now, but a new origin alone is no change to the user.
    // #followSource then reports the conversation as current, with no undo.
    if (previous.archivedAt === archivedAt && previous.trashedAt === null) return undefined
    return {
      isNew: false,
      undo: () => store.updateMetadata(workspaceId, conversationId, previous),
    }
  }
}

function fromMessages({ workspaceId, extraction, lifecycle }: Order): StoredConversation {
  const { candidate } = extraction
  const { events, latestRunId } = importedMessagesToEvents(extraction)
  if (events.length > maximumEvents) {
    throw new ProductError(
      'validation-failed',
      'This conversation produces too many native events to import safely',
    )
  }
  const now = new Date().toISOString()
  return {
    metadata: {
      schemaVersion: 2,
      conversationId: randomUUID(),
      workspaceId,
      latestRunId,
      title: candidate.title,
      titleSource: 'user',
      createdAt: candidate.createdAt,
      // As old as it is: hundreds at once must not push the user's own out of sight.
      updatedAt: candidate.lastActivityAt,
      lastViewedAt: now,
      pinnedAt: null,
      archivedAt: lifecycleArchivedAt(lifecycle, candidate.archived, null, now),
      trashedAt: null,
      providerSessions: [],
      ...asRead(events),
      importOrigin: buildImportOrigin(extraction, now, null),
    },
    events,
  }
}

function fromBundle(
  record: ConversationTransferRecord,
  { workspaceId, extraction, lifecycle }: Order,
): StoredConversation {
  const { metadata, events } = fromTransferRecord(record, workspaceId)
  const isArchived = record.archivedAt !== null
  // The bundle's own metadata is kept, except for archive, trash and origin, which are decided by
  // this import.
  return {
    metadata: {
      ...metadata,
      archivedAt: lifecycleArchivedAt(lifecycle, isArchived, null, record.updatedAt),
      trashedAt: null,
      importOrigin: buildImportOrigin(extraction, new Date().toISOString(), null),
    },
    events,
  }
}

/** Whoever brings a conversation in knows it. */
function asRead(events: RunEvent[]) {
  // Reading through to the last answer leaves no answer unread.
  const lastAssistantEvent = lastAnswerPosition(events)
  return {
    lastAssistantEvent,
    readThroughEvent: lastAssistantEvent,
    manuallyUnread: false,
    attention: 'none',
  } as const
}

/** When the conversation was archived, or null when it shall not be. */
function lifecycleArchivedAt(
  lifecycle: ImportLifecycle,
  isArchivedAtSource: boolean,
  archivedAt: string | null,
  now: string,
) {
  // Any lifecycle but these two gives null, which also takes an archived conversation out of the
  // archive. An earlier archive time wins over now: one archived on Monday and imported as
  // archived again on Friday still says Monday, so #organize finds no difference in it.
  const isArchived = lifecycle === 'archived' || (lifecycle === 'preserve' && isArchivedAtSource)
  return isArchived ? (archivedAt ?? now) : null
}
