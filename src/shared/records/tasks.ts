import * as z from 'zod'
import {
  calendarDateSchema,
  countSchema,
  hexDigestSchema,
  localTimeSchema,
  offsetDateTimeSchema,
  recordIdSchema,
} from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

// A task is an "obligation" in identifiers and in saved notes, and a "task" in every text that
// the user reads.

const obligationScopeSchema = z.enum(['interpersonal', 'personal', 'project'])
export type ObligationScope = z.infer<typeof obligationScopeSchema>

const obligationDirectionSchema = z.enum(['owed_by_user', 'owed_to_user', 'self_assigned'])
export type ObligationDirection = z.infer<typeof obligationDirectionSchema>

const obligationStateSchema = z.enum(['open', 'done', 'dismissed'])
export type ObligationState = z.infer<typeof obligationStateSchema>

/** Captured from a source, or entered by the user. */
const obligationOriginSchema = z.enum(['extracted', 'user_added'])
export type ObligationOrigin = z.infer<typeof obligationOriginSchema>

const obligationSourceKindSchema = z.enum([
  'user-entry',
  'email',
  'calendar',
  'meeting',
  'transcript',
  'memory',
  // An unchecked list item found once in an older memory note.
  'legacy-memory',
])
export type ObligationSourceKind = z.infer<typeof obligationSourceKindSchema>

export const obligationTextSchema = trimmedText(500).regex(
  /^[^\u0000-\u001f]*$/,
  'Task text must be a single readable line',
)

/** The other person of an interpersonal task. */
export const obligationCounterpartySchema = z.strictObject({
  displayName: trimmedText(200),
  /** `email:` and an address, or `name:` and a normalised name. */
  identityKeys: z.array(trimmedText(320)).max(10),
  personDocumentId: recordIdSchema.nullable(),
})
export type ObligationCounterparty = z.infer<typeof obligationCounterpartySchema>

const obligationProjectRefSchema = z.strictObject({
  label: trimmedText(200),
  documentId: recordIdSchema.nullable(),
})
export type ObligationProjectRef = z.infer<typeof obligationProjectRefSchema>

export const obligationDueSchema = z.strictObject({
  date: calendarDateSchema,
  time: localTimeSchema.nullable(),
  timezone: trimmedText(200).nullable(),
})
export type ObligationDue = z.infer<typeof obligationDueSchema>

/** One cited source of a task. */
export const obligationSourceSchema = z.strictObject({
  sourceId: recordIdSchema,
  kind: obligationSourceKindSchema,
  /** When the source item was written or took place. */
  occurredAt: offsetDateTimeSchema,
  /** The exact words of the source. */
  quote: trimmedText(2000),
  label: trimmedText(300),
  /** Identity of the source item: the same item never becomes two tasks. */
  fingerprint: hexDigestSchema,
  connectorId: recordIdSchema.nullable(),
  providerId: recordIdSchema.nullable(),
  providerItemId: trimmedText(1000).nullable(),
  documentId: recordIdSchema.nullable(),
  /** The revision that was quoted. */
  documentRevision: hexDigestSchema.nullable(),
})
export type ObligationSource = z.infer<typeof obligationSourceSchema>

const sourcesSchema = z.array(obligationSourceSchema).min(1).max(20)
const reviewNotesSchema = z.array(trimmedText(2000)).max(50).optional()

const taskFieldsSchema = z.strictObject({
  schemaVersion: z.literal(1),
  recordRole: z.literal('obligation'),
  /** Also the id of the task's memory note. */
  obligationId: recordIdSchema,
  text: obligationTextSchema,
  scope: obligationScopeSchema,
  direction: obligationDirectionSchema,
  counterparty: obligationCounterpartySchema.nullable(),
  project: obligationProjectRefSchema.nullable(),
  origin: obligationOriginSchema,
  state: obligationStateSchema,
  /** When the commitment was made; `noticedAt` is when it was recorded here. */
  committedAt: offsetDateTimeSchema,
  noticedAt: offsetDateTimeSchema,
  updatedAt: offsetDateTimeSchema,
  closedAt: offsetDateTimeSchema.nullable(),
  dismissedAt: offsetDateTimeSchema.nullable(),
  due: obligationDueSchema.nullable(),
  /** The day on which the user plans to do it. */
  scheduledFor: calendarDateSchema.nullable(),
})

