import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { type HealthScan, healthRuleSetVersion } from '../../shared/health/healthProtocol.ts'
import { clearsFinding } from '../../shared/node/health/clearsFinding.ts'
import {
  findingBasis,
  matchesFinding,
  repairAttemptKey,
} from '../../shared/node/health/findingIdentity.ts'
import {
  type HealthAdjudication,
  healthAdjudicationSchema,
} from '../../shared/records/healthAdjudication.ts'
import {
  type HealthException,
  type HealthFinding,
  type HealthInvalidation,
  type HealthQuery,
  type HealthQueryPage,
  type HealthReport,
  healthEvidenceClassSchema,
  healthFindingSchema,
  healthImpactSchema,
  healthReportSchema,
} from '../../shared/records/memoryHealth.ts'
import { countFindings, focusColumn } from './countFindings.ts'
import { covers } from './ExceptionFile.ts'
import { describeJudgment } from './judgments.ts'
import type { HealthDatabase } from './openHealthDatabase.ts'
import { repairable, toJudge } from './openWork.ts'

/** What becomes of a finding over the scans, as its row has it. */
interface Life {
  state: HealthFinding['state']
  delta: HealthFinding['delta']
  first_seen_at: string
  /** Null for what the last scan found: its row stays as it is from scan to scan. */
  last_seen_at: string | null
  resolved_at: string | null
  resolution: string | null
}

type Row = Life & { fingerprint: string; json: string }

const lifeFields = ['state', 'delta', 'first_seen_at', 'last_seen_at', 'resolved_at', 'resolution']
const columns = `fingerprint, json, ${lifeFields.join(', ')}`

/**
 * Copies that the user has brought back stay, also when one more joins them, or one is renamed or
 * edited: that makes another finding of them.
 */
const duplicates = `('memory.content.exact-duplicate', 'memory.content.likely-duplicate')`
const leaveWiderGroups = `INSERT OR IGNORE INTO left_to_user
  SELECT wider.fingerprint FROM left_to_user
  JOIN findings AS known ON known.fingerprint = left_to_user.fingerprint
  JOIN findings AS wider ON wider.state = 'open' AND wider.delta = 'new'
  WHERE known.rule_id IN ${duplicates} AND wider.rule_id IN ${duplicates} AND NOT EXISTS (
    SELECT 1 FROM json_each(known.json, '$.subjects') AS subject
    WHERE subject.value ->> 'documentId' NOT IN (
      SELECT value ->> 'documentId' FROM json_each(wider.json, '$.subjects')))`

/** Keeps the last report with its findings, and what becomes of each over the scans. */
export class FindingStore {
  #database: HealthDatabase
  #counts: ReturnType<typeof countFindings> | undefined
  #current: HealthReport | null | undefined

  constructor(database: HealthDatabase) {
    this.#database = database
  }

  current() {
    if (this.#current === undefined) {
      const row = this.#database
        .prepare<[], { json: string }>('SELECT json FROM reports WHERE current')
        .get()
      this.#current = row ? healthReportSchema.parse(JSON.parse(row.json)) : null
    }
    return this.#current
  }

