/*
 * Keeps the chosen folders and files from overlapping and carries each through the library import.
 * An entry is inspected first, which yields its total, and then started as a batch; both ids are
 * stored on the entry so that later calls can go on from there. Progress events find their entry
 * by either id and update it, or cancel a batch that is no longer wanted. The entries live in the
 * shared selections, so the import reads its entry again after the inspection.
 */
import { randomUUID } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { basename } from 'node:path'
import { assertSeparateFolders } from '../../library/import/importRules.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isPathInside } from '../../shared/node/storage/isPathInside.ts'
import type { LibraryImportProgress } from '../../shared/records/libraryImports.ts'
import type { SetupSelections } from './SetupSelections.ts'
import { newSourceEntry, type SetupSourceEntry } from './SetupSourceEntry.ts'
import type { SourceNeeds } from './SourcePorts.ts'

/** The user's documents and their memory of another program: the library import brings them in. */
export class DocumentSource {
  #needs: SourceNeeds
  #selections: SetupSelections
  #isPaused: () => boolean

  constructor(needs: SourceNeeds, selections: SetupSelections, isPaused: () => boolean) {
    this.#needs = needs
    this.#selections = selections
    this.#isPaused = isPaused
  }

  /** A folder takes the place of all that lies in it. */
  async add(paths: string[], kind: 'documents' | 'memory') {
    // Called for its check alone: without a library the call fails before anything is added.
    this.#imports()
    // Resolved paths make two links to one folder count once; a path that can't be resolved fails
    // the whole call.
    const chosen = [...new Set(await Promise.all(paths.map((path) => realpath(path))))]
    // Later on, each try to bring it in would fail.
    for (const path of chosen) await assertSeparateFolders(path, this.#needs.workspace)
    const replaced: SetupSourceEntry[] = []
    await this.#selections.change((stored) => {
      let entries = stored
      for (const path of chosen) {
        // Paths added earlier in this loop count too. Given /a and then /a/b, the second is
        // covered; the other way round, /a excludes /a/b. Documents and memory cover each other
        // alike.
        const isCovered = entries.some((e) => isOfFiles(e) && isPathInside(e.sourcePath, path))
        if (isCovered) continue
        entries = entries.map((entry) => {
          if (!isOfFiles(entry) || !isPathInside(path, entry.sourcePath)) return entry
          replaced.push(entry)
          return { ...entry, status: 'excluded' }
        })
        entries = [...entries, newSourceEntry({ kind, label: basename(path), sourcePath: path })]
      }
      return entries
    })
    // Cancelled after the list has changed, so that progress events from then on meet an excluded
    // entry.
    for (const entry of replaced) await this.cancel(entry)
  }

  async import({ id, kind, sourcePath, inspectionId: known }: SetupSourceEntry) {
    const imports = this.#imports()
    // The id is stored once the inspection has succeeded, so a failed one is done anew and a
    // finished one isn't repeated.
    const inspectionId = known ?? randomUUID()
    if (!known) {
      const isMemory = kind === 'memory'
      const inspection = await imports.inspect(sourcePath!, inspectionId, { memory: isMemory })
      const { newLibraryFiles, memoryFiles } = inspection
      await this.#selections.patch(id, () => ({
        inspectionId,
        total: newLibraryFiles + memoryFiles,
        phase: 'Importing selected material',
      }))
    }
    // The inspection may have taken a while: a pause or removal since then stops here, and the
    // stored id lets a later call go straight to the start.
    const entry = await this.#selections.find(id)
    if (this.#isPaused() || entry?.status === 'excluded') return
    const { batchId, importedItems, duplicateItems } = await imports.start(inspectionId)
    await this.#selections.patch(id, () => ({
      batchId,
      completed: importedItems,
      duplicates: duplicateItems,
      phase: 'Sources saved',
    }))
  }

  /** Ends a running import; what it has brought in stays. */
  async cancel({ batchId }: SetupSourceEntry) {
    if (batchId) await this.#needs.library()?.cancel(batchId)
  }

  async observeProgress({ batchId, phase, completedFiles, totalFiles }: LibraryImportProgress) {
    const inspectionId = (await this.#needs.library()?.inspectionForBatch(batchId)) ?? batchId
    const entries = await this.#selections.read()
    const entry = entries.find(
      (each) => each.batchId === batchId || each.inspectionId === inspectionId,
    )
    if (!entry) return
    // Neither a pause nor the removal could name the batch before it had begun.
    const isUnwanted = entry.status === 'excluded' || this.#isPaused()
    if (isUnwanted && unfinished.has(phase)) await this.cancel({ ...entry, batchId })
    if (entry.status !== 'processing') return
    const change = {
      completed: completedFiles,
      total: totalFiles,
      phase: phase === 'completed' ? 'Sources saved' : phase,
    }
    // While it is inspected there is no batch yet.
    const batch = phase === 'scanning' ? {} : { batchId }
    // Asks for a write when the batch is first named, not for each count that follows.
    const isWritten = entry.batchId !== batchId && phase !== 'scanning'
    await this.#selections.patch(entry.id, () => ({ ...change, ...batch }), { isWritten })
  }

  #imports() {
    const imports = this.#needs.library()
    if (imports) return imports
    throw new ProductError(
      'runtime-unavailable',
      'The Library is not ready. Open the workspace again to bring in documents.',
    )
  }
}

const unfinished = new Set<LibraryImportProgress['phase']>([
  'preparing',
  'copying',
  'cataloging',
  'extracting',
  'analyzing',
])

/** A history also has a path, that of its export file. */
function isOfFiles(entry: SetupSourceEntry): entry is SetupSourceEntry & { sourcePath: string } {
  const { kind, status, sourcePath } = entry
  return (kind === 'documents' || kind === 'memory') && status !== 'excluded' && sourcePath !== null
}
