import { rm } from 'node:fs/promises'
import SqliteDatabase from 'better-sqlite3'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/** Copies the whole database into a file, which stands alone. */
export async function writeSnapshot({ sql }: RoutineDatabase, path: string) {
  await rm(path, { force: true })
  await sql.backup(path)
  const copy = new SqliteDatabase(path)
  try {
    // Whoever reads a copy in WAL mode leaves two more files beside it, in the user's workspace.
    copy.pragma('journal_mode = DELETE')
  } finally {
    copy.close()
  }
}
