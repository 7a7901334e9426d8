import * as z from 'zod'
import { routineProblemSchema } from './routineProgress.ts'
import { routineIdSchema } from './routines.ts'
import { countSchema, offsetDateTimeSchema, utcDateTimeSchema } from './scalars.ts'

/** Why routines cannot save their work. */
const routineStorageReasonSchema = z.enum([
  'storage-busy',
  'storage-full',
  'storage-unavailable',
  'integrity',
])
export type RoutineStorageReason = z.infer<typeof routineStorageReasonSchema>

/** Whether routines can save their work. */
export const routineStorageStatusSchema = z.object({
  revision: countSchema,
  state: z.enum(['ready', 'recovering', 'blocked']),
  reason: routineStorageReasonSchema.nullable(),
  problem: routineProblemSchema.nullable(),
  nextCheckAt: utcDateTimeSchema.nullable(),
})
export type RoutineStorageStatus = z.infer<typeof routineStorageStatusSchema>

export const issueDismissalSchema = z.strictObject({
  issueId: z.string().min(1),
  occurrenceId: z.string().min(1),
  /** As the user saw it: an issue seen again since then stays. */
  lastSeenAt: offsetDateTimeSchema,
})
export type IssueDismissal = z.infer<typeof issueDismissalSchema>

/** A dismissal as the routine store keeps it: targets that fail later show the issue again. */
export const savedDismissalSchema = issueDismissalSchema.extend({
  workspaceId: z.string().min(1),
  /** Sorted. */
  targetIds: z.array(z.string()),
})
export type SavedDismissal = z.infer<typeof savedDismissalSchema>

/** Ends the notices of a failure that the user's settings have made pointless. */
export const issueRetirementSchema = z.strictObject({
  workspaceId: z.string().min(1),
  routineId: routineIdSchema,
  /** The AI access and the source with which the work failed. */
  scope: z.string(),
  stepId: z.string(),
  /** Null: the whole step. */
  targetId: z.string().nullable(),
  /** Failures seen later are shown again. */
  through: offsetDateTimeSchema,
})
export type IssueRetirement = z.infer<typeof issueRetirementSchema>

const pageTokenSchema = z.string().min(1).max(8000)

/** Asks what one run did, a page at a time. */
export const routineActivityQuerySchema = z.strictObject({
  occurrenceId: z.string().min(1),
  /** Absent: the first routine of the run. */
  routineId: routineIdSchema.optional(),
  stream: z.enum(['batches', 'changes', 'recovery']).default('batches'),
  cursor: pageTokenSchema.optional(),
})
export type RoutineActivityQuery = z.infer<typeof routineActivityQuerySchema>

export const routineActivityPageSchema = z.strictObject({
  /** The routines of the run, and the one that the page is about. */
  routines: z.array(routineIdSchema).max(routineIdSchema.options.length),
  routineId: routineIdSchema,
  hasRecovery: z.boolean(),
  counts: z.strictObject({ batches: countSchema, changes: countSchema, recovery: countSchema }),
  items: z
    .array(
      z.strictObject({
        id: z.string().min(1),
        title: z.string().min(1),
        detail: z.string(),
        occurredAt: z.string(),
        status: z.string(),
        /** The token that undoes it; null when it cannot be undone. */
        undo: pageTokenSchema.nullable(),
      }),
    )
    .max(20),
  nextCursor: pageTokenSchema.nullable(),
})
export type RoutineActivityPage = z.infer<typeof routineActivityPageSchema>
