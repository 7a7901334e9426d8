import { type Database, SqliteError } from 'better-sqlite3'

/**
 * Throws when a row is in its table, though its index doesn't know it any more. Whoever believes such
 * an index fences a sound record, or saves it a second time, after which no index can be made anew.
 */
export function assertAbsent(database: Database, table: string, key: Record<string, string>) {
  const condition = Object.keys(key).map((name) => `${name} = @${name}`)
  const found = database
    .prepare(`SELECT 1 FROM ${table} NOT INDEXED WHERE ${condition.join(' AND ')}`)
    .get(key)
  if (found) throw new SqliteError(`An index of "${table}" is damaged.`, 'SQLITE_CORRUPT_INDEX')
}
