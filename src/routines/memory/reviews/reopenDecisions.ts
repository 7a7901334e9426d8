/*
 * Gathers what answered recommendations rest on today and passes it to `reopenChanged`. Two maps
 * are built for that: current evidence by finding fingerprint, and current versions by rule id.
 * Findings fill the evidence first, then answered decisions overwrite entries with the same
 * fingerprint. The call comes last, so the paging through answers has ended before it can change
 * them.
 */
import type { DescribedDocument } from '../../../shared/memory/memoryDocument.ts'
import {
  type MaintenanceDecision,
  reopenableDispositions,
} from '../../../shared/records/maintenanceDecisions.ts'
import type { HealthFinding } from '../../../shared/records/memoryHealth.ts'
import { isMemoryReview } from '../../../shared/records/routines.ts'
import { BuiltInRoutines } from '../../../shared/routines/BuiltInRoutines.ts'
import { judgmentRuleId } from './buildDecision.ts'
import type { ReviewDecisions } from './ReviewDecisions.ts'

interface Sources {
  decisions: ReviewDecisions
  /** What a check of the memory has found and nobody has settled. */
  findings: HealthFinding[]
  documents: DescribedDocument[]
  now: string
}

/** Asks the user again about recommendations whose documents or rules have changed since the answer. */
export async function reopenDecisions({ decisions, findings, documents, now }: Sources) {
  const currentEvidence = new Map(
    findings.map(({ fingerprint, subjects }) => [
      fingerprint,
      subjects.flatMap(({ revision }) => revision ?? []),
    ]),
  )
  const revisions = new Map(documents.map(({ id, revision }) => [id, revision]))
  for await (const decision of answeredDecisions(decisions)) {
    const { findingFingerprint, evidenceSubjects, evidenceRevisions } = decision
    // Without subjects there is nothing to compare, so the map keeps what a finding gave for this
    // fingerprint, or has no entry.
    if (!evidenceSubjects.length) continue
    // A document that is gone leaves no gap, so later revisions move up: for subjects at r1 and r2
    // with the first gone this is [r2], and r2 at index 0 differs from r1.
    const current = evidenceSubjects.flatMap(({ documentId }) => revisions.get(documentId) ?? [])
    const isSame = evidenceSubjects.every(({ revision }, index) => current[index] === revision)
    // An answer holds as long as all that it rests on is as it was.
    currentEvidence.set(findingFingerprint, isSame ? evidenceRevisions : current)
  }
  const currentRuleVersions = new Map([
    ...findings.map(({ ruleId, ruleVersion }) => [ruleId, ruleVersion] as const),
    ...BuiltInRoutines.filter(({ id }) => isMemoryReview(id)).map(
      ({ id, version }) => [judgmentRuleId(id), version] as const,
    ),
  ])
  await decisions.reopenChanged({ currentEvidence, currentRuleVersions, now })
}

async function* answeredDecisions(
  decisions: Pick<ReviewDecisions, 'query'>,
): AsyncIterable<MaintenanceDecision> {
  // Null asks for the first page. The loop ends when no cursor comes back, not when a page is
  // empty.
  let cursor: string | null = null
  do {
    const page = await decisions.query({
      dispositions: reopenableDispositions,
      text: '',
      cursor,
      limit: 50,
    })
    yield* page.items
    cursor = page.nextCursor
  } while (cursor)
}
