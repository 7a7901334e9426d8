import * as z from 'zod'
import { routineOccurrenceSchema } from './routineOccurrence.ts'
import {
  type MaintenanceRefresh,
  maintenanceRefreshSchema,
  routineHistoryRangeSchema,
  routineIssueCodeSchema,
  routineOriginSchema,
  routineProblemSchema,
  routineProgressSchema,
  routineSetupJobSchema,
} from './routineProgress.ts'
import {
  isMemoryReview,
  type RoutineId,
  routineDefinitionSchema,
  routineIdSchema,
  routinePreferenceSchema,
  routineStateSchema,
} from './routines.ts'
import { countSchema, offsetDateTimeSchema, recordIdSchema } from './scalars.ts'
import { captureReceiptSchema } from './taskCapture.ts'

const routineCount = routineIdSchema.options.length

/** Asks for a run of one routine. */
export const routineRequestSchema = z
  .strictObject({
    routineId: routineIdSchema,
    origin: routineOriginSchema,
    /** Absent: now. */
    scheduledFor: offsetDateTimeSchema.optional(),
    /** Empty: the routine's own choice. */
    targetIds: z.array(recordIdSchema).max(100).default([]),
    /** Build the result anew instead of from saved results. */
    rebuild: z.boolean().default(false),
    maintenanceRefresh: maintenanceRefreshSchema.optional(),
    setup: routineSetupJobSchema.nullable().default(null),
    historyRange: routineHistoryRangeSchema.nullable().default(null),
  })
  .refine(isTargetedRefresh, {
    path: ['maintenanceRefresh'],
    message: 'Recommendation refresh requires targeted memory review',
  })
  .refine(({ origin, setup }) => origin !== 'setup' || setup, {
    path: ['setup'],
    message: 'Setup routine work requires setup metadata',
  })
  .refine(({ origin, setup }) => origin === 'setup' || !setup, {
    path: ['setup'],
    message: 'Only setup routine work may carry setup metadata',
  })
export type RoutineRequest = z.infer<typeof routineRequestSchema>

function isTargetedRefresh(request: {
  routineId: RoutineId
  origin: string
  targetIds: string[]
  maintenanceRefresh?: MaintenanceRefresh
}) {
  const refresh = request.maintenanceRefresh
  if (!refresh) return true
  const targets = new Set(request.targetIds)
  return (
    request.origin === (refresh.automatic ? 'normal' : 'manual') &&
    isMemoryReview(request.routineId) &&
    refresh.decisions.every(({ targetIds }) => targetIds.every((id) => targets.has(id)))
  )
}

export const routineHistoryClearResultSchema = z.object({
  /** Finished runs now hidden from the history. */
  clearedCount: countSchema,
})
export type RoutineHistoryClearResult = z.infer<typeof routineHistoryClearResultSchema>

export const routineTrackingResetResultSchema = z.object({
  /** Runs no longer tracked. */
  clearedCount: countSchema,
  /** Those of them that had not finished. */
  cancelledCount: countSchema,
  resetAt: offsetDateTimeSchema,
})
export type RoutineTrackingResetResult = z.infer<typeof routineTrackingResetResultSchema>

/** Empty lists and texts do not filter. */
export const routineHistoryQuerySchema = z.object({
  routineIds: z.array(routineIdSchema).max(routineCount).default([]),
  states: z.array(routineStateSchema).max(routineStateSchema.options.length).default([]),
  dateFrom: offsetDateTimeSchema.nullable().default(null),
  dateTo: offsetDateTimeSchema.nullable().default(null),
  text: z.string().max(500).default(''),
  cursor: z.string().max(1000).nullable().default(null),
  limit: z.int().min(1).max(500).default(25),
})
export type RoutineHistoryQuery = z.infer<typeof routineHistoryQuerySchema>

export const routineHistoryPageSchema = z.object({
  items: z.array(routineOccurrenceSchema).max(500),
  nextCursor: z.string().nullable(),
})
export type RoutineHistoryPage = z.infer<typeof routineHistoryPageSchema>

const idsSchema = z.array(recordIdSchema)
const timesByTargetSchema = z.record(z.string(), offsetDateTimeSchema)
/** A failure is retried by itself at most three times. */
const automaticAttemptsSchema = z.int().min(0).max(3)

/** What became of one failed target of an issue. */
const issueTargetRecoverySchema = z.object({
  attempts: automaticAttemptsSchema,
  automaticRetry: z.boolean().optional(),
  problem: routineProblemSchema.nullable().optional(),
  /** The runs in which the target failed. */
  occurrenceIds: idsSchema,
  /** The latest of them. */
  sourceOccurrenceId: recordIdSchema,
})
export type IssueTargetRecovery = z.infer<typeof issueTargetRecoverySchema>

