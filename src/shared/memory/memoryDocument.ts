import * as z from 'zod'
import {
  calendarDateSchema,
  countSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  recordIdSchema,
} from '../records/scalars.ts'

/** What a document is. Decides its default folder and which changes it allows. */
export const memoryKindSchema = z.enum([
  'instruction',
  'person',
  'project',
  'meeting',
  'journal',
  'note',
])
export type MemoryKind = z.infer<typeof memoryKindSchema>

/** What a document is about. An obligation is a task: only the task tools change it. */
export const memoryRecordRoleSchema = z.enum([
  'decision',
  'commitment',
  'obligation',
  'reference',
  'planning',
])
export type MemoryRecordRole = z.infer<typeof memoryRecordRoleSchema>

export const memoryLifecycleSchema = z.enum(['active', 'archived', 'generated', 'system'])
export type MemoryLifecycle = z.infer<typeof memoryLifecycleSchema>

/** Canonical documents are the memory proper; listings and search leave sources out. */
export const artifactRoleSchema = z.enum([
  'canonical',
  'source',
  'summary',
  'navigation',
  'template',
  'view-definition',
  'instruction',
])
export type ArtifactRole = z.infer<typeof artifactRoleSchema>

export const collectionColorSchema = z.enum([
  'gold',
  'teal',
  'ember',
  'blue',
  'violet',
  'sage',
  'slate',
  'rose',
  'cyan',
])
export type CollectionColor = z.infer<typeof collectionColorSchema>

export const memoryCollectionSchema = z.object({
  id: z
    .string()
    .min(1)
    .max(80)
    .regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/),
  label: z.string().trim().min(1).max(80),
  color: collectionColorSchema,
  /** The kind of a document that this collection places. */
  semanticRole: memoryKindSchema,
  /** Folders relative to the memory root. */
  paths: z.array(z.string().trim().min(1).max(500)).max(32),
  /** Documents of these kinds belong here wherever they lie. */
  matchKinds: z.array(memoryKindSchema).max(6),
  tags: z.array(z.string().trim().min(1).max(100)).max(32),
  order: z.int().min(0).max(10_000),
  system: z.boolean(),
})
export type MemoryCollection = z.infer<typeof memoryCollectionSchema>

/** The front matter of a document, as written by anybody: any keys, any values. */
export const frontmatterSchema = z.record(z.string(), z.unknown())
export type Frontmatter = z.infer<typeof frontmatterSchema>

export const frontmatterDiagnosticSchema = z.object({
  code: z.literal('invalid-frontmatter'),
  message: z.string().max(500),
  /** Counted within the front matter, from 1. */
  line: z.int().min(1).nullable(),
})
export type FrontmatterDiagnostic = z.infer<typeof frontmatterDiagnosticSchema>

const titleSchema = z.string().min(1).max(500)
const documentPathSchema = z.string().min(1)

export const memoryDocumentSchema = z.object({
  schemaVersion: z.literal(1),
  id: recordIdSchema,
  kind: memoryKindSchema,
  title: titleSchema,
  /** Relative to the memory root, with "/" between segments. */
  path: documentPathSchema,
  /** The digest of the whole file text. */
  revision: hexDigestSchema,
  frontmatter: frontmatterSchema,
  /** The text after the front matter. */
  markdown: z.string(),
  /** Wiki links of the text, then the related documents that the front matter names. */
  links: z.array(z.string()),
  createdAt: offsetDateTimeSchema.optional(),
  updatedAt: offsetDateTimeSchema.optional(),
})
export type MemoryDocument = z.infer<typeof memoryDocumentSchema>

/** What whole documents and those without their text have in common. */
export type DescribedDocument = Omit<MemoryDocument, 'markdown'>

const projectSummarySchema = z.object({
  status: z.string().max(240).optional(),
  nextStep: z.string().max(240).optional(),
})
export type ProjectSummary = z.infer<typeof projectSummarySchema>

export const memorySummarySchema = memoryDocumentSchema.omit({ markdown: true }).extend({
  preview: z.string().max(320),
  /** Projects only. */
  projectSummary: projectSummarySchema.optional(),
})
export type MemorySummary = z.infer<typeof memorySummarySchema>

/**
 * What the index holds of a document in place of its text: all that lists, ranks and links need of it.
 * Plain data that is the same after a trip through JSON.
 */
