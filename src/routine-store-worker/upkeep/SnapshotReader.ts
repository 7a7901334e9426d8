import SqliteDatabase, { type Database, SqliteError } from 'better-sqlite3'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { Row } from '../database/recordRows.ts'
import { rebuildDatabase } from './rebuildDatabase.ts'

/**
 * Reads a snapshot file. When it is damaged, only the file is refused: the same failure of SQLite in
 * the live database stops all routines.
 */
export class SnapshotReader {
  #database: Database
  #path: string

  constructor(path: string) {
    this.#path = path
    this.#database = new SqliteDatabase(path)
  }

  /**
   * Looks at every page. The file was copied with whatever damage it had, which must not make a whole
   * backup useless: its indexes are made anew, and if that isn't enough all of it. Throws when nothing
   * helps.
   */
  check() {
    if (this.#isSound()) return
    this.#database.close()
    try {
      this.read(() => rebuildDatabase(this.#path))
    } finally {
      this.#database = new SqliteDatabase(this.#path)
    }
    if (!this.#isSound()) throw snapshotDamaged()
  }

  #isSound() {
    try {
      this.#database.exec('REINDEX')
      return this.#database.pragma('quick_check', { simple: true }) === 'ok'
    } catch (failure) {
      if (failure instanceof SqliteError) return false
      throw failure
    }
  }

  read<Result>(work: (snapshot: Database) => Result): Result {
    try {
      return work(this.#database)
    } catch (failure) {
      throw explain(failure)
    }
  }

  /** The rows of a table one by one, while they are written elsewhere. */
  *table(name: string) {
    yield* this.guard(() => this.#database.prepare(`SELECT * FROM ${name}`).iterate())
  }

  /** The same for rows that somebody else reads. Nothing begins, or stays open, that isn't asked for. */
  *guard(read: () => Iterable<unknown>): Generator<Row> {
    try {
      yield* read() as Iterable<Row>
    } catch (failure) {
      throw explain(failure)
    }
  }

  close() {
    this.#database.close()
  }
}

function explain(failure: unknown) {
  const isDamage =
    failure instanceof SqliteError && /^SQLITE_(?:CORRUPT|NOTADB|ERROR)/.test(failure.code)
  return isDamage ? snapshotDamaged(failure) : failure
}

function snapshotDamaged(cause?: unknown) {
  return new ProductError('validation-failed', 'Routine snapshot is damaged.', {}, { cause })
}
