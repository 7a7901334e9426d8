import { conversationAttention } from '../../shared/conversations/conversationAttention.ts'
import {
  type ConversationStatistics,
  conversationStatistics,
} from '../../shared/conversations/conversationStatistics.ts'
import { groupEventsByRun } from '../../shared/conversations/groupEventsByRun.ts'
import { isMessageEvent, type MessageEvent } from '../../shared/conversations/messageEvents.ts'
import { applyEventToRecord } from '../../shared/conversations/readState.ts'
import { runPageWindow } from '../../shared/conversations/runPageWindow.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  type ConversationPageRequest,
  type ConversationRecord,
  conversationRecordSchema,
} from '../../shared/records/conversations.ts'
import type { RunEvent } from '../../shared/records/runs.ts'

/** A whole conversation. */
export interface StoredConversation {
  metadata: ConversationRecord
  events: RunEvent[]
}

/** A conversation as far as lists know it. */
export interface ConversationDescriptor {
  metadata: ConversationRecord
  statistics: ConversationStatistics
}

/**
 * Keeps the conversations of all workspaces; for now only as long as the application runs.
 * The store itself queues the writes of one conversation. Whoever reads, decides and then writes
 * takes a turn of `ConversationOperations` around all three.
 */
export class ConversationStore {
  #conversations = new Map<string, StoredConversation>()

  /** A new conversation without events. */
  create(metadata: ConversationRecord) {
    return this.createRecord({ metadata, events: [] })
  }

  async createRecord(conversation: StoredConversation) {
    const { workspaceId, conversationId } = conversation.metadata
    if (await this.describe(workspaceId, conversationId)) {
      throw new ProductError('conflict', 'Conversation already exists')
    }
    this.#put(conversation)
  }

  /** Puts a whole conversation in the place of the one that has its id. */
  async replace(conversation: StoredConversation) {
    const { workspaceId, conversationId } = conversation.metadata
    this.#require(workspaceId, conversationId)
    this.#put(conversation)
  }

  async describe(
    workspaceId: string,
    conversationId: string,
  ): Promise<ConversationDescriptor | null> {
    const conversation = this.#conversations.get(keyOf(workspaceId, conversationId))
    return conversation ? describe(structuredClone(conversation)) : null
  }

  async load(workspaceId: string, conversationId: string): Promise<StoredConversation | null> {
    const conversation = this.#conversations.get(keyOf(workspaceId, conversationId))
    return conversation ? structuredClone(conversation) : null
  }

  async listDescriptors(
    workspaceId: string,
    signal?: AbortSignal,
  ): Promise<ConversationDescriptor[]> {
    throwIfCancelled(signal)
    return [...this.#conversations.values()]
      .filter(({ metadata }) => metadata.workspaceId === workspaceId)
      .map((conversation) => describe(structuredClone(conversation)))
  }

  async listMetadata(workspaceId: string) {
    return (await this.listDescriptors(workspaceId)).map(({ metadata }) => metadata)
  }

  /** The events of some of the conversation's runs. */
  async readEventPage(workspaceId: string, conversationId: string, page: ConversationPageRequest) {
    const runs = groupEventsByRun(this.#require(workspaceId, conversationId).events)
    const { target } = page
    const targetRun = runs.findIndex(
      ({ runId, events }) =>
        runId === target?.runId && events.some(({ sequence }) => sequence === target.sequence),
    )
    const cursor = page.direction === 'around' ? (targetRun < 0 ? null : targetRun) : page.cursor
    const window = runPageWindow(runs.length, { ...page, cursor })
    const events = runs.slice(window.startRun, window.endRun).flatMap(({ events }) => events)
    return { events: structuredClone(events), ...window, totalRuns: runs.length }
  }

  /** The first message that holds the text, which is in lower case. */
  async findTextEvent(
    workspaceId: string,
    conversationId: string,
    text: string,
    signal?: AbortSignal,
  ): Promise<MessageEvent | null> {
    throwIfCancelled(signal)
    const messages = this.#require(workspaceId, conversationId).events.filter(isMessageEvent)
    return messages.find((event) => event.text.toLocaleLowerCase().includes(text)) ?? null
  }

  /** Adds events that are complete, such as imported ones. When it fails, none of them is stored. */
  async appendEvents(workspaceId: string, conversationId: string, events: RunEvent[]) {
    if (events.length === 0) return
    const conversation = this.#require(workspaceId, conversationId)
    const all = [...conversation.events, ...structuredClone(events)]
    const metadata = events.reduce(applyEventToRecord, conversation.metadata)
    this.#put({ metadata: { ...metadata, attention: conversationAttention(all) }, events: all })
  }

  /**
   * Adds one event of a running answer. Streamed fragments wait a moment and are written together,
   * so a fragment is accepted at once; any other event is stored when this resolves.
   */
  appendRunEvent(workspaceId: string, conversationId: string, event: RunEvent) {
    return this.appendEvents(workspaceId, conversationId, [event])
  }

  async updateMetadata(
    workspaceId: string,
    conversationId: string,
    change: Partial<ConversationRecord>,
  ) {
    const { metadata, events } = this.#require(workspaceId, conversationId)
    const changed = conversationRecordSchema.parse({ ...metadata, ...change })
    this.#put({ metadata: changed, events })
    return structuredClone(changed)
  }

  async deletePermanently(workspaceId: string, conversationId: string) {
    this.#conversations.delete(keyOf(workspaceId, conversationId))
  }

  #put(conversation: StoredConversation) {
    const { workspaceId, conversationId } = conversation.metadata
    this.#conversations.set(keyOf(workspaceId, conversationId), structuredClone(conversation))
  }

  #require(workspaceId: string, conversationId: string) {
    const conversation = this.#conversations.get(keyOf(workspaceId, conversationId))
    if (!conversation) throw new ProductError('not-found', 'Conversation not found')
    return conversation
  }
}

function keyOf(workspaceId: string, conversationId: string) {
  return JSON.stringify([workspaceId, conversationId])
}

function describe({ metadata, events }: StoredConversation): ConversationDescriptor {
  return { metadata, statistics: conversationStatistics(events, metadata.latestRunId) }
}

function throwIfCancelled(signal: AbortSignal | undefined) {
  if (signal?.aborted) throw new ProductError('cancelled', 'Conversation catalog query cancelled')
}
