import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import Database from 'better-sqlite3'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'

const pagesPerStep = 128

/**
 * Copies a database as it is at one moment, also while others write it. Answers false, and copies
 * nothing, for a file that is no readable database, whatever its name says.
 */
export async function copyDatabase(source: string, target: string, signal?: AbortSignal) {
  const database = new Database(source, { readonly: true, fileMustExist: true })
  try {
    // Held until the end: otherwise every write of another process would start the copy anew.
    database.exec('BEGIN; SELECT count(*) FROM sqlite_schema')
    await mkdir(dirname(target), { recursive: true })
    await database.backup(target, {
      progress: () => {
        signal?.throwIfAborted()
        return pagesPerStep
      },
    })
    return true
  } catch (failure) {
    if (/^SQLITE_(NOTADB|CORRUPT)/.test(systemErrorCode(failure) ?? '')) return false
    throw failure
  } finally {
    database.close()
  }
}
