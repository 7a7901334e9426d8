import { asMap } from '../../shared/asMap.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { parseJson } from '../../shared/parseJson.ts'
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

/** What the AI has answered to one question. */
export interface AdjudicationAnswer {
  /** The structured answer, if there is one. */
  value?: unknown
  text: string
}

export interface ParsedAnswer {
  judgments: Map<string, HealthAdjudication>
  /** Findings without a judgment, and why. */
  failures: Map<string, AdjudicationFailureCode>
  /** What the AI has to do better. */
  issues: string[]
}

interface Fault {
  code: AdjudicationFailureCode
  issue: string
}

const mostIssues = 12

/** Takes from an answer the judgments that rest on the evidence and change no more than they may. */
export function parseAdjudicationOutput(
  answer: AdjudicationAnswer,
  findings: HealthFinding[],
  documents: MemoryDocument[],
): ParsedAnswer {
  const judgments: ParsedAnswer['judgments'] = new Map()
  const failures: ParsedAnswer['failures'] = new Map()
  const issues = new Set<string>()
  const elements = readJudgments(answer)
  if (!elements) issues.add('invalid JSON envelope')

  for (const element of elements ?? []) {
    const named = asMap(element)?.findingFingerprint
    const finding = findings.find(({ fingerprint }) => fingerprint === named)
    if (!finding || judgments.has(finding.fingerprint)) {
      issues.add('unknown or duplicate findingFingerprint')
      continue
    }
    const { fingerprint } = finding
    const { data, error } = adjudicationJudgmentSchema.safeParse(element)
    for (const { path } of error?.issues ?? [])
      issues.add(`invalid field ${path.join('.') || 'judgment'}`)
    const result = data && validateJudgmentEvidence(data, finding, documents)
    if (result && !('issue' in result)) {
      judgments.set(fingerprint, result)
      failures.delete(fingerprint)
      continue
    }
    if (result) issues.add(result.issue)
    failures.set(fingerprint, result?.code ?? 'invalid-structured-output')
  }

  for (const { fingerprint } of findings) {
    if (judgments.has(fingerprint) || failures.has(fingerprint)) continue
    failures.set(fingerprint, 'invalid-structured-output')
    issues.add('missing judgment')
  }
  return { judgments, failures, issues: [...issues].slice(0, mostIssues) }
}

/** The list of judgments in an answer, however it is wrapped. */
export function readJudgments({ value, text }: AdjudicationAnswer) {
  const inWords = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)
  const output = value ?? parseJson(text) ?? parseJson(inWords)
  const list = Array.isArray(output) ? output : asMap(output)?.judgments
  return Array.isArray(list) ? (list as unknown[]) : undefined
}

/** The judgment with the evidence that it cites, or what is wrong with it. */
export function validateJudgmentEvidence(
  { evidenceIds, ...judgment }: AdjudicationJudgment,
  finding: HealthFinding,
  documents: MemoryDocument[],
): HealthAdjudication | Fault {
  const items = evidenceItems(finding)
  const cited = items.filter(({ evidenceId }) => evidenceIds.includes(evidenceId))
  if (cited.length < new Set(evidenceIds).size)
    return { code: 'unverifiable-evidence', issue: 'unknown evidenceId' }
  const fault = validateRepairOperations(judgment, finding, documents)
  if (fault) return fault
  const evidence = cited.map(({ evidenceId, ...item }) => item)
  const { data } = healthAdjudicationSchema.safeParse({ ...judgment, evidence })
  return data ?? { code: 'invalid-structured-output', issue: 'invalid materialized judgment' }
}

/** What is wrong with the operations, if anything. */
export function validateRepairOperations(
  { judgment, operations }: Pick<AdjudicationJudgment, 'judgment' | 'operations'>,
  finding: HealthFinding,
  documents: MemoryDocument[],
): Fault | undefined {
  const unsafe = (issue: string): Fault => ({ code: 'unsafe-operation', issue })
  if (judgment === 'repair' && operations.length !== 1)
    return unsafe('repair requires one bounded operation')
  for (const operation of operations) {
    if (operation.type === 'resolve') {
      if (operations.length > 1) return unsafe('structural resolution must be a single operation')
      const { targetPath, targetRevision, action } = operation
      const isCurrent = documents.some(
        ({ path, revision }) => path === targetPath && revision === targetRevision,
      )
      if (resolvableRules[action] !== finding.ruleId)
        return unsafe('resolution action belongs to another rule')
      const isSubject = finding.subjects.some(({ path }) => path === targetPath)
      if (!isCurrent || (action !== 'retarget-missing' && !isSubject))
        return unsafe('resolution target outside current evidence')
      continue
    }
    const documentId = operation.type === 'link' ? operation.sourceId : operation.documentId
    const subject = finding.subjects.find((one) => one.documentId === documentId)
    if (subject?.revision !== operation.expectedRevision)
      return { code: 'stale-evidence', issue: 'operation outside current subject revision' }
    const byId = (wanted: string) => documents.find(({ id }) => id === wanted)
    const document = byId(documentId)
    try {
      if (document?.revision !== subject.revision) throw new Error('The document has changed.')
      const target = operation.type === 'link' ? byId(operation.targetId) : undefined
      checkRepairOperationPolicy(finding, document, operation, target)
    } catch {
      return unsafe('operation violates the supplied current-rule repair policy')
    }
  }
  return undefined
}
