import * as z from 'zod'
import { runProfileSchema } from './runProfiles.ts'
import {
  countSchema,
  hexDigestSchema,
  localTimeSchema,
  offsetDateTimeSchema,
  recordIdSchema,
} from './scalars.ts'

export const routineIdSchema = z.enum([
  'linkedin-content-pulse',
  'linkedin-messages',
  'memory-tidy-daily',
  'memory-reconcile-weekly',
  'memory-review-monthly',
  'task-capture',
  'daily-briefing',
  'email-triage',
  'calendar-refresh',
  'working-picture',
])
export type RoutineId = z.infer<typeof routineIdSchema>

/** The weekly and the monthly review judge chosen memory documents, and can go on later. */
export function isMemoryReview(routineId: RoutineId | undefined) {
  return routineId === 'memory-reconcile-weekly' || routineId === 'memory-review-monthly'
}

/** Whether a routine changes documents of the memory: each change is then written down with its work. */
export function changesMemory(routineId: RoutineId) {
  return (
    routineId.startsWith('memory-') ||
    routineId === 'task-capture' ||
    routineId === 'working-picture'
  )
}

/** The states of a run that has not ended yet; every other state is final. */
export const ActiveRoutineStates = [
  'queued',
  'waiting-for-network',
  'waiting-for-capacity',
  'waiting-for-idle',
  'running',
] as const

export const routineStateSchema = z.enum([
  ...ActiveRoutineStates,
  'completed',
  'partial',
  'blocked',
  'failed',
  'cancelled',
  'skipped',
])
export type RoutineState = z.infer<typeof routineStateSchema>

/** 1 is Monday, 7 is Sunday. */
const weekdaySchema = z.int().min(1).max(7)

const routineScheduleSchema = z.discriminatedUnion('frequency', [
  z.object({ frequency: z.literal('hourly'), minute: z.int().min(0).max(59) }),
  z.object({ frequency: z.literal('daily'), localTime: localTimeSchema }),
  z.object({ frequency: z.literal('weekdays'), localTime: localTimeSchema }),
  z.object({
    frequency: z.literal('weekly'),
    weekday: weekdaySchema,
    localTime: localTimeSchema,
  }),
  z.object({
    frequency: z.literal('monthly'),
    weekday: weekdaySchema,
    // Week 1 holds days 1 to 7, so only some months have a due day in week 5.
    weekOfMonth: z.int().min(1).max(5),
    localTime: localTimeSchema,
  }),
])
export type RoutineSchedule = z.infer<typeof routineScheduleSchema>

const reasoningTierSchema = z.enum(['low', 'medium', 'high', 'xhigh'])
export type ReasoningTier = z.infer<typeof reasoningTierSchema>

/** Which handler runs a routine; the three memory routines share one. */
export const routineHandlerKindSchema = z.enum([
  'linkedin-content-pulse',
  'linkedin-messages',
  'memory-maintenance',
  'task-capture',
  'daily-briefing',
  'email-triage',
  'calendar-refresh',
  'working-picture',
])
export type RoutineHandlerKind = z.infer<typeof routineHandlerKindSchema>

const runBudgetSchema = z.int().min(0).max(1000)

/** What one run of a routine may spend. */
const routineBudgetsSchema = z.object({
  maximumDurationMinutes: z.int().min(1).max(60),
  maximumTargets: runBudgetSchema,
  maximumConnectorReads: runBudgetSchema,
  maximumMemoryMutations: runBudgetSchema,
})
export type RoutineBudgets = z.infer<typeof routineBudgetsSchema>

/** One built-in routine. */
export const routineDefinitionSchema = z.object({
  schemaVersion: z.literal(1),
  id: routineIdSchema,
  version: z.int().min(1),
  handlerKind: routineHandlerKindSchema,
  /** `idle`: a scheduled run waits until the computer is idle. */
  executionPolicy: z.enum(['idle', 'capacity']),
  requiresNetwork: z.boolean(),
  title: z.string().min(1).max(120),
  summary: z.string().min(1).max(500),
  steps: z.array(z.string().min(1).max(120)).min(1).max(12),
  defaultSchedule: routineScheduleSchema,
  defaultReasoningTier: reasoningTierSchema,
  budgets: routineBudgetsSchema,
  requiredCapabilities: z.array(z.string().min(1).max(160)).max(20),
})
export type RoutineDefinition = z.infer<typeof routineDefinitionSchema>

