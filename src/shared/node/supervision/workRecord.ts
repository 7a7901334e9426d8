import * as z from 'zod'
import { routineIdSchema } from '../../records/routines.ts'
import { runtimeBindingSchema } from '../../records/runProfiles.ts'
import { countSchema, hexDigestSchema, utcDateTimeSchema } from '../../records/scalars.ts'
import { acquisitionScopesSchema } from './acquisitionScope.ts'
import { effectSummarySchema } from './workEffects.ts'

const nonEmptyText = z.string().min(1)

/** How often each AI plan was reserved, by the digest of the plan. */
export const aiPlanReservationsSchema = z.record(hexDigestSchema, z.int().min(1).max(2))

/** Saved progress and what recovery knows; other keys belong to whoever writes them. */
const checkpointSchema = z
  .record(z.string(), z.unknown())
  .refine(
    ({ acquisitionScopes }) => isAbsentOr(acquisitionScopesSchema, acquisitionScopes),
    'Admitted acquisition scope is invalid.',
  )
  .refine(
    ({ runtimeBinding }) => isAbsentOr(runtimeBindingSchema, runtimeBinding),
    'Admitted runtime identity is invalid.',
  )
  .refine(
    ({ inheritedAIPlans }) => isAbsentOr(aiPlanReservationsSchema, inheritedAIPlans),
    'Inherited AI plan reservations are invalid.',
  )

/** One routine of one run, or the recovery of one failed target, from its admission to its end. */
export const workRecordSchema = z.strictObject({
  id: nonEmptyText,
  workspaceId: nonEmptyText,
  routineId: routineIdSchema,
  /** The AI provider; `workspace` for work without one. */
  providerId: nonEmptyText,
  /** The external account that the work is bound to. */
  accountKey: z.string().nullable(),
  sourceScope: z.string(),
  /** Rises when the work is cancelled, superseded or restored: older turns can't write any more. */
  generation: countSchema,
  /** Rises with every saved change. */
  revision: countSchema,
  stage: z.enum(['acquisition', 'analysis', 'commit', 'verification']),
  checkpoint: checkpointSchema,
  /** What the work was admitted against, or has seen since. */
  expectedRevisions: z.record(z.string(), z.string()),
  /** The strongest effect that the work may have. */
  effect: z.enum(['read-only', 'reversible-local', 'external-mutation']),
  effectSummary: effectSummarySchema.default({ count: 0, unsettled: 0, undoable: 0 }),
  state: z.enum([
    'pending',
    'active',
    'waiting',
    // Its effects must be compared with the documents before it may go on.
    'reconcile',
    'complete',
    'cancelled',
    'superseded',
  ]),
  admittedAt: utcDateTimeSchema,
  settledAt: utcDateTimeSchema.nullable().default(null),
  /** Kept when old records are removed. */
  retentionPinned: z.boolean().default(false),
  nextEligibleAt: utcDateTimeSchema,
  deadlineAt: utcDateTimeSchema.nullable(),
})
export type WorkRecord = z.infer<typeof workRecordSchema>

/** Whether a work is neither ended nor held back until its effects are compared. */
export function canGoOn({ state }: Pick<WorkRecord, 'state'>) {
  return state === 'pending' || state === 'active' || state === 'waiting'
}

/** Whether a work will never go on. */
export function hasEnded({ state }: Pick<WorkRecord, 'state'>) {
  return state === 'complete' || state === 'cancelled' || state === 'superseded'
}

/** Whether a work has changed nothing yet: one that may only read, or one that hasn't begun to write. */
export function hasNoEffects({ state, effect, effectSummary }: WorkRecord) {
  return state !== 'reconcile' && effect !== 'external-mutation' && effectSummary.count === 0
}

/** Whether a completed work must be kept because something of it can still be undone. */
export function completionRetentionPin(work: WorkRecord) {
  const { expectedRevisions, effectSummary, checkpoint, retentionPinned } = work
  if (expectedRevisions.retentionOwner !== 'local-effects-1') return retentionPinned
  const { rollbackEffectIds } = checkpoint
  return (
    expectedRevisions.permanentRetention === '1' ||
    effectSummary.undoable > 0 ||
    (Array.isArray(rollbackEffectIds) && rollbackEffectIds.length > 0)
  )
}

function isAbsentOr(schema: z.ZodType, value: unknown) {
  return value === undefined || schema.safeParse(value).success
}
