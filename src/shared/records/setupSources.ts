import * as z from 'zod'
import { countSchema, recordIdSchema } from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

export const mostSetupSources = 500

/** A source that the user chose for setup to learn from. */
export const setupSourceSelectionSchema = z.strictObject({
  id: recordIdSchema,
  kind: z.enum(['documents', 'memory', 'history', 'email']),
  label: z.string().max(500),
  providerId: z.string().max(100).nullable(),
  containerId: z.string().max(100).nullable(),
  status: z.enum(['selected', 'queued', 'processing', 'ready', 'needs-attention', 'excluded']),
  completed: countSchema,
  total: countSchema.nullable(),
  duplicates: countSchema,
  phase: z.string().max(100),
  problem: z.string().max(500).nullable(),
})
export type SetupSourceSelection = z.infer<typeof setupSourceSelectionSchema>

const containerNameSchema = z.string().min(1).max(100)
const conversationIdsSchema = z
  .array(z.string().min(1).max(500))
  .max(100, 'Tick or untick at most 100 conversations at a time.')

/** Which conversation histories of one import container to use. */
export const setupHistorySelectionSchema = z.strictObject({
  sourceId: containerNameSchema,
  containerId: containerNameSchema,
  all: z.boolean(),
  selected: conversationIdsSchema,
  excluded: conversationIdsSchema,
})
export type SetupHistorySelection = z.infer<typeof setupHistorySelectionSchema>

/** Looks for mail messages to add as sources. */
export const setupMessageSearchSchema = z.strictObject({
  accountId: z.string().min(1).max(1000),
  query: trimmedText(500),
})
export type SetupMessageSearch = z.infer<typeof setupMessageSearchSchema>

export const setupMessageSearchResultSchema = z.strictObject({
  items: z
    .array(
      z.strictObject({
        /** Adding the message names it; it stays valid for 15 minutes. */
        id: z.string().min(1),
        title: z.string().max(500),
        sender: z.string().max(500),
        sentAt: z.string(),
        excerpt: z.string().max(1000),
      }),
    )
    .max(20),
  /** Not all results were read. */
  limited: z.boolean(),
})
export type SetupMessageSearchResult = z.infer<typeof setupMessageSearchResultSchema>
