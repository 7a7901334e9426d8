/*
 * Reads the origin of each library document from the workspace's SQLite catalog and turns the rows
 * into checked records. The result is an aid and not a condition: a missing catalog gives an empty
 * list, and so does one that fails to open, query or parse, though that failure is also sent to
 * diagnostics.
 */
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import {
  type LibraryProvenanceItem,
  libraryProvenanceItemSchema,
} from '../../shared/records/backups.ts'

interface LibraryRow {
  item_id: string
  relative_path: string
  content_hash: string
  revision: string
  source_memory_path: string
  missing_at: string | null
  provenance_json: unknown
}

/** Where the library's documents came from; nothing when its catalog cannot tell. */
export async function readLibraryProvenance(workspace: string): Promise<LibraryProvenanceItem[]> {
  const file = join(workspace, productFolder, 'library', 'catalog.sqlite')
  if (!(await pathExists(file))) return []
  try {
    return readItems(file)
  } catch (failure) {
    // The memories themselves are worth exporting without it.
    diagnostics.capture('storage.failed', failure, { stage: 'read', outcome: 'failed' })
    return []
  }
}

/**
 * All or nothing: one row with malformed JSON or a value outside the schema throws, and the caller
 * then answers with no items at all.
 */
function readItems(file: string) {
  const catalog = new Database(file, { readonly: true })
  try {
    const rows = catalog
      .prepare<[], LibraryRow>(
        `SELECT item_id, relative_path, content_hash, revision, source_memory_path, missing_at,
                provenance_json
         FROM library_items ORDER BY relative_path`,
      )
      .all()
    // Any `missing_at` counts as a missing source, whatever it holds. Provenance that is not text,
    // such as NULL, becomes an empty list.
    return rows.map((row) =>
      libraryProvenanceItemSchema.parse({
        itemId: row.item_id,
        relativePath: row.relative_path,
        contentHash: row.content_hash,
        revision: row.revision,
        sourceMemoryPath: row.source_memory_path,
        sourceMissing: row.missing_at !== null,
        provenance: typeof row.provenance_json === 'string' ? JSON.parse(row.provenance_json) : [],
      }),
    )
  } finally {
    catalog.close()
  }
}
