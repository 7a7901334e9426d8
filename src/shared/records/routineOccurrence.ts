import * as z from 'zod'
import { checkReviewContinuationScope, reviewScopeChanged } from './reviewContinuation.ts'
import {
  demandKindSchema,
  dependencyWaitSchema,
  interruptionReasonSchema,
  maintenanceRefreshSchema,
  refreshDemandSchema,
  routineContinuationSchema,
  routineHistoryRangeSchema,
  routineOriginSchema,
  routineProgressSchema,
  routineSetupJobSchema,
  routineTriggerSchema,
  stepReceiptSchema,
} from './routineProgress.ts'
import { routineIdSchema, routineLocalContinuationSchema, routineStateSchema } from './routines.ts'
import { runProfileSchema, runtimeBindingSchema } from './runProfiles.ts'
import { countSchema, hexDigestSchema, offsetDateTimeSchema, recordIdSchema } from './scalars.ts'

const targetIdsSchema = z.array(recordIdSchema).max(100)

/** How a supervised retry differs from the attempt that failed. */
export const recoveryStrategySchema = z.enum([
  'resume',
  'split-batch',
  'isolate-target',
  'refresh-evidence',
  'repair-output',
  'rediscover-capabilities',
  // What the failed attempt changed is settled before anything else.
  'reconcile-effects',
])
export type RecoveryStrategy = z.infer<typeof recoveryStrategySchema>

/** The failed work of another run that a run tries again. */
const routineRetrySchema = z
  .object({
    sourceOccurrenceId: recordIdSchema,
    stepId: z.string().min(1).max(120),
    targetIds: targetIdsSchema,
    /** Try the whole scope again: the failed step had no targets. */
    discovery: z.boolean().optional(),
    automatic: z.boolean().default(false),
    supervision: z
      .object({
        workIds: z.array(z.string()).min(1).max(100),
        strategy: recoveryStrategySchema,
        scopeBound: z.literal(true).optional(),
      })
      .optional(),
    /** The number of an automatic attempt. */
    attempt: z.int().min(1).max(3).optional(),
  })
  .refine(
    ({ targetIds, discovery }) => targetIds.length > 0 || discovery,
    'A retry needs targets or an explicit discovery retry',
  )
export type RoutineRetry = z.infer<typeof routineRetrySchema>

/** Where a run stands between the queue and its end. */
const routineDispatchSchema = z.object({
  queuedAt: offsetDateTimeSchema,
  startedAt: offsetDateTimeSchema.nullable(),
  /** How many dispatches there were. */
  turn: countSchema,
  /** Admitted as memory maintenance that need not wait for an idle computer. */
  maintenance: z.literal('active').optional(),
  localContinuation: routineLocalContinuationSchema.optional(),
  dependencyWait: dependencyWaitSchema.optional(),
  demand: z
    .strictObject({
      kind: demandKindSchema,
      deadlineAt: offsetDateTimeSchema,
      expiresAt: offsetDateTimeSchema,
    })
    .optional(),
})
export type RoutineDispatch = z.infer<typeof routineDispatchSchema>

/** Where the batches of a weekly or monthly memory review stand. */
const reviewCheckpointSchema = z.object({
  occurrenceId: recordIdSchema,
  nextCursor: countSchema,
  /** The next review begins there already: a later retry must not set it back. */
  hasMovedCursor: z.boolean().optional(),
  connectorReads: countSchema.optional(),
  /** The run that asked for a recommendation to be checked again. */
  refreshId: recordIdSchema.optional(),
})

/** One run of one or more routines. */
export const routineOccurrenceSchema = z
  .object({
    schemaVersion: z.literal(1),
    occurrenceId: recordIdSchema,
    workspaceId: recordIdSchema,
    /** The first is the main routine. */
    routineIds: z.array(routineIdSchema).min(1).max(routineIdSchema.options.length),
    /** The version of each routine's definition at admission. */
    definitionVersions: z.partialRecord(routineIdSchema, z.int().min(1)),
    scheduledFor: offsetDateTimeSchema,
    trigger: routineTriggerSchema,
    origin: routineOriginSchema.default('normal'),
    setup: routineSetupJobSchema.nullable().default(null),
    historyRange: routineHistoryRangeSchema.nullable().default(null),
    state: routineStateSchema,
    startedAt: offsetDateTimeSchema.nullable(),
    completedAt: offsetDateTimeSchema.nullable(),
    stepReceipts: z.array(stepReceiptSchema).max(50),
    requestedProfile: runProfileSchema.nullable(),
    runtimeBinding: runtimeBindingSchema.optional(),
    effectiveProfile: runProfileSchema.nullable(),
    /** Why the effective profile differs from the requested one. */
    fallbackReason: z.string().max(500).nullable(),
    /** The standing authority at admission. */
    policyVersion: recordIdSchema,
    /** What the user is told to look at. */
    attention: z.enum(['none', 'decision', 'repair', 'partial', 'failure']),
    /** Empty: the routine's whole scope. */
    targetIds: targetIdsSchema.default([]),
    rebuild: z.boolean().optional(),
    maintenanceRefresh: maintenanceRefreshSchema.optional(),
    retry: routineRetrySchema.nullable().default(null),
    message: z.string().max(1000),
    demand: refreshDemandSchema.optional(),
    dispatch: routineDispatchSchema.optional(),
    /** The routine store's generation of the workspace; absent while 0. */
    generation: countSchema.optional(),
    /** The revisions of the routine's preference at admission. */
    admittedPreferenceRevision: countSchema.optional(),
    admittedAutomaticRevision: countSchema.optional(),
    interruptionReason: interruptionReasonSchema.optional(),
    reviewCheckpoints: z.partialRecord(routineIdSchema, reviewCheckpointSchema).optional(),
    progress: routineProgressSchema.optional(),
    continuation: routineContinuationSchema.optional(),
    /** The evidence that the run was admitted for. */
    sourceRevision: hexDigestSchema.optional(),
    sourceControls: z.object({ runProfile: runProfileSchema.nullable() }).optional(),
  })
  .refine(checkReviewContinuationScope, reviewScopeChanged)
export type RoutineOccurrence = z.infer<typeof routineOccurrenceSchema>
