import * as z from 'zod'
import type { Frontmatter } from '../memory/memoryDocument.ts'
import {
  calendarDateSchema,
  countSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  recordIdSchema,
} from './scalars.ts'
import { obligationDueSchema } from './tasks.ts'
import { trimmedText } from './trimmedText.ts'

export const decisionDispositionSchema = z.enum([
  'pending',
  'accepted',
  'leave-as-is',
  'deferred',
  'resolved-elsewhere',
  'superseded',
  // Accepted, and its change was undone since.
  'undone',
])
export type DecisionDisposition = z.infer<typeof decisionDispositionSchema>

/** Answers that hold only as long as all that they rest on is as it was. */
export const reopenableDispositions: DecisionDisposition[] = [
  'leave-as-is',
  'deferred',
  'resolved-elsewhere',
  'undone',
]

const pathSchema = z.string().min(1).max(1000)

const operationTarget = {
  documentId: recordIdSchema,
  /** The revision that the proposal was made against. */
  expectedRevision: hexDigestSchema,
}

/** One proposed change of one memory document. */
export const proposedOperationSchema = z.discriminatedUnion('type', [
  z.object({
    ...operationTarget,
    type: z.literal('update-fields'),
    fields: z
      .partialRecord(
        z.enum(['status', 'lifecycle', 'due', 'owed', 'nextStep', 'next_step']),
        z.string().max(1000),
      )
      .refine((fields) => Object.keys(fields).length > 0),
  }),
  z.object({
    ...operationTarget,
    type: z.literal('append-addendum'),
    content: trimmedText(2000),
  }),
  z.object({ ...operationTarget, type: z.literal('link'), targetDocumentId: recordIdSchema }),
  z.object({ ...operationTarget, type: z.literal('move'), destination: pathSchema }),
  z.object({ ...operationTarget, type: z.literal('trash') }),
])
export type ProposedOperation = z.infer<typeof proposedOperationSchema>

const changedTask = {
  obligationId: recordIdSchema,
  /** The task's revision after the change. */
  revision: hexDigestSchema,
}

const decisionTaskUpdateSchema = z.object({
  ...changedTask,
  /** What an undo restores. */
  before: z
    .strictObject({
      reviewNotes: z.array(z.string().max(2000)).max(50).optional(),
      due: obligationDueSchema.nullable().optional(),
    })
    .refine(({ reviewNotes, due }) => reviewNotes !== undefined || due !== undefined),
})
export type DecisionTaskUpdate = z.infer<typeof decisionTaskUpdateSchema>

/** A recheck that left the decision pending. */
const decisionRefreshSchema = z.object({
  occurrenceId: recordIdSchema,
  checkedAt: offsetDateTimeSchema,
  outcome: z.enum(['insufficient-evidence', 'source-changed']),
  checkedTargets: countSchema,
  totalTargets: z.int().min(1),
})
export type DecisionRefresh = z.infer<typeof decisionRefreshSchema>

const documentRevisionSchema = z.object({ documentId: recordIdSchema, revision: hexDigestSchema })

/** Where a recheck stands that changed memory started. */
const decisionAutomaticRefreshSchema = z.object({
  occurrenceId: recordIdSchema,
  requestedAt: offsetDateTimeSchema,
  admitted: z.boolean(),
  admissionFailed: z.boolean().optional(),
  /** The documents whose change started it. */
  sourceRevisions: z.array(documentRevisionSchema).max(150).default([]),
})
export type DecisionAutomaticRefresh = z.infer<typeof decisionAutomaticRefreshSchema>

const operationIdsSchema = z.array(recordIdSchema).max(50)

/**
 * A recommendation of a memory review, with the user's answer. The order of the fields is part of
 * the decision's revision: a changed order would make every saved revision stale.
 */
