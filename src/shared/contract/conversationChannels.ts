import * as z from 'zod'
import {
  conversationSortSchema,
  lastActivityFilterSchema,
  readStateFilterSchema,
} from '../records/conversationArrangement.ts'
import {
  conversationListPageSchema,
  conversationListRequestSchema,
  conversationPageRequestSchema,
  conversationPageSchema,
  conversationSummarySchema,
  promptHistorySchema,
  sidebarConversationsSchema,
} from '../records/conversations.ts'
import { transferSelectionSchema, transferSummarySchema } from '../records/conversationTransfers.ts'
import { countSchema, offsetDateTimeSchema } from '../records/scalars.ts'
import { trimmedText } from '../records/trimmedText.ts'
import { cancelled, request, strictlyNothing } from './channel.ts'

const conversation = z.object({ conversationId: z.string().min(1).max(500) })
/** By this id the window cancels a query that it no longer wants. */
const cancellable = { operationId: z.uuid().optional() }
const operation = z.object({ operationId: z.uuid() })

export const conversationChannels = {
  'runtime.conversations.list': request(
    conversationListRequestSchema.extend(cancellable),
    conversationListPageSchema,
  ),
  'runtime.conversations.sidebar': request(
    z.object({
      lastActivity: lastActivityFilterSchema.default('any'),
      sort: conversationSortSchema.default('recent'),
      readState: readStateFilterSchema.default('all'),
      ...cancellable,
    }),
    sidebarConversationsSchema,
  ),
  'runtime.conversations.cancelQuery': request(operation, cancelled),
  /** The composer's earlier prompts. */
  'runtime.conversations.promptHistory': request(
    z.object({ limit: z.int().min(1).max(100).default(100) }),
    promptHistorySchema,
  ),
  'runtime.conversations.read': request(
    conversation.extend({ page: conversationPageRequestSchema }),
    conversationPageSchema,
  ),

  'runtime.conversations.readState': request(
    conversation.extend({ read: z.boolean() }),
    conversationSummarySchema,
  ),
  'runtime.conversations.rename': request(
    conversation.extend({ title: trimmedText(120) }),
    conversationSummarySchema,
  ),
  'runtime.conversations.pin': request(
    conversation.extend({ pinned: z.boolean() }),
    conversationSummarySchema,
  ),
  'runtime.conversations.archive': request(
    conversation.extend({ archived: z.boolean() }),
    conversationSummarySchema,
  ),
  'runtime.conversations.trash': request(conversation, conversationSummarySchema),
  'runtime.conversations.restore': request(conversation, conversationSummarySchema),
  'runtime.conversations.emptyTrash': request(
    // The conversations are deleted for good, so the window must have asked the user.
    z.object({ confirmation: z.literal('empty-trash') }),
    z.object({ deletedCount: countSchema }),
  ),

  /** The conversations that can be exported. */
  'runtime.conversations.exportCatalog': request(
    strictlyNothing,
    z
      .array(
        z.object({
          conversationId: z.string().min(1),
          title: z.string().max(120),
          // An imported conversation keeps its times as they were written, also with an offset: one
          // of them must not make the whole list invalid.
          updatedAt: offsetDateTimeSchema,
          archived: z.boolean(),
        }),
      )
      .max(10_000),
  ),
  /** Answers null when the user chose no file. */
  'runtime.conversations.export': request(
    z.strictObject({ operationId: z.uuid(), selection: transferSelectionSchema }),
    transferSummarySchema.nullable(),
  ),
  'runtime.conversations.cancelExport': request(
    z.strictObject({ operationId: z.uuid() }),
    cancelled,
  ),
}
