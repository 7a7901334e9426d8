/*
 * Condenses an extracted conversation into counts, status and a few rows from its start and end.
 * The rows are cut from one ordered list, so each keeps its place in the whole conversation.
 */
import type { ImportPreview, ImportPreviewMessage } from '../records/conversationImports.ts'
import type { ExtractedConversation, ExtractedMessage } from './importProtocol.ts'

const firstLength = 4
const lastLength = 6
/**
 * Counted in UTF-16 units, after trimming.
 */
const textLength = 1200

/** What the user sees of a conversation before it is imported. */
export function buildImportPreview(extraction: ExtractedConversation): ImportPreview {
  const { candidate, messages, extractionStatus } = extraction
  // The assistant's count is the remainder, so any role other than user falls to it.
  const userMessageCount = messages.filter(({ role }) => role === 'user').length
  // The index starts anew in each slice, so start is added to number rows from 1. The last rows
  // begin no earlier than the fifth message, which keeps them from repeating the first ones: of 7
  // messages they are 5 to 7, of 12 they are 7 to 12, and of 3 there are none.
  const rowsFrom = (start: number, end: number) =>
    messages.slice(start, end).map((message, index) => previewRow(message, start + index + 1))
  return {
    ...(extraction.omissions && { omissions: extraction.omissions }),
    candidate: {
      ...candidate,
      importedConversationId: null,
      importState: extractionStatus === 'partial' ? 'partial' : 'not-imported',
    },
    extractionStatus,
    sourceRecordCount: extraction.sourceRecordCount,
    ignoredRecordCount: extraction.ignoredRecordCount,
    malformedRecordCount: extraction.malformedRecordCount,
    messageCount: messages.length,
    userMessageCount,
    assistantMessageCount: messages.length - userMessageCount,
    sourceFingerprint: extraction.sourceFingerprint,
    firstMessages: rowsFrom(0, firstLength),
    lastMessages: rowsFrom(Math.max(firstLength, messages.length - lastLength), messages.length),
    updateCompatibility: 'new',
    continuationStrategy: 'opening-relevant-recent',
    // What the model gets of a longer one is a choice of its turns.
    continuationMayBeBounded: messages.length > 80,
  }
}

function previewRow(message: ExtractedMessage, ordinal: number): ImportPreviewMessage {
  const text = message.text.trim()
  return {
    ordinal,
    role: message.role,
    text: text.slice(0, textLength),
    occurredAt: message.occurredAt,
    attachmentLabels: message.contexts.map(({ label }) => label),
    workStepCount: message.progressText.length + message.thinkingStepCount + message.tools.length,
    truncated: text.length > textLength,
  }
}
