/*
 * Describes the data exchanged while earlier AI conversations are brought into the workspace. A
 * source lists containers, a query pages through the candidates of a source, and a preview shows
 * one candidate before anything is chosen. A selection then names the candidates of one batch,
 * whose id ties together its progress, receipt and undo result. These schemas check the shape and
 * size of each record on its own; they do not compare counts with lists or one field with another,
 * so whoever builds a record must keep those consistent.
 */
import * as z from 'zod'
import { conversationTitleSchema, importOriginSchema } from './conversations.ts'
import { countSchema, hexDigestSchema, offsetDateTimeSchema } from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

export const importSourceIdSchema = trimmedText(100)
/**
 * Not trimmed, so surrounding spaces are part of the id and count towards its 100 characters.
 */
const containerIdSchema = z.string().min(1).max(100)
/** A conversation's id, in its source or in the workspace. */
export const importedConversationIdSchema = z.string().min(1).max(500)
export const importBatchIdSchema = z.string().min(1).max(100)
/**
 * Null stands for no cursor: a query that omits it gets null. A page must always carry
 * `nextCursor`, even when that is null.
 */
const cursorSchema = z.string().max(1000).nullable()

/** A place that earlier AI conversations can be brought in from. */
export const conversationImportSourceSchema = z.object({
  sourceId: importSourceIdSchema,
  displayName: trimmedText(100),
  status: z.enum(['available', 'unavailable', 'unsupported']),
  /** What the user is told about it. */
  message: trimmedText(500),
})
export type ConversationImportSource = z.infer<typeof conversationImportSourceSchema>

/** A direct pointer to one conversation. */
export const importLocatorSchema = z.object({
  kind: z.literal('shared-link'),
  value: trimmedText(2048),
})
export type ImportLocator = z.infer<typeof importLocatorSchema>

/** A project, folder or export file of a source. */
export const importContainerSchema = z.object({
  sourceId: importSourceIdSchema,
  containerId: containerIdSchema,
  providerLabel: trimmedText(40),
  name: trimmedText(160),
  recentActivityAt: offsetDateTimeSchema,
  eligibleConversationCount: countSchema,
  alreadyImportedCount: countSchema,
  parsingWarning: trimmedText(500).nullable(),
})
export type ImportContainer = z.infer<typeof importContainerSchema>

/**
 * `items` stops at 500 and a longer list fails the parse instead of being cut. The conversation
 * count is a separate figure, not derived from the items.
 */
export const importContainerListSchema = z.object({
  source: conversationImportSourceSchema,
  items: z.array(importContainerSchema).max(500),
  discoveredConversationCount: countSchema,
  refreshedAt: offsetDateTimeSchema,
})
export type ImportContainerList = z.infer<typeof importContainerListSchema>

/**
 * A query without a scope is read as 'recent', not as 'all'.
 */
const importScopeSchema = z.enum(['recent', 'older', 'archived', 'all'])
export type ImportScope = z.infer<typeof importScopeSchema>

/**
 * `present`: a conversation of the workspace's own bundle that the workspace already holds.
 * `partial`: imported, but reconstructed only in part.
 */
const importStateSchema = z.enum([
  'not-imported',
  'present',
  'current',
  'source-newer',
  'source-incompatible',
  'partial',
])
export type ImportState = z.infer<typeof importStateSchema>

/** A conversation that can be imported. */
export const importCandidateSchema = z.object({
  sourceId: importSourceIdSchema,
  containerId: containerIdSchema,
  externalConversationId: importedConversationIdSchema,
  title: trimmedText(120),
  sourceWorkspaceLabel: trimmedText(160),
  createdAt: offsetDateTimeSchema,
  lastActivityAt: offsetDateTimeSchema,
  archived: z.boolean(),
  /** The workspace's conversation made from it. */
  importedConversationId: importedConversationIdSchema.nullable(),
  importState: importStateSchema,
})
/**
 * The state and `importedConversationId` are validated separately, so code that needs the id must
 * still handle null whatever the state says.
 */
export type ImportCandidate = z.infer<typeof importCandidateSchema>

/**
 * A query with only a source id parses to scope 'recent', empty text, a null cursor and a limit of
 * 50. A limit of 0 or 51 is rejected, not clamped. The upper limit equals the most items a
 * candidate page may hold, so the two have to change together.
 */
export const importCandidateQuerySchema = z.object({
  sourceId: importSourceIdSchema,
  containerId: containerIdSchema.optional(),
  scope: importScopeSchema.default('recent'),
  text: z.string().max(120).default(''),
  cursor: cursorSchema.default(null),
  limit: z.int().min(1).max(50).default(50),
})
/**
 * This is the type after parsing: the fields with defaults are always present, and only
 * `containerId` stays optional.
 */
export type ImportCandidateQuery = z.infer<typeof importCandidateQuerySchema>

export const importCandidatePageSchema = z.object({
  source: conversationImportSourceSchema,
  container: importContainerSchema,
  items: z.array(importCandidateSchema).max(50),
  total: countSchema,
  nextCursor: cursorSchema,
})
export type ImportCandidatePage = z.infer<typeof importCandidatePageSchema>

/**
 * Text beyond 1200 characters is refused, so it has to be shortened before the parse. Ordinals
 * start at 1, and empty text is allowed.
 */
const importPreviewMessageSchema = z.object({
  ordinal: z.int().min(1),
  role: z.enum(['user', 'assistant']),
  text: z.string().max(1200),
  occurredAt: offsetDateTimeSchema,
  attachmentLabels: z.array(z.string().max(240)).max(10),
  /** Progress notes, thinking steps and tool calls folded into the message. */
  workStepCount: countSchema,
  truncated: z.boolean(),
})
export type ImportPreviewMessage = z.infer<typeof importPreviewMessageSchema>

