import type { Database } from 'better-sqlite3'

/**
 * Has several reads see one state. Otherwise a record that another process saves between them looks
 * damaged: a store that is about to end may still write while the next one has begun.
 */
export function readTogether<Result>(database: Database, read: () => Result): Result {
  if (database.inTransaction) return read()
  database.exec('BEGIN')
  try {
    return read()
  } finally {
    // What was found damaged is saved, also when the read fails with it.
    if (database.inTransaction) commit(database)
  }
}

function commit(database: Database) {
  try {
    database.exec('COMMIT')
  } catch (failure) {
    if (database.inTransaction) database.exec('ROLLBACK')
    throw failure
  }
}
