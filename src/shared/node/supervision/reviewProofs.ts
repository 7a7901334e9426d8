import * as z from 'zod'
import { ProductError } from '../../errors/ProductError.ts'
import { memoryReviewBatchSchema } from '../../records/memoryReviews.ts'
import { countSchema, hexDigestSchema, recordIdSchema } from '../../records/scalars.ts'
import { recordDigest } from './recordDigest.ts'
import { executionOwnerSchema } from './stageSnapshots.ts'
import { savedScope } from './workIdentity.ts'
import type { WorkRecord } from './workRecord.ts'

export const maximumReviewBytes = 5 * 1024 * 1024
const nonEmptyText = z.string().min(1)

/** A document on which a judgment rests, as it was read. */
const reviewSubjectSchema = z.object({
  documentId: recordIdSchema,
  path: z.string().min(1).max(1000),
  revision: hexDigestSchema,
})
export type ReviewSubject = z.infer<typeof reviewSubjectSchema>

/** The subjects of each judgment, by the document that it judges. */
const reviewSubjectsSchema = z
  .record(recordIdSchema, z.array(reviewSubjectSchema).max(100))
  .refine(
    (subjects) => Object.keys(subjects).length <= 10,
    'Review proof exceeds its subject bound.',
  )

const reviewCheckpointRequestSchema = z.strictObject({
  owner: executionOwnerSchema,
  batch: memoryReviewBatchSchema,
})

export const reviewProofRequestSchema = reviewCheckpointRequestSchema.extend({
  subjects: reviewSubjectsSchema.optional(),
})
export type ReviewProofRequest = z.infer<typeof reviewProofRequestSchema>

/** The evidence of one batch of memory review judgments. */
export const reviewProofSchema = z.strictObject({
  workId: nonEmptyText,
  workspaceId: nonEmptyText,
  generation: countSchema,
  scope: z.string(),
  batch: memoryReviewBatchSchema,
  subjects: reviewSubjectsSchema,
})
export type ReviewProof = z.infer<typeof reviewProofSchema>

/** Equal for works that saw the same sources through the same AI account. */
export function reviewProofScope(work: WorkRecord) {
  return JSON.stringify(savedScope(work))
}

/** A saved proof, which must be the one that was named, and of this work. */
export function verifyReviewProof(proof: unknown, id: string, work: WorkRecord): ReviewProof {
  const accepted = acceptReviewProof(proof, id)
  const isVerified =
    accepted !== undefined &&
    accepted.workId === work.id &&
    accepted.workspaceId === work.workspaceId &&
    accepted.generation <= work.generation &&
    accepted.scope === reviewProofScope(work)
  if (isVerified) return accepted
  throw new ProductError(
    'uncertain-outcome',
    'Saved review proof does not match its admitted work.',
  )
}

/** The review proof of an id; nothing when it is another one, or none. */
export function acceptReviewProof(proof: unknown, id: string) {
  const { data } = reviewProofSchema.safeParse(proof)
  const isAccepted =
    data !== undefined &&
    Buffer.byteLength(JSON.stringify(data)) <= maximumReviewBytes &&
    recordDigest(data) === id
  return isAccepted ? data : undefined
}
