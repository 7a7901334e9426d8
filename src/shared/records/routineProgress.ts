import * as z from 'zod'
import { mailSourceFailureSchema, sourceFailureSchema } from '../errors/sourceFailure.ts'
import { memoryMutationSchema } from '../memory/memoryDocument.ts'
import type { RoutineId } from './routines.ts'
import {
  calendarDateSchema,
  countSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  recordIdSchema,
  utcDateTimeSchema,
} from './scalars.ts'
import { sourceAccessSchema, sourceDeferralSchema, sourceObservationSchema } from './sources.ts'
import { captureReceiptSchema } from './taskCapture.ts'
import { trimmedText } from './trimmedText.ts'

const manyIdsSchema = z.array(recordIdSchema).max(1000)
const nonEmptyText = z.string().min(1)

/** Named counts. */
const countsSchema = z.record(z.string().max(80), countSchema)

export const routineTriggerSchema = z.enum([
  'scheduled',
  // A missed due time, run later.
  'catch-up',
  'manual',
  'setup',
])
export type RoutineTrigger = z.infer<typeof routineTriggerSchema>

export const routineOriginSchema = z.enum(['normal', 'manual', 'retry', 'setup'])
export type RoutineOrigin = z.infer<typeof routineOriginSchema>

/** A span of past source data, refused with the given message unless it moves forward. */
export const historyRangeSchema = (message: string) =>
  z
    .strictObject({ from: offsetDateTimeSchema, through: offsetDateTimeSchema })
    .refine(({ from, through }) => Date.parse(from) < Date.parse(through), message)

/** What a run reads instead of the recent data. */
export const routineHistoryRangeSchema = historyRangeSchema(
  'Routine history range must move forward in time',
)
export type RoutineHistoryRange = z.infer<typeof routineHistoryRangeSchema>

export const setupPhaseSchema = z.enum(['current', 'recent', 'extended'])
export type SetupPhase = z.infer<typeof setupPhaseSchema>

/** The job of the setup journey that a run carries out. */
export const routineSetupJobSchema = z.strictObject({
  journeyId: recordIdSchema,
  phase: setupPhaseSchema,
  jobId: recordIdSchema,
  jobKind: z.string().min(1).max(80),
  sequence: z.int().min(0).max(100),
})
export type RoutineSetupJob = z.infer<typeof routineSetupJobSchema>

export const routineProblemCodeSchema = z.enum([
  'invalid-request',
  'invalid-output',
  'invalid-evidence',
  'unsafe-change',
  'ai-unavailable',
  'source-unavailable',
  'permission-blocked',
  'storage-busy',
  'storage-full',
  'storage-unavailable',
  'integrity',
  'capacity',
  'timeout',
  'run-limit',
  'repair-failed',
  'incomplete-coverage',
  'service-delayed',
  'interrupted',
  'unknown',
])
export type RoutineProblemCode = z.infer<typeof routineProblemCodeSchema>

export const routineProblemActionSchema = z.enum([
  'check-storage',
  'retry',
  'run-again',
  'ai-settings',
  'connector-settings',
  'authority-settings',
  'memory-health',
  'report-problem',
])
export type RoutineProblemAction = z.infer<typeof routineProblemActionSchema>

/** What the supervision of routines knows and does about a problem. */
const problemSupervisionSchema = z.object({
  incidentIds: z.array(z.string()).max(1000),
  status: z.enum(['recovering', 'cooldown', 'authorization', 'reconcile', 'escalated']),
  userActionRequired: z.boolean(),
  /** The user has seen the current escalation. */
  acknowledged: z.boolean().optional(),
  materialImpact: z.enum([
    'none',
    'authorization',
    'judgment',
    'integrity',
    'material-service-loss',
  ]),
})
export type ProblemSupervision = z.infer<typeof problemSupervisionSchema>

/** A failure in words that the user can act on. */
export const routineProblemSchema = z.object({
  /** The source read that failed. */
  sourceAccess: sourceAccessSchema.optional(),
  /** What could not be looked for at all. */
  sourceDiscovery: z.enum(['mail', 'calendar']).optional(),
  cause: sourceFailureSchema.optional(),
  deferredFrom: sourceDeferralSchema.optional(),
  retryNotBefore: utcDateTimeSchema.optional(),
  supervision: problemSupervisionSchema.optional(),
  /** The section of the connector settings that the action opens. */
  connectorSection: z.enum(['linkedin-messages', 'linkedin-content-pulse']).optional(),
  automaticRetry: z.boolean().optional(),
  automaticRetryTargetIds: manyIdsSchema.optional(),
  /** Failures by mailbox. */
  diagnostics: z.array(mailSourceFailureSchema).max(128).optional(),
  code: routineProblemCodeSchema,
  /** What happened. */
  summary: trimmedText(500),
  /** What was saved, and what the user can do. */
  resolution: trimmedText(500),
  action: routineProblemActionSchema,
})
export type RoutineProblem = z.infer<typeof routineProblemSchema>

