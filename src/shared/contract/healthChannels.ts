/*
 * Declares the channels of the memory check: running it, looking through its findings, repairing
 * them and making exceptions. A finding is named by its fingerprint throughout, while a run, a
 * receipt and an exception each have an id of their own. Repairs answer with a receipt, and a
 * receipt's id is what undoing takes. The records only check shapes; the work is done elsewhere.
 */
import * as z from 'zod'
import { memoryDocumentSchema } from '../memory/memoryDocument.ts'
import {
  assertionFindingSchema,
  healthActivityEventSchema,
  healthExceptionSchema,
  healthFindingSchema,
  healthMaintenanceResultSchema,
  healthQueryPageSchema,
  healthQuerySchema,
  healthReportSchema,
  healthResolutionChoiceSchema,
  healthScanProgressSchema,
  repairReceiptSchema,
  repairReceiptSummarySchema,
} from '../records/memoryHealth.ts'
import { countSchema, utcDateTimeSchema } from '../records/scalars.ts'
import { trimmedText } from '../records/trimmedText.ts'
import { cancelled, event, nothing, request } from './channel.ts'

/**
 * Exactly 64 characters, or the request is refused before anything is looked up.
 */
const fingerprint = z.string().length(64)
/**
 * Required for a single finding, but `health.adjudicate` takes the partial form: `{}` passes there
 * and stands for all candidates.
 */
const finding = z.object({ fingerprint })
/**
 * Shared by the export and its preview, so that both offer the same formats.
 */
const exportRequest = z.object({ format: z.enum(['json', 'markdown']) })

/**
 * `health.current` may answer null, while `health.run` must answer with a report. The limits of
 * `health.activity` belong together: a request may ask for up to 500 events and the answer may
 * hold 500, so raising only the first would let a valid request get an answer that fails. Without
 * a limit, 200 is filled in.
 */
export const healthChannels = {
  'health.current': request(nothing, healthReportSchema.nullable()),
  'health.run': request(nothing, healthReportSchema),
  'health.cancel': request(z.object({ runId: z.string().min(1) }), cancelled),
  'health.progress': event(healthScanProgressSchema),

  'health.query': request(healthQuerySchema, healthQueryPageSchema),
  'health.finding': request(finding, healthFindingSchema),
  /** Reads a memory that the finding is about. */
  'health.subject': request(
    finding.extend({ path: z.string().min(1).max(2000) }),
    memoryDocumentSchema,
  ),

  /** A check, and all repairs that need no judgment. */
  'health.cleanup': request(nothing, healthMaintenanceResultSchema),
  'health.repair': request(finding, repairReceiptSchema),
  /** Repairs an ambiguous finding as the user chose. */
  'health.resolve': request(healthResolutionChoiceSchema, repairReceiptSchema),
  'health.repairs': request(nothing, z.array(repairReceiptSummarySchema).max(20)),
  'health.undoRepair': request(z.object({ receiptId: z.string().min(1) }), repairReceiptSchema),
  /** Has the AI judge one candidate, or all of them. */
  'health.adjudicate': request(finding.partial(), healthReportSchema),

  'health.exceptions': request(nothing, z.array(healthExceptionSchema)),
  'health.exception.create': request(
    z.object({
      ruleId: z.string().min(1).max(160),
      findingFingerprint: fingerprint.optional(),
      subjectPath: z.string().min(1).max(1000),
      target: z.string().max(1000).optional(),
      reason: trimmedText(1000, 3),
      expiresAt: utcDateTimeSchema.optional(),
    }),
    healthExceptionSchema,
  ),
  'health.exception.remove': request(
    z.object({ exceptionId: z.string().min(1) }),
    z.object({ removed: z.boolean() }),
  ),

  'health.export': request(
    exportRequest,
    z.object({ exported: z.boolean(), path: z.string().nullable() }),
  ),
  'health.exportPreview': request(
    exportRequest,
    z.object({
      content: z.string().max(16_000),
      /** Of the whole export. */
      totalBytes: countSchema,
      truncated: z.boolean(),
    }),
  ),
  /** What is doubtful in the memories that the assistant wrote. */
  'health.assertions': request(nothing, z.array(assertionFindingSchema)),
  'health.activity': request(
    z.object({ limit: z.int().min(1).max(500).default(200) }),
    z.array(healthActivityEventSchema).max(500),
  ),
}
