/*
 * Describes conversations as zod schemas, from the stored record through list rows and pages to
 * messages waiting to be sent, and infers the TypeScript types from the schemas so that both
 * change together. Parsing checks and also fills in: the request schemas supply defaults, so a
 * parsed request can hold fields that its input left out. Small schemas are shared, such as the
 * event position, which the record, a search match and a page request all use; a change there
 * reaches each of them. Two rules span several fields and therefore run as refinements on the
 * whole object.
 */
import * as z from 'zod'
import {
  conversationSortSchema,
  lastActivityFilterSchema,
  pinnedFilterSchema,
  readStateFilterSchema,
} from './conversationArrangement.ts'
import { contextAttachmentSchema, runProfileSchema } from './runProfiles.ts'
import { runAttachmentSchema, transientAuthorizedRootsSchema } from './runRequests.ts'
import { hasMessageContent, runEventSchema } from './runs.ts'
import { countSchema, hexDigestSchema, offsetDateTimeSchema, recordIdSchema } from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

export const conversationTitleSchema = z.string().min(1).max(120)
const titleSourceSchema = z.enum(['automatic', 'user'])

/**
 * The three optional ids may be absent from a session that still parses, so code that compares
 * them has to allow for undefined.
 */
const providerSessionSchema = z.object({
  providerId: recordIdSchema,
  sessionId: z.string().min(1).max(1000),
  connectionId: recordIdSchema.optional(),
  accountScope: recordIdSchema.optional(),
  /**
   * The conversation's latest run when the session was recorded. A session that missed a later run
   * is not continued: the model would not know what was said since.
   */
  historyRunId: recordIdSchema.optional(),
})
export type ProviderSession = z.infer<typeof providerSessionSchema>

/** The place of one run event. */
const eventPositionSchema = z.object({ runId: recordIdSchema, sequence: countSchema })
export type EventPosition = z.infer<typeof eventPositionSchema>

/** What a conversation needs from the user. */
const conversationAttentionSchema = z.enum([
  'none',
  'awaiting-input',
  'blocked',
  'failed',
  'uncertain',
])
export type ConversationAttention = z.infer<typeof conversationAttentionSchema>

/** Where an imported conversation came from. */
export const importOriginSchema = z.object({
  sourceId: recordIdSchema,
  sourceDisplayName: trimmedText(100),
  containerId: z.string().min(1).max(100),
  containerLabel: trimmedText(160),
  externalConversationId: z.string().min(1).max(500),
  /** The source conversation as read. */
  sourceFingerprint: hexDigestSchema,
  /** The transcript as imported. */
  visibleTranscriptHash: hexDigestSchema,
  importedMessageCount: countSchema,
  reconstructionStatus: z.enum(['complete', 'partial']),
  /** Only references of the source's attachments were imported. */
  attachmentReferencesLimited: z.boolean(),
  continuationStrategy: z.literal('opening-relevant-recent'),
  sourceCreatedAt: offsetDateTimeSchema,
  sourceUpdatedAt: offsetDateTimeSchema,
  importedAt: offsetDateTimeSchema,
  updatedFromSourceAt: offsetDateTimeSchema.nullable(),
  incompatibleAt: offsetDateTimeSchema.nullable(),
})
export type ImportOrigin = z.infer<typeof importOriginSchema>

/** The stored metadata of one conversation. */
export const conversationRecordSchema = z.object({
  schemaVersion: z.literal(2),
  conversationId: recordIdSchema,
  workspaceId: recordIdSchema,
  latestRunId: recordIdSchema,
  title: conversationTitleSchema,
  titleSource: titleSourceSchema,
  createdAt: offsetDateTimeSchema,
  updatedAt: offsetDateTimeSchema,
  lastViewedAt: offsetDateTimeSchema,
  pinnedAt: offsetDateTimeSchema.nullable(),
  archivedAt: offsetDateTimeSchema.nullable(),
  trashedAt: offsetDateTimeSchema.nullable(),
  providerSessions: z.array(providerSessionSchema).max(20),
  /** The conversation's identity in bundles, when it came from one. */
  transferIdentity: hexDigestSchema.optional(),
  runProfile: runProfileSchema.optional(),
  /** The last assistant event that is not partial. */
  lastAssistantEvent: eventPositionSchema.nullable(),
  /** The last assistant event that the user has seen. */
  readThroughEvent: eventPositionSchema.nullable(),
  manuallyUnread: z.boolean(),
  attention: conversationAttentionSchema,
  importOrigin: importOriginSchema.nullish(),
})
export type ConversationRecord = z.infer<typeof conversationRecordSchema>

/** One conversation as a list shows it. */
export const conversationSummarySchema = z.object({
  conversationId: recordIdSchema,
  runId: recordIdSchema,
  title: conversationTitleSchema,
  titleSource: titleSourceSchema,
  startedAt: offsetDateTimeSchema,
  updatedAt: offsetDateTimeSchema,
  lastViewedAt: offsetDateTimeSchema,
  pinnedAt: offsetDateTimeSchema.nullable(),
  archivedAt: offsetDateTimeSchema.nullable(),
  trashedAt: offsetDateTimeSchema.nullable(),
  status: z.enum(['active', 'completed', 'failed']),
  unread: z.boolean(),
  attention: conversationAttentionSchema,
  messageCount: countSchema,
  searchMatch: z
    .object({
      field: z.enum(['title', 'message']),
      excerpt: z.string().min(1).max(240),
      /** The matching message. */
      target: eventPositionSchema.nullable(),
    })
    .nullable(),
})
export type ConversationSummary = z.infer<typeof conversationSummarySchema>

