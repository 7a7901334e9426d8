/*
 * Declares the channels for tasks, from proposed candidates to the ledger. Candidates are paged,
 * then accepted or dismissed in groups, or accepted one by one with changes; tasks are changed by
 * id. Requests that several channels share are built once above the table, so the channels for
 * today and for all tasks can't drift apart in shape.
 */
import * as z from 'zod'
import { captureReceiptSchema, captureStatusSchema } from '../records/taskCapture.ts'
import {
  newObligationSchema,
  obligationCandidatePageSchema,
  obligationLedgerPageSchema,
  obligationLedgerQuerySchema,
  obligationMutationResultSchema,
  obligationPatchSchema,
  obligationPreferencesSchema,
  obligationSourceSchema,
  obligationViewSchema,
  todayObligationsSchema,
  weekObligationsSchema,
} from '../records/tasks.ts'
import { request, strictlyNothing } from './channel.ts'

/**
 * Strict, and so is what extends it: a misspelt key is refused instead of dropped.
 */
const task = z.strictObject({ obligationId: z.uuid() })
/**
 * For changes to a task that exists; reading it or its evidence needs no revision.
 */
const taskAtRevision = task.extend({ expectedRevision: z.string().length(64) })

// Today and the Tasks screen ask for the same, each of its own part of the proposed tasks.
const review = request(
  z.strictObject({
    cursor: z.string().nullable().default(null),
    limit: z.int().min(1).max(200).default(100),
  }),
  obligationCandidatePageSchema,
)
/**
 * One disposition holds for all the ids. Up to 200 fit, as many as the largest page of `review`,
 * so a full page can be settled at once; an empty list is refused.
 */
const resolveCandidates = request(
  z.strictObject({
    candidateIds: z.array(z.uuid()).min(1).max(200),
    disposition: z.enum(['accept', 'dismiss']),
  }),
  obligationCandidatePageSchema,
)
/**
 * Takes one candidate, since the patch is meant for it alone, and answers with the mutation result
 * instead of a page.
 */
const acceptWithChanges = request(
  z.strictObject({ candidateId: z.uuid(), patch: obligationPatchSchema }),
  obligationMutationResultSchema,
)
/**
 * Needs both ids: the task and the source within it.
 */
const evidence = request(task.extend({ sourceId: z.uuid() }), obligationSourceSchema)
/**
 * The request doesn't say which state is wanted: completing, reopening and dismissing differ only
 * by their channel.
 */
const changeState = request(taskAtRevision, obligationMutationResultSchema)

/** The channels of tasks. */
export const obligationChannels = {
  'obligations.today': request(strictlyNothing, todayObligationsSchema),
  'obligations.week': request(strictlyNothing, weekObligationsSchema),
  'obligations.ledger': request(obligationLedgerQuerySchema, obligationLedgerPageSchema),

  'obligations.review.today': review,
  'obligations.review.all': review,
  'obligations.review.today.resolve': resolveCandidates,
  'obligations.review.all.resolve': resolveCandidates,
  'obligations.review.today.editAccept': acceptWithChanges,
  'obligations.review.all.editAccept': acceptWithChanges,
  'obligations.evidence.today': evidence,
  'obligations.evidence.full': evidence,

  'obligations.create': request(newObligationSchema, obligationMutationResultSchema),
  'obligations.update': request(
    taskAtRevision.extend({ patch: obligationPatchSchema }),
    obligationMutationResultSchema,
  ),
  'obligations.get': request(task, obligationViewSchema),
  'obligations.complete': changeState,
  'obligations.reopen': changeState,
  'obligations.dismiss': changeState,

  /** Which kinds of tasks the user wants to see. */
  'obligations.preferences.get': request(strictlyNothing, obligationPreferencesSchema),
  'obligations.preferences.update': request(
    obligationPreferencesSchema,
    obligationPreferencesSchema,
  ),

  'obligations.capture.status': request(strictlyNothing, captureStatusSchema),
  'obligations.capture.activity': request(
    z.strictObject({ limit: z.int().min(1).max(100).default(50) }),
    z.array(captureReceiptSchema).max(100),
  ),
}
