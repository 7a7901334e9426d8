import * as z from 'zod'
import { checkpointProofReferenceSchema } from '../../records/routineProgress.ts'
import { runProfileSchema } from '../../records/runProfiles.ts'
import { hexDigestSchema, offsetDateTimeSchema } from '../../records/scalars.ts'
import { captureReceiptSchema } from '../../records/taskCapture.ts'

/** A source whose content was taken in, and the revision of that content. */
export const sourceRevisionSchema = z.strictObject({
  source: hexDigestSchema,
  revision: hexDigestSchema,
})
export type SourceRevision = z.infer<typeof sourceRevisionSchema>

/** The result of a task capture pass, saved before its tasks are placed. */
export const capturePublicationSchema = z.strictObject({
  kind: z.literal('task-capture'),
  /** The dates of the evidence. */
  from: offsetDateTimeSchema,
  through: offsetDateTimeSchema,
  /** The pass belongs to the setup journey. */
  setup: z.boolean(),
  savedEvidenceOnly: z.boolean(),
  sourceRevisions: z.array(sourceRevisionSchema).max(2000),
  receipt: captureReceiptSchema.refine(
    ({ outcome, errorCode }) => outcome === 'succeeded' && errorCode === null,
  ),
  effectiveProfile: runProfileSchema.nullable(),
  fallbackReason: z.string().max(2000).nullable(),
  recoveryKey: hexDigestSchema.nullable(),
  acquisitionKey: hexDigestSchema.optional(),
})
export type CapturePublication = z.infer<typeof capturePublicationSchema>

/** Where a work stands in a capture of several passes, by digests of what it has saved. */
export const captureBatchCheckpointSchema = z.strictObject({
  publication: hexDigestSchema,
  receipt: hexDigestSchema,
  proof: checkpointProofReferenceSchema,
})
export type CaptureBatchCheckpoint = z.infer<typeof captureBatchCheckpointSchema>
