import { join } from 'node:path'
import type Database from 'better-sqlite3'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { openDatabase, readWhole } from '../../shared/node/storage/openDatabase.ts'

export interface FileState {
  size: number
  mtimeMs: number
}

const tables = `
  CREATE TABLE IF NOT EXISTS files (
    path TEXT PRIMARY KEY, size INTEGER NOT NULL, mtime_ms REAL NOT NULL
  ) WITHOUT ROWID;
`

/**
 * How the files of the library were when they were last read, so that an opening reads only what has
 * changed. Without it, all are read again.
 */
export class LibraryFileStates {
  #database: Database.Database
  #insert: Database.Statement

  constructor(workspace: string) {
    this.#database = openDatabase(
      join(workspace, productFolder, 'library', 'files.sqlite'),
      tables,
      readWhole,
    )
    this.#insert = this.#database.prepare('INSERT OR REPLACE INTO files VALUES (?, ?, ?)')
  }

  close() {
    this.#database.close()
  }

  remember(path: string, { size, mtimeMs }: FileState) {
    this.#insert.run(path, size, mtimeMs)
  }

  rememberAll(files: [path: string, FileState][]) {
    this.#database.transaction(() => {
      for (const [path, state] of files) this.remember(path, state)
    })()
  }

  all() {
    const rows = this.#database.prepare('SELECT path, size, mtime_ms AS mtimeMs FROM files').all()
    return new Map((rows as (FileState & { path: string })[]).map((row) => [row.path, row]))
  }
}