const conversationListScopeSchema = z.enum(['active', 'archived', 'trash'])
export type ConversationListScope = z.infer<typeof conversationListScopeSchema>

/**
 * Shared by the list request and the list page, so the next cursor of one page fits unchanged into
 * the following request. It is text, unlike the cursor of a conversation page, which is a count.
 */
const cursorSchema = z.string().max(1000).nullable()

/**
 * An empty object parses to the first 100 active conversations with no search text. Only the
 * switch for putting pinned ones first has no default and stays undefined when omitted.
 */
export const conversationListRequestSchema = z.object({
  scope: conversationListScopeSchema.default('active'),
  /** The search text. */
  text: z.string().max(120).default(''),
  cursor: cursorSchema.default(null),
  limit: z.int().min(1).max(100).default(100),
  lastActivity: lastActivityFilterSchema.default('any'),
  sort: conversationSortSchema.default('recent'),
  pinned: pinnedFilterSchema.default('include'),
  prioritizePinned: z.boolean().optional(),
  readState: readStateFilterSchema.default('all'),
})
export type ConversationListRequest = z.infer<typeof conversationListRequestSchema>

/**
 * The cap on items equals the highest limit a request may ask for; raising that limit alone would
 * make full pages fail here. The total is separate and may exceed the number of items.
 */
export const conversationListPageSchema = z.object({
  items: z.array(conversationSummarySchema).max(100),
  total: countSchema,
  nextCursor: cursorSchema,
})
export type ConversationListPage = z.infer<typeof conversationListPageSchema>

/**
 * Longer lists are refused, not cut, so whoever builds this has to stop at 500 pinned and 30
 * recent conversations.
 */
export const sidebarConversationsSchema = z.object({
  pinned: z.array(conversationSummarySchema).max(500),
  recent: z.array(conversationSummarySchema).max(30),
})
export type SidebarConversations = z.infer<typeof sidebarConversationsSchema>

/**
 * The refinement passes on any truthy value, so for 'around' the target object itself is the
 * proof. For the other directions the first half is already true, and a target sent along is
 * accepted and kept.
 */
export const conversationPageRequestSchema = z
  .object({
    direction: z.enum(['latest', 'older', 'newer', 'around']),
    cursor: countSchema.nullable().default(null),
    limit: z.int().min(1).max(50).default(20),
    markRead: z.boolean().default(false),
    target: eventPositionSchema.optional(),
  })
  .refine(({ direction, target }) => direction !== 'around' || target, {
    path: ['target'],
    message: 'A message location is required to open a matching turn',
  })
export type ConversationPageRequest = z.infer<typeof conversationPageRequestSchema>

/**
 * The cap on events holds however many runs the page spans; a page above it fails to parse as a
 * whole.
 */
export const conversationPageSchema = z.object({
  runProfile: runProfileSchema.optional(),
  summary: conversationSummarySchema,
  importOrigin: importOriginSchema.nullish(),
  events: z.array(runEventSchema).max(20_000),
  /** Which runs of the conversation the page holds. */
  startRun: countSchema,
  endRun: countSchema,
  totalRuns: countSchema,
  hasOlder: z.boolean(),
  hasNewer: z.boolean(),
})
export type ConversationPage = z.infer<typeof conversationPageSchema>

/**
 * Empty text is valid here, because a message may consist of attachments alone. Schemas that need
 * some text add that rule themselves.
 */
export const messageTextSchema = z.string().max(1_000_000)

/** A message waiting to be sent into a conversation. */
export const queuedMessageSchema = z
  .object({
    id: recordIdSchema,
    conversationId: recordIdSchema,
    prompt: messageTextSchema,
    contexts: z.array(contextAttachmentSchema).max(10),
    runProfile: runProfileSchema,
    queuedAt: offsetDateTimeSchema,
  })
  .refine(({ prompt, contexts }) => hasMessageContent(prompt, contexts), {
    path: ['prompt'],
    message: 'A queued message needs text or an attachment.',
  })
export type QueuedMessage = z.infer<typeof queuedMessageSchema>

/** A queued message as kept, ready for its run. */
export const storedQueuedMessageSchema = queuedMessageSchema.safeExtend({
  /** The attachments with their content. */
  resolvedContexts: z.array(runAttachmentSchema).max(10),
  transientAuthorizedRoots: transientAuthorizedRootsSchema,
})
export type StoredQueuedMessage = z.infer<typeof storedQueuedMessageSchema>

/** The composer's earlier prompts, newest last. */
export const promptHistorySchema = z.object({
  items: z.array(messageTextSchema.min(1)).max(100),
})
export type PromptHistory = z.infer<typeof promptHistorySchema>
