import * as z from 'zod'
import { ProductError } from '../../errors/ProductError.ts'
import {
  type CheckpointProofReference,
  type StepReceipt,
  stepReceiptSchema,
} from '../../records/routineProgress.ts'
import { countSchema, recordIdSchema } from '../../records/scalars.ts'
import { recordDigest } from './recordDigest.ts'
import type { WorkRecord } from './workRecord.ts'

/** The receipt of one finished dispatch of a step, saved for those that come after it. */
export const checkpointProofSchema = z.strictObject({
  workId: recordIdSchema,
  workspaceId: recordIdSchema,
  generation: countSchema,
  receipt: stepReceiptSchema,
})
export type CheckpointProof = z.infer<typeof checkpointProofSchema>

type ProvenWork = Pick<WorkRecord, 'id' | 'workspaceId' | 'generation'>

/** Whether a receipt leaves nothing to do, and so can be a proof. */
export function isCleanReceipt(receipt: StepReceipt) {
  const { outcome, failedTargetIds, issueCode, problem, retryable } = receipt
  return outcome === 'completed' && !failedTargetIds.length && !issueCode && !problem && !retryable
}

/** The receipt of a saved proof, which must be the one that was referred to. */
export function verifyCheckpointProof(
  proof: unknown,
  reference: CheckpointProofReference,
  work: ProvenWork,
  stepId: string,
): StepReceipt {
  const { data } = checkpointProofSchema.safeParse(proof)
  const isVerified =
    data !== undefined &&
    recordDigest(data) === reference.id &&
    isCleanReceipt(data.receipt) &&
    data.workId === work.id &&
    data.workspaceId === work.workspaceId &&
    data.generation <= work.generation &&
    data.receipt.stepId === stepId &&
    reference.pages === (data.receipt.priorProof?.pages ?? 0) + 1
  if (isVerified) return data.receipt
  throw new ProductError(
    'uncertain-outcome',
    'A saved routine checkpoint proof could not be verified.',
  )
}

/** What earlier dispatches of a step have done, the latest first; each is read when it is wanted. */
export async function* walkCheckpointProofs(
  reference: CheckpointProofReference | undefined,
  work: ProvenWork,
  stepId: string,
  read: (id: string) => Promise<unknown>,
) {
  let next = reference
  while (next) {
    const receipt = verifyCheckpointProof(await read(next.id), next, work, stepId)
    yield receipt
    next = receipt.priorProof
  }
}
