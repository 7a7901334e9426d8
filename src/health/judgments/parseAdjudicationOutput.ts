/*
 * Turns the AI's answer into adjudications, each matched to its finding by fingerprint. A judgment
 * first has its cited evidence looked up, then its operations checked against the finding and the
 * current documents, and is at last checked once more in its final form. The first fault ends the
 * check of a judgment and is returned with a code instead of being thrown.
 */
import {
  type HealthAdjudication,
  healthAdjudicationSchema,
} from '../../shared/records/healthAdjudication.ts'
import type { AdjudicationFailureCode, HealthFinding } from '../../shared/records/memoryHealth.ts'
import { resolvableRules } from '../repairs/applyResolution.ts'
import {
  type AdjudicationJudgment,
  adjudicationJudgmentSchema,
  evidenceItems,
} from './adjudicationJudgment.ts'
import { checkRepairOperationPolicy } from './checkRepairOperationPolicy.ts'
import {
  type AdjudicationAnswer,
  type CollectedJudgments,
  collectJudgments,
  type JudgmentFault,
} from './collectJudgments.ts'
import type { ReviewRequest } from './HealthFindingAdjudicator.ts'

export type ParsedAnswer = CollectedJudgments<HealthAdjudication, AdjudicationFailureCode>

type ReviewedMemory = Pick<ReviewRequest, 'documents' | 'subjects'>

type Fault = JudgmentFault<AdjudicationFailureCode>

/** Takes from an answer the judgments that rest on the evidence and change no more than they may. */
export function parseAdjudicationOutput(
  answer: AdjudicationAnswer,
  findings: HealthFinding[],
  memory: ReviewedMemory,
): ParsedAnswer {
  const byFingerprint = new Map(findings.map((finding) => [finding.fingerprint, finding]))
  return collectJudgments(answer, {
    ids: [...byFingerprint.keys()],
    idField: 'findingFingerprint',
    schema: adjudicationJudgmentSchema,
    // The finding is there for sure as long as only the ids given above are accepted, since they
    // are the keys of this map.
    accept: (given, fingerprint) =>
      validateJudgmentEvidence(given, byFingerprint.get(fingerprint)!, memory),
  })
}

/** The judgment with the evidence that it cites, or what is wrong with it. */
function validateJudgmentEvidence(
  { evidenceIds, ...judgment }: AdjudicationJudgment,
  finding: HealthFinding,
  memory: ReviewedMemory,
): { accepted: HealthAdjudication } | Fault {
  const items = evidenceItems(finding)
  const cited = items.filter(({ evidenceId }) => evidenceIds.includes(evidenceId))
  // Ids are counted without repeats: for "a", "a" and an unknown "x", one item is found for two
  // ids, so the judgment is refused.
  if (cited.length < new Set(evidenceIds).size)
    return { code: 'unverifiable-evidence', issue: 'unknown evidenceId' }
  const fault = validateRepairOperations(judgment, finding, memory)
  if (fault) return fault
  // The evidence itself is taken from the finding, never from the answer. The ids only served to
  // choose it.
  const evidence = cited.map(({ evidenceId, ...item }) => item)
  const { data } = healthAdjudicationSchema.safeParse({ ...judgment, evidence })
  return data
    ? { accepted: data }
    : { code: 'invalid-structured-output', issue: 'invalid materialized judgment' }
}

/** What is wrong with the operations, if anything. */
function validateRepairOperations(
  { judgment, operations }: Pick<AdjudicationJudgment, 'judgment' | 'operations'>,
  finding: HealthFinding,
  { documents, subjects }: ReviewedMemory,
): Fault | undefined {
  const unsafe = (issue: string): Fault => ({ code: 'unsafe-operation', issue })
  // This comes before the loop because a repair without any operation would pass through it
  // unchecked.
  if (judgment === 'repair' && operations.length !== 1)
    return unsafe('repair requires one bounded operation')
  for (const operation of operations) {
    if (operation.type === 'resolve') {
      // The limit above holds for repairs alone. This keeps a resolution from being mixed with
      // other operations under any other judgment.
      if (operations.length > 1) return unsafe('structural resolution must be a single operation')
      const { targetPath, targetRevision, action } = operation
      const isCurrent = documents.some(
        ({ path, revision }) => path === targetPath && revision === targetRevision,
      )
      // Each action belongs to one rule, so it can't be used on a finding of another.
      if (resolvableRules[action] !== finding.ruleId)
        return unsafe('resolution action belongs to another rule')
      const isSubject = finding.subjects.some(({ path }) => path === targetPath)
      // The target must be among the documents at the very revision named. Only when a missing
      // link is retargeted may it lie outside the finding's subjects.
      if (!isCurrent || (action !== 'retarget-missing' && !isSubject))
        return unsafe('resolution target outside current evidence')
      // The checks below need a document id and an expected revision, which a resolution names in
      // its own way.
      continue
    }
    // A link changes its source, so that is the document whose revision counts.
    const documentId = operation.type === 'link' ? operation.sourceId : operation.documentId
    const subject = finding.subjects.find((one) => one.documentId === documentId)
    // An unknown document gives undefined here and is refused as stale, too.
    if (subject?.revision !== operation.expectedRevision)
      return { code: 'stale-evidence', issue: 'operation outside current subject revision' }
    const document = subjects.find(({ id }) => id === documentId)
    try {
      // The finding may be older than the document in hand. This error never leaves the method:
      // the catch below turns it into a fault, as it does with a refusal by the policy.
      if (document?.revision !== subject.revision) throw new Error('The document has changed.')
      const target =
        operation.type === 'link'
          ? documents.find(({ id }) => id === operation.targetId)
          : undefined
      checkRepairOperationPolicy(finding, document, operation, target)
    } catch {
      return unsafe('operation violates the supplied current-rule repair policy')
    }
  }
  return undefined
}
