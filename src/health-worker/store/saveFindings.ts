/*
 * Merges the result of a scan into the stored findings. It loads the known rows, gives each found
 * one its new life from exceptions, judgments and its past, and writes only differences. What
 * remains of the known rows was not found: it is first settled as resolved, and dropped by a later
 * scan. Choices the user made for groups of duplicates are carried over at the end.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { clearsFinding } from '../../shared/node/health/clearsFinding.ts'
import { matchesFinding } from '../../shared/node/health/findingIdentity.ts'
import {
  type HealthException,
  type HealthFinding,
  type HealthReport,
  healthFindingSchema,
} from '../../shared/records/memoryHealth.ts'
import { covers } from './ExceptionFile.ts'
import {
  type FindingLife,
  type FindingRow,
  findingColumns,
  findingRow,
  insertFinding,
  isSameLife,
  lifeFields,
  ruleText,
} from './findingRows.ts'
import { describeJudgment, readJudgments } from './judgments.ts'
import type { HealthDatabase } from './openHealthDatabase.ts'

const duplicates = `('memory.content.exact-duplicate', 'memory.content.likely-duplicate')`
/**
 * Copies that the user has brought back stay, also when one more joins them, or one is renamed or
 * edited: that makes another finding of them.
 */
const leaveWiderGroups = `INSERT OR IGNORE INTO left_to_user
  SELECT wider.fingerprint FROM left_to_user
  JOIN findings AS known ON known.fingerprint = left_to_user.fingerprint
  JOIN findings AS wider ON wider.state = 'open' AND wider.delta = 'new'
  WHERE known.rule_id IN ${duplicates} AND wider.rule_id IN ${duplicates} AND NOT EXISTS (
    SELECT 1 FROM json_each(known.json, '$.subjects') AS subject
    WHERE subject.value ->> 'documentId' NOT IN (
      SELECT value ->> 'documentId' FROM json_each(wider.json, '$.subjects')))`

/** Takes in what a scan has found, and settles what it no longer finds. */
export function saveFindings(
  database: HealthDatabase,
  findings: HealthFinding[],
  scan: {
    previous: HealthReport | null
    /**
     * When set, nothing counts as new or reopened, and rows not found again are dropped at once
     * instead of being settled.
     */
    baselineReset: boolean
    completedAt: string
    exceptions: HealthException[]
  },
) {
  const { previous, baselineReset, completedAt, exceptions } = scan
  // Findings that turn up are taken out of this map, so that what is left at the end is what the
  // scan missed. The iteration must finish before any write, because better-sqlite3 keeps the
  // connection busy meanwhile.
  const before = new Map<string, FindingRow>()
  for (const row of database
    .prepare<[], FindingRow>(`SELECT ${findingColumns} FROM findings`)
    .iterate())
    before.set(row.fingerprint, row)
  // Spares a query for each finding that has no judgment.
  const judged = new Set(
    database.prepare<[], string>('SELECT finding_fingerprint FROM adjudications').pluck().all(),
  )
  const insert = database.prepare(insertFinding)
  const live = database.prepare(
    `UPDATE findings SET ${lifeFields.map((field) => `${field} = @${field}`).join(', ')}
     WHERE fingerprint = @fingerprint`,
  )

  for (const finding of findings) {
    const { fingerprint } = finding
    const known = before.get(fingerprint)
    before.delete(fingerprint)
    const exception = exceptions.find((one) => covers(one, finding, completedAt))
    const judgment = judged.has(fingerprint)
      ? readJudgments(database, [fingerprint])[0]!
      : undefined
    const isCleared = judgment !== undefined && clearsFinding(judgment, finding)
    const isReopened = known?.state === 'resolved' && !isCleared
    // An exception outranks a clearing judgment for the state. A row that was resolved and is
    // found again without being cleared becomes open and reopened, keeps its first_seen_at and
    // loses its resolved_at; the next scan makes it persisting.
    const life: FindingLife = {
      state: exception ? 'suppressed' : isCleared ? 'resolved' : 'open',
      delta: baselineReset ? 'persisting' : isReopened ? 'reopened' : known ? 'persisting' : 'new',
      first_seen_at: known?.first_seen_at ?? completedAt,
      last_seen_at: null,
      resolved_at: isCleared ? (known?.resolved_at ?? completedAt) : null,
      resolution: exception
        ? `Excepted by user: ${exception.reason}`
        : judgment && matchesFinding(judgment, finding)
          ? describeJudgment(judgment)
          : null,
    }
    const json = ruleText(finding)
    if (known?.json === json) {
      // The other columns were derived from this same text, so only the life can differ.
      if (!isSameLife(known, life)) live.run({ fingerprint, ...life })
      continue
    }
    // One strange document must not stop the check of all others.
    const { error } = healthFindingSchema.safeParse(finding)
    // A finding that fails the schema is reported and skipped. Its old row has already left the
    // map, so it is neither updated nor settled.
    if (error) diagnostics.capture('maintenance.failed', error, { outcome: 'partial' })
    else insert.run(findingRow(finding, json, life))
  }

  const settle = database.prepare(
    `UPDATE findings SET state = 'resolved', delta = 'resolved', last_seen_at = ?,
      resolved_at = ?, resolution = coalesce(resolution, 'No longer emitted by the rule.')
     WHERE fingerprint = ?`,
  )
  const drop = database.prepare('DELETE FROM findings WHERE fingerprint = ?')
  for (const { fingerprint, state } of before.values()) {
    // A finding missed by one scan is settled, with the previous scan as the time it was last
    // seen. Missed by the next as well, it is already resolved and is deleted.
    if (baselineReset || state === 'resolved') drop.run(fingerprint)
    else settle.run(previous?.completedAt ?? completedAt, completedAt, fingerprint)
  }
  // Must come last, since it looks for new rows of this scan and for old ones just settled. If the
  // user left copies A and B alone, a new finding for A, B and C is left to them too.
  database.prepare(leaveWiderGroups).run()
}