export const maintenanceDecisionSchema = z.object({
  schemaVersion: z.literal(1),
  decisionId: recordIdSchema,
  workspaceId: recordIdSchema,
  /** The routine run that made it. */
  occurrenceId: recordIdSchema,
  findingFingerprint: hexDigestSchema,
  ruleId: z.string().min(1).max(160),
  ruleVersion: z.int().min(1),
  evidenceRevisions: z.array(hexDigestSchema).max(100),
  /** Accepting requires each of these documents still at its revision. */
  evidenceSubjects: z
    .array(z.object({ documentId: recordIdSchema, path: pathSchema, revision: hexDigestSchema }))
    .max(100)
    .default([]),
  title: z.string().min(1).max(300),
  recommendation: z.string().min(1).max(2000),
  /** Empty: the user can only handle it singly. */
  proposedOperations: z.array(proposedOperationSchema).max(50).default([]),
  disposition: decisionDispositionSchema,
  userRationale: z.string().max(2000).nullable(),
  deferUntil: calendarDateSchema.nullable(),
  createdAt: offsetDateTimeSchema,
  updatedAt: offsetDateTimeSchema,
  reopenedAt: offsetDateTimeSchema.nullable(),
  /** The decision that this one replaces. */
  supersedesDecisionId: recordIdSchema.nullable(),
  /** The memory changes that accepting made, and their undo tokens. */
  resolutionMutationIds: operationIdsSchema.default([]),
  undoTokens: operationIdsSchema.default([]),
  /** The repair that settled it; such a decision cannot be undone here. */
  resolutionRepairReceiptId: recordIdSchema.nullable().default(null),
  /** The task that accepting dismissed. */
  resolutionTaskDismissal: z.object(changedTask).optional(),
  resolutionTaskUpdate: decisionTaskUpdateSchema.optional(),
  lastRefresh: decisionRefreshSchema.optional(),
  automaticRefresh: decisionAutomaticRefreshSchema.optional(),
})
export type MaintenanceDecision = z.infer<typeof maintenanceDecisionSchema>

/** What a decision's revision covers: a recheck alone must not refuse the user's answer. */
export function decisionRevisionBasis(decision: MaintenanceDecision) {
  const { lastRefresh: _, automaticRefresh: __, ...basis } = decision
  return basis
}

const endedStatuses = ['archived', 'completed', 'cancelled', 'closed']

/** Whether maintenance still looks at a memory document. */
export function isCurrentMemoryRecord({ lifecycle, status }: Frontmatter) {
  // A status such as [[Completed]] is a list within a list to YAML.
  const texts = [status].flat(Number.POSITIVE_INFINITY).filter((item) => typeof item === 'string')
  return lifecycle !== 'archived' && !endedStatuses.includes(texts.join().toLowerCase())
}

/** Empty lists and texts do not filter. */
export const maintenanceDecisionQuerySchema = z.object({
  dispositions: z.array(decisionDispositionSchema).max(6).default([]),
  text: z.string().max(500).default(''),
  cursor: z.string().max(1000).nullable().default(null),
  limit: z.int().min(1).max(50).default(25),
})
export type MaintenanceDecisionQuery = z.infer<typeof maintenanceDecisionQuerySchema>

export const maintenanceDecisionPageSchema = z.object({
  items: z.array(maintenanceDecisionSchema).max(50),
  nextCursor: z.string().nullable(),
})
export type MaintenanceDecisionPage = z.infer<typeof maintenanceDecisionPageSchema>

const nonEmptyText = z.string().min(1)

const decisionRefSchema = z.object({ decisionId: nonEmptyText, revision: hexDigestSchema })
export type DecisionRef = z.infer<typeof decisionRefSchema>

/** What may be applied in one batch, and why the rest may not. */
export const decisionBatchPlanSchema = z.object({
  workspaceId: nonEmptyText,
  items: z.array(
    decisionRefSchema.extend({
      title: z.string(),
      ready: z.boolean(),
      /** Null when ready. */
      reason: z.string().nullable(),
      action: z.enum(['memory-change', 'dismiss-task', 'update-task']).optional(),
      /** The user must look at it among the tasks. */
      reviewTarget: z.literal('tasks').optional(),
      reviewDocumentId: z.string().optional(),
      /** A recheck could make it ready. */
      refreshable: z.boolean().optional(),
      refreshState: z.enum(['updating', 'paused']).optional(),
    }),
  ),
})
export type DecisionBatchPlan = z.infer<typeof decisionBatchPlanSchema>

/** Applies or undoes many decisions. */
export const decisionBatchRequestSchema = z.strictObject({
  batchId: z.uuid(),
  workspaceId: nonEmptyText,
  decisions: z.array(decisionRefSchema).min(1).max(10_000),
})
export type DecisionBatchRequest = z.infer<typeof decisionBatchRequestSchema>

export const decisionBatchResultSchema = z.object({
  batchId: z.uuid(),
  items: z.array(
    decisionRefSchema.extend({
      title: z.string(),
      outcome: z.enum(['applied', 'undone', 'needs-review']),
      /** Why it needs a review. */
      reason: z.string().nullable(),
      undoAvailable: z.boolean(),
    }),
  ),
})
export type DecisionBatchResult = z.infer<typeof decisionBatchResultSchema>

export const decisionBatchProgressSchema = z.object({
  batchId: z.uuid(),
  completed: countSchema,
  total: countSchema,
})
export type DecisionBatchProgress = z.infer<typeof decisionBatchProgressSchema>