const stepOutcomeSchema = z.enum([
  'completed',
  'skipped',
  'partial',
  'blocked',
  'failed',
  'cancelled',
])
export type StepOutcome = z.infer<typeof stepOutcomeSchema>

export const routineIssueCodeSchema = z.enum([
  'service-delayed',
  'review-output-invalid',
  'review-evidence-invalid',
  'review-operation-unsafe',
  'runtime-unavailable',
  'policy-blocked',
  'budget-reached',
  'repair-failed',
  'operation-failed',
  'review-sources-changed',
  'unknown',
])
export type RoutineIssueCode = z.infer<typeof routineIssueCodeSchema>

/** Whether a step's claimed results hold against the current sources. */
const stepVerificationSchema = z.object({
  workId: nonEmptyText,
  generation: countSchema,
  evidenceRevision: nonEmptyText,
  checkedAt: offsetDateTimeSchema,
  status: z.enum(['verified', 'needs-recovery', 'uncertain-effects', 'superseded']),
})
export type StepVerification = z.infer<typeof stepVerificationSchema>

const outputNameSchema = z.string().min(1).max(1000)

/** Names a saved proof; `pages` counts those of the chain that ends in it. */
export const checkpointProofReferenceSchema = z.strictObject({
  id: hexDigestSchema,
  pages: z.int().min(1),
})
export type CheckpointProofReference = z.infer<typeof checkpointProofReferenceSchema>

/** The outcome of one step of a run. */
export const stepReceiptSchema = z.object({
  sourceObservations: z.array(sourceObservationSchema).max(1000).optional(),
  /** Saved proofs of the step's memory review judgments. */
  reviewProofIds: z.array(hexDigestSchema).max(100).optional(),
  /** The saved proof of what earlier dispatches of this step produced. */
  priorProof: checkpointProofReferenceSchema.optional(),
  stepId: z.string().min(1).max(120),
  title: z.string().min(1).max(160),
  outcome: stepOutcomeSchema,
  summary: z.string().max(1000),
  startedAt: offsetDateTimeSchema,
  completedAt: offsetDateTimeSchema,
  repairReceiptIds: manyIdsSchema,
  actionReceiptIds: manyIdsSchema,
  outputReferences: z.array(outputNameSchema).max(100).optional(),
  /** The revision of each output, such as each briefing by its local date. */
  outputRevisions: z.record(outputNameSchema, outputNameSchema).optional(),
  verification: stepVerificationSchema.optional(),
  mutations: z.array(memoryMutationSchema).max(1000).optional(),
  decisionIds: manyIdsSchema.optional(),
  counts: countsSchema,
  failedTargetIds: manyIdsSchema.default([]),
  completedTargetIds: manyIdsSchema.default([]),
  issueCode: routineIssueCodeSchema.nullable().default(null),
  retryable: z.boolean().default(false),
  captureReceipt: captureReceiptSchema.optional(),
  problem: routineProblemSchema.nullable().optional(),
  /** The problem of each failed target. */
  targetProblems: z.record(recordIdSchema, routineProblemSchema).optional(),
  /** When each target's source was last observed. */
  targetObservedAt: z.record(recordIdSchema, offsetDateTimeSchema).optional(),
})
export type StepReceipt = z.infer<typeof stepReceiptSchema>

const routinePhaseSchema = z.enum([
  'queued',
  'waiting-for-network',
  'waiting-for-capacity',
  'waiting-for-idle',
  'collecting',
  'generating',
  'health',
  'reconciling',
  'reviewing',
  'purging',
  'persisting',
  'completed',
  'cancelled',
  'failed',
])
export type RoutinePhase = z.infer<typeof routinePhaseSchema>

export const workUnitSchema = z.enum([
  'accounts',
  'threads',
  'messages',
  'documents',
  'conversations',
  'results',
])
export type WorkUnit = z.infer<typeof workUnitSchema>

const workProgressSchema = z.object({
  healthResolution: z
    .object({ adjudicated: countSchema, repaired: countSchema, judgedHarmless: countSchema })
    .optional(),
  reviewedTotal: countSchema.optional(),
  reviewTargetTotal: countSchema.optional(),
  unit: workUnitSchema,
  completed: countSchema,
  /** Null while the total is still open. */
  total: countSchema.nullable(),
  /** Identity of the scope that the counts refer to. */
  scopeRevision: z.string().max(200),
  scopeLabel: z.string().max(300).optional(),
})
export type WorkProgress = z.infer<typeof workProgressSchema>

/** How far a run has come, as saved. */
export const routineProgressSchema = z.object({
  phase: routinePhaseSchema,
  completed: countSchema,
  total: countSchema,
  currentStep: z.string().max(160),
  message: z.string().max(500),
  work: workProgressSchema.optional(),
  checkpointAt: offsetDateTimeSchema,
})
export type RoutineProgress = z.infer<typeof routineProgressSchema>

