import * as z from 'zod'
import { communicationStyleSchema } from './communication.ts'
import {
  historyRangeSchema,
  routineProblemSchema,
  setupPhaseSchema,
  workUnitSchema,
} from './routineProgress.ts'
import {
  agentDisplayNameSchema,
  calendarDateSchema,
  countSchema,
  offsetDateTimeSchema,
  recordIdSchema,
} from './scalars.ts'
import { mostSetupSources } from './setupSources.ts'
import { obligationSourceSchema } from './tasks.ts'
import { timezonePreferenceSchema } from './timezones.ts'

const setupLifecycleSchema = z.enum(['not-started', 'active', 'paused', 'ready', 'completed'])
export type SetupLifecycle = z.infer<typeof setupLifecycleSchema>

/** The setup screens, in order. */
export const setupStepSchema = z.enum(['you', 'sources', 'working-picture', 'your-day'])
export type SetupStep = z.infer<typeof setupStepSchema>

/** How many days of history setup reads. */
export const setupHistoryWindowSchema = z.literal([0, 30, 90])
export type SetupHistoryWindow = z.infer<typeof setupHistoryWindowSchema>

/** Sums up a set of jobs. */
const setupCollectionStatusSchema = z.enum([
  'not-started',
  'queued',
  'running',
  'needs-attention',
  'completed',
  'cancelled',
])
export type SetupCollectionStatus = z.infer<typeof setupCollectionStatusSchema>

const setupJobStateSchema = z.enum([
  'pending',
  'queued',
  'running',
  'completed',
  'needs-attention',
  'cancelled',
  'skipped',
])
export type SetupJobState = z.infer<typeof setupJobStateSchema>

const setupStartPhaseSchema = z.enum([
  'queued',
  'checking-runtime',
  'preparing-picture',
  'starting-sources',
  'queueing-review',
  'needs-attention',
])
export type SetupStartPhase = z.infer<typeof setupStartPhaseSchema>

/** The past that a job reads. */
const setupHistoryRangeSchema = historyRangeSchema('Setup history range must move forward in time')
export type SetupHistoryRange = z.infer<typeof setupHistoryRangeSchema>

export const setupJobKindSchema = z.enum([
  'calendar-current',
  'briefing-current',
  'working-picture',
  'email-recent',
  'commitments-recent',
  'calendar-history-30',
  'calendar-history-60',
  'calendar-history-90',
  'email-history-30',
  'email-history-60',
  'email-history-90',
  'commitments-history-30',
  'commitments-history-60',
  'commitments-history-90',
  // The imports run nothing: they record a finished batch.
  'library-import',
  'conversation-import',
])
export type SetupJobKind = z.infer<typeof setupJobKindSchema>

const jobCountSchema = z.int().min(0).max(1_000_000)

const setupJobProgressSchema = z.strictObject({
  reviewedTotal: countSchema.optional(),
  reviewTargetTotal: countSchema.optional(),
  completed: jobCountSchema,
  total: jobCountSchema,
  /** The total is not known yet. */
  indeterminate: z.boolean(),
  phase: z.string().max(100).optional(),
  unit: workUnitSchema.optional(),
  message: z.string().max(1000).optional(),
  scopeRevision: z.string().max(200).optional(),
  scopeLabel: z.string().max(300).optional(),
  checkpointAt: offsetDateTimeSchema.optional(),
})
export type SetupJobProgress = z.infer<typeof setupJobProgressSchema>

const setupJobSchema = z.strictObject({
  jobId: recordIdSchema,
  kind: setupJobKindSchema,
  phase: setupPhaseSchema,
  /** Jobs start in this order. */
  sequence: z.int().min(0).max(100),
  routineOccurrenceId: recordIdSchema.nullable(),
  importBatchId: recordIdSchema.nullable(),
  state: setupJobStateSchema,
  historyRange: setupHistoryRangeSchema.nullable(),
  progress: setupJobProgressSchema,
  problem: routineProblemSchema.nullable(),
  createdAt: offsetDateTimeSchema,
  updatedAt: offsetDateTimeSchema,
})
export type SetupJob = z.infer<typeof setupJobSchema>

const nonEmptyText = z.string().min(1)

/** The first useful thing that setup can show. */
const setupFirstResultSchema = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('working-picture'),
    noteId: recordIdSchema,
    localDate: calendarDateSchema,
    revision: nonEmptyText,
  }),
  z.strictObject({
    kind: z.literal('briefing'),
    localDate: calendarDateSchema,
    revision: recordIdSchema,
  }),
  z.strictObject({ kind: z.literal('task-review'), occurrenceId: recordIdSchema }),
  z.strictObject({ kind: z.literal('email-triage'), occurrenceId: recordIdSchema }),
  z.strictObject({ kind: z.literal('library-import'), batchId: recordIdSchema }),
  z.strictObject({ kind: z.literal('conversation-import'), batchId: recordIdSchema }),
])
export type SetupFirstResult = z.infer<typeof setupFirstResultSchema>

const setupTaskReferenceSchema = z.strictObject({
  kind: z.enum(['task', 'suggestion']),
  id: recordIdSchema,
  revision: z.string().min(1).max(200),
})
export type SetupTaskReference = z.infer<typeof setupTaskReferenceSchema>

const taskReferencesSchema = z.array(setupTaskReferenceSchema).max(5)

/** A task that setup found, as its last screen shows it. */
export const setupTaskItemSchema = z.strictObject({
  reference: setupTaskReferenceSchema,
  text: z.string().min(1).max(500),
  sources: z.array(obligationSourceSchema),
})
export type SetupTaskItem = z.infer<typeof setupTaskItemSchema>

