/*
 * Translates findings to rows of the findings table and back. What the rule says is stored as JSON
 * text, and what became of the finding since is stored in columns of its own. A scan can thus
 * compare the text and the life separately and write only what changed.
 */
import { findingBasis, repairAttemptKey } from '../../shared/node/health/findingIdentity.ts'
import {
  type HealthFinding,
  healthEvidenceClassSchema,
  healthImpactSchema,
} from '../../shared/records/memoryHealth.ts'

/** What becomes of a finding over the scans, as its row has it. */
export interface FindingLife {
  state: HealthFinding['state']
  delta: HealthFinding['delta']
  first_seen_at: string
  /** Null for what the last scan found: its row stays as it is from scan to scan. */
  last_seen_at: string | null
  resolved_at: string | null
  resolution: string | null
}

export type FindingRow = FindingLife & { fingerprint: string; json: string }

/**
 * These names are both column names and keys of FindingLife, and they build the select, the
 * insert, the update and the comparison. A field left out here would be neither saved nor noticed
 * as a change.
 */
export const lifeFields = [
  'state',
  'delta',
  'first_seen_at',
  'last_seen_at',
  'resolved_at',
  'resolution',
]
export const findingColumns = `fingerprint, json, ${lifeFields.join(', ')}`

export const insertFinding = `INSERT OR REPLACE INTO findings (
    fingerprint, position, evidence_class, impact, rule_id, scope, kind, adjudicatable, searchable,
    basis, attempt_key, json, ${lifeFields.join(', ')}
  ) VALUES (
    @fingerprint, @position, @evidence_class, @impact, @rule_id, @scope, @kind, @adjudicatable,
    @searchable, @basis, @attempt_key, @json, ${lifeFields.map((field) => `@${field}`).join(', ')}
  )`

/**
 * The position sorts by evidence class first, then by impact: class index 1 with impact index 2
 * gives 12. This holds while the impact index stays below 10. Rows with unchanged text keep their
 * old position, so reordering the schema options would mix two orders. At least one subject is
 * needed, for its kind is read.
 */
export function findingRow(finding: HealthFinding, json: string, life: FindingLife) {
  const { fingerprint, evidenceClass, impact, ruleId, scope, subjects, fixId } = finding
  return {
    fingerprint,
    position:
      10 * healthEvidenceClassSchema.options.indexOf(evidenceClass) +
      healthImpactSchema.options.indexOf(impact),
    evidence_class: evidenceClass,
    impact,
    rule_id: ruleId,
    scope,
    kind: subjects[0]!.kind,
    adjudicatable: Number(finding.adjudicatable),
    searchable: searchText(finding),
    basis: findingBasis(finding),
    attempt_key: fixId && repairAttemptKey(finding),
    json,
    ...life,
  }
}

/**
 * The text is in lower case, so a case-sensitive search must lower its term too.
 */
function searchText({ title, explanation, ruleId, subjects, evidence }: HealthFinding) {
  return [
    title,
    explanation,
    ruleId,
    ...subjects.flatMap(({ path, documentId, kind }) => [path, documentId ?? '', kind ?? '']),
    ...evidence.flatMap(({ pointer, excerpt }) => [pointer, excerpt]),
  ]
    .join(' ')
    .toLowerCase()
}

/** What the rule says, which is the same in every scan as long as the documents are. */
export function ruleText(finding: HealthFinding) {
  // The life is taken out because it changes between scans, and saveFindings compares this text as
  // a string. The order of the keys counts as well.
  const { state, delta, firstSeenAt, lastSeenAt, resolvedAt, resolution, ...rule } = finding
  return JSON.stringify(rule)
}

/**
 * The life is spread last, so the columns win over the JSON. A null last_seen_at means the finding
 * was in the last scan, so the time passed in stands for it.
 */
export function readFindingRow(row: FindingRow, scannedAt: string): HealthFinding {
  return {
    ...JSON.parse(row.json),
    state: row.state,
    delta: row.delta,
    firstSeenAt: row.first_seen_at,
    lastSeenAt: row.last_seen_at ?? scannedAt,
    resolvedAt: row.resolved_at,
    resolution: row.resolution,
  }
}

export function isSameLife(one: FindingLife, other: FindingLife) {
  return lifeFields.every(
    (field) => one[field as keyof FindingLife] === other[field as keyof FindingLife],
  )
}
