import * as z from 'zod'
import { authorizationReasonSchema } from '../errors/controlledToolFailure.ts'
import {
  calendarDateSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  recordIdSchema,
} from './scalars.ts'
import { newObligationSchema, obligationTextSchema } from './tasks.ts'
import { trimmedText } from './trimmedText.ts'

/** The task changes for which the model must first find the user's own request. */
const taskCommandOperationSchema = z.enum([
  'create',
  'promote',
  'accept-promotion',
  'edit',
  'reschedule',
  'complete',
  'reopen',
  'dismiss',
  'refresh-briefing',
])
export type TaskCommandOperation = z.infer<typeof taskCommandOperationSchema>

/** The verdict whether the user asked for a task change. */
export const taskChangeAuthorizationSchema = z
  .strictObject({
    allowed: z.boolean(),
    reason: z.enum(['authorized', ...authorizationReasonSchema.options]),
    /** Whether promoted tasks are created at once or staged for review; null for other changes. */
    promotionDisposition: z.enum(['create', 'review']).nullable(),
  })
  .refine(
    ({ allowed, reason }) => !allowed || reason === 'authorized',
    'Allowed task commands must have the authorized reason',
  )
  .refine(
    ({ allowed, reason }) => allowed || reason !== 'authorized',
    'Denied task commands cannot have the authorized reason',
  )
export type TaskChangeAuthorization = z.infer<typeof taskChangeAuthorizationSchema>

/** A task to make from words that stand in the memory. */
const memoryPromotionItemSchema = z.strictObject({
  /** Which memory document or passage. */
  sourceSelector: trimmedText(500, 2),
  exactQuote: trimmedText(2000),
  /** The heading under which the quote stands. */
  sourceHeading: trimmedText(500).nullable().optional(),
  task: newObligationSchema,
})
export type MemoryPromotionItem = z.infer<typeof memoryPromotionItemSchema>

export const memoryPromotionRequestSchema = z.strictObject({
  /** A configured collection that bounds the selectors. */
  sourceScope: trimmedText(500).nullable().default(null),
  /** Use the days or dates that the source gives. */
  scheduleFromSource: z.boolean().default(false),
  items: z.array(memoryPromotionItemSchema).min(1).max(20),
})
export type MemoryPromotionRequest = z.infer<typeof memoryPromotionRequestSchema>

const sourceLabelSchema = trimmedText(300)

/** The sealed proposal that the user confirms. */
const memoryPromotionProposalSchema = z.strictObject({
  proposalId: recordIdSchema,
  sourceScope: trimmedText(500).nullable(),
  itemCount: z.int().min(1).max(20),
  items: z
    .array(
      z.strictObject({
        sourceLabel: sourceLabelSchema,
        text: obligationTextSchema,
        scheduledFor: calendarDateSchema.nullable(),
      }),
    )
    .min(1)
    .max(20),
  expiresAt: offsetDateTimeSchema,
})
export type MemoryPromotionProposal = z.infer<typeof memoryPromotionProposalSchema>

const promotedItemSchema = z
  .strictObject({
    sourceLabel: sourceLabelSchema,
    text: obligationTextSchema,
    outcome: z.enum(['created', 'staged', 'existing', 'suppressed']),
    obligationId: recordIdSchema.nullable(),
    revision: hexDigestSchema.nullable(),
    candidateId: recordIdSchema.nullable(),
    undoAvailable: z.boolean(),
  })
  .refine(({ outcome, obligationId }) => !isTask(outcome) || obligationId, {
    path: ['obligationId'],
    message: 'Canonical task outcomes require an obligation ID',
  })
  .refine(({ outcome, revision }) => !isTask(outcome) || revision, {
    path: ['revision'],
    message: 'Canonical task outcomes require a revision',
  })
  .refine(({ outcome, candidateId }) => outcome !== 'staged' || candidateId, {
    path: ['candidateId'],
    message: 'Staged task outcomes require a candidate ID',
  })

function isTask(outcome: string) {
  return outcome === 'created' || outcome === 'existing'
}

/** One outcome for each item of the request. */
export const memoryPromotionResultSchema = z.strictObject({
  items: z.array(promotedItemSchema).min(1).max(20),
})
export type MemoryPromotionResult = z.infer<typeof memoryPromotionResultSchema>
