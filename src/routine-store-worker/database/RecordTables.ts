/*
 * Reads and writes the rows in which a live record, its committed copy, its version and its faults
 * are kept, all through one statement cache. Nothing here decides which side is right:
 * `RoutineRecords` compares them and calls back to save the better one. On commit it takes the
 * live row, raises the version and saves a copy under that same number, since a later read rejects
 * a copy whose revision differs from the version.
 */
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { StatementCache } from '../../shared/node/storage/StatementCache.ts'
import { indexedRunColumns } from './columns.ts'
import { recordIntegrityError } from './integrityError.ts'
import {
  decodeRow,
  type RecordKind,
  type Row,
  recordTables,
  rowText,
  selectColumns,
} from './recordRows.ts'

/**
 * `primary` is the live row, `committed` the copy in `routine_record_committed`.
 */
type Side = 'primary' | 'committed'

/** A side that was found damaged, and what it held. */
export interface RecordFault {
  kind: RecordKind
  id: string
  /** The committed revision; -1 where none is known. */
  revision: number
  side: Side
  record: string
}

/** Where a record lies: its live row, the committed copy with its version, and the faults found in them. */
export class RecordTables {
  #statements: StatementCache

  constructor(statements: StatementCache) {
    this.#statements = statements
  }

  saveFault({ kind, id, revision, side, record }: RecordFault) {
    this.#run(
      'INSERT OR IGNORE INTO routine_record_faults VALUES (?, ?, ?, ?, ?)',
      kind,
      id,
      revision,
      side,
      record,
    )
  }

  saveLive(kind: RecordKind, row: Row) {
    const { table, columns } = recordTables[kind]
    this.#run(
      `INSERT OR REPLACE INTO ${table} (${columns.join(', ')})
        VALUES (${columns.map(() => '?').join(', ')})`,
      ...columns.map((name) => row[name]),
    )
  }

  /**
   * The digest is taken from the very text that is stored, so a later change to either shows. A
   * commit passes the next version here, a repair the revision the copy already had.
   */
  saveCopy(kind: RecordKind, id: string, revision: number, row: Row) {
    const record = rowText(kind, row)
    const indexed = kind === 'run' ? indexedRunColumns : []
    const columns = ['kind', 'id', 'revision', 'record', 'digest', ...indexed]
    // On conflict, `slice(2)` leaves `kind` and `id` alone: for a configuration value just
    // `revision`, `record` and `digest` are set anew.
    this.#run(
      `INSERT INTO routine_record_committed (${columns.join(', ')})
        VALUES (${columns.map(() => '?').join(', ')})
        ON CONFLICT DO UPDATE SET ${columns
          .slice(2)
          .map((name) => `${name} = excluded.${name}`)
          .join(', ')}`,
      kind,
      id,
      revision,
      record,
      sha256Hex(record),
      ...indexed.map((name) => row[name]),
    )
  }

  /**
   * The first version is 0, then 1, 2 and so on. A stored version that isn't a number, or is too
   * large to count on exactly, is refused before anything is written.
   */
  nextVersion(kind: RecordKind, id: string) {
    const version = this.version(kind, id)
    const next = version === undefined ? 0 : Number(version) + 1
    if (!Number.isSafeInteger(next)) throw recordIntegrityError()
    this.#run(
      `INSERT INTO routine_record_versions VALUES (?, ?, ?)
        ON CONFLICT DO UPDATE SET revision = excluded.revision`,
      kind,
      id,
      next,
    )
    return next
  }

  live(kind: RecordKind, id: string) {
    const { table, key, columns } = recordTables[kind]
    return this.#row(`SELECT ${selectColumns(columns)} FROM ${table} WHERE ${key} = ?`, id)
  }

  copy(kind: RecordKind, id: string) {
    const columns = selectColumns(['revision', 'record', 'digest', ...indexedRunColumns])
    return this.#row(
      `SELECT ${columns} FROM routine_record_committed WHERE kind = ? AND id = ?`,
      kind,
      id,
    )
  }

  /**
   * Gives undefined where no version is noted. Callers must test for just that, as 0 is a valid
   * version.
   */
  version(kind: RecordKind, id: string) {
    const row = this.#row(
      `SELECT ${selectColumns(['revision'])} FROM routine_record_versions WHERE kind = ? AND id = ?`,
      kind,
      id,
    )
    return row?.revision
  }

  /** Forgets a record whose live row is gone. */
  forget(kind: RecordKind, id: string) {
    // `changes` is not among them, because `commitChanges` is still going through its list and
    // empties that table itself afterwards.
    for (const table of ['versions', 'committed', 'faults']) {
      this.#run(`DELETE FROM routine_record_${table} WHERE kind = ? AND id = ?`, kind, id)
    }
    this.leaveQuarantine(kind, id)
  }

  /** Whether the write under way has changed it. */
  isChanged(kind: RecordKind, id: string) {
    const changed = 'SELECT 1 FROM routine_record_changes WHERE kind = ? AND id = ?'
    return this.#row(changed, kind, id) !== null
  }

  isQuarantined(kind: RecordKind, id: string) {
    return this.#row('SELECT 1 FROM quarantine WHERE kind = ? AND id = ?', kind, id) !== null
  }

  quarantine(kind: RecordKind, id: string) {
    this.#run('INSERT OR IGNORE INTO quarantine VALUES (?, ?)', kind, id)
  }

  leaveQuarantine(kind: RecordKind, id: string) {
    this.#run('DELETE FROM quarantine WHERE kind = ? AND id = ?', kind, id)
  }

  #row(sql: string, ...parameters: unknown[]): Row | null {
    const row = this.#statements.prepare(sql).get(...parameters)
    return row === undefined ? null : decodeRow(row as Row)
  }

  #run(sql: string, ...parameters: unknown[]) {
    this.#statements.prepare(sql).run(...parameters)
  }
}