const setupTaskPreparationSchema = z.strictObject({
  status: z.enum(['waiting', 'ready', 'empty', 'not-required', 'needs-attention']),
  references: taskReferencesSchema,
  problem: routineProblemSchema.nullable(),
})
export type SetupTaskPreparation = z.infer<typeof setupTaskPreparationSchema>

/** The user's request to start learning, while it is prepared. */
const setupStartRequestSchema = z.strictObject({
  id: recordIdSchema,
  phase: setupStartPhaseSchema,
  problem: routineProblemSchema.nullable(),
  jobsPlanned: z.boolean().optional(),
})
export type SetupStartRequest = z.infer<typeof setupStartRequestSchema>

/** The prepared working day; opening it with this token completes setup. */
const setupHandoffSchema = z.strictObject({
  token: recordIdSchema,
  /** Of the priorities note. */
  revision: nonEmptyText,
  localDate: calendarDateSchema,
  sourceRevision: z.string().optional(),
  taskReferences: taskReferencesSchema.default([]),
})
export type SetupHandoff = z.infer<typeof setupHandoffSchema>

const historyDaysSchema = z.int().min(0).max(180)

/** The first-run path of a workspace. */
export const setupJourneySchema = z.strictObject({
  schemaVersion: z.literal(1),
  workspaceId: recordIdSchema,
  journeyId: recordIdSchema,
  /** The workspace was opened rather than created. */
  existingWorkspace: z.boolean().default(false),
  lifecycle: setupLifecycleSchema,
  currentStep: setupStepSchema,
  /** When learning first started; spans of history count back from it. */
  initialAnchor: offsetDateTimeSchema.nullable(),
  /** The user set setup aside. */
  dismissedAt: offsetDateTimeSchema.nullable(),
  todayReminderDismissedAt: offsetDateTimeSchema.nullable().default(null),
  reviewPausedAt: offsetDateTimeSchema.nullable().default(null),
  /** No setup work runs any more since the pause. */
  reviewPauseSettled: z.boolean().default(false),
  /** Setup was completed. */
  acknowledgedAt: offsetDateTimeSchema.nullable(),
  firstValueOpenedAt: offsetDateTimeSchema.nullable().optional(),
  completedHandoffToken: recordIdSchema.nullable().optional(),
  sourceSelectionIds: z.array(recordIdSchema).max(mostSetupSources).default([]),
  partialCoverageAccepted: z.boolean().default(false),
  /** The priorities must be prepared again once the evidence has settled. */
  workingPictureRefreshPending: z.boolean().default(false),
  startRequest: setupStartRequestSchema.nullable().default(null),
  preparationDeadline: offsetDateTimeSchema.nullable().default(null),
  taskPreparation: setupTaskPreparationSchema.default(
    (): SetupTaskPreparation => ({
      status: 'waiting',
      references: [],
      problem: null,
    }),
  ),
  handoff: setupHandoffSchema.nullable().default(null),
  historyWindowDays: setupHistoryWindowSchema,
  recentStatus: setupCollectionStatusSchema,
  extendedStatus: setupCollectionStatusSchema,
  jobs: z.array(setupJobSchema).max(20),
  firstResult: setupFirstResultSchema.nullable(),
  /** What setup has looked at. */
  checked: z.strictObject({
    accountCount: z.int().min(0).max(10),
    calendarDays: z.int().min(0).max(8),
    emailDays: historyDaysSchema,
    commitmentDays: historyDaysSchema,
    importedItems: jobCountSchema,
  }),
  createdAt: offsetDateTimeSchema,
  updatedAt: offsetDateTimeSchema,
})
export type SetupJourney = z.infer<typeof setupJourneySchema>

/** Learning has started, and the user has neither set setup aside nor finished it. */
export function isSetupJourneyOpen({
  initialAnchor,
  dismissedAt,
  lifecycle,
}: Pick<SetupJourney, 'initialAnchor' | 'dismissedAt' | 'lifecycle'>) {
  return !!initialAnchor && !dismissedAt && (lifecycle === 'active' || lifecycle === 'ready')
}

/** What the first screen keeps while no workspace exists. */
export const setupDraftSchema = z.strictObject({
  executiveName: z.string().max(200),
  responsibilities: z.string().max(12_000),
  tavrinName: z.string().max(200),
  communication: communicationStyleSchema,
  timezone: z.string().max(100),
  workspacePath: z.string().max(4000),
})
export type SetupDraft = z.infer<typeof setupDraftSchema>

/** With what a workspace is created. */
export const onboardingIdentitySchema = z.object({
  executiveName: z.string().min(1).max(200),
  tavrinName: agentDisplayNameSchema,
  timezone: timezonePreferenceSchema,
  communication: communicationStyleSchema,
  /** Whether a cloud service keeps the folder in step. */
  storageClassification: z.enum(['local', 'materialized-cloud']),
})
export type OnboardingIdentity = z.infer<typeof onboardingIdentitySchema>

/** What the window learns of a folder chosen as workspace. */
export const workspaceInspectionSchema = z.object({
  path: z.string(),
  exists: z.boolean(),
  empty: z.boolean(),
  fileCount: countSchema,
  markdownCount: countSchema,
  hasManifest: z.boolean(),
  hasClaudeInstructions: z.boolean(),
  /** The memory folders that a workspace here would use, by folder key. */
  likelyFolders: z.record(z.string(), z.string().nullable()),
  /** Why the folder cannot become a workspace. */
  conflicts: z.array(z.string()),
})
export type WorkspaceInspection = z.infer<typeof workspaceInspectionSchema>
