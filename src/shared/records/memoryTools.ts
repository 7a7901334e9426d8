/*
 * Sets, for each memory or library tool, the shape its arguments must have, with the tool's name
 * as the key. Small schemas declared first are reused across the entries. Tools that change a
 * document by its id also take the revision they expect it to have, while restore and undo take
 * only a token. Omitted paging values are filled in by parsing: memory_related with just a
 * documentId yields direction both, offset 0 and limit 20.
 */
import * as z from 'zod'
import {
  frontmatterSchema,
  memoryKindSchema,
  memorySearchQuerySchema,
} from '../memory/memoryDocument.ts'
import { contentLocatorSchema, libraryQuerySchema } from './library.ts'
import { countSchema } from './scalars.ts'

/**
 * Refuses the empty string but does not trim, so a single space passes.
 */
const someText = z.string().min(1)
const oneDocument = z.object({ documentId: someText })
const oneChange = z.object({ undoToken: someText })
/**
 * Exactly 64 characters; only the length is checked here, not which characters they are.
 */
const revision = z.string().length(64)
/** Whether the user is shown the written document. */
const presentation = z.enum(['deliverable', 'background']).default('deliverable')

/** What the model may pass to each tool by which it works with memory and reads the library. */
export const memoryToolArguments = {
  memory_read: oneDocument,
  memory_show: oneDocument,
  memory_search: memorySearchQuerySchema,
  memory_related: oneDocument.extend({
    direction: z.enum(['both', 'outgoing', 'backlink']).default('both'),
    offset: z.int().min(0).max(100_000).default(0),
    limit: z.int().min(1).max(50).default(20),
  }),
  memory_create: z.object({
    presentation,
    kind: memoryKindSchema,
    title: someText,
    markdown: z.string(),
    frontmatter: frontmatterSchema.optional(),
    path: z.string().optional(),
  }),
  memory_patch: z.object({
    presentation,
    documentId: someText,
    expectedRevision: revision,
    markdown: z.string(),
    frontmatter: frontmatterSchema.optional(),
    addendum: z.boolean().optional(),
  }),
  memory_verify: z.object({
    documentId: someText,
    expectedRevision: revision,
    evidence: z.string().min(1).max(2000),
  }),
  memory_link: z.object({ sourceId: someText, targetId: someText, expectedRevision: revision }),
  memory_append: z.object({
    presentation,
    documentId: someText,
    content: z.string(),
    expectedRevision: revision,
  }),
  memory_move: z.object({
    documentId: someText,
    destination: someText,
    expectedRevision: revision,
  }),
  memory_trash: z.object({ documentId: someText, expectedRevision: revision }),
  memory_restore: oneChange,
  memory_undo: oneChange,
  memory_validate: z.object({}),
  library_search: libraryQuerySchema,
  library_read: z.object({
    itemId: someText,
    offset: countSchema.default(0),
    limit: z.int().min(1).max(100).default(50),
  }),
  library_show: z.object({
    itemId: someText,
    locator: contentLocatorSchema.nullable().default(null),
  }),
}
/**
 * Derived from the keys above, so adding or renaming an entry changes this union as well.
 */
export type MemoryToolName = keyof typeof memoryToolArguments
