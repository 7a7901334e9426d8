import * as z from 'zod'
import { memoryMutationSchema } from '../../memory/memoryDocument.ts'
import { checkpointProofReferenceSchema } from '../../records/routineProgress.ts'
import { countSchema, hexDigestSchema } from '../../records/scalars.ts'
import { sha256Hex } from '../sha256Hex.ts'
import { effectIntentSchema, routineEffectSchema } from './workEffects.ts'

const nonEmptyText = z.string().min(1)
const owned = { workId: nonEmptyText, workspaceId: nonEmptyText, generation: countSchema }

/** Proves that a change of memory was found in the documents, by the scan that the basis names. */
export const effectReceiptSchema = z.object({
  ...owned,
  basis: hexDigestSchema,
  mutation: memoryMutationSchema,
})
export type EffectReceipt = z.infer<typeof effectReceiptSchema>

/** Where the search for receipts of a work's effects stands, as its checkpoint keeps it. */
export const receiptScanCursorSchema = z.object({
  basis: hexDigestSchema,
  /** The place of the current receipt among those that are searched. */
  receipt: countSchema,
  /** The earlier proof of that receipt that is searched instead. */
  reference: checkpointProofReferenceSchema.nullable(),
  stage: z.enum(['mutations', 'repairs', 'actions']),
  index: countSchema,
  repairMutation: countSchema,
  complete: z.boolean(),
})
export type ReceiptScanCursor = z.infer<typeof receiptScanCursorSchema>

type ReceiptKey = Pick<EffectReceipt, 'workId' | 'generation' | 'basis'> & { mutationId: string }

export function effectReceiptId({ workId, generation, basis, mutationId }: ReceiptKey) {
  return sha256Hex(JSON.stringify([workId, generation, basis, mutationId]))
}

/** Where the recovery of a work's effects stands, as its checkpoint keeps it. */
export const canonicalRecoveryPlanSchema = z.object({
  generation: countSchema,
  basis: hexDigestSchema,
  mode: z.enum(['retain', 'rollback']),
  phase: z.enum(['inspect', 'verify', 'confirm', 'undo', 'settle', 'complete']),
  /** The last effect that the current pass has handled. */
  cursor: countSchema,
  /** Undoing goes backwards: the effects below are still to do. */
  undoBefore: z.int().min(1),
  count: countSchema,
  selected: countSchema,
  applied: countSchema,
  rolled: countSchema,
  disposition: z.enum(['reconciled', 'rolled-back', 'superseded']),
  /** Of everything observed so far. */
  digest: hexDigestSchema,
  rollbackIds: z.array(z.string()).max(64),
  /** The undo that was prepared and is not proven yet. */
  pending: z
    .object({ sequence: z.int().min(1), attempt: z.int().min(1), mutationId: z.string() })
    .nullable(),
})
export type CanonicalRecoveryPlan = z.infer<typeof canonicalRecoveryPlanSchema>

/** What recovery knows of one document that a work has changed. */
const documentRecoverySchema = z.object({
  ...owned,
  basis: hexDigestSchema,
  kind: z.literal('document'),
  documentId: nonEmptyText,
  /** The work's first and last change of the document. */
  first: effectIntentSchema,
  last: effectIntentSchema,
  /** The last change that is found in the document. */
  boundary: effectIntentSchema.nullable(),
  count: z.int().min(1),
  before: z.boolean(),
  present: z.boolean(),
  committed: z.boolean(),
  chain: z.boolean(),
})

/** One attempt to undo one change. */
const rollbackRecoverySchema = z.object({
  ...owned,
  basis: hexDigestSchema,
  kind: z.literal('rollback'),
  sequence: z.int().min(1),
  attempt: z.int().min(1),
  originalMutationId: nonEmptyText,
  effect: routineEffectSchema,
  status: z.enum(['prepared', 'verified', 'no-effect']),
})

export const canonicalRecoveryRecordSchema = z.discriminatedUnion('kind', [
  documentRecoverySchema,
  rollbackRecoverySchema,
])
export type CanonicalRecoveryRecord = z.infer<typeof canonicalRecoveryRecordSchema>

type RecoveryKey = Pick<CanonicalRecoveryRecord, 'workId' | 'generation' | 'basis'> &
  (
    | { kind: 'document'; documentId: string }
    | { kind: 'rollback'; sequence: number; attempt: number }
  )

export function canonicalRecoveryId(record: RecoveryKey) {
  const { workId, generation, basis, kind } = record
  const subject = kind === 'document' ? record.documentId : [record.sequence, record.attempt]
  return sha256Hex(JSON.stringify([workId, generation, basis, kind, subject]))
}

/** The work whose effects are read, in the state in which the caller has read it. */
const reader = { workId: nonEmptyText, generation: countSchema, revision: countSchema }
const place = { after: countSchema.default(0), reverse: z.boolean().default(false) }

export const effectPageQuerySchema = z.object({
  ...reader,
  ...place,
  limit: z.int().min(1).max(128).default(64),
  /** Only this one. */
  mutationId: nonEmptyText.optional(),
})
export type EffectPageQuery = z.input<typeof effectPageQuerySchema>

export const effectReceiptQuerySchema = z.object({
  ...reader,
  basis: hexDigestSchema,
  mutationId: nonEmptyText,
})
export type EffectReceiptQuery = z.input<typeof effectReceiptQuerySchema>

export const effectPlanQuerySchema = z.object({
  ...reader,
  basis: hexDigestSchema,
  /** Absent: the work's own. */
  recordGeneration: countSchema.optional(),
  selector: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('document'), documentId: nonEmptyText }),
    z.object({ kind: z.literal('rollback'), sequence: z.int().min(1) }),
  ]),
})
export type EffectPlanQuery = z.input<typeof effectPlanQuerySchema>

export const rollbackPageQuerySchema = z.object({
  ...reader,
  ...place,
  limit: z.int().min(1).max(64).default(32),
})
export type RollbackPageQuery = z.input<typeof rollbackPageQuerySchema>
