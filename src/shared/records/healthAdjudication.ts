import * as z from 'zod'
import { frontmatterSchema } from '../memory/memoryDocument.ts'
import { repairFailureEffectSchema } from './memoryHealth.ts'
import { hexDigestSchema, recordIdSchema } from './scalars.ts'

const pathSchema = z.string().min(1).max(1000)

/** A change that a judgment proposes. */
const adjudicationOperationSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('resolve'),
    action: z.enum([
      'resolve-identity',
      'choose-link-target',
      'combine-copies',
      'merge-related',
      'retarget-missing',
    ]),
    targetPath: pathSchema,
    targetRevision: hexDigestSchema,
  }),
  z.object({
    type: z.literal('patch'),
    documentId: recordIdSchema,
    expectedRevision: hexDigestSchema,
    markdown: z.string().max(100_000),
    frontmatter: frontmatterSchema.optional(),
    /** Append the text rather than replace the old one. */
    addendum: z.boolean().optional(),
  }),
  z.object({
    type: z.literal('link'),
    sourceId: recordIdSchema,
    targetId: recordIdSchema,
    expectedRevision: hexDigestSchema,
  }),
  z.object({
    type: z.literal('move'),
    documentId: recordIdSchema,
    destination: pathSchema,
    expectedRevision: hexDigestSchema,
  }),
])
export type AdjudicationOperation = z.infer<typeof adjudicationOperationSchema>

const repairPlanSchema = z.object({ identity: hexDigestSchema, summary: z.string().max(4000) })

/** Rises when earlier judgments no longer count. */
export const findingReviewVersion = 4

/** The AI's judgment of one finding. */
export const healthAdjudicationSchema = z.object({
  reviewVersion: z.literal([3, findingReviewVersion]).optional(),
  /** The review must be done again. */
  reviewIncomplete: z.boolean().optional(),
  findingFingerprint: hexDigestSchema,
  reviewKey: hexDigestSchema.optional(),
  /** The state of the finding that was judged; the judgment holds only while it matches. */
  findingBasis: hexDigestSchema.optional(),
  reviewedSubjects: z
    .array(z.object({ path: z.string(), revision: hexDigestSchema }))
    .max(100)
    .optional(),
  reviewedTargets: z
    .array(z.object({ documentId: recordIdSchema, path: z.string(), revision: hexDigestSchema }))
    .max(24)
    .optional(),
  /** The repair that carried the judgment out. */
  repairReceiptId: recordIdSchema.optional(),
  recoveryReceiptId: recordIdSchema.optional(),
  repairPlan: repairPlanSchema.optional(),
  /** How a failed repair is made up for. */
  repairRecovery: z
    .object({
      implementation: z.literal(1),
      /** Plans that the AI made. */
      planningCalls: z.int().min(0).max(2),
      failedPlans: z
        .array(
          repairPlanSchema.extend({ receiptId: recordIdSchema, effect: repairFailureEffectSchema }),
        )
        .max(3),
    })
    .optional(),
  judgment: z.enum(['repair', 'benign', 'unresolved']),
  confidence: z.enum(['high', 'medium', 'low']),
  rationale: z.string().min(1).max(2000),
  /** What the judgment rests on. */
  evidence: z
    .array(
      z.object({
        path: pathSchema,
        revision: hexDigestSchema,
        excerpt: z.string().min(1).max(1200),
      }),
    )
    .min(1)
    .max(24),
  operations: z.array(adjudicationOperationSchema).max(24),
})
export type HealthAdjudication = z.infer<typeof healthAdjudicationSchema>
