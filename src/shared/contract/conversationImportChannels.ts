/*
 * Declares which records the requests and the one event for importing conversations use; nothing
 * is imported here. Sources lead to containers and candidates, a candidate can be previewed and
 * applied by itself, and a selection is applied as a batch that is later cancelled or undone by
 * its id. Three small records at the top keep the arguments of related channels alike.
 */
import * as z from 'zod'
import {
  conversationImportSourceSchema,
  importApplyResultSchema,
  importBatchIdSchema,
  importCandidatePageSchema,
  importCandidateQuerySchema,
  importContainerListSchema,
  importedConversationIdSchema,
  importLocatorSchema,
  importPreviewResultSchema,
  importPreviewSchema,
  importProgressSchema,
  importReceiptSchema,
  importSelectionSchema,
  importSourceIdSchema,
  importUndoResultSchema,
} from '../records/conversationImports.ts'
import { cancelled, event, nothing, request, strictlyNothing } from './channel.ts'

/**
 * A plain object: keys that it doesn't list are dropped in parsing, not refused.
 */
const source = z.object({ sourceId: importSourceIdSchema })
/**
 * A conversation id is taken only together with its source; without `sourceId` the request is
 * refused.
 */
const candidate = source.extend({ externalConversationId: importedConversationIdSchema })
const batch = z.object({ batchId: importBatchIdSchema })

/**
 * The limits refuse and don't cut: an answer with 21 sources or 501 receipts fails its record, so
 * whoever answers has to keep within them.
 */
export const conversationImportChannels = {
  'runtime.conversationImports.sources': request(
    nothing,
    z.array(conversationImportSourceSchema).max(20),
  ),
  /** Asks the user for a bundle that this application exported; null when none was chosen. */
  'runtime.conversationImports.chooseTavExport': request(
    strictlyNothing,
    importContainerListSchema.nullable(),
  ),
  /** Asks the user for a ChatGPT data export; null when none was chosen. */
  'runtime.conversationImports.chooseExport': request(
    strictlyNothing,
    importContainerListSchema.nullable(),
  ),
  'runtime.conversationImports.resolveLocator': request(
    importLocatorSchema,
    importPreviewResultSchema,
  ),
  'runtime.conversationImports.containers': request(source, importContainerListSchema),
  /** Reads the source again. */
  'runtime.conversationImports.refresh': request(source, importContainerListSchema),
  'runtime.conversationImports.list': request(
    importCandidateQuerySchema,
    importCandidatePageSchema,
  ),
  'runtime.conversationImports.preview': request(candidate, importPreviewSchema),

  'runtime.conversationImports.apply': request(candidate, importApplyResultSchema),
  'runtime.conversationImports.applyBatch': request(importSelectionSchema, importReceiptSchema),
  'runtime.conversationImports.cancelBatch': request(batch, cancelled),
  'runtime.conversationImports.undoBatch': request(batch, importUndoResultSchema),
  'runtime.conversationImports.activity': request(nothing, z.array(importReceiptSchema).max(500)),
  'runtime.conversationImports.progress': event(importProgressSchema),
}
