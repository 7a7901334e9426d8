import SqliteDatabase, { type Database, SqliteError } from 'better-sqlite3'
import { isSameJson } from '../../shared/isSameJson.ts'
import { RoutineDatabase } from '../database/RoutineDatabase.ts'

/**
 * Throws when tables, indexes or triggers of a file are defined otherwise than in a new one: after a
 * changed letter there, nothing can be saved. A file in which they lie elsewhere is of another release.
 */
export function assertDefinitions(file: Database) {
  const model = new RoutineDatabase(':memory:')
  const [expected, found] = [definitionsOf(model.sql), definitionsOf(file)]
  model.close()
  const placesOf = (definitions: typeof found) => definitions.map(({ rootpage }) => rootpage)
  if (!isSameJson(placesOf(found), placesOf(expected)) || isSameJson(found, expected)) return
  throw new SqliteError('The definitions of the file are damaged.', 'SQLITE_CORRUPT')
}

export function assertFileDefinitions(path: string) {
  const file = new SqliteDatabase(path)
  try {
    assertDefinitions(file)
  } finally {
    file.close()
  }
}

function definitionsOf(database: Database) {
  return database
    .prepare('SELECT type, name, tbl_name, rootpage, sql FROM sqlite_schema ORDER BY rowid')
    .all() as { rootpage: number }[]
}
