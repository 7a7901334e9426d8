/*
 * Replaces the contents of the library's search table from a worker thread, within one SQLite
 * transaction. The calling thread gets each body and hands over one row at a time, waiting for the
 * worker's answer before it goes on. A last null commits.
 */
import { once } from 'node:events'
import { createRequire } from 'node:module'
import { Worker } from 'node:worker_threads'
import { searchableText } from './searchText.ts'

export interface SearchRow {
  rowid: number
  itemId: string
  path: string
  name: string
}

export const insertSearchRow = `
  INSERT INTO library_fts (rowid, item_id, relative_path, display_name, body)
  VALUES (@rowid, @itemId, @path, @name, @body)`

/** A text, so that it needs no file of its own beside the bundle. */
const program = `
const { parentPort, workerData } = require('node:worker_threads')
const Database = require(workerData.sqlite)
const database = new Database(workerData.file)
database.exec('BEGIN IMMEDIATE; DELETE FROM library_fts')
const insert = database.prepare(workerData.insertSearchRow)
parentPort.on('message', (row) => {
  if (row) insert.run(row)
  else database.exec('COMMIT')
  parentPort.postMessage(null)
})
`

/** Writes all rows of the search anew, or leaves them as they are. */
export async function rebuildSearch(
  file: string,
  rows: SearchRow[],
  bodyOf: (row: SearchRow) => Promise<string>,
) {
  const sqlite = createRequire(import.meta.url).resolve('better-sqlite3')
  const thread = new Worker(program, { eval: true, workerData: { file, sqlite, insertSearchRow } })
  // Listening starts before the row is posted, so the answer can't be missed. `once` also rejects
  // when the worker fails, so a failed insert ends the rebuild.
  const write = async (row: object | null) => {
    const written = once(thread, 'message')
    thread.postMessage(row)
    await written
  }
  try {
    for (const row of rows) {
      const body = await bodyOf(row)
      const [path, name] = [searchableText(row.path), searchableText(row.name)]
      // The body goes in just as `bodyOf` gives it; only path and name are brought into searchable
      // form here.
      await write({ ...row, path, name, body })
    }
    // Reached only when each row was written. After an earlier failure the thread ends with its
    // transaction open, and SQLite keeps the old rows.
    await write(null)
  } finally {
    await thread.terminate()
  }
}
