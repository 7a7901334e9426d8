import { existsSync, renameSync } from 'node:fs'
import { dirname } from 'node:path'
import Database from 'better-sqlite3'
import { diagnostics } from '../../diagnostics/DiagnosticsFacade.ts'
import { systemErrorCode } from '../../errors/storageErrors.ts'
import { makeFolderSync } from './makeFolder.ts'

/**
 * Opens a database with these tables. A damaged one is kept beside it, and a new one takes its place.
 * Damage in its middle shows only to whoever reads there, which `read` does for those whose users
 * couldn't help themselves later.
 */
export function openDatabase(
  file: string,
  tables: string,
  read: (database: Database.Database) => void = () => {},
) {
  makeFolderSync(dirname(file))
  try {
    return connect(file, tables, read)
  } catch (failure) {
    if (!isDamage(failure)) throw failure
    diagnostics.capture('storage.failed', failure, { stage: 'read', outcome: 'failed' })
    setAside(file)
    return connect(file, tables, read)
  }
}

/** For `openDatabase`. Takes 4 ms for each megabyte. */
export function readWhole(database: Database.Database) {
  const found = database.pragma('quick_check(1)', { simple: true })
  if (found !== 'ok') throw new Database.SqliteError(String(found), 'SQLITE_CORRUPT')
}

/** Whether the file itself is at fault, and not the disk or another program that holds it. */
export function isDamage(failure: unknown) {
  return /^SQLITE_(?:CORRUPT|NOTADB)/.test(systemErrorCode(failure) ?? '')
}

export function setAside(file: string) {
  const name = `${file}.corrupt-${Date.now()}`
  // The log of a database holds a part of it, and would spoil the next one.
  for (const part of ['', '-wal', '-shm'])
    if (existsSync(file + part)) renameSync(file + part, name + part)
}

function connect(file: string, tables: string, read: (database: Database.Database) => void) {
  const database = new Database(file)
  try {
    // Opening reads nothing: what is no database shows only here.
    database.pragma('journal_mode = WAL')
    database.pragma('synchronous = NORMAL')
    // In KB. Each database would keep 16 MB of its file, which the system's own cache holds anyway.
    database.pragma('cache_size = -2000')
    database.exec(tables)
    read(database)
    return database
  } catch (failure) {
    database.close()
    throw failure
  }
}