/** A notice about one kind of failure of one routine, gathered from its runs. */
export const routineIssueSchema = z.object({
  dismissed: z.boolean().optional(),
  /**
   * `expired`: the briefing's date has passed. `retired`: recovery has dropped or replaced the work.
   * No retry can make up for either any more.
   */
  recoveryState: z.enum(['needed', 'expired', 'retired']).optional(),
  expiredTargetIds: idsSchema.optional(),
  targetLastSeenAt: timesByTargetSchema.optional(),
  targetFirstSeenAt: timesByTargetSchema.optional(),
  targetRecovery: z.record(z.string(), issueTargetRecoverySchema).optional(),
  /** Failures with equal ids are one issue. */
  id: z.string(),
  workspaceId: recordIdSchema,
  routineId: routineIdSchema,
  stepId: z.string(),
  /** The latest run in which it was seen. */
  occurrenceId: recordIdSchema,
  /** Without targets: the run in which it was seen first, which tells since when it lasts. */
  firstOccurrenceId: recordIdSchema.optional(),
  code: routineIssueCodeSchema,
  summary: z.string(),
  /** Failed targets that no later work completed. */
  targetIds: idsSchema,
  retryable: z.boolean(),
  firstSeenAt: offsetDateTimeSchema,
  lastSeenAt: offsetDateTimeSchema,
  occurrenceCount: z.int().min(1),
  /** An active run retries it. */
  recovering: z.boolean(),
  recoveryRunning: z.boolean().optional(),
  recoveringTargetIds: idsSchema.optional(),
  dismissedTargetIds: idsSchema.optional(),
  automaticRetryAt: offsetDateTimeSchema.nullable(),
  automaticRetryAttempts: automaticAttemptsSchema.optional(),
  captureReceipt: captureReceiptSchema.optional(),
  problem: routineProblemSchema.nullable().optional(),
})
export type RoutineIssue = z.infer<typeof routineIssueSchema>

const { checkpointAt: _, work, ...progressFields } = routineProgressSchema.shape

/** Tells the window how far a run has come. */
export const routineProgressEventSchema = z.object({
  work,
  occurrenceId: recordIdSchema,
  routineIds: z.array(routineIdSchema).min(1).max(routineCount),
  ...progressFields,
})
export type RoutineProgressEvent = z.infer<typeof routineProgressEventSchema>

/** The routines of a workspace as the Work screens show them. */
export const routineOverviewSchema = z.object({
  issues: z.array(routineIssueSchema).default([]),
  /** The latest finished run of each routine. */
  latestResults: z.array(routineOccurrenceSchema).max(routineCount),
  definitions: z.array(routineDefinitionSchema).length(routineCount),
  preferences: z.array(routinePreferenceSchema).length(routineCount),
  active: z.array(routineOccurrenceSchema),
  /** The next due time of every routine. */
  nextOccurrences: z.record(routineIdSchema, offsetDateTimeSchema),
  pendingDecisionCount: countSchema,
  /** The decisions could not be read, so their count says nothing. */
  decisionsUnavailable: z.boolean().optional(),
  blockedDecisionCount: countSchema.optional(),
  /** Issues that need the user; those of one incident count once. */
  attentionCount: countSchema,
  globallyPaused: z.boolean(),
  maintenancePaused: z.boolean(),
})
export type RoutineOverview = z.infer<typeof routineOverviewSchema>

/** Tells the window to read again what it shows of the routines. */
export const routineStateChangedSchema = z.strictObject({
  workspaceId: recordIdSchema,
  /** Revisions count within one stream. */
  streamId: z.uuid(),
  revision: countSchema,
})
export type RoutineStateChanged = z.infer<typeof routineStateChangedSchema>

/** Why a run is not running yet; of several reasons, the first one here. */
const routineWaitingReasonSchema = z.enum([
  'paused',
  'scheduled',
  'network',
  'idle',
  'recovery',
  'capacity',
  'queued',
])
export type RoutineWaitingReason = z.infer<typeof routineWaitingReasonSchema>

export const routineQueueViewSchema = z.object({
  running: z.array(routineOccurrenceSchema),
  /** In the order of dispatch. */
  queued: z.array(
    z.object({ occurrence: routineOccurrenceSchema, waitingReason: routineWaitingReasonSchema }),
  ),
  checkedAt: offsetDateTimeSchema,
})
export type RoutineQueueView = z.infer<typeof routineQueueViewSchema>
