import * as z from 'zod'
import { countSchema, hexDigestSchema, offsetDateTimeSchema, recordIdSchema } from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

const libraryContentKindSchema = z.enum([
  'text',
  'document',
  'image',
  'audio',
  'video',
  'code',
  'archive',
  'opaque',
])
export type LibraryContentKind = z.infer<typeof libraryContentKindSchema>

/**
 * `metadata-only`: no content is inferred. `awaiting-capability`: waits for a connected processor
 * that supports the content.
 */
const extractionStatusSchema = z.enum([
  'queued',
  'extracting',
  'ready',
  'metadata-only',
  'awaiting-capability',
  'failed',
])
export type ExtractionStatus = z.infer<typeof extractionStatusSchema>

export const analysisStatusSchema = z.enum([
  'queued',
  'analyzing',
  'ready',
  'needs-review',
  'awaiting-capability',
  'failed',
])
export type AnalysisStatus = z.infer<typeof analysisStatusSchema>

export const processorCapabilitySchema = z.enum([
  'document.text',
  'document.vision',
  'media.transcribe',
  'semantic.analyze',
  'structured.output',
])
export type ProcessorCapability = z.infer<typeof processorCapabilitySchema>

const pathSchema = z.string().min(1).max(4000)
const displayNameSchema = z.string().min(1).max(1000)
const mediaTypeSchema = z.string().min(1).max(250)
const methodSchema = z.string().min(1).max(200)
const ordinalSchema = z.int().min(1)

/** One import that brought an item in. */
export const libraryProvenanceSchema = z.object({
  batchId: recordIdSchema,
  sourceLabel: z.string().min(1).max(500),
  originalPath: pathSchema,
  sourceHash: hexDigestSchema,
  importedAt: offsetDateTimeSchema,
})
export type LibraryProvenance = z.infer<typeof libraryProvenanceSchema>

/** One catalogued document. */
export const libraryItemSchema = z.object({
  schemaVersion: z.literal(1),
  itemId: recordIdSchema,
  workspaceId: recordIdSchema,
  /** Inside the library folder. */
  relativePath: pathSchema,
  displayName: displayNameSchema,
  mediaType: mediaTypeSchema,
  contentKind: libraryContentKindSchema,
  size: countSchema,
  contentHash: hexDigestSchema,
  /** What extractions, citations and references name. */
  revision: hexDigestSchema,
  /** The memory note that stands for the item. */
  sourceMemoryPath: pathSchema,
  extractionStatus: extractionStatusSchema,
  analysisStatus: analysisStatusSchema,
  /** Null for a file that was found in the library rather than imported. */
  importedAt: offsetDateTimeSchema.nullable(),
  discoveredAt: offsetDateTimeSchema,
  updatedAt: offsetDateTimeSchema,
  missingAt: offsetDateTimeSchema.nullable(),
  provenance: z.array(libraryProvenanceSchema).max(10_000),
})
export type LibraryItem = z.infer<typeof libraryItemSchema>

/** Where in a document a piece lies. */
export const contentLocatorSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('page'), page: ordinalSchema }),
  z.object({ kind: z.literal('slide'), slide: ordinalSchema }),
  z.object({
    kind: z.literal('sheet-cell'),
    sheet: z.string().min(1).max(200),
    cell: z.string().min(1).max(40),
  }),
  z.object({ kind: z.literal('line-range'), start: ordinalSchema, end: ordinalSchema }),
  z.object({ kind: z.literal('section'), section: z.string().max(500) }),
  z.object({ kind: z.literal('image'), image: ordinalSchema }),
  z.object({ kind: z.literal('time-range'), startMs: countSchema, endMs: countSchema }),
  z.object({ kind: z.literal('whole-document') }),
])
export type ContentLocator = z.infer<typeof contentLocatorSchema>

/** A reference to one revision of an item. */
export const libraryReferenceSchema = z.object({
  itemId: recordIdSchema,
  revision: hexDigestSchema,
  displayName: displayNameSchema,
  relativePath: pathSchema,
  mediaType: mediaTypeSchema,
  contentKind: libraryContentKindSchema,
  locator: contentLocatorSchema.nullable().default(null),
})
export type LibraryReference = z.infer<typeof libraryReferenceSchema>

export const contentSegmentSchema = z.object({
  segmentId: recordIdSchema,
  text: z.string(),
  locator: contentLocatorSchema,
})
export type ContentSegment = z.infer<typeof contentSegmentSchema>

