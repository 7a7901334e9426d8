/*
 * Builds the first record of a conversation from the run that opens it, with that run as the
 * latest and its start as every time that is set, and derives a title from the prompt or the first
 * attachment.
 */
import { normalizeImportTitle } from '../../shared/conversations/normalizeImportTitle.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type { ContextAttachment, RunProfile } from '../../shared/records/runProfiles.ts'
import type { ConversationRun } from './ActiveConversationRuns.ts'

/** The record of the conversation that a run begins. */
export function newConversation(
  { workspaceId, conversationId, runId, startedAt }: ConversationRun,
  title: string,
  runProfile: RunProfile,
): ConversationRecord {
  return {
    schemaVersion: 2,
    conversationId,
    workspaceId,
    latestRunId: runId,
    title,
    titleSource: 'automatic',
    createdAt: startedAt,
    updatedAt: startedAt,
    lastViewedAt: startedAt,
    pinnedAt: null,
    archivedAt: null,
    trashedAt: null,
    providerSessions: [],
    runProfile,
    lastAssistantEvent: null,
    readThroughEvent: null,
    manuallyUnread: false,
    attention: 'none',
  }
}

/** The first line that says something, else what is attached. */
export function conversationTitleFrom(prompt: string, contexts: readonly ContextAttachment[]) {
  // A Windows line break splits into an extra empty piece, which is skipped like any blank line.
  const line = prompt.split(/[\r\n]/).find((text) => /\S/.test(text))
  // An empty title after normalizing also falls through to the fixed one.
  return normalizeImportTitle(line ?? contexts[0]?.label ?? '') || 'New conversation'
}