const obligationFieldsSchema = taskFieldsSchema.extend({
  sources: sourcesSchema,
  reviewNotes: reviewNotesSchema,
})

export const obligationSchema = obligationFieldsSchema.superRefine(checkObligationInvariants)
export type Obligation = z.infer<typeof obligationSchema>

/** A task with the revision and the workspace-relative path of its memory note. */
const storedObligationSchema = obligationFieldsSchema
  .extend({ revision: hexDigestSchema, relativePath: trimmedText(4000) })
  .superRefine(checkObligationInvariants)
export type StoredObligation = z.infer<typeof storedObligationSchema>

interface TaskShape {
  scope: ObligationScope
  direction: ObligationDirection
  counterparty: ObligationCounterparty | null
  project: ObligationProjectRef | null
  /** A draft has no state yet, and so no time to check. */
  state?: ObligationState
  closedAt?: string | null
  dismissedAt?: string | null
}

/** Adds an issue for every rule that the fields of a task break together. */
export function checkObligationInvariants(task: TaskShape, issues: z.RefinementCtx) {
  const expect = (holds: boolean, field: keyof TaskShape, message: string) => {
    if (!holds) issues.addIssue({ code: 'custom', path: [field], message })
  }
  const { scope, direction, counterparty, state, closedAt, dismissedAt } = task

  if (scope === 'interpersonal') {
    const owed = direction !== 'self_assigned'
    expect(owed, 'direction', 'Interpersonal obligations require an owed direction')
    expect(!!counterparty, 'counterparty', 'Interpersonal obligations require a counterparty')
  } else {
    const own = direction === 'self_assigned'
    expect(own, 'direction', 'Personal and project tasks are self assigned')
    expect(!counterparty, 'counterparty', 'Personal and project tasks do not have a counterparty')
  }
  if (scope === 'project') {
    expect(!!task.project, 'project', 'Project tasks require a project reference')
  }

  if (!state) return
  if (state === 'done') {
    expect(!!closedAt, 'closedAt', 'Done obligations require a completion time')
  } else {
    expect(!closedAt, 'closedAt', 'Only done obligations may have a completion time')
  }
  if (state === 'dismissed') {
    expect(!!dismissedAt, 'dismissedAt', 'Dismissed obligations require a dismissal time')
  } else {
    expect(!dismissedAt, 'dismissedAt', 'Only dismissed obligations may have a dismissal time')
  }
}

/** The undated open tasks belong to every day. */
export function isUndatedTask(task: Pick<Obligation, 'scheduledFor' | 'due'>) {
  return !task.scheduledFor && !task.due
}

/** A source as lists show it, without its words. */
const obligationSourceSummarySchema = obligationSourceSchema.pick({
  sourceId: true,
  kind: true,
  occurredAt: true,
  label: true,
})
export type ObligationSourceSummary = z.infer<typeof obligationSourceSummarySchema>

/** A task as the window lists it. */
export const obligationViewSchema = taskFieldsSchema
  .extend({
    reviewNotes: reviewNotesSchema,
    /** An edit sends it back as the revision that it expects. */
    revision: hexDigestSchema,
    /** Whole local days since the commitment. */
    ageDays: countSchema,
    closedOn: calendarDateSchema.nullable(),
    sources: z.array(obligationSourceSummarySchema).min(1).max(20),
  })
  .superRefine(checkObligationInvariants)
export type ObligationView = z.infer<typeof obligationViewSchema>

const todayListSchema = z.array(obligationViewSchema).max(1000)

export const todayObligationsSchema = z.strictObject({
  localDate: calendarDateSchema,
  open: todayListSchema,
  completed: todayListSchema,
  /** Proposed tasks of today that await review. */
  reviewCount: countSchema,
  refreshedAt: offsetDateTimeSchema,
})
export type TodayObligations = z.infer<typeof todayObligationsSchema>

const weekListSchema = z.array(obligationViewSchema).max(5000)

export const weekObligationsSchema = z.strictObject({
  /** The Monday of the current local week. */
  weekStart: calendarDateSchema,
  localDate: calendarDateSchema,
  open: weekListSchema,
  completed: weekListSchema,
  refreshedAt: offsetDateTimeSchema,
})
export type WeekObligations = z.infer<typeof weekObligationsSchema>

