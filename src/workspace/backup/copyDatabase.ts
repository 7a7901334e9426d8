import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { copyFile } from '../../shared/node/storage/copyFile.ts'

const pagesPerStep = 128
/** How long another program may keep its database locked, in milliseconds. */
const longestLock = 5000

/**
 * Copies a database as it is at one moment, also while others write it. Answers false, and copies
 * nothing, for a file that is no readable database, whatever its name says.
 */
export async function copyDatabase(source: string, target: string, signal?: AbortSignal) {
  // Without a timeout of its own, which would stop the whole application while it waits.
  const database = new Database(source, { readonly: true, fileMustExist: true, timeout: 0 })
  try {
    await holdMoment(database, signal)
    await mkdir(dirname(target), { recursive: true })
    await database.backup(target, {
      progress: () => {
        signal?.throwIfAborted()
        return pagesPerStep
      },
    })
    return true
  } catch (failure) {
    const code = systemErrorCode(failure) ?? ''
    if (/^SQLITE_(NOTADB|CORRUPT)/.test(code)) return false
    if (code !== 'SQLITE_READONLY_ROLLBACK') throw failure
    await copyInterrupted(source, target, signal)
    return true
  } finally {
    database.close()
  }
}

/** Held until the end: otherwise every write of another process would start the copy anew. */
async function holdMoment(database: Database.Database, signal?: AbortSignal) {
  const lastTry = performance.now() + longestLock
  database.exec('BEGIN')
  for (;;) {
    try {
      database.exec('SELECT count(*) FROM sqlite_schema')
      return
    } catch (failure) {
      const isLocked = systemErrorCode(failure)?.startsWith('SQLITE_BUSY')
      if (!isLocked || performance.now() > lastTry) throw failure
    }
    await wait(50, undefined, { signal })
  }
}

/** Its program was killed while it wrote. What it left half done is taken back, in the copy only. */
async function copyInterrupted(source: string, target: string, signal?: AbortSignal) {
  await copyFile(source, target, signal)
  await copyFile(`${source}-journal`, `${target}-journal`, signal)
  const copy = new Database(target, { fileMustExist: true })
  try {
    copy.exec('SELECT count(*) FROM sqlite_schema')
  } finally {
    copy.close()
  }
}