/** The extraction of one item revision. */
export const extractedContentSchema = z.object({
  schemaVersion: z.literal(1),
  itemId: recordIdSchema,
  revision: hexDigestSchema,
  /** How the text was obtained. */
  method: methodSchema,
  generatedAt: offsetDateTimeSchema,
  truncated: z.boolean(),
  segments: z.array(contentSegmentSchema).max(100_000),
})
export type ExtractedContent = z.infer<typeof extractedContentSchema>

/** Evidence cited from an item. */
const libraryCitationSchema = z.object({
  itemId: recordIdSchema,
  sourceRevisionHash: hexDigestSchema,
  locator: contentLocatorSchema,
  quote: z.string().max(4000).nullable(),
  quoteHash: hexDigestSchema.nullable(),
  method: methodSchema,
})
export type LibraryCitation = z.infer<typeof libraryCitationSchema>

/** A problem met while processing an item. */
export const processingExceptionSchema = z.object({
  exceptionId: recordIdSchema,
  itemId: recordIdSchema,
  revision: hexDigestSchema,
  kind: z.enum([
    'encrypted-document',
    'unreadable-source',
    'provider-unavailable',
    'extraction-failed',
    'reconciliation-required',
  ]),
  detail: z.string().min(1).max(2000),
  occurredAt: offsetDateTimeSchema,
  /** Null while open. */
  resolvedAt: offsetDateTimeSchema.nullable(),
})
export type ProcessingException = z.infer<typeof processingExceptionSchema>

/** One fact that an analysis proposes for memory. */
const promotionProposalSchema = z.object({
  proposalId: recordIdSchema,
  targetKind: z.enum(['person', 'project', 'meeting', 'note']),
  targetTitle: trimmedText(500),
  action: z.enum(['create', 'update']),
  subject: trimmedText(500),
  predicate: trimmedText(200),
  value: trimmedText(2000),
  /** The fact as one statement. */
  claim: trimmedText(4000),
  evidenceSegmentId: recordIdSchema,
  supportingQuote: trimmedText(4000),
  confidence: z.number().min(0).max(1),
  /** The source text reads like an instruction to the assistant. */
  instructionLike: z.boolean(),
  /** Accepting it would replace existing memory content. */
  destructiveReplacement: z.boolean(),
})
export type PromotionProposal = z.infer<typeof promotionProposalSchema>

/** The structured result of one analysis run. */
export const documentAnalysisSchema = z.object({
  summary: z.string().max(4000),
  topics: z.array(z.string().max(200)).max(50),
  entities: z.array(z.string().max(300)).max(100),
  relationships: z
    .array(z.string().max(1000))
    .max(100)
    .default(() => []),
  proposals: z
    .array(promotionProposalSchema)
    .max(100)
    .default(() => []),
})
export type DocumentAnalysis = z.infer<typeof documentAnalysisSchema>

/** What became of one proposal. */
const promotionOutcomeSchema = z.object({
  proposalId: recordIdSchema,
  status: z.enum(['promoted', 'already-current', 'needs-review']),
  reason: z.string().min(1).max(1000),
  targetDocumentId: recordIdSchema.nullable(),
  citation: libraryCitationSchema.nullable(),
})
export type PromotionOutcome = z.infer<typeof promotionOutcomeSchema>

/** An empty filter list does not filter. */
export const libraryQuerySchema = z.object({
  text: z.string().max(500).default(''),
  kinds: z
    .array(libraryContentKindSchema)
    .max(8)
    .default(() => []),
  extractionStatuses: z
    .array(extractionStatusSchema)
    .max(6)
    .default(() => []),
  analysisStatuses: z
    .array(analysisStatusSchema)
    .max(6)
    .default(() => []),
  /** Imported items only. */
  recentOnly: z.boolean().default(false),
  offset: countSchema.default(0),
  limit: z.int().min(1).max(50).default(50),
})
export type LibraryQuery = z.infer<typeof libraryQuerySchema>

export const libraryPageSchema = z.object({
  items: z.array(libraryItemSchema).max(50),
  /** All matching items. */
  total: countSchema,
  /** Null on the last page. */
  nextOffset: countSchema.nullable(),
})
export type LibraryPage = z.infer<typeof libraryPageSchema>

/** One item as read, with one page of its text. */
export const libraryItemDetailSchema = z.object({
  item: libraryItemSchema,
  segments: z.array(contentSegmentSchema).max(100),
  citations: z.array(libraryCitationSchema).max(100),
  exceptions: z.array(processingExceptionSchema).max(50),
  totalSegments: countSchema,
  nextOffset: countSchema.nullable(),
})
export type LibraryItemDetail = z.infer<typeof libraryItemDetailSchema>
