import * as z from 'zod'
import { healthAdjudicationSchema } from '../../shared/records/healthAdjudication.ts'
import type { HealthFinding } from '../../shared/records/memoryHealth.ts'

/** How many findings are judged at a time. */
export const mostFindings = 12

/** One judgment as the AI gives it. */
export const adjudicationJudgmentSchema = healthAdjudicationSchema
  .pick({ judgment: true, confidence: true, rationale: true, operations: true })
  .extend({
    findingFingerprint: z.string().length(64),
    evidenceIds: z.array(z.string().min(1).max(40)).min(1).max(24),
  })
export type AdjudicationJudgment = z.infer<typeof adjudicationJudgmentSchema>

export const jsonSchemaOfOutput = () =>
  z.toJSONSchema(z.object({ judgments: z.array(adjudicationJudgmentSchema).max(mostFindings) }), {
    io: 'input',
  })

/** What a judgment of the finding may cite: of its evidence, what belongs to a document as it is now. */
export function evidenceItems({ subjects, evidence }: HealthFinding) {
  return evidence.flatMap(({ path, excerpt, pointer }, index) => {
    const revision = subjects.find((subject) => subject.path === path)?.revision
    if (!path || !revision) return []
    return [{ evidenceId: `e-${index + 1}`, path, revision, excerpt: excerpt || pointer || path }]
  })
}
