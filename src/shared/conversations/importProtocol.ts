import * as z from 'zod'
import { request } from '../contract/channel.ts'
import {
  conversationImportSourceSchema,
  importCandidatePageSchema,
  importCandidateQuerySchema,
  importCandidateSchema,
  importContainerListSchema,
  importContainerSchema,
  importedConversationIdSchema,
  importPreviewSchema,
  importSourceIdSchema,
} from '../records/conversationImports.ts'
import { conversationTransferRecordSchema } from '../records/conversationTransfers.ts'
import { contextAttachmentSchema } from '../records/runProfiles.ts'
import { countSchema, utcDateTimeSchema } from '../records/scalars.ts'

// A source knows nothing of the workspace, so what it tells lacks what was imported already.

const sourceContainerSchema = importContainerSchema.omit({ alreadyImportedCount: true })
export type SourceContainer = z.infer<typeof sourceContainerSchema>

const sourceContainerListSchema = importContainerListSchema
  .omit({ source: true })
  .extend({ items: z.array(sourceContainerSchema).max(500) })
export type SourceContainerList = z.infer<typeof sourceContainerListSchema>

const sourceCandidateSchema = importCandidateSchema.omit({
  importedConversationId: true,
  importState: true,
})
export type SourceCandidate = z.infer<typeof sourceCandidateSchema>

const sourceCandidatePageSchema = importCandidatePageSchema
  .pick({ total: true, nextCursor: true })
  .extend({ items: z.array(sourceCandidateSchema).max(50) })
export type SourceCandidatePage = z.infer<typeof sourceCandidatePageSchema>

/** The longest text of a message that is imported. */
export const maximumMessageLength = 5_000_000
const messageTextSchema = z.string().max(maximumMessageLength)
const toolNameSchema = z.string().min(1).max(1000)

const extractedMessageSchema = z.object({
  role: z.enum(['user', 'assistant']),
  text: messageTextSchema,
  occurredAt: utcDateTimeSchema,
  /** Only references: no file that a conversation mentions is ever read. */
  contexts: z.array(contextAttachmentSchema).max(10),
  /** What the assistant said on its way to the answer. */
  progressText: z.array(messageTextSchema).max(10_000),
  thinkingStepCount: countSchema,
  tools: z.array(z.object({ toolCallId: toolNameSchema, toolName: toolNameSchema })).max(10_000),
})
export type ExtractedMessage = z.infer<typeof extractedMessageSchema>

/** One conversation of a source, read in full. */
const extractedConversationSchema = z.object({
  ...importPreviewSchema.pick({
    omissions: true,
    extractionStatus: true,
    sourceRecordCount: true,
    ignoredRecordCount: true,
    malformedRecordCount: true,
    sourceFingerprint: true,
  }).shape,
  source: conversationImportSourceSchema,
  candidate: sourceCandidateSchema,
  attachmentReferencesLimited: z.boolean().default(false),
  messages: z.array(extractedMessageSchema).max(20_000),
  /** The history itself, when the conversation comes from one of our own bundles. */
  nativeRecord: conversationTransferRecordSchema.optional(),
})
export type ExtractedConversation = z.infer<typeof extractedConversationSchema>

const noRequest = z.object({})
const conversation = z.object({ externalConversationId: importedConversationIdSchema })
const pathSchema = z.string().min(1).max(32_768)

/** What the main process asks of an import process. Each process serves one source. */
export const conversationImportProtocol = {
  initialize: request(
    z.object({
      sourceId: importSourceIdSchema,
      /** Where the source's files are, or the chosen file. */
      root: pathSchema.nullable(),
      metadataPath: pathSchema.nullable().default(null),
    }),
    z.null(),
  ),
  inspect: request(noRequest, conversationImportSourceSchema),
  listContainers: request(noRequest, sourceContainerListSchema),
  refresh: request(noRequest, z.null()),
  selectFile: request(z.object({ path: pathSchema }), z.null()),
  list: request(importCandidateQuerySchema, sourceCandidatePageSchema),
  preview: request(conversation, importPreviewSchema),
  extract: request(conversation, extractedConversationSchema),
}
