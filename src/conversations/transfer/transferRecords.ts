import { randomUUID } from 'node:crypto'
import { transferRunIdPrefix } from '../../shared/conversations/importRunId.ts'
import { isEndOfRun } from '../../shared/conversations/isEndOfRun.ts'
import { isFragment } from '../../shared/conversations/joinFragments.ts'
import { normalizeHistoryEvents } from '../../shared/conversations/normalizeHistoryEvents.ts'
import { lastAnswerPosition } from '../../shared/conversations/readState.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type {
  ConversationTransferRecord,
  TransferredEvent,
} from '../../shared/records/conversationTransfers.ts'
import type { StoredConversation } from '../store/ConversationStore.ts'

type Identified = Pick<ConversationRecord, 'transferIdentity' | 'workspaceId' | 'conversationId'>

/** By this a conversation is known again, however often it is exported and imported. */
export function conversationTransferIdentity({
  transferIdentity,
  workspaceId,
  conversationId,
}: Identified) {
  return transferIdentity ?? sha256Hex(JSON.stringify([workspaceId, conversationId]))
}

/** A stored conversation as bundles hold it. */
export function toTransferRecord({
  metadata,
  events: stored,
}: StoredConversation): ConversationTransferRecord {
  const events = closeUnfinishedRun(normalizeHistoryEvents(stored))
  const { conversationId, title, createdAt, updatedAt, pinnedAt, archivedAt, trashedAt } = metadata
  return {
    identity: conversationTransferIdentity(metadata),
    conversationId,
    title,
    createdAt,
    updatedAt,
    pinnedAt,
    archivedAt,
    trashedAt,
    attachmentReferenceCount: events.reduce(
      (count, event) => count + ((event.type === 'user' && event.contexts?.length) || 0),
      0,
    ),
    omittedEventCount: Math.max(0, stored.length - events.length),
    events,
  }
}

/** A conversation to store, made from that of a bundle. It arrives as read. */
export function fromTransferRecord(
  record: ConversationTransferRecord,
  workspaceId: string,
  conversationId: string = randomUUID(),
): StoredConversation {
  const runIds = new Map<string, string>()
  const newRunId = (runId: string) => {
    const known = runIds.get(runId)
    if (known) return known
    const id = transferRunIdPrefix + sha256Hex(`${conversationId}:${runId}`).slice(0, 40)
    runIds.set(runId, id)
    return id
  }
  const events = closeUnfinishedRun(
    normalizeHistoryEvents(record.events).map((event) => ({
      ...event,
      runId: newRunId(event.runId),
    })),
  )
  const lastAssistantEvent = lastAnswerPosition(events)
  const { title, createdAt, updatedAt, pinnedAt, archivedAt, trashedAt } = record
  return {
    metadata: {
      schemaVersion: 2,
      conversationId,
      workspaceId,
      latestRunId: events.at(-1)?.runId ?? transferRunIdPrefix + randomUUID(),
      transferIdentity: record.identity,
      title,
      titleSource: 'user',
      createdAt,
      updatedAt,
      lastViewedAt: updatedAt,
      pinnedAt,
      archivedAt,
      trashedAt,
      providerSessions: [],
      lastAssistantEvent,
      readThroughEvent: lastAssistantEvent,
      manuallyUnread: false,
      attention: 'none',
      importOrigin: null,
    },
    events,
  }
}

const unfinishedMessage =
  'This historical run was unfinished when exported. Send a new message to continue.'

/** Gives a run an end that had none: where the history arrives, nothing goes on with it. */
function closeUnfinishedRun(events: TransferredEvent[]): TransferredEvent[] {
  const last = events.at(-1)
  if (!last || isEndOfRun(last)) return events
  return [
    ...events,
    {
      schemaVersion: 1,
      mode: 'interactive',
      runId: last.runId,
      sequence: last.sequence + 1,
      occurredAt: last.occurredAt,
      parentRunId: null,
      type: 'failed',
      code: 'cancelled',
      message: unfinishedMessage,
      recoverable: false,
    },
  ]
}

/**
 * How the history of a bundle stands to that of the stored conversation. `present` when nothing in it
 * is new, `newer` when it only goes on with further questions.
 */
export function compareHistories(
  stored: ConversationTransferRecord,
  incoming: ConversationTransferRecord,
): 'present' | 'newer' | 'different' {
  const newEvents = findNewEvents(stored, incoming)
  if (!newEvents) return 'different'
  return newEvents.length > 0 ? 'newer' : 'present'
}

/** The events with which a bundle's history goes on after the stored one; nothing when they differ. */
export function findNewEvents(
  stored: ConversationTransferRecord,
  incoming: ConversationTransferRecord,
): TransferredEvent[] | undefined {
  const known = normalizeHistoryEvents(stored.events.filter(isLasting))
  const lasting = incoming.events.filter(isLasting)
  const offered = normalizeHistoryEvents(lasting)
  const common = Math.min(known.length, offered.length)
  for (let index = 0; index < common; index++) {
    if (JSON.stringify(known[index]) !== JSON.stringify(offered[index])) return undefined
  }
  const next = lasting[common]
  if (!next) return []
  return next.type === 'user' ? incoming.events.slice(incoming.events.indexOf(next)) : undefined
}

/**
 * Whether it stays as it is once it has happened: the fragments of an answer become one when it ends,
 * and an end that only an export has given is no part of the history.
 */
function isLasting(event: TransferredEvent) {
  const isAddedEnd = event.type === 'failed' && event.message === unfinishedMessage
  return !isFragment(event) && !isAddedEnd
}
