import { mkdir, rename } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { inParallel } from '../../shared/inParallel.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import type { LibraryItem, LibraryProvenance } from '../../shared/records/library.ts'
import type { LibraryImportResult } from '../../shared/records/libraryImports.ts'
import { forAll } from '../../workspace/repository/forAll.ts'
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

/** Whoever wants to save waits for no more than so many files. */
const mostTogether = 50

/**
 * Moves what a batch has brought in to the trash. A file that the user has changed stays, and so does
 * one that another import has brought, too.
 */
export async function undoImport(batchId: string, needs: Needs): Promise<LibraryImportResult> {
  const { catalog, notes, memory, database, signal } = needs
  const isOfThis = (origin: LibraryProvenance) => origin.batchId === batchId
  const created: [LibraryItem, revision: string][] = []
  for (const { item_id, original_revision, newly_created } of database.batchItems(batchId)) {
    signal.throwIfAborted()
    const item = catalog.get(item_id)
    if (!item) continue
    if (newly_created && item.provenance.every(isOfThis)) created.push([item, original_revision])
    else if (item.provenance.some(isOfThis)) {
      const provenance = item.provenance.filter((origin) => !isOfThis(origin))
      const kept = { ...item, provenance, updatedAt: new Date().toISOString() }
      catalog.upsert(kept)
      if (!kept.missingAt) await notes.updateGenerated(kept)
    }
  }

  let [undone, exceptions] = [0, 0]
  for (let start = 0; start < created.length; start += mostTogether) {
    const group = created.slice(start, start + mostTogether)
    // Before the turn: nobody has to wait while a long film is compared.
    const found = await inParallel(group, ([item, revision]) =>
      compare(item, revision, batchId, needs),
    )
    signal.throwIfAborted()
    exceptions += found.filter((state) => state === 'changed').length
    const states = group.map(([item], index) => ({ item, state: found[index] }))
    await memory.withWrite(() =>
      forAll(states, async ({ item, state }) => {
        if (state === 'changed') return
        if (state === 'same') {
          await trashFile(item, batchId, needs)
          undone += 1
        }
        if (!(await trashNote(item, needs))) exceptions += 1
      }),
    )
  }
  const completedAt = new Date().toISOString()
  database.run(
    'UPDATE import_batches SET state = @state, updated_at = @completedAt WHERE batch_id = @batchId',
    { batchId, completedAt, state: exceptions ? 'partially-undone' : 'undone' },
  )
  const result = { batchId, importedItems: undone, duplicateItems: 0, copiedBytes: 0, completedAt }
  return { ...result, exceptionCount: exceptions }
}

async function compare(item: LibraryItem, revision: string, batchId: string, needs: Needs) {
  // An undo that was killed had come this far, but perhaps not to its note.
  if (item.missingAt && (await pathExists(trashPlace(item, batchId, needs)))) return 'gone'
  const hash = await needs.places.hashAt(item.relativePath, needs.signal).catch(() => null)
  return hash === revision ? 'same' : 'changed'
}

async function trashFile(item: LibraryItem, batchId: string, needs: Needs) {
  const { catalog, places } = needs
  const trash = trashPlace(item, batchId, needs)
  await mkdir(dirname(trash), { recursive: true })
  await rename(await places.resolve(item.relativePath), trash)
  catalog.markMissing(item.relativePath, new Date().toISOString())
}

/** Answers whether it is gone. */
async function trashNote(item: LibraryItem, { notes, memory }: Needs) {
  try {
    const note = await notes.resolveForItem(item)
    if (note) await memory.trash(note.id, note.revision)
    return true
  } catch {
    return false
  }
}

function trashPlace({ relativePath }: LibraryItem, batchId: string, { workspace }: Needs) {
  return join(workspace, productFolder, 'trash', 'library', batchId, relativePath)
}
