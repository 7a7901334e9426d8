import type { ExtractedConversation } from '../../shared/conversations/importProtocol.ts'
import { isImportRunId } from '../../shared/conversations/importRunId.ts'
import type { ImportPreview } from '../../shared/records/conversationImports.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import { transcriptDigest } from './importOrigin.ts'

/** Whether an imported conversation can follow its source, which may have gone on or changed. */
export function compareWithSource(
  { importOrigin, latestRunId, providerSessions }: ConversationRecord,
  { messages, sourceFingerprint }: ExtractedConversation,
): ImportPreview['updateCompatibility'] {
  if (!importOrigin) return 'new'
  if (importOrigin.sourceFingerprint === sourceFingerprint) return 'current'
  const { importedMessageCount: count, visibleTranscriptHash } = importOrigin
  // What the user has said here since has no place in the source's history.
  const isContinued = providerSessions.length > 0 || !isImportRunId(latestRunId)
  if (isContinued || messages.length < count) return 'incompatible'
  if (transcriptDigest(messages.slice(0, count)) !== visibleTranscriptHash) return 'incompatible'
  const next = messages[count]
  if (!next) return 'current'
  return next.role === 'user' ? 'append-only' : 'incompatible'
}
