/*
 * Builds the record of where a conversation came from, and the digest that later tells whether its
 * imported part still reads the same. compareWithSource hashes the first importedMessageCount
 * messages again and checks them against visibleTranscriptHash, so count and digest must be taken
 * from the same messages.
 */
import { createHash } from 'node:crypto'
import type {
  ExtractedConversation,
  ExtractedMessage,
} from '../../shared/conversations/importProtocol.ts'
import type { ImportOrigin } from '../../shared/records/conversations.ts'

/** What an imported conversation remembers of where it came from. */
export function buildImportOrigin(
  extraction: ExtractedConversation,
  importedAt: string,
  updatedFromSourceAt: string | null,
): ImportOrigin {
  const { source, candidate, messages } = extraction
  return {
    sourceId: source.sourceId,
    sourceDisplayName: source.displayName,
    containerId: candidate.containerId,
    containerLabel: candidate.sourceWorkspaceLabel,
    externalConversationId: candidate.externalConversationId,
    sourceFingerprint: extraction.sourceFingerprint,
    visibleTranscriptHash: transcriptDigest(messages),
    importedMessageCount: messages.length,
    reconstructionStatus: extraction.extractionStatus,
    attachmentReferencesLimited: extraction.attachmentReferencesLimited,
    continuationStrategy: 'opening-relevant-recent',
    sourceCreatedAt: candidate.createdAt,
    sourceUpdatedAt: candidate.lastActivityAt,
    importedAt,
    updatedFromSourceAt,
    incompatibleAt: null,
  }
}

/** Tells whether what the user saw of a conversation has changed. */
export function transcriptDigest(messages: readonly ExtractedMessage[]) {
  const digest = createHash('sha256')
  for (const { role, occurredAt, text, contexts } of messages) {
    // The separator keeps labels apart: without it 'ab', 'c' and 'a', 'bc' would hash alike.
    // Digests are stored, so changing this format makes unchanged transcripts look changed.
    const labels = contexts.map(({ label }) => label).join('\0')
    digest.update(`${role}\0${occurredAt}\0${text}\0${labels}\n`)
  }
  return digest.digest('hex')
}
