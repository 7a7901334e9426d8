import * as z from 'zod'
import { proposedOperationSchema } from './maintenanceDecisions.ts'
import { hexDigestSchema, recordIdSchema } from './scalars.ts'

/** What a weekly or monthly review says of one memory document. */
export const memoryReviewJudgmentSchema = z.object({
  targetDocumentId: recordIdSchema,
  /** The revision that was reviewed. */
  targetRevision: hexDigestSchema,
  supportingDocumentIds: z.array(recordIdSchema).max(100).default([]),
  judgment: z.enum(['confirmed', 'contradicted', 'unresolved', 'no-evidence']),
  rationale: z.string().min(1).max(1000),
  findingFingerprint: hexDigestSchema.nullable(),
  recommendation: z.string().max(2000).nullable(),
  confidence: z.enum(['high', 'medium', 'low']),
  operations: z.array(proposedOperationSchema).max(50),
})
export type MemoryReviewJudgment = z.infer<typeof memoryReviewJudgmentSchema>

/**
 * The judgments of one batch, as saved for later turns. Saved proofs are found by the digest of this
 * record: a new field must be optional and without a default, or they would all be lost.
 */
export const memoryReviewBatchSchema = z.strictObject({
  /** Identity of the documents and their revisions. */
  batchId: hexDigestSchema,
  /** Identity of the AI access, the routine and the day. */
  contextHash: hexDigestSchema,
  /** Null when the judgments rest on the batch's own documents alone. */
  workspaceSnapshotHash: hexDigestSchema.nullable(),
  judgments: z.array(memoryReviewJudgmentSchema).min(1).max(10),
})
export type MemoryReviewBatch = z.infer<typeof memoryReviewBatchSchema>