export const indexedDocumentSchema = memorySummarySchema.extend({
  /** Where the text after the front matter begins in the file's text. */
  bodyOffset: countSchema,
  /** Whether it records a decision. */
  isDecision: z.boolean(),
  /** Only where something is wrong with the front matter. */
  frontmatterProblems: z.array(frontmatterDiagnosticSchema).optional(),
})
export type IndexedDocument = z.infer<typeof indexedDocumentSchema>

const memoryRelationshipItemSchema = z.object({
  documentId: recordIdSchema,
  title: titleSchema,
  kind: memoryKindSchema,
  path: documentPathSchema,
  revision: hexDigestSchema,
  /** Outgoing: the source links to it. Backlink: it links to the source. */
  directions: z
    .array(z.enum(['outgoing', 'backlink']))
    .min(1)
    .max(2),
})
export type MemoryRelationshipItem = z.infer<typeof memoryRelationshipItemSchema>

/** One page of the documents related to a source document. */
export const memoryRelationshipsSchema = z.object({
  source: memoryRelationshipItemSchema.omit({ directions: true }),
  items: z.array(memoryRelationshipItemSchema).max(50),
  total: countSchema,
  nextOffset: countSchema.nullable(),
  unresolvedOutgoingCount: countSchema,
  unresolvedOutgoingLinks: z.array(z.string()).max(50),
})
export type MemoryRelationships = z.infer<typeof memoryRelationshipsSchema>

export const memorySearchQuerySchema = z.object({
  text: z.string().max(500).default(''),
  sort: z.enum(['relevance', 'suggested', 'recent']).optional(),
  contextText: z.string().max(500).optional(),
  excludeIds: z.array(recordIdSchema).max(50).optional(),
  /** An empty list of a filter lets everything pass. */
  kinds: z.array(memoryKindSchema).default([]),
  statuses: z.array(z.string()).default([]),
  tags: z.array(z.string()).default([]),
  personIds: z.array(recordIdSchema).default([]),
  projectIds: z.array(recordIdSchema).default([]),
  dateFrom: calendarDateSchema.optional(),
  dateTo: calendarDateSchema.optional(),
  limit: z.int().min(1).max(200).default(50),
})
/** A query with its defaults filled in. */
export type MemorySearchQuery = z.infer<typeof memorySearchQuerySchema>
/** A query as callers write it. */
export type MemorySearchRequest = z.input<typeof memorySearchQuerySchema>

export const memorySearchResultSchema = z.object({
  id: recordIdSchema,
  path: z.string(),
  title: z.string(),
  kind: memoryKindSchema,
  updatedAt: offsetDateTimeSchema.nullable(),
  score: z.number(),
  preview: z.string(),
  matchedFields: z.array(z.string()),
})
export type MemorySearchResult = z.infer<typeof memorySearchResultSchema>

/** What one change of memory did. */
export const memoryMutationSchema = z.object({
  schemaVersion: z.literal(1),
  mutationId: recordIdSchema,
  documentId: recordIdSchema,
  /** Null when the document did not exist before. */
  beforeRevision: hexDigestSchema.nullable(),
  /** Null when the document no longer exists at its path. */
  afterRevision: hexDigestSchema.nullable(),
  affectedPaths: z.array(z.string()),
  /** Null for a change that changed nothing. */
  undoToken: recordIdSchema.nullable(),
  occurredAt: offsetDateTimeSchema,
})
export type MemoryMutation = z.infer<typeof memoryMutationSchema>

const memoryRelativePathSchema = z
  .string()
  .trim()
  .min(1)
  .max(4000)
  .refine(
    (path) => !/^(?:[\\/]|[a-z]:[\\/])/i.test(path) && !path.split(/[\\/]/).includes('..'),
    'Canonical memory references require a workspace-relative path',
  )

/** A memory document shown as a card in a conversation. */
export const memoryArtifactReferenceSchema = z.object({
  artifactKind: z.literal('memory'),
  documentId: recordIdSchema,
  revision: hexDigestSchema,
  title: z.string().trim().min(1).max(1000),
  displayName: z.string().trim().min(1).max(1000),
  relativePath: memoryRelativePathSchema,
  operation: z.enum(['created', 'updated', 'shown']),
})
export type MemoryArtifactReference = z.infer<typeof memoryArtifactReferenceSchema>