/** The user's settings of one routine in one workspace. */
export const routinePreferenceSchema = z.object({
  schemaVersion: z.literal(1),
  workspaceId: recordIdSchema,
  routineId: routineIdSchema,
  enabled: z.boolean(),
  schedule: routineScheduleSchema,
  /** Null: the workspace's default AI profile. */
  runProfile: runProfileSchema.nullable(),
  catchUpOnStartup: z.boolean(),
  catchUpOnResume: z.boolean(),
  /** The routine may also run on demand when its results are stale. */
  adaptiveRefresh: z.boolean().default(true),
  /** No due time before this moment is looked for. */
  initializedAt: offsetDateTimeSchema,
  /** The workspace time zone that the schedule was last set up for. */
  scheduleTimezone: z.string().optional(),
  /** Serves as the preference's revision too. */
  updatedAt: offsetDateTimeSchema,
  /** Changes of `enabled` or `runProfile` so far; absent while 0. */
  controlRevision: countSchema.optional(),
  /** Changes of `runProfile` so far; absent while 0. */
  profileRevision: countSchema.optional(),
})
export type RoutinePreference = z.infer<typeof routinePreferenceSchema>

/** What the user may change of a preference. */
export const routinePreferencePatchSchema = z.strictObject({
  enabled: z.boolean().optional(),
  schedule: routineScheduleSchema.optional(),
  runProfile: runProfileSchema.nullable().optional(),
  catchUpOnStartup: z.boolean().optional(),
  catchUpOnResume: z.boolean().optional(),
  adaptiveRefresh: z.boolean().optional(),
})
export type RoutinePreferencePatch = z.infer<typeof routinePreferencePatchSchema>

/** A change for the routine store to apply. */
export const routinePreferenceChangeSchema = z.strictObject({
  /** Where to start when nothing is stored; its `updatedAt` becomes the time of the change. */
  defaults: routinePreferenceSchema,
  patch: routinePreferencePatchSchema.extend({
    initializedAt: offsetDateTimeSchema.optional(),
    scheduleTimezone: z.string().optional(),
  }),
  /** Without a profile of its own, the routine now has another AI. */
  hasNewDefault: z.boolean().optional(),
})
export type RoutinePreferenceChange = z.infer<typeof routinePreferenceChangeSchema>

/** The routines that can finish work from saved AI results, without the AI provider. */
export const localContinuationKindSchema = z.enum([
  'working-picture',
  'task-capture',
  'daily-briefing',
])
export type LocalContinuationKind = z.infer<typeof localContinuationKindSchema>

export const localContinuationHintSchema = z.strictObject({
  kind: localContinuationKindSchema,
  /** Identifies the saved work that the continuation resumes. */
  token: hexDigestSchema,
})
export type LocalContinuationHint = z.infer<typeof localContinuationHintSchema>

export const routineLocalContinuationSchema = localContinuationHintSchema.extend({
  /** The local turn found that the provider is needed after all. */
  needsProvider: z.boolean(),
})
export type RoutineLocalContinuation = z.infer<typeof routineLocalContinuationSchema>

/** The longest that a turn without the AI provider may take. */
export const localContinuationBudgetMs = 60_000

/** Whether a run's next turn only finishes saved work, without the network or the AI provider. */
export function isLocalOnlyContinuation(occurrence: {
  routineIds: readonly RoutineId[]
  dispatch?: { localContinuation?: RoutineLocalContinuation }
}) {
  const continuation = occurrence.dispatch?.localContinuation
  return (
    continuation?.needsProvider === false &&
    occurrence.routineIds.length === 1 &&
    occurrence.routineIds[0] === continuation.kind
  )
}
