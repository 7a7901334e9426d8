/*
 * Declares the channels that list, read, search and change memory documents. Each change answers
 * with the same mutation record. Patching, verifying, linking and trashing name the revision that
 * the caller last saw, while restoring and undoing take an undo token instead.
 */
import * as z from 'zod'
import {
  frontmatterSchema,
  memoryDocumentSchema,
  memoryKindSchema,
  memoryMutationSchema,
  memorySearchQuerySchema,
  memorySearchResultSchema,
  memorySummarySchema,
} from '../memory/memoryDocument.ts'
import { memoryValidationIssueSchema } from '../records/memoryRepository.ts'
import { countSchema } from '../records/scalars.ts'
import { nothing, request } from './channel.ts'

/**
 * At least one character, but not trimmed: a single space passes.
 */
const requiredText = z.string().min(1)
/**
 * Restoring and undoing ask for the same thing; only the channel tells them apart.
 */
const undoRequest = z.object({ undoToken: requiredText })

/**
 * `expectedRevision` is required, so a caller has to know the current document before changing it.
 * `memory.verify` wants exactly 64 characters, where the other changes take any text that isn't
 * empty. `markdown` is required in a patch even if only the frontmatter changes, and an empty
 * string is valid. `memory.list` without a kind passes too.
 */
export const memoryChannels = {
  'memory.list': request(
    z.object({ kind: memoryKindSchema.optional() }),
    z.array(memorySummarySchema),
  ),
  /** What Today says about all documents, without asking for them. */
  'memory.counts': request(
    nothing,
    z.object({
      activeProjects: countSchema,
      people: countSchema,
      meetings: countSchema,
      links: countSchema,
    }),
  ),
  'memory.read': request(z.object({ documentId: requiredText }), memoryDocumentSchema),
  'memory.search': request(memorySearchQuerySchema, z.array(memorySearchResultSchema)),
  'memory.create': request(
    z.object({
      kind: memoryKindSchema,
      title: requiredText,
      markdown: z.string(),
      frontmatter: frontmatterSchema.optional(),
      path: z.string().optional(),
    }),
    memoryMutationSchema,
  ),
  'memory.patch': request(
    z.object({
      documentId: requiredText,
      expectedRevision: requiredText,
      markdown: z.string(),
      frontmatter: frontmatterSchema.optional(),
      /** The text is added to the document instead of replacing it. */
      addendum: z.boolean().optional(),
    }),
    memoryMutationSchema,
  ),
  /** The user has reviewed the document and accepts it. */
  'memory.verify': request(
    z.object({ documentId: requiredText, expectedRevision: z.string().length(64) }),
    memoryMutationSchema,
  ),
  'memory.link': request(
    z.object({
      sourceId: requiredText,
      targetId: requiredText,
      /** Of the source. */
      expectedRevision: requiredText,
    }),
    memoryMutationSchema,
  ),
  'memory.trash': request(
    z.object({ documentId: requiredText, expectedRevision: requiredText }),
    memoryMutationSchema,
  ),
  /** Takes a document out of the trash. */
  'memory.restore': request(undoRequest, memoryMutationSchema),
  'memory.undo': request(undoRequest, memoryMutationSchema),
  'memory.validate': request(nothing, z.array(memoryValidationIssueSchema)),
}
