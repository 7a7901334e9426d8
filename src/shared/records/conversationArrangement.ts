/*
 * Defines the allowed values for filtering, sorting and grouping conversations, and combines four
 * of the five into the stored preferences.
 */
import * as z from 'zod'

export const lastActivityFilterSchema = z.enum(['any', '7d', '30d', '90d'])
export type LastActivityFilter = z.infer<typeof lastActivityFilterSchema>

export const conversationSortSchema = z.enum(['recent', 'oldest', 'title'])
export type ConversationSort = z.infer<typeof conversationSortSchema>

/**
 * Not part of the preferences object, whose parse drops a key it does not declare.
 */
export const pinnedFilterSchema = z.enum(['include', 'only', 'exclude'])
export type PinnedFilter = z.infer<typeof pinnedFilterSchema>

const conversationGroupingSchema = z.enum(['date', 'none'])
export type ConversationGrouping = z.infer<typeof conversationGroupingSchema>

/**
 * The preferences fall back to 'all' when this is absent; their other three fields must be given.
 */
export const readStateFilterSchema = z.enum(['all', 'unread', 'attention'])
export type ReadStateFilter = z.infer<typeof readStateFilterSchema>

/** How the user last arranged the conversation list. */
export const conversationLibraryPreferencesSchema = z.object({
  lastActivity: lastActivityFilterSchema,
  groupBy: conversationGroupingSchema,
  sort: conversationSortSchema,
  readState: readStateFilterSchema.default('all'),
})
export type ConversationLibraryPreferences = z.infer<typeof conversationLibraryPreferencesSchema>
