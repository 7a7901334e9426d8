import { mkdir, rename } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { inParallel } from '../../shared/inParallel.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import type { LibraryItem, LibraryProvenance } from '../../shared/records/library.ts'
import type {
  LibraryImportProgress,
  LibraryImportResult,
} from '../../shared/records/libraryImports.ts'
import { forAll } from '../../workspace/repository/forAll.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { LibraryCatalog } from '../catalog/LibraryCatalog.ts'
import type { LibrarySourceNotes } from '../catalog/LibrarySourceNotes.ts'
import type { BatchItem, LibraryImportDatabase } from './LibraryImportDatabase.ts'
import type { LibraryPlaces } from './LibraryPlaces.ts'
import type { ProgressReports } from './ProgressReports.ts'

interface Needs {
  workspace: string
  catalog: LibraryCatalog
  notes: LibrarySourceNotes
  memory: MemoryRepository
  database: LibraryImportDatabase
  places: LibraryPlaces
  reports: ProgressReports
  signal: AbortSignal
}

/** Whoever wants to save waits for no more than so many files. */
const mostTogether = 50

/**
 * Moves what a batch has brought in to the trash. A file that the user has changed stays, and so does
 * one that another import has brought, too.
 */
export async function undoImport(batchId: string, needs: Needs): Promise<LibraryImportResult> {
  const { database, reports, signal } = needs
  const items = database.batchItems(batchId)
  const startedAt = new Date().toISOString()
  let completedFiles = 0
  const report = (phase: LibraryImportProgress['phase'], currentPath: string | null = null) =>
    reports.send({
      ...{ batchId, phase, completedFiles, totalFiles: items.length, currentPath, startedAt },
      ...{ completedBytes: 0, totalBytes: 0, updatedAt: new Date().toISOString() },
      detail: 'Moving imported files to the trash.',
    })
  report('undoing')
  try {
    const result = await takeBack(batchId, items, needs, (path, files = 0) => {
      completedFiles += files
      if (reports.isDue) report('undoing', path)
    })
    report('undone')
    return result
  } catch (failure) {
    if (!signal.aborted) report('failed')
    throw failure
  }
}

async function takeBack(
  batchId: string,
  items: BatchItem[],
  needs: Needs,
  advance: (path: string, files?: number) => void,
) {
  const { catalog, notes, memory, database, signal } = needs
  const isOfThis = (origin: LibraryProvenance) => origin.batchId === batchId
  const created: [LibraryItem, revision: string][] = []
  for (const { item_id, original_revision, newly_created } of items) {
    signal.throwIfAborted()
    const item = catalog.get(item_id)
    if (!item) continue
    if (newly_created && item.provenance.every(isOfThis)) {
      created.push([item, original_revision])
      continue
    }
    if (item.provenance.some(isOfThis)) {
      const provenance = item.provenance.filter((origin) => !isOfThis(origin))
      const kept = { ...item, provenance, updatedAt: new Date().toISOString() }
      catalog.upsert(kept)
      if (!kept.missingAt) await notes.updateGenerated(kept)
    }
    advance(item.relativePath, 1)
  }

  let [undone, exceptions] = [0, 0]
  for (let start = 0; start < created.length; start += mostTogether) {
    const group = created.slice(start, start + mostTogether)
    // Before the turn: nobody has to wait while a long film is compared.
    const found = await inParallel(group, ([item, revision]) => {
      advance(item.relativePath)
      return compare(item, revision, batchId, needs)
    })
    signal.throwIfAborted()
    const itemsThatAre = (...states: string[]) =>
      group.flatMap(([item], index) => (states.includes(found[index]!) ? [item] : []))
    exceptions += itemsThatAre('changed').length
    await memory.withWrite(async () => {
      await forAll(itemsThatAre('same'), async (item) => {
        await trashFile(item, batchId, needs)
        undone += 1
      })
      exceptions += await trashNotes(itemsThatAre('same', 'gone'), needs)
    })
    advance(group.at(-1)![0].relativePath, group.length)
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

/** Answers how many stayed. */
async function trashNotes(items: LibraryItem[], { notes, memory }: Needs) {
  let unread = 0
  const found = await inParallel(items, (item) =>
    notes.resolveForItem(item).catch(() => {
      unread += 1
      return null
    }),
  )
  return unread + (await memory.trashAll(found.filter((note) => note !== null)))
}

function trashPlace({ relativePath }: LibraryItem, batchId: string, { workspace }: Needs) {
  return join(workspace, productFolder, 'trash', 'library', batchId, relativePath)
}