/** What an extraction left out. */
const importOmissionSchema = z.enum([
  'attachments',
  'linked-history',
  'malformed-records',
  'source-limit',
  'unsupported-content',
])
/**
 * The preview caps its list of omissions at five, the number of values here; adding a value means
 * raising that cap too.
 */
export type ImportOmission = z.infer<typeof importOmissionSchema>

/**
 * Carries at most ten messages, four from the start and six from the end, while the counts are
 * given separately. The continuation strategy takes its schema from the import origin, so a change
 * to the values there applies here as well.
 */
export const importPreviewSchema = z.object({
  omissions: z.array(importOmissionSchema).max(5).optional(),
  candidate: importCandidateSchema,
  extractionStatus: z.enum(['complete', 'partial']),
  sourceRecordCount: countSchema,
  ignoredRecordCount: countSchema,
  malformedRecordCount: countSchema,
  messageCount: countSchema,
  userMessageCount: countSchema,
  assistantMessageCount: countSchema,
  sourceFingerprint: hexDigestSchema,
  firstMessages: z.array(importPreviewMessageSchema).max(4),
  lastMessages: z.array(importPreviewMessageSchema).max(6),
  /** How the source compares with what was imported before. */
  updateCompatibility: z.enum(['new', 'current', 'append-only', 'incompatible']),
  continuationStrategy: importOriginSchema.shape.continuationStrategy,
  continuationMayBeBounded: z.boolean(),
})
export type ImportPreview = z.infer<typeof importPreviewSchema>

/** The answer to an `ImportLocator`. */
export const importPreviewResultSchema = z.object({
  source: conversationImportSourceSchema,
  container: importContainerSchema,
  preview: importPreviewSchema,
})
export type ImportPreviewResult = z.infer<typeof importPreviewResultSchema>

/** `preserve`: archived when the conversation is archived at its source. */
const importLifecycleSchema = z.enum(['preserve', 'active', 'archived'])
export type ImportLifecycle = z.infer<typeof importLifecycleSchema>

/**
 * An item with only an id gets 'preserve', so leaving the lifecycle out is the same as choosing
 * that value.
 */
const importSelectionItemSchema = z.object({
  externalConversationId: importedConversationIdSchema,
  lifecycle: importLifecycleSchema.default('preserve'),
})
export type ImportSelectionItem = z.infer<typeof importSelectionItemSchema>

/** The candidates that one batch imports. */
export const importSelectionSchema = z.object({
  sourceId: importSourceIdSchema,
  containerId: containerIdSchema,
  selections: z.array(importSelectionItemSchema).min(1).max(100),
})
/**
 * A batch needs at least one selection and takes at most 100. Repeated ids pass the parse, so
 * uniqueness is not guaranteed to the code that receives it.
 */
export type ImportSelection = z.infer<typeof importSelectionSchema>

/**
 * The six operations match the six counts of the receipt, so a new operation needs a count there
 * too. `conversationId` may be null, but the message may not be empty, even for a success.
 */
const importReceiptItemSchema = z.object({
  externalConversationId: importedConversationIdSchema,
  conversationId: importedConversationIdSchema.nullable(),
  operation: z.enum(['imported', 'updated', 'current', 'incompatible', 'failed', 'cancelled']),
  messageCount: countSchema,
  message: z.string().min(1).max(500),
})
export type ImportReceiptItem = z.infer<typeof importReceiptItemSchema>

/** The receipt of one batch. */
export const importReceiptSchema = z.object({
  batchId: importBatchIdSchema,
  sourceId: importSourceIdSchema,
  containerId: containerIdSchema,
  startedAt: offsetDateTimeSchema,
  completedAt: offsetDateTimeSchema,
  importedCount: countSchema,
  updatedCount: countSchema,
  currentCount: countSchema,
  incompatibleCount: countSchema,
  failedCount: countSchema,
  cancelledCount: countSchema,
  undoAvailable: z.boolean(),
  undoneAt: offsetDateTimeSchema.nullable(),
  items: z.array(importReceiptItemSchema).max(100),
})
/**
 * The cap of 100 items equals that of a selection, which leaves room for one item per selected
 * conversation.
 */
export type ImportReceipt = z.infer<typeof importReceiptSchema>

/**
 * A total of at least 1 lets `completed / total` be computed without dividing by zero; 3 of 12
 * gives 0.25.
 */
export const importProgressSchema = z.object({
  batchId: importBatchIdSchema,
  phase: z.enum(['preparing', 'extracting', 'writing', 'cancelling', 'complete']),
  completed: countSchema,
  total: z.int().min(1),
  message: z.string().min(1).max(240),
})
export type ImportProgress = z.infer<typeof importProgressSchema>

/**
 * `undoneAt` is required here, whereas in the receipt it can be null.
 */
export const importUndoResultSchema = z.object({
  batchId: importBatchIdSchema,
  /** Conversations brought back to their earlier state. */
  restoredCount: countSchema,
  /** Conversations that the batch had created. */
  trashedCount: countSchema,
  undoneAt: offsetDateTimeSchema,
})
export type ImportUndoResult = z.infer<typeof importUndoResultSchema>

/** The result of importing one candidate alone. */
export const importApplyResultSchema = z.object({
  sourceId: importSourceIdSchema,
  externalConversationId: importedConversationIdSchema,
  conversationId: importedConversationIdSchema,
  title: conversationTitleSchema,
  messageCount: countSchema,
  sourceFingerprint: hexDigestSchema,
  importedAt: offsetDateTimeSchema,
  alreadyImported: z.boolean(),
})
/**
 * `conversationId` cannot be null, unlike in a receipt item, so a failed import cannot be
 * expressed as this result without an id.
 */
export type ImportApplyResult = z.infer<typeof importApplyResultSchema>
