import { closeSync, openSync, renameSync, rmSync, writeSync } from 'node:fs'
import SqliteDatabase, { type Database, SqliteError, type Statement } from 'better-sqlite3'
import { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { noteLostChanges } from '../issues/lostChanges.ts'
import { assertDefinitions } from './assertDefinitions.ts'

/**
 * Makes a new file of all rows that a damaged one still gives. Most records are kept twice, so that
 * little or nothing is missing afterwards. Throws when nothing can be read, or when another process uses
 * the file.
 */
export function rebuildDatabase(path: string) {
  try {
    moveRows(path)
  } catch (failure) {
    if (!isUnreadableFile(failure)) throw failure
    renewSchemaPages(path)
    moveRows(path)
  }
}

function moveRows(path: string) {
  const rebuilt = `${path}-rebuilt`
  removeDatabase(rebuilt)
  const damaged = new SqliteDatabase(path)
  try {
    assertDefinitions(damaged)
    // Only whoever has the file alone can do this, and all changes are in the file itself then.
    damaged.pragma('journal_mode = DELETE')
    const next = new RoutineDatabase(rebuilt)
    try {
      const count = next.sql.transaction(() => copyRows(damaged, next.sql))()
      if (!count) throw new SqliteError('Nothing of the file can be read.', 'SQLITE_NOTADB')
      next.transaction(() => next.records.captureUncopied(), { isShown: false })
      next.transaction(() => noteLostChanges(next), { isShown: false })
      next.sql.pragma('journal_mode = DELETE')
    } finally {
      next.close()
    }
  } catch (failure) {
    removeDatabase(rebuilt)
    throw failure
  } finally {
    damaged.close()
  }
  renameSync(rebuilt, path)
}

/**
 * Writes the pages anew that tell where the tables lie. In all files they are the same, since each
 * begins with the whole schema.
 */
function renewSchemaPages(path: string) {
  const model = new RoutineDatabase(':memory:')
  const pages = model.sql
    .prepare(`SELECT pgoffset, pgsize FROM dbstat WHERE name = 'sqlite_schema'`)
    .all() as { pgoffset: number; pgsize: number }[]
  const content = model.sql.serialize()
  model.close()
  // No size in the header means that of the file.
  content.fill(0, 28, 32)
  const file = openSync(path, 'r+')
  try {
    for (const { pgoffset, pgsize } of pages) writeSync(file, content, pgoffset, pgsize, pgoffset)
  } finally {
    closeSync(file)
  }
}

export function removeDatabase(path: string) {
  for (const end of ['', '-wal', '-shm']) rmSync(path + end, { force: true })
}

function copyRows(from: Database, to: Database) {
  const tables = to
    .prepare(`SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'`)
    .pluck()
    .all() as string[]
  let count = 0
  for (const table of tables) {
    const columns = to.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table)
    const read = from.prepare(`SELECT * FROM ${table} WHERE rowid = ?`).safeIntegers()
    const insert = to.prepare(
      `INSERT OR REPLACE INTO ${table} (${columns.join(', ')})
        VALUES (${columns.map((name) => `@${name}`).join(', ')})`,
    )
    for (const id of rowIds(from, table)) {
      for (const row of untilDamage(() => [read.get(id)])) {
        if (row) count += insertIfSound(insert, row)
      }
    }
  }
  // They repeat what the copies say, and without its version a record would count as damaged.
  to.exec(`INSERT OR IGNORE INTO routine_record_versions
    SELECT kind, id, revision FROM routine_record_committed`)
  return count
}

/** SQLite doesn't notice all damage: what it gives of a torn page may be a row of nothing. */
function insertIfSound(insert: Statement, row: unknown) {
  try {
    return insert.run(row).changes
  } catch (failure) {
    if (!(failure instanceof SqliteError && failure.code.startsWith('SQLITE_CONSTRAINT')))
      throw failure
    return 0
  }
}

/** The rows that the table names from both ends up to its damage, and those that its indexes name. */
function rowIds(database: Database, table: string) {
  const indexes = database
    .prepare('SELECT name FROM pragma_index_list(?) WHERE partial = 0')
    .pluck()
    .all(table) as string[]
  const queries = [
    `${table} NOT INDEXED ORDER BY rowid`,
    `${table} NOT INDEXED ORDER BY rowid DESC`,
    ...indexes.map((name) => `${table} INDEXED BY "${name}"`),
  ]
  const ids = new Set<unknown>()
  for (const query of queries) {
    const read = database.prepare(`SELECT rowid FROM ${query}`).pluck()
    for (const id of untilDamage(() => read.iterate())) ids.add(id)
  }
  return ids
}

function* untilDamage<Row>(read: () => Iterable<Row>) {
  try {
    yield* read()
  } catch (failure) {
    if (!isUnreadableFile(failure)) throw failure
  }
}

export function isUnreadableFile(failure: unknown) {
  return failure instanceof SqliteError && /^SQLITE_(?:CORRUPT|NOTADB)/.test(failure.code)
}
