/*
 * Stores the findings of a scan in a database, together with its report, the judgments on findings
 * and a note that sources have changed. A scan enters through `save`, and judgments enter through
 * `recordJudgments`. Both run in `#change`, which wraps them in a transaction and then drops the
 * cached report and counts. Reads of findings all come down to `#rows`, which builds the SQL from
 * conditions and dates the rows by the current report.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { type HealthScan, healthRuleSetVersion } from '../../shared/health/healthProtocol.ts'
import { clearsFinding } from '../../shared/node/health/clearsFinding.ts'
import type { HealthAdjudication } from '../../shared/records/healthAdjudication.ts'
import {
  type HealthException,
  type HealthFinding,
  type HealthInvalidation,
  type HealthQuery,
  type HealthQueryPage,
  type HealthReport,
  healthReportSchema,
} from '../../shared/records/memoryHealth.ts'
import { countFindings, focusColumn } from './countFindings.ts'
import { type FindingRow, findingColumns, readFindingRow } from './findingRows.ts'
import { describeJudgment, readJudgments } from './judgments.ts'
import type { HealthDatabase } from './openHealthDatabase.ts'
import { repairable, toJudge } from './openWork.ts'
import { saveFindings } from './saveFindings.ts'

/** Keeps the last report with its findings, and what becomes of each over the scans. */
export class FindingStore {
  #database: HealthDatabase
  /**
   * Undefined until a query needs it, and again after every `#change`.
   */
  #counts: ReturnType<typeof countFindings> | undefined
  /**
   * Undefined means not read yet, null means read and no current report found. Keeping the two
   * apart saves a query on each call before the first scan.
   */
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
    // `facts` is taken out of the scan above, so it does not end up in the stored report.
    return this.#change(() => {
      // Must be read before the new report is inserted, since `current` would otherwise return the
      // new one.
      const previous = this.current()
      // A first scan has no baseline to reset. The flag is set when the last report was made under
      // another version of the rules.
      const baselineReset = previous !== null && previous.ruleSetVersion !== healthRuleSetVersion
      const completedAt = new Date().toISOString()
      saveFindings(this.#database, findings, { previous, baselineReset, completedAt, exceptions })
      if (invalidation) this.#acknowledge(invalidation)

      // Counts afresh, inside the transaction, because `#counts` may still hold the numbers from
      // before `saveFindings`.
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
      // Takes the mark from the old report before the new one gets it, so that `current` finds a
      // single row. The old report stays in the table.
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
    // An empty list sets no condition, so that filter lets everything through. Otherwise there is
    // one placeholder per value: two impacts give `impact IN (?, ?)`. Conditions and values must
    // be added in the same order, as the values are bound by position.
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
      // `instr` takes the text literally, so a "%" or "_" that the user types is no wildcard. It
      // also heeds case, hence the lower-casing below.
      conditions.push('instr(searchable, ?)')
      values.push(text.trim().toLowerCase())
    }
    // The cursor is an offset in digits. Anything else, or nothing, starts at the first row, and
    // the check leaves a plain number to put into the SQL.
    const offset = /^\d{1,9}$/.test(cursor ?? '') ? Number(cursor) : 0
    // Asks for one row too many, to learn whether another page follows. With limit 50 and offset
    // 100 it reads up to 51 rows: if all come, 50 are returned and the next cursor is "150".
    const rows = this.#rows(conditions, values, `LIMIT ${limit + 1} OFFSET ${offset}`)
    // These numbers cover the stored findings as a whole and ignore the filters above.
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
    // The whole list travels as one JSON parameter, so its length doesn't change the statement. An
    // empty list excludes nothing.
    const conditions = [...repairable, 'fingerprint NOT IN (SELECT value FROM json_each(?))']
    return this.#rows(conditions, [JSON.stringify(except)], `LIMIT ${limit}`)
  }

  /** What the AI still has to judge, or those among `only`. */
  toJudge(limit: number, only?: string[]) {
    // Copied, because the push below would otherwise change the imported list for later calls.
    const conditions = [...toJudge]
    // Leaving out `only` sets no restriction, but an empty array matches no finding at all.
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
        // An incomplete review is stored with a null basis, though its judgment is kept in full.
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
        // The finding may be gone by now. Its judgment is stored all the same, and the loop goes
        // on to the next.
        const finding = this.#find(findingFingerprint)
        if (!finding) continue
        const isSettled = clearsFinding(judgment, finding) || isCarriedOut(judgment)
        // The judgment is described on the finding even if it settles nothing. The state changes
        // only in the second update.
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
    return readJudgments(this.#database, fingerprints)
  }

  invalidation(): HealthInvalidation | null {
    const row = this.#database
      .prepare<[], { json: string }>('SELECT json FROM source_invalidation')
      .get()
    return row ? JSON.parse(row.json) : null
  }

  /**
   * The fixed key 1 makes the table hold one invalidation, so a newer one replaces the older.
   */
  recordInvalidation(invalidation: HealthInvalidation) {
    this.#database
      .prepare('INSERT OR REPLACE INTO source_invalidation VALUES (1, ?)')
      .run(JSON.stringify(invalidation))
  }

  /** One that was recorded meanwhile stays. */
  #acknowledge(invalidation: HealthInvalidation) {
    // Deletes by the exact JSON text, so the object must serialize just as it did when recorded,
    // with its properties in the same order. If another was recorded during the scan, the text
    // differs and nothing is deleted.
    this.#database
      .prepare('DELETE FROM source_invalidation WHERE json = ?')
      .run(JSON.stringify(invalidation))
  }

  #find(fingerprint: string) {
    return this.#rows(['fingerprint = ?'], [fingerprint])[0]
  }

  /**
   * Conditions and `rest` go into the SQL as they are, so callers must put outside text into
   * `values`. The fixed order, with the fingerprint last, keeps pages from overlapping while the
   * findings stay unchanged.
   */
  #rows(conditions: string[], values: string[], rest = '') {
    const where = conditions.length ? `WHERE ${conditions.join(' AND ')}` : ''
    const rows = this.#database
      .prepare<string[], FindingRow>(
        `SELECT ${findingColumns} FROM findings ${where} ORDER BY position, rule_id, fingerprint ${rest}`,
      )
      .all(...values)
    const scannedAt = this.current()?.completedAt ?? ''
    return rows.map((row) => readFindingRow(row, scannedAt))
  }

  /** Counting takes longer than a page of findings, and the user searches letter by letter. */
  #countAll() {
    this.#counts ??= countFindings(this.#database)
    return this.#counts
  }

  /**
   * Clears both caches even when the work throws: `current` may have been filled during a
   * transaction that was then rolled back. Methods that change findings or reports must go through
   * here, or later reads would return old numbers.
   */
  #change<T>(work: () => T) {
    try {
      return this.#database.transaction(work).immediate()
    } finally {
      this.#counts = undefined
      this.#current = undefined
    }
  }
}
