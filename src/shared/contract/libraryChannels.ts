/*
 * Declares the channels of the library: finding, reading and moving its items, and importing files
 * into it. An import begins with an inspection under an id from the window; files can be added to
 * it by overrides, and `start` takes the same id. From then on the import is addressed by its
 * batch id, for cancelling, resuming, undoing and listing exceptions.
 */
import * as z from 'zod'
import {
  libraryItemDetailSchema,
  libraryItemSchema,
  libraryPageSchema,
  libraryQuerySchema,
  libraryReferenceSchema,
} from '../records/library.ts'
import {
  importExceptionPageSchema,
  importInspectionSchema,
  libraryImportBatchSchema,
  libraryImportProgressSchema,
  libraryImportResultSchema,
} from '../records/libraryImports.ts'
import { countSchema } from '../records/scalars.ts'
import { cancelled, chosenPath, event, nothing, opened, request, revealed } from './channel.ts'

/**
 * Item requests extend this record, so the id stays required in each of them.
 */
const item = z.object({ itemId: z.string().min(1) })
/**
 * Inspections, batches and exceptions share this rule: an id of 7 characters is refused, one of 8
 * passes.
 */
const importId = z.string().min(8).max(200)
/**
 * Not interchangeable with an inspection: the keys differ, so an `inspectionId` sent to cancel or
 * undo is refused for want of `batchId`.
 */
const batch = z.object({ batchId: importId })
/** The window chooses the id of an inspection. */
const inspection = z.object({ inspectionId: importId })

/**
 * Pages have defaults: `library.read` with only an `itemId` parses to offset 0 and limit 50. The
 * answer of `library.trash` can only say true, so a failure can't be told by `trashed: false`.
 */
export const libraryChannels = {
  'library.query': request(libraryQuerySchema, libraryPageSchema),
  /** Reads an item with one page of its text. */
  'library.read': request(
    item.extend({
      offset: countSchema.default(0),
      limit: z.int().min(1).max(100).default(50),
    }),
    libraryItemDetailSchema,
  ),
  'library.preview': request(
    item.extend({ expectedRevision: z.string().length(64).optional() }),
    libraryReferenceSchema,
  ),
  'library.thumbnail': request(item, z.object({ dataUrl: z.string().max(500_000).nullable() })),
  'library.open': request(item, opened),
  'library.reveal': request(item, revealed),
  'library.move': request(
    item.extend({ destination: z.string().min(1).max(4000) }),
    libraryItemSchema,
  ),
  'library.trash': request(item, z.object({ itemId: z.string(), trashed: z.literal(true) })),
  /** Reads and analyses the item again. */
  'library.retry': request(item, z.object({ queued: z.boolean() })),

  'library.chooseSource': request(nothing, chosenPath),
  /** Measures what an import would copy. */
  'library.import.inspect': request(
    inspection.extend({ path: z.string().min(1) }),
    importInspectionSchema,
  ),
  'library.import.start': request(inspection, libraryImportResultSchema),
  /** Takes a file along that the inspection set aside. */
  'library.import.override': request(
    inspection.extend({ exceptionId: importId }),
    importInspectionSchema,
  ),
  'library.import.latest': request(nothing, libraryImportBatchSchema.nullable()),
  'library.import.cancel': request(batch, cancelled),
  'library.import.resume': request(batch, libraryImportResultSchema),
  /** What the import set aside. */
  'library.import.exceptions': request(
    batch.extend({
      offset: countSchema.default(0),
      limit: z.int().min(1).max(50).default(50),
    }),
    importExceptionPageSchema,
  ),
  'library.import.undo': request(batch, libraryImportResultSchema),
  'library.import.progress': event(libraryImportProgressSchema),
}
