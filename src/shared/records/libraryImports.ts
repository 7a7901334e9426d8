import * as z from 'zod'
import { processorCapabilitySchema } from './library.ts'
import { countSchema, offsetDateTimeSchema, recordIdSchema } from './scalars.ts'

/** A file that an import does not take without the user's decision. */
const importExceptionSchema = z.object({
  exceptionId: recordIdSchema,
  kind: z.enum([
    'collision',
    'suspected-secret',
    'unsupported-special-file',
    'cloud-placeholder',
    'encrypted-document',
    'unreadable-source',
    'source-changing',
    'provider-unavailable',
    'extraction-failed',
    'reconciliation-required',
  ]),
  sourcePath: z.string().max(4000),
  destinationPath: z.string().max(4000).nullable(),
  detail: z.string().min(1).max(4000),
  /** The user may import the file all the same. */
  overrideAllowed: z.boolean(),
})
export type ImportException = z.infer<typeof importExceptionSchema>

/** What an import of a folder would do, measured before anything is copied. */
export const importInspectionSchema = z.object({
  inspectionId: recordIdSchema,
  sourcePath: z.string().min(1),
  sourceLabel: z.string().min(1),
  /** Everything found. */
  totalFiles: countSchema,
  totalBytes: countSchema,
  /** What the import would take. */
  includedFiles: countSchema,
  includedBytes: countSchema,
  /** Included files not yet in the library. */
  newLibraryFiles: countSchema,
  /** Markdown memory files among them. */
  memoryFiles: countSchema,
  newItemBytes: countSchema,
  requiredCopyBytes: countSchema,
  availableBytes: countSchema,
  sufficientSpace: z.boolean(),
  availableCapabilities: z.array(processorCapabilitySchema).max(20),
  duplicateFiles: countSchema,
  ignoredFiles: countSchema,
  /** Folders that look like memory folders. */
  detectedMemoryRoots: z.array(z.string()),
  exceptionCount: countSchema,
  exceptionSample: z.array(importExceptionSchema).max(50),
})
export type ImportInspection = z.infer<typeof importInspectionSchema>

export const libraryImportProgressSchema = z.object({
  batchId: recordIdSchema,
  phase: z.enum([
    'scanning',
    'preparing',
    'copying',
    'cataloging',
    'extracting',
    'analyzing',
    'paused',
    'completed',
    'cancelled',
    'failed',
    'undoing',
    'undone',
  ]),
  completedFiles: countSchema,
  totalFiles: countSchema,
  completedBytes: countSchema,
  totalBytes: countSchema,
  currentPath: z.string().nullable(),
  startedAt: offsetDateTimeSchema,
  updatedAt: offsetDateTimeSchema,
  etaSeconds: countSchema.nullish(),
  remainingExceptions: countSchema.optional(),
  detail: z.string().max(2000),
})
export type LibraryImportProgress = z.infer<typeof libraryImportProgressSchema>

export const libraryImportResultSchema = z.object({
  batchId: recordIdSchema,
  importedItems: countSchema,
  duplicateItems: countSchema,
  exceptionCount: countSchema,
  copiedBytes: countSchema,
  completedAt: offsetDateTimeSchema,
})
export type LibraryImportResult = z.infer<typeof libraryImportResultSchema>

export const importExceptionPageSchema = z.object({
  items: z.array(importExceptionSchema).max(50),
  total: countSchema,
  nextOffset: countSchema.nullable(),
})
export type ImportExceptionPage = z.infer<typeof importExceptionPageSchema>

/** One import as remembered. */
export const libraryImportBatchSchema = z.object({
  batchId: recordIdSchema,
  inspectionId: recordIdSchema,
  sourcePath: z.string().min(1).max(4000),
  sourceLabel: z.string().min(1).max(500),
  state: z.enum([
    'ready',
    'copying',
    'paused',
    'completed',
    'cancelled',
    'failed',
    'undone',
    'partially-undone',
  ]),
  createdAt: offsetDateTimeSchema,
  updatedAt: offsetDateTimeSchema,
  /** Null until the import has a result. */
  result: libraryImportResultSchema.nullable(),
  undoAvailable: z.boolean(),
})
export type LibraryImportBatch = z.infer<typeof libraryImportBatchSchema>
