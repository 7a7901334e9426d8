import { existsSync, renameSync } from 'node:fs'
import { dirname } from 'node:path'
import Database from 'better-sqlite3'
import { diagnostics } from '../../diagnostics/DiagnosticsFacade.ts'
import { systemErrorCode } from '../../errors/storageErrors.ts'
import { makeFolderSync } from './makeFolder.ts'

/** Opens a database with these tables. A damaged one is kept beside it, and a new one takes its place. */
export function openDatabase(file: string, tables: string) {
  makeFolderSync(dirname(file))
  try {
    return connect(file, tables)
  } catch (failure) {
    if (!isDamage(failure)) throw failure
    diagnostics.capture('storage.failed', failure, { stage: 'read', outcome: 'failed' })
    setAside(file)
    return connect(file, tables)
  }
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

function connect(file: string, tables: string) {
  const database = new Database(file)
  try {
    // Opening reads nothing: what is no database shows only here.
    database.pragma('journal_mode = WAL')
    database.pragma('synchronous = NORMAL')
    database.exec(tables)
    return database
  } catch (failure) {
    database.close()
    throw failure
  }
}
