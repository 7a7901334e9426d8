/*
 * Builds a transferable conversation with a chosen number of finished exchanges, each a run of its
 * own with four events.
 */
import { sha256Hex } from '../../src/shared/node/sha256Hex.ts'
import type { ConversationTransferRecord } from '../../src/shared/records/conversationTransfers.ts'

/** A conversation as bundles hold it, with some questions and answers. */
export function makeTransferRecord(
  name: string,
  exchanges = 1,
  changes: Partial<ConversationTransferRecord> = {},
): ConversationTransferRecord {
  // With its offset of two hours this is 08:00 in UTC. All events share the time, so their order
  // within a run shows only in `sequence`.
  const at = '2030-05-01T10:00:00+02:00'
  const head = { schemaVersion: 1, mode: 'interactive', occurredAt: at, parentRunId: null } as const
  return {
    identity: sha256Hex(name),
    conversationId: name,
    title: name,
    createdAt: at,
    updatedAt: at,
    pinnedAt: null,
    archivedAt: null,
    trashedAt: null,
    attachmentReferenceCount: 0,
    omittedEventCount: 0,
    events: Array.from({ length: exchanges }, (_, exchange) => {
      // Two exchanges give the runs run-0 and run-1 and eight events, with `sequence` starting at
      // 0 in each run. Zero exchanges give an empty list.
      const run = { ...head, runId: `run-${exchange}` }
      return [
        { ...run, sequence: 0, type: 'user' as const, text: 'Question' },
        { ...run, sequence: 1, type: 'assistant' as const, text: 'Ans', partial: true },
        { ...run, sequence: 2, type: 'assistant' as const, text: 'Answer', partial: false },
        { ...run, sequence: 3, type: 'completed' as const, sessionId: 'here' },
      ]
    }).flat(),
    ...changes,
  }
}