/** A target that a continuation need not take up again. */
export const targetOutcomeSchema = z
  .object({
    evidenceRevision: hexDigestSchema.optional(),
    targetId: recordIdSchema,
    observedAt: offsetDateTimeSchema,
    outcome: z.enum(['completed', 'failed']),
    counts: countsSchema,
    problem: routineProblemSchema.nullable(),
  })
  .refine(
    ({ outcome, problem }) => (outcome === 'failed') === (problem !== null),
    'Only failed targets require a recovery problem',
  )
export type TargetOutcome = z.infer<typeof targetOutcomeSchema>

const revisionsByIdSchema = (message: string) =>
  z
    .record(recordIdSchema, hexDigestSchema)
    .refine((revisions) => Object.keys(revisions).length <= 1000, message)

/** What a run that yielded before its end carries into its next dispatch. */
export const routineContinuationSchema = z
  .object({
    sourceObservations: z.array(sourceObservationSchema).max(1000).optional(),
    /** The targets still to do. */
    targetIds: manyIdsSchema,
    completedTargetIds: manyIdsSchema.optional(),
    failedTargetIds: manyIdsSchema.optional(),
    outputRevisions: revisionsByIdSchema('Continuation output count exceeds its bound').optional(),
    sourceScopes: revisionsByIdSchema('Continuation source count exceeds its bound').optional(),
    diagnostics: z.array(mailSourceFailureSchema).max(128).optional(),
    targetOutcomes: z
      .array(targetOutcomeSchema)
      .max(1000)
      .refine(
        (outcomes) => new Set(outcomes.map(({ targetId }) => targetId)).size === outcomes.length,
        'Continuation targets must be unique',
      )
      .optional(),
    counts: countsSchema,
    /** The number of the dispatch that continues. */
    batch: z.int().min(1),
  })
  .refine(({ targetIds, targetOutcomes = [] }) => {
    const pending = new Set(targetIds)
    return !targetOutcomes.some(({ targetId }) => pending.has(targetId))
  }, 'Settled targets cannot remain pending in the same continuation')
export type RoutineContinuation = z.infer<typeof routineContinuationSchema>

/** The maintenance decisions whose recommendations a run checks again. */
export const maintenanceRefreshSchema = z.object({
  decisions: z
    .array(
      z.object({
        decisionId: recordIdSchema,
        /** The decision's revision when the check was asked for. */
        revision: hexDigestSchema,
        targetIds: z.array(recordIdSchema).min(1).max(100),
      }),
    )
    .min(1)
    .max(100),
  /** Started by the system rather than by the user. */
  automatic: z.boolean().default(false),
  admissionId: recordIdSchema.optional(),
})
export type MaintenanceRefresh = z.infer<typeof maintenanceRefreshSchema>

/** Why a running dispatch was stopped. */
export const interruptionReasonSchema = z.enum([
  'user-cancelled',
  'foreground-requested',
  'setup-paused',
  'scheduler-stopped',
  'runtime-cancelled',
])
export type InterruptionReason = z.infer<typeof interruptionReasonSchema>

/** The incident that must end before a run is dispatched. */
export const dependencyWaitSchema = z.strictObject({
  incidentId: recordIdSchema,
  reason: z.literal('recovery'),
  providerId: recordIdSchema.optional(),
})
export type DependencyWait = z.infer<typeof dependencyWaitSchema>

export const demandKindSchema = z.enum([
  // Calendar or mail results are stale.
  'freshness',
  // A briefing is needed for a meeting that starts soon.
  'deliverable',
])
export type DemandKind = z.infer<typeof demandKindSchema>

/** Why a run exists that no schedule asked for. */
export const refreshDemandSchema = z.strictObject({
  kind: demandKindSchema,
  requestedAt: utcDateTimeSchema,
  deadlineAt: utcDateTimeSchema,
  expiresAt: utcDateTimeSchema,
  /** Identity of the stale evidence, or of the meetings to brief. */
  evidenceRevision: hexDigestSchema,
  /** Identity of the accounts and targets concerned. */
  scopeRevision: hexDigestSchema,
  /** The routine preference's `updatedAt`: a changed preference voids the demand. */
  preferenceRevision: utcDateTimeSchema,
  calendarRange: z.strictObject({ from: calendarDateSchema, to: calendarDateSchema }).optional(),
})
export type RefreshDemand = z.infer<typeof refreshDemandSchema>

const minute = 60_000

/** From which age, in milliseconds, results are stale, and by which they must be fresh again. */
export const freshnessTargets = {
  'calendar-refresh': { soft: 10 * minute, material: 30 * minute },
  'email-triage': { soft: 15 * minute, material: 60 * minute },
} as const satisfies Partial<Record<RoutineId, { soft: number; material: number }>>
export type FreshnessRoutineId = keyof typeof freshnessTargets

export function isFreshnessRoutine(routineId: RoutineId): routineId is FreshnessRoutineId {
  return routineId in freshnessTargets
}

/** Whether results are stale; those of an unknown or future time always are. */
export function freshnessExpired(
  routineId: FreshnessRoutineId,
  observedAt: string | null | undefined,
  now: Date,
) {
  const age = now.getTime() - Date.parse(observedAt ?? '')
  return !(age >= 0 && age < freshnessTargets[routineId].soft)
}