  /** Takes in what a scan has found, and completes its report. */
  save(
    { facts: _, invalidation, ...run }: HealthScan,
    findings: HealthFinding[],
    { exceptions, documents }: { exceptions: HealthException[]; documents: number },
  ): HealthReport {
    return this.#change(() => {
      const previous = this.current()
      const baselineReset = previous !== null && previous.ruleSetVersion !== healthRuleSetVersion
      const completedAt = new Date().toISOString()
      this.#saveFindings(findings, { previous, baselineReset, completedAt, exceptions })
      this.#database.prepare(leaveWiderGroups).run()
      if (invalidation) this.#acknowledge(invalidation)

      const { counts, deltaCounts } = countFindings(this.#database)
      const report: HealthReport = {
        schemaVersion: 1,
        ...run,
        ruleSetVersion: healthRuleSetVersion,
        status: 'completed',
        completedAt,
        counts,
        deltaCounts,
        baselineReset,
        scannedDocuments: documents,
        repairReceiptIds: [],
        adjudication: { queued: 0, completed: 0, failed: 0 },
        message: 'Deterministic memory integrity scan completed.',
      }
      this.#database.prepare('UPDATE reports SET current = 0 WHERE current').run()
      this.#database
        .prepare('INSERT INTO reports (run_id, completed_at, current, json) VALUES (?, ?, 1, ?)')
        .run(report.runId, completedAt, JSON.stringify(report))
      return report
    })
  }

  query(query: HealthQuery): HealthQueryPage {
    const { limit, cursor, text, focus } = query
    const conditions: string[] = []
    const values: string[] = []
    const keep = (column: string, allowed: string[]) => {
      if (!allowed.length) return
      conditions.push(`${column} IN (${allowed.map(() => '?').join(', ')})`)
      values.push(...allowed)
    }
    keep('evidence_class', query.evidenceClasses)
    keep('impact', query.impacts)
    keep('state', query.states)
    keep('delta', query.deltas)
    keep('rule_id', query.ruleIds)
    keep('scope', query.scopes)
    keep('kind', query.kinds)
    if (focus && focus !== 'all') keep(focusColumn, [focus])
    if (text.trim()) {
      conditions.push('instr(searchable, ?)')
      values.push(text.trim().toLowerCase())
    }
    const offset = /^\d{1,9}$/.test(cursor ?? '') ? Number(cursor) : 0
    const rows = this.#rows(conditions, values, `LIMIT ${limit + 1} OFFSET ${offset}`)
    const { counts, triage, review } = this.#countAll()
    return {
      items: rows.slice(0, limit),
      nextCursor: rows.length > limit ? String(offset + limit) : null,
      counts,
      triage,
      review,
    }
  }

  finding(fingerprint: string) {
    const finding = this.#find(fingerprint)
    if (finding) return finding
    throw new ProductError('not-found', 'Health finding not found')
  }

  /** All of the current report. */
  all() {
    return this.#rows([], [])
  }

  /** What may be repaired without asking, the most important first. */
  repairable(limit: number, except: string[]) {
    const conditions = [...repairable, 'fingerprint NOT IN (SELECT value FROM json_each(?))']
    return this.#rows(conditions, [JSON.stringify(except)], `LIMIT ${limit}`)
  }

  /** What the AI still has to judge, or those among `only`. */
  toJudge(limit: number, only?: string[]) {
    const conditions = [...toJudge]
    if (only) conditions.push('fingerprint IN (SELECT value FROM json_each(?))')
    return this.#rows(conditions, only ? [JSON.stringify(only)] : [], `LIMIT ${limit}`)
  }

  /** Judgments hold until the finding changes. One that settles it does so at once. */
  recordJudgments(
    judgments: HealthAdjudication[],
    isCarriedOut: (judgment: HealthAdjudication) => boolean,
  ) {
    this.#change(() => {
      const now = new Date().toISOString()
      for (const judgment of judgments) {
        const { findingFingerprint, findingBasis, reviewVersion, reviewIncomplete } = judgment
        this.#database
          .prepare('INSERT OR REPLACE INTO adjudications VALUES (?, ?, ?, ?, ?, ?)')
          .run(
            findingFingerprint,
            now,
            (!reviewIncomplete && findingBasis) || null,
            reviewVersion ?? null,
            judgment.judgment,
            JSON.stringify(judgment),
          )
        const finding = this.#find(findingFingerprint)
        if (!finding) continue
        const isSettled = clearsFinding(judgment, finding) || isCarriedOut(judgment)
        this.#database
          .prepare('UPDATE findings SET resolution = ? WHERE fingerprint = ?')
          .run(describeJudgment(judgment), findingFingerprint)
        if (!isSettled) continue
        this.#database
          .prepare("UPDATE findings SET state = 'resolved', resolved_at = ? WHERE fingerprint = ?")
          .run(now, findingFingerprint)
      }
    })
  }

  judgment(fingerprint: string) {
    return this.judgments([fingerprint])[0] ?? null
  }

  judgments(fingerprints: string[]) {
    return this.#database
      .prepare<[string], string>(
        `SELECT json FROM adjudications
         WHERE finding_fingerprint IN (SELECT value FROM json_each(?))`,
      )
      .pluck()
      .all(JSON.stringify(fingerprints))
      .map((json) => healthAdjudicationSchema.parse(JSON.parse(json)))
  }

  invalidation(): HealthInvalidation | null {
    const row = this.#database
      .prepare<[], { json: string }>('SELECT json FROM source_invalidation')
      .get()
    return row ? JSON.parse(row.json) : null
  }

  recordInvalidation(invalidation: HealthInvalidation) {
    this.#database
      .prepare('INSERT OR REPLACE INTO source_invalidation VALUES (1, ?)')
      .run(JSON.stringify(invalidation))
  }

  /** One that was recorded meanwhile stays. */
  #acknowledge(invalidation: HealthInvalidation) {
    this.#database
      .prepare('DELETE FROM source_invalidation WHERE json = ?')
      .run(JSON.stringify(invalidation))
  }

  #saveFindings(
    findings: HealthFinding[],
    scan: {
      previous: HealthReport | null
      baselineReset: boolean
      completedAt: string
      exceptions: HealthException[]
    },
  ) {
    const { previous, baselineReset, completedAt, exceptions } = scan
    const before = new Map<string, Row>()
    for (const row of this.#database.prepare<[], Row>(`SELECT ${columns} FROM findings`).iterate())
      before.set(row.fingerprint, row)
    const judged = new Set(
      this.#database
        .prepare<[], string>('SELECT finding_fingerprint FROM adjudications')
        .pluck()
        .all(),
    )
    const insert = this.#database.prepare(insertion)
    const live = this.#database.prepare(
      `UPDATE findings SET ${lifeFields.map((field) => `${field} = @${field}`).join(', ')}
       WHERE fingerprint = @fingerprint`,
    )

    for (const finding of findings) {
      const { fingerprint } = finding
      const known = before.get(fingerprint)
      before.delete(fingerprint)
      const exception = exceptions.find((one) => covers(one, finding, completedAt))
      const judgment = judged.has(fingerprint) ? this.judgment(fingerprint)! : undefined
      const isCleared = judgment !== undefined && clearsFinding(judgment, finding)
      const isReopened = known?.state === 'resolved' && !isCleared
      const life: Life = {
        state: exception ? 'suppressed' : isCleared ? 'resolved' : 'open',
        delta: baselineReset
          ? 'persisting'
          : isReopened
            ? 'reopened'
            : known
              ? 'persisting'
              : 'new',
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
        if (!isSameLife(known, life)) live.run({ fingerprint, ...life })
        continue
      }
      // One strange document must not stop the check of all others.
      const { error } = healthFindingSchema.safeParse(finding)
      if (error) diagnostics.capture('maintenance.failed', error, { outcome: 'partial' })
      else insert.run(rowOf(finding, json, life))
    }

    const settle = this.#database.prepare(
      `UPDATE findings SET state = 'resolved', delta = 'resolved', last_seen_at = ?,
        resolved_at = ?, resolution = coalesce(resolution, 'No longer emitted by the rule.')
       WHERE fingerprint = ?`,
    )
    const drop = this.#database.prepare('DELETE FROM findings WHERE fingerprint = ?')
    for (const { fingerprint, state } of before.values()) {
      if (baselineReset || state === 'resolved') drop.run(fingerprint)
      else settle.run(previous?.completedAt ?? completedAt, completedAt, fingerprint)
    }
  }

  #find(fingerprint: string) {
    return this.#rows(['fingerprint = ?'], [fingerprint])[0]
  }

  #rows(conditions: string[], values: string[], rest = '') {
    const where = conditions.length ? `WHERE ${conditions.join(' AND ')}` : ''
    const rows = this.#database
      .prepare<string[], Row>(
        `SELECT ${columns} FROM findings ${where} ORDER BY position, rule_id, fingerprint ${rest}`,
      )
      .all(...values)
    const scannedAt = this.current()?.completedAt ?? ''
    return rows.map((row) => readRow(row, scannedAt))
  }

  /** Counting takes longer than a page of findings, and the user searches letter by letter. */
  #countAll() {
    this.#counts ??= countFindings(this.#database)
    return this.#counts
  }

  #change<T>(work: () => T) {
    try {
      return this.#database.transaction(work).immediate()
    } finally {
      this.#counts = undefined
      this.#current = undefined
    }
  }
}

const insertion = `INSERT OR REPLACE INTO findings (
    fingerprint, position, evidence_class, impact, rule_id, scope, kind, adjudicatable, searchable,
    basis, attempt_key, json, ${lifeFields.join(', ')}
  ) VALUES (
    @fingerprint, @position, @evidence_class, @impact, @rule_id, @scope, @kind, @adjudicatable,
    @searchable, @basis, @attempt_key, @json, ${lifeFields.map((field) => `@${field}`).join(', ')}
  )`

function rowOf(finding: HealthFinding, json: string, life: Life) {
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
function ruleText(finding: HealthFinding) {
  const { state, delta, firstSeenAt, lastSeenAt, resolvedAt, resolution, ...rule } = finding
  return JSON.stringify(rule)
}

function readRow(row: Row, scannedAt: string): HealthFinding {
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

function isSameLife(one: Life, other: Life) {
  return lifeFields.every((field) => one[field as keyof Life] === other[field as keyof Life])
}
