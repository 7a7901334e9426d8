import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import SqliteDatabase, { type Database } from 'better-sqlite3'
import { compareTexts } from '../../shared/compareTexts.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { normalizeDecisionOnlyPartial } from '../../shared/routines/stepReceipts.ts'
import { committedColumn, indexedRunColumns } from './columns.ts'
import type { ConfigValues } from './configValues.ts'
import { isUnreadable } from './integrityError.ts'
import { RoutineRecords } from './RoutineRecords.ts'
import type { Row } from './recordRows.ts'
import { SupervisionStore } from './SupervisionStore.ts'
import { createSchema } from './schema.ts'

export const busyTimeoutMs = 3000

/**
 * What every operation of the store works with: the database of one workspace on one computer, its
 * proven records, and the one way to change them.
 */
export class RoutineDatabase {
  readonly sql: Database
  readonly records: RoutineRecords
  readonly supervision: SupervisionStore

  constructor(path: string) {
    mkdirSync(dirname(path), { recursive: true })
    this.sql = new SqliteDatabase(path)
    try {
      this.sql.pragma('journal_mode = WAL')
      this.sql.pragma('synchronous = FULL')
      // In KB. The system's own cache holds the file anyway.
      this.sql.pragma('cache_size = -2000')
      this.sql.pragma(`busy_timeout = ${busyTimeoutMs}`)
      this.records = new RoutineRecords(this.sql)
      this.supervision = new SupervisionStore(this.sql, () => this.records.bumpRevision())
      this.sql.function('routine_records_writing', () => Number(this.records.isWriting))
      this.sql.function('routine_state_digest', { deterministic: true }, (text) =>
        sha256Hex(String(text)),
      )
      createSchema(this.sql)
    } catch (failure) {
      this.sql.close()
      throw failure
    }
  }

  close() {
    this.sql.close()
  }

  /**
   * Runs a change that happens whole or not at all. Readers are told of it by the revision, except
   * when the body answers false: then there was nothing to do. A change that is not durable saves a
   * wait for the disk: until the next one is made, a power failure takes it back.
   */
  transaction<Result>(body: () => Result, { isShown = true, isDurable = true } = {}): Result {
    if (!isDurable) this.sql.pragma('synchronous = NORMAL')
    this.sql.exec('BEGIN IMMEDIATE')
    try {
      this.records.beginWrite()
      this.supervision.setWriteScope(true)
      const result = body()
      if (isShown && result !== false) this.put('revision', (this.config('revision') ?? 0) + 1)
      this.records.commitChanges()
      this.supervision.setWriteScope(false)
      this.sql.exec('COMMIT')
      return result
    } catch (failure) {
      // A full disk has already ended the transaction.
      if (this.sql.inTransaction) this.sql.exec('ROLLBACK')
      throw failure
    } finally {
      this.records.endWrite()
      if (!isDurable) this.sql.pragma('synchronous = FULL')
    }
  }

  config<Key extends keyof ConfigValues & string>(key: Key) {
    return this.records.readConfig(key)
  }

  put<Key extends keyof ConfigValues & string>(key: Key, value: ConfigValues[Key]) {
    const payload = JSON.stringify(value)
    // A row that is replaced gets a new place, and then all its indexes do.
    const update = this.sql.prepare('UPDATE config SET payload = ? WHERE key = ?')
    if (update.run(payload, key).changes) return
    this.sql.prepare('INSERT INTO config VALUES (?, ?)').run(key, payload)
  }

  /** Every write for a workspace begins here: the database belongs to the first one for good. */
  bindWorkspace(workspaceId: string) {
    const owner = this.config('workspaceId')
    if (owner === workspaceId) return
    if (owner !== null) {
      throw new ProductError('validation-failed', 'Routine storage belongs to another workspace.')
    }
    this.put('workspaceId', workspaceId)
    this.put(`issue-projection:${workspaceId}`, { workspaceId, size: 0, digest: sha256Hex('[]') })
    for (const order of ['result', 'scheduled'] as const) {
      this.put(`result-heads:${order}:${workspaceId}`, { workspaceId, order, heads: [] })
    }
  }

  /**
   * The runs whose rows meet a condition, each proven. The condition is asked of the live rows and of
   * the committed copies, which have the same columns and an index each; `accepts` then asks the
   * proven row, since either of them may be damaged or outdated.
   */
  runs(
    condition: string,
    parameters: unknown[],
    accepts: (row: Row, run: RoutineOccurrence) => boolean,
  ): RoutineOccurrence[] {
    // With a plain UNION, SQLite would go through all ids in order, so as to join the two sides.
    const ids = this.sql
      .prepare(
        `SELECT id FROM runs WHERE ${condition}
          UNION ALL SELECT id FROM ${committedRuns} WHERE ${condition}`,
      )
      .pluck()
      .all(...parameters, ...parameters) as string[]
    return [...new Set(ids)].sort(compareTexts).flatMap((id) => {
      const found = this.#readOrSkip(id)
      return found && accepts(found.row, found.run) ? [normalizeDecisionOnlyPartial(found.run)] : []
    })
  }

  /** The runs of a list that can be proven, in its order. */
  readRuns(ids: string[]) {
    const proven = this.records.provenRuns(ids)
    return [...new Set(ids)].flatMap((id) => {
      const found = proven.get(id) ?? this.#readOrSkip(id)
      return found ? [{ ...found, run: normalizeDecisionOnlyPartial(found.run) }] : []
    })
  }

  /** A tracked run; nothing for one that a tracking reset has taken out. */
  readTrackedRun(id: string) {
    const found = this.records.readRun(id)
    return found?.row.excluded === 0 ? found.run : null
  }

  /** As `readTrackedRun`, and nothing for one that can't be proven either. */
  findTrackedRun(id: string) {
    const found = this.#readOrSkip(id)
    return found?.row.excluded === 0 ? found.run : null
  }

  #readOrSkip(id: string) {
    try {
      return this.records.readRun(id)
    } catch (failure) {
      if (isUnreadable(failure)) return null
      throw failure
    }
  }
}

/** All runs as they were last committed, for reads while no write is open. */
export const committedRuns = `(SELECT id, ${indexedRunColumns
  .map((name) => `${committedColumn(name)} AS ${name}`)
  .join(', ')} FROM routine_record_committed WHERE kind = 'run')`
