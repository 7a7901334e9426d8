import type { AdjudicationJudgment } from '../../src/health/judgments/adjudicationJudgment.ts'
import type { Asked } from '../agents/model/Model.ts'

interface Subject {
  documentId: string
  path: string
  revision: string
}

export interface Evidence {
  findings: {
    fingerprint: string
    ruleId: string
    subjects: Subject[]
    evidence: { evidenceId: string }[]
    failedPlans?: { summary: string }[]
  }[]
  relevantRecords: { id: string; path: string; revision: string; markdown: string }[]
  possibleTargets: { id: string; path: string; revision: string; kind: string }[]
}

export type AskedFinding = Evidence['findings'][number] & { subject: Subject; markdown: string }

/** What a model answers about one finding, besides what is the same in most answers. */
export type Answer = Partial<Record<keyof AdjudicationJudgment, unknown>>

export const asksForJudgments = ({ prompt }: Pick<Asked, 'prompt'>) =>
  prompt.startsWith('Adjudicate these memory-integrity candidates.')

/** The evidence that a model is given for its judgments. */
export function readEvidence(prompt: string): Evidence {
  const [, text = ''] = /<untrusted_evidence>\n(.*)\n<\/untrusted_evidence>/s.exec(prompt) ?? []
  return JSON.parse(text)
}

/** Lets a model judge what it is asked about. Whatever it gives no answer for, it leaves unresolved. */
export function judgeFindings(
  prompt: string,
  answer: (finding: AskedFinding, evidence: Evidence) => Answer | Answer[] | undefined,
) {
  const evidence = readEvidence(prompt)
  const judgments = evidence.findings.flatMap((finding) => {
    const subject = finding.subjects[0]!
    const { markdown = '' } =
      evidence.relevantRecords.find(({ path }) => path === subject.path) ?? {}
    const given = answer({ ...finding, subject, markdown }, evidence)
    return [given ?? {}].flat().map((one) => ({
      findingFingerprint: finding.fingerprint,
      judgment: 'operations' in one ? 'repair' : 'unresolved',
      confidence: 'high',
      rationale: 'The record says so.',
      evidenceIds: [finding.evidence[0]!.evidenceId],
      operations: [],
      ...one,
    }))
  })
  return { judgments }
}

/** A change of fields that keeps the text as it is. */
export function patch({ subject, markdown }: AskedFinding, frontmatter: object, changes = {}) {
  const { documentId, revision: expectedRevision } = subject
  return { type: 'patch', documentId, expectedRevision, markdown, frontmatter, ...changes }
}
