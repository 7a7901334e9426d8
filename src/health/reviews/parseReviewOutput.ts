import * as z from 'zod'
import { asMap } from '../../shared/asMap.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import type { ProposedOperation } from '../../shared/records/maintenanceDecisions.ts'
import {
  type MemoryReviewJudgment,
  memoryReviewJudgmentSchema,
} from '../../shared/records/memoryReviews.ts'
import { type AdjudicationAnswer, readJudgments } from '../judgments/parseAdjudicationOutput.ts'

/** How many documents are reviewed at a time. */
export const mostInBatch = 10

export const jsonSchemaOfReview = z.toJSONSchema(
  z.object({ judgments: z.array(memoryReviewJudgmentSchema).max(mostInBatch) }),
  { io: 'input' },
)

export type ReviewFaultCode = 'invalid-structured-output' | 'stale-evidence' | 'unsafe-operation'

interface Fault {
  code: ReviewFaultCode
  issue: string
}

export interface ParsedReview {
  judgments: MemoryReviewJudgment[]
  /** Documents without a judgment, and why. */
  failures: Map<string, ReviewFaultCode>
  /** What the AI has to do better. */
  issues: string[]
}

const mostIssues = 12

/** Takes from an answer the judgments that hold for these documents. `targets` are all that are reviewed. */
export function parseReviewOutput(
  answer: AdjudicationAnswer,
  documents: MemoryDocument[],
  targets: MemoryDocument[],
): ParsedReview {
  const judgments = new Map<string, MemoryReviewJudgment>()
  const failures: ParsedReview['failures'] = new Map()
  const issues = new Set<string>()
  const elements = readJudgments(answer)
  if (!elements) issues.add('invalid JSON envelope')

  for (const element of elements ?? []) {
    const named = asMap(element)?.targetDocumentId
    const document = documents.find(({ id }) => id === named)
    if (!document || judgments.has(document.id)) {
      issues.add('unknown or duplicate targetDocumentId')
      continue
    }
    const { data, error } = memoryReviewJudgmentSchema.safeParse(element)
    for (const { path } of error?.issues ?? [])
      issues.add(`invalid field ${path.join('.') || 'judgment'}`)
    const fault = data && findFault(data, targets)
    if (fault) issues.add(fault.issue)
    if (data && !fault) {
      judgments.set(document.id, redact(data))
      failures.delete(document.id)
    } else failures.set(document.id, fault?.code ?? 'invalid-structured-output')
  }

  for (const { id } of documents) {
    if (judgments.has(id) || failures.has(id)) continue
    failures.set(id, 'invalid-structured-output')
    issues.add('missing judgment')
  }
  return {
    judgments: [...judgments.values()],
    failures,
    issues: [...issues].slice(0, mostIssues),
  }
}

/** What is wrong with a judgment, if anything: it may rest on reviewed documents alone, and change only those. */
function findFault(judgment: MemoryReviewJudgment, targets: MemoryDocument[]): Fault | undefined {
  const { targetDocumentId, targetRevision, supportingDocumentIds, operations } = judgment
  const revisions = new Map(targets.map(({ id, revision }) => [id, revision]))
  if (!supportingDocumentIds.every((id) => revisions.has(id)))
    return { code: 'stale-evidence', issue: 'unknown supporting document' }
  if (revisions.get(targetDocumentId) !== targetRevision)
    return { code: 'stale-evidence', issue: 'unknown or stale target revision' }
  const isOpen = judgment.judgment === 'unresolved' || judgment.judgment === 'contradicted'
  if (isOpen && judgment.recommendation && !operations.length)
    return {
      code: 'invalid-structured-output',
      issue: 'recommendation without an in-app action',
    }
  const changed = new Set<string>()
  for (const operation of operations) {
    const { documentId, expectedRevision, type } = operation
    const unsafe = (issue: string): Fault => ({ code: 'unsafe-operation', issue })
    if (changed.has(documentId)) return unsafe('multiple competing changes to one memory')
    changed.add(documentId)
    if (revisions.get(documentId) !== expectedRevision)
      return { code: 'stale-evidence', issue: 'operation outside current revisions' }
    if (type === 'link' && !revisions.has(operation.targetDocumentId))
      return unsafe('unknown link target')
    if (type === 'trash' && judgment.judgment === 'confirmed')
      return unsafe('ambiguous deletion proposed as confirmation')
  }
  return undefined
}

/** What comes from the user's mailboxes must not get into the memory by the way. */
function redact(judgment: MemoryReviewJudgment): MemoryReviewJudgment {
  const { rationale, recommendation, operations } = judgment
  return {
    ...judgment,
    rationale: redactText(rationale, 1000),
    recommendation: recommendation && redactText(recommendation, 2000),
    operations: operations.map(redactOperation),
  }
}

function redactOperation(operation: ProposedOperation): ProposedOperation {
  if (operation.type === 'append-addendum')
    return { ...operation, content: redactText(operation.content, 2000) }
  if (operation.type !== 'update-fields') return operation
  const fields = Object.entries(operation.fields).map(([name, value]) => [
    name,
    redactText(value, 1000),
  ])
  return { ...operation, fields: Object.fromEntries(fields) }
}

function redactText(text: string, longest: number) {
  const redacted = text
    .replace(/\b(?:https?|mail):\/\/\S*/gi, '[resource redacted]')
    .replace(
      /[^\s@<>()[\]"',;:]{1,64}@[^\s@<>()[\]"',;:]{1,253}\.\p{L}{2,63}/gu,
      '[account redacted]',
    )
  return cutText(redacted, longest)
}

/** The reviewed documents that a judgment touches, as they were reviewed. */
export function readExpectationsOf(
  { targetDocumentId, supportingDocumentIds, operations }: MemoryReviewJudgment,
  targets: MemoryDocument[],
) {
  const touched = new Set([
    targetDocumentId,
    ...supportingDocumentIds,
    ...operations.flatMap((operation) =>
      operation.type === 'link'
        ? [operation.documentId, operation.targetDocumentId]
        : operation.documentId,
    ),
  ])
  return targets
    .filter(({ id }) => touched.has(id))
    .map(({ id, path, revision }) => ({ documentId: id, path, revision }))
}
