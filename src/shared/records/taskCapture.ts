import * as z from 'zod'
import { sourceFailureSchema } from '../errors/sourceFailure.ts'
import { countSchema, hexDigestSchema, offsetDateTimeSchema, recordIdSchema } from './scalars.ts'
import {
  sourceAccessFailureSchema,
  sourceAccessSchema,
  sourceGapSchema,
  sourceObservationSchema,
} from './sources.ts'
import { trimmedText } from './trimmedText.ts'

/** What the window shows of task capture. */
export const captureStatusSchema = z.strictObject({
  phase: z.enum(['idle', 'running', 'paused', 'blocked', 'failed']),
  /** The reading of earlier history. */
  backfill: z.enum(['pending', 'running', 'complete']),
  nextScheduledAt: offsetDateTimeSchema.nullable().optional(),
  lastAttemptedAt: offsetDateTimeSchema.nullable(),
  lastSucceededAt: offsetDateTimeSchema.nullable(),
  message: trimmedText(500, 0).nullable(),
})
export type CaptureStatus = z.infer<typeof captureStatusSchema>

/** Where one pass stands in a plan of several passes over the same evidence. */
const captureBatchSchema = z
  .strictObject({
    plan: hexDigestSchema,
    index: countSchema,
    total: z.int().min(2),
  })
  .refine(({ index, total }) => index < total)
export type CaptureBatch = z.infer<typeof captureBatchSchema>

export function captureBatchHasMore(batch: CaptureBatch) {
  return batch.index + 1 < batch.total
}

const placedTaskFields = {
  obligationId: recordIdSchema,
  revision: hexDigestSchema,
  fingerprint: hexDigestSchema,
}

/** What became of one proposal of a capture pass. */
const capturePlacementSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('accepted'), ...placedTaskFields }),
  // The source already belongs to a task.
  z.object({ kind: z.literal('existing'), ...placedTaskFields }),
  z.object({
    kind: z.literal('queued'),
    candidateId: recordIdSchema,
    fingerprint: hexDigestSchema,
  }),
  // The task of the source was dismissed or is gone.
  z.object({ kind: z.literal('suppressed'), fingerprint: hexDigestSchema }),
])
export type CapturePlacement = z.infer<typeof capturePlacementSchema>

/** The receipt of one capture pass: written once, never rewritten. */
export const captureReceiptSchema = z
  .strictObject({
    schemaVersion: z.literal(1),
    receiptId: recordIdSchema,
    /** Connector ids, `meeting-notes` or `transcripts`. */
    sources: z.array(trimmedText(200)).max(100),
    /** The pass read an explicit range of history. */
    historical: z.boolean(),
    startedAt: offsetDateTimeSchema,
    completedAt: offsetDateTimeSchema,
    durationMilliseconds: countSchema,
    observedReads: countSchema,
    proposed: countSchema,
    automaticallyAdded: countSchema,
    reviewQueued: countSchema,
    placements: z.array(capturePlacementSchema).max(500).optional(),
    batch: captureBatchSchema.optional(),
    outcome: z.enum(['succeeded', 'failed', 'deferred']),
    errorCode: trimmedText(200).nullable(),
    retryNotBefore: offsetDateTimeSchema.optional(),
    cause: sourceFailureSchema.optional(),
    sourceAccess: sourceAccessSchema.optional(),
    /** The dates whose evidence the pass captured. */
    sourceRange: z
      .strictObject({ from: offsetDateTimeSchema, through: offsetDateTimeSchema })
      .refine(({ from, through }) => Date.parse(from) <= Date.parse(through))
      .optional(),
    sourceFailures: z.array(sourceAccessFailureSchema).max(2000).optional(),
    /** Every source of the range was covered. */
    sourceCoverageComplete: z.boolean().optional(),
    /** Every item of the range was acquired. */
    sourceAcquisitionComplete: z.boolean().optional(),
    /** Messages whose bodies could not be read. */
    sourceGaps: z.array(sourceGapSchema).max(2000).optional(),
    /** Every acquired item was analysed. */
    sourceAnalysisComplete: z.boolean().optional(),
    /** Sources found readable for the first time. */
    sourceDiscoveries: z
      .array(
        z.strictObject({
          resource: z.enum(['mail', 'calendar']),
          observedAt: offsetDateTimeSchema,
        }),
      )
      .max(2)
      .refine(([first, second]) => !second || first?.resource !== second.resource)
      .optional(),
    sourceObservations: z.array(sourceObservationSchema).max(2000).optional(),
  })
  .refine(
    (receipt) => hasHonestCoverage(receipt),
    'Source coverage must have captured dates and cannot conceal unfinished sources.',
  )
export type CaptureReceipt = z.infer<typeof captureReceiptSchema>

interface CoverageClaims {
  outcome: 'succeeded' | 'failed' | 'deferred'
  batch?: CaptureBatch
  sourceRange?: object
  sourceFailures?: unknown[]
  sourceGaps?: unknown[]
  sourceDiscoveries?: unknown[]
  sourceCoverageComplete?: boolean
  sourceAcquisitionComplete?: boolean
  sourceAnalysisComplete?: boolean
}

function hasHonestCoverage(receipt: CoverageClaims) {
  const { batch, sourceCoverageComplete, sourceAcquisitionComplete, sourceAnalysisComplete } =
    receipt
  const failures = !!receipt.sourceFailures?.length
  const gaps = !!receipt.sourceGaps?.length
  const speaksOfSources =
    failures ||
    gaps ||
    !!receipt.sourceDiscoveries?.length ||
    !!batch ||
    sourceCoverageComplete !== undefined ||
    sourceAcquisitionComplete !== undefined ||
    sourceAnalysisComplete !== undefined
  if (speaksOfSources && !receipt.sourceRange) return false
  if (gaps && sourceCoverageComplete !== false) return false

  const succeeded = receipt.outcome === 'succeeded'
  const lastPass = !batch || !captureBatchHasMore(batch)
  if (sourceCoverageComplete && (failures || !lastPass)) return false
  if (sourceAcquisitionComplete && !(succeeded && !failures && lastPass)) return false
  return !sourceAnalysisComplete || (succeeded && lastPass)
}

/** Whether a routine step is a capture pass with further passes still to run. */
export function isUnfinishedCaptureStep(receipt: {
  stepId: string
  captureReceipt?: Pick<CaptureReceipt, 'batch'>
}) {
  const batch = receipt.captureReceipt?.batch
  return receipt.stepId === 'task-capture' && !!batch && captureBatchHasMore(batch)
}
