import { mkdir, rename } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import type { LibraryItem } from '../../shared/records/library.ts'
import type { LibraryImportResult } from '../../shared/records/libraryImports.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { LibraryCatalog } from '../catalog/LibraryCatalog.ts'
import type { LibrarySourceNotes } from '../catalog/LibrarySourceNotes.ts'
import type { LibraryImportDatabase } from './LibraryImportDatabase.ts'
import type { LibraryPlaces } from './LibraryPlaces.ts'

interface Needs {
  workspace: string
  catalog: LibraryCatalog
  notes: LibrarySourceNotes
  memory: MemoryRepository
  database: LibraryImportDatabase
  places: LibraryPlaces
  signal: AbortSignal
}

/**
 * Moves what a batch has brought in to the trash. A file that the user has changed stays, and so does
 * one that another import has brought, too.
 */
export async function undoImport(batchId: string, needs: Needs): Promise<LibraryImportResult> {
  const { workspace, catalog, notes, memory, database, places, signal } = needs
  let [undone, exceptions] = [0, 0]
  for (const { item_id, original_revision, newly_created } of database.batchItems(batchId)) {
    signal.throwIfAborted()
    const item = catalog.get(item_id)
    if (!item) continue
    const isOfThis = (origin: LibraryItem['provenance'][number]) => origin.batchId === batchId
    const isOnlyOfThis = item.provenance.every(isOfThis)
    if (!newly_created || !isOnlyOfThis) {
      if (!item.provenance.some(isOfThis)) continue
      const provenance = item.provenance.filter((origin) => !isOfThis(origin))
      const kept = { ...item, provenance, updatedAt: new Date().toISOString() }
      catalog.upsert(kept)
      if (!kept.missingAt) await notes.updateGenerated(kept)
      continue
    }
    const trash = join(workspace, productFolder, 'trash', 'library', batchId, item.relativePath)
    // An undo that was killed had come this far.
    if (item.missingAt && (await pathExists(trash))) continue
    // Nobody has to wait while a long film is compared.
    const hash = await places.hashAt(item.relativePath, signal).catch(() => null)
    signal.throwIfAborted()
    if (hash !== original_revision) {
      exceptions += 1
      continue
    }
    await memory.withWrite(async () => {
      await mkdir(dirname(trash), { recursive: true })
      await rename(await places.resolve(item.relativePath), trash)
      catalog.markMissing(item.relativePath, new Date().toISOString())
    })
    undone += 1
    try {
      const note = await notes.resolveForItem(item)
      if (note) await memory.trash(note.id, note.revision)
    } catch {
      exceptions += 1
    }
  }
  const completedAt = new Date().toISOString()
  database.run(
    'UPDATE import_batches SET state = @state, updated_at = @completedAt WHERE batch_id = @batchId',
    { batchId, completedAt, state: exceptions ? 'partially-undone' : 'undone' },
  )
  const result = { batchId, importedItems: undone, duplicateItems: 0, copiedBytes: 0, completedAt }
  return { ...result, exceptionCount: exceptions }
}
