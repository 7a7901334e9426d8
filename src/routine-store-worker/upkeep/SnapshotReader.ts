import SqliteDatabase, { type Database, SqliteError } from 'better-sqlite3'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { Row } from '../database/recordRows.ts'

/**
 * Reads a snapshot file. When it is damaged, only the file is refused: the same failure of SQLite in
 * the live database stops all routines.
 */
export class SnapshotReader {
  #database: Database

  constructor(path: string) {
    this.#database = new SqliteDatabase(path)
  }

  /**
   * Looks at every page; throws when one is damaged. The indexes are made anew before: the copy has
   * them as they were, and one that was damaged would make a whole backup useless.
   */
  check() {
    this.read((snapshot) => snapshot.exec('REINDEX'))
    const answer = this.read((snapshot) => snapshot.pragma('quick_check', { simple: true }))
    if (answer !== 'ok') throw snapshotDamaged()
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
