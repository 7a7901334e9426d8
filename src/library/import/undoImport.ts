/*
 * Takes an import batch back: its unchanged files go to a trash folder of the workspace, and
 * catalog, notes and the batch record are brought in line. undoImport wraps the work in progress
 * reports, while takeBack goes through the items in groups. Each group is first compared without
 * the write turn of the memory, then changed within it. The states found by compare decide what
 * happens to file, origin and note. A run that was cut short can be repeated, because the trash
 * path of an item follows from its batch and relative path.
 */
import { mkdir, rename } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { chunksOf } from '../../shared/chunksOf.ts'
import { inParallel } from '../../shared/inParallel.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import type { LibraryItem } from '../../shared/records/library.ts'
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
      batchId,
      phase,
      completedFiles,
      totalFiles: items.length,
      completedBytes: 0,
      totalBytes: 0,
      currentPath,
      startedAt,
      updatedAt: new Date().toISOString(),
      detail: 'Moving imported files to the trash.',
    })
  report('undoing')
  try {
    // Called without a count when a comparison starts, which just names the path, and with 1 when
    // an item is done.
    const result = await takeBack(batchId, items, needs, (path, files = 0) => {
      completedFiles += files
      if (reports.isDue) report('undoing', path)
    })
    report('undone')
    return result
  } catch (failure) {
    // A cancelled undo sends no failure; the error still reaches the caller.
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
  const { catalog, memory, database, signal } = needs
  let [undone, exceptions] = [0, 0]
  for (const group of chunksOf(items, mostTogether)) {
    // Before the turn: nobody has to wait while a long film is compared.
    const found = await inParallel(group, async (each) => {
      const item = catalog.get(each.item_id)
      if (!item) return null
      advance(item.relativePath)
      // The file must have been created by this batch and have no origin in another one. Otherwise
      // it is shared: it stays, and just the origin of this batch is removed.
      const isOwn = each.newly_created && item.provenance.every((one) => one.batchId === batchId)
      const state = isOwn ? await compare(item, each.original_revision, batchId, needs) : 'shared'
      return { item, state }
    })
    // An abort can make a hash fail, which compare would report as a changed file. Stopping here
    // keeps such states from being acted on.
    signal.throwIfAborted()
    // Items that the catalog no longer knows are dropped. They count neither as undone nor as
    // exceptions, and completedFiles can therefore end below totalFiles.
    const present = found.filter((each) => each !== null)
    await memory.withWrite(() =>
      forAll(present, async ({ item, state }) => {
        if (state === 'same') {
          await trashFile(item, batchId, needs)
          undone += 1
        }
        // A file found in the trash already needs the same catalog and note work as one moved just
        // now, but doesn't raise the undone count.
        const isGone = state === 'same' || state === 'gone'
        if (isGone && !item.missingAt)
          catalog.markMissing(item.relativePath, new Date().toISOString())
        // Else the next import that brings the file couldn't be taken back: it would count as one of two.
        if (state !== 'changed' || item.missingAt) await forgetOrigin(item.itemId, batchId, needs)
        // The note is touched just when the file is gone. With one item the same, one changed and
        // one shared, and the note trashed, undone is 1 and exceptions is 1, so the batch ends as
        // partially-undone.
        if (state === 'changed' || (isGone && !(await trashNote(item, needs)))) exceptions += 1
        advance(item.relativePath, 1)
      }),
    )
  }
  const completedAt = new Date().toISOString()
  database.run(
    'UPDATE import_batches SET state = @state, updated_at = @completedAt WHERE batch_id = @batchId',
    { batchId, completedAt, state: exceptions ? 'partially-undone' : 'undone' },
  )
  return {
    batchId,
    importedItems: undone,
    duplicateItems: 0,
    exceptionCount: exceptions,
    copiedBytes: 0,
    completedAt,
  }
}

async function compare(item: LibraryItem, revision: string, batchId: string, needs: Needs) {
  // A file that is missing or can't be read gives null, which matches no revision and leads to the
  // look into the trash below.
  const hash = await needs.places.hashAt(item.relativePath, needs.signal).catch(() => null)
  if (hash === revision) return 'same'
  // An undo that was killed had come this far, but perhaps neither to the catalog nor to the note.
  const isGone = hash === null && (await pathExists(trashPlace(item, batchId, needs)))
  return isGone ? 'gone' : 'changed'
}

async function trashFile(item: LibraryItem, batchId: string, needs: Needs) {
  const trash = trashPlace(item, batchId, needs)
  // The relative path may have subfolders, and rename doesn't create the parents of its target.
  await mkdir(dirname(trash), { recursive: true })
  await rename(await needs.places.resolve(item.relativePath), trash)
}

/** Answers whether it is gone. */
async function trashNote(item: LibraryItem, { notes, memory }: Needs) {
  try {
    // An item without a note counts as success, while a failure becomes an exception of the batch
    // instead of ending the undo.
    const note = await notes.resolveForItem(item)
    if (note) await memory.trash(note.id, note.revision)
    return true
  } catch {
    return false
  }
}

async function forgetOrigin(itemId: string, batchId: string, { catalog, notes }: Needs) {
  // Read anew, since the item in the caller's hands was fetched before markMissing ran, and
  // writing that one back would lose the mark.
  const item = catalog.get(itemId)
  if (!item) return
  const provenance = item.provenance.filter((origin) => origin.batchId !== batchId)
  if (provenance.length === item.provenance.length) return
  const kept = { ...item, provenance, updatedAt: new Date().toISOString() }
  catalog.upsert(kept)
  // For a missing file the note is left alone here, as the caller is about to trash it or has no
  // file to describe.
  if (!kept.missingAt) await notes.updateGenerated(kept)
}

/**
 * compare and trashFile must agree on this place, or an interrupted undo wouldn't be recognized.
 * In batch b1, Docs/a.pdf goes to library/b1/Docs/a.pdf below the trash folder.
 */
function trashPlace({ relativePath }: LibraryItem, batchId: string, { workspace }: Needs) {
  return join(workspace, productFolder, 'trash', 'library', batchId, relativePath)
}