/** A search of all tasks; empty lists and texts do not filter. */
export const obligationLedgerQuerySchema = z.strictObject({
  scopes: z.array(obligationScopeSchema).max(3).default([]),
  directions: z.array(obligationDirectionSchema).max(3).default([]),
  text: trimmedText(500, 0).default(''),
  counterparty: trimmedText(200, 0).default(''),
  project: trimmedText(200, 0).default(''),
  cursor: z.string().nullable().default(null),
  limit: z.int().min(1).max(200).default(100),
})
export type ObligationLedgerQuery = z.infer<typeof obligationLedgerQuerySchema>

export const obligationLedgerPageSchema = z.strictObject({
  items: z.array(obligationViewSchema).max(200),
  nextCursor: z.string().nullable(),
})
export type ObligationLedgerPage = z.infer<typeof obligationLedgerPageSchema>

/** The task that a candidate proposes. */
export const obligationDraftSchema = taskFieldsSchema
  .pick({
    text: true,
    scope: true,
    direction: true,
    counterparty: true,
    project: true,
    committedAt: true,
    due: true,
    scheduledFor: true,
  })
  .extend({ sources: sourcesSchema })
  .superRefine(checkObligationInvariants)
export type ObligationDraft = z.infer<typeof obligationDraftSchema>

/** The routine work that placed a candidate; when it resumes, it can finish the placement. */
const placementOwnerSchema = z.strictObject({
  workId: recordIdSchema,
  generation: countSchema,
})
export type PlacementOwner = z.infer<typeof placementOwnerSchema>

/** A proposed task that waits for its placement or for the user's review. */
export const obligationCandidateSchema = z.strictObject({
  schemaVersion: z.literal(1),
  candidateId: recordIdSchema,
  draft: obligationDraftSchema,
  confidence: z.enum(['high', 'review']),
  reviewReasons: z.array(trimmedText(300)).max(20),
  createdAt: offsetDateTimeSchema,
  /** `automatic`: the capture pass meant to accept it without a review. */
  placementIntent: z.enum(['automatic', 'review']).optional(),
  placementOwner: placementOwnerSchema.optional(),
})
export type ObligationCandidate = z.infer<typeof obligationCandidateSchema>

export const obligationCandidatePageSchema = z.strictObject({
  items: z.array(obligationCandidateSchema).max(200),
  nextCursor: z.string().nullable(),
})
export type ObligationCandidatePage = z.infer<typeof obligationCandidatePageSchema>

/** A task as its mail thread shows it; a suggested one is still a candidate. */
export const emailTaskLinkSchema = z.strictObject({
  id: recordIdSchema,
  text: obligationTextSchema,
  state: z.enum(['open', 'done', 'suggested']),
})
export type EmailTaskLink = z.infer<typeof emailTaskLinkSchema>

/** Which kinds of tasks the user wants. */
export const obligationPreferencesSchema = z.strictObject({
  schemaVersion: z.literal(1),
  interpersonal: z.boolean(),
  personal: z.boolean(),
  project: z.boolean(),
})
export type ObligationPreferences = z.infer<typeof obligationPreferencesSchema>

export const defaultObligationPreferences: Readonly<ObligationPreferences> = {
  schemaVersion: 1,
  interpersonal: true,
  personal: true,
  project: true,
}

export function taskScopeEnabled(preferences: ObligationPreferences, scope: ObligationScope) {
  return preferences[scope]
}

/** The input of a new task; the task built from it must satisfy the invariants, not this. */
export const newObligationSchema = taskFieldsSchema.pick({
  text: true,
  scope: true,
  direction: true,
  counterparty: true,
  project: true,
  due: true,
  scheduledFor: true,
})
export type NewObligation = z.infer<typeof newObligationSchema>

/** An edit: an absent field stays as it is, a null empties it. */
export const obligationPatchSchema = newObligationSchema
  .partial()
  .extend({ reviewNotes: reviewNotesSchema })
export type ObligationPatch = z.infer<typeof obligationPatchSchema>

export const obligationMutationResultSchema = z.strictObject({
  obligation: obligationViewSchema,
  undoAvailable: z.boolean(),
})
export type ObligationMutationResult = z.infer<typeof obligationMutationResultSchema>
