import * as z from 'zod'
import { conversationTitleSchema } from './conversations.ts'
import {
  assistantEventSchema,
  completedEventSchema,
  failedEventSchema,
  interactionEventSchema,
  toolEventSchema,
  userEventSchema,
} from './runs.ts'
import { countSchema, hexDigestSchema, offsetDateTimeSchema, recordIdSchema } from './scalars.ts'

/** The events of a history that has left its workspace. */
export const transferredEventSchema = z.discriminatedUnion('type', [
  userEventSchema,
  assistantEventSchema,
  toolEventSchema,
  interactionEventSchema,
  failedEventSchema,
  completedEventSchema,
])
export type TransferredEvent = z.infer<typeof transferredEventSchema>

/** One conversation in a bundle. */
export const conversationTransferRecordSchema = z.object({
  /** Stays the same through any number of exports and imports. */
  identity: hexDigestSchema,
  conversationId: recordIdSchema,
  title: conversationTitleSchema,
  createdAt: offsetDateTimeSchema,
  updatedAt: offsetDateTimeSchema,
  pinnedAt: offsetDateTimeSchema.nullable(),
  archivedAt: offsetDateTimeSchema.nullable(),
  trashedAt: offsetDateTimeSchema.nullable(),
  attachmentReferenceCount: countSchema,
  /** Events of the conversation that the bundle does not carry. */
  omittedEventCount: countSchema,
  events: z.array(transferredEventSchema).max(20_000),
})
export type ConversationTransferRecord = z.infer<typeof conversationTransferRecordSchema>

/** What a bundle file says before its conversations. */
export const conversationBundleHeaderSchema = z.object({
  format: z.literal('tavrin-conversations'),
  version: z.literal(1),
  /** The workspace that wrote it. */
  workspaceId: recordIdSchema,
  createdAt: offsetDateTimeSchema,
})
export type ConversationBundleHeader = z.infer<typeof conversationBundleHeaderSchema>

/** Which conversations to export. */
export const transferSelectionSchema = z.discriminatedUnion('scope', [
  z.strictObject({ scope: z.literal('all') }),
  z.strictObject({
    scope: z.literal('selected'),
    conversationIds: z.array(recordIdSchema).min(1).max(10_000),
  }),
])
export type TransferSelection = z.infer<typeof transferSelectionSchema>

export const transferSummarySchema = z.object({
  conversationCount: countSchema,
  /** User messages and whole assistant messages. */
  messageCount: countSchema,
  attachmentReferenceCount: countSchema,
  bytes: countSchema,
})
export type TransferSummary = z.infer<typeof transferSummarySchema>
