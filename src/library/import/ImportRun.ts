/*
 * Brings the files of an inspected source into the library, group by group, and then the notes
 * among them. Each file is first copied under a temporary name, then renamed to its destination,
 * then catalogued, and only then marked as completed in the database, so a later run can go on
 * from what is still pending. While one group is being catalogued, the next is already being
 * copied. The counts of done and total work are shared by these steps and feed the progress
 * reports. A run ends either with the result of run or through end.
 */
import { randomUUID } from 'node:crypto'
import { chmod, rename, rm, stat, unlink, utimes } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { inParallel } from '../../shared/inParallel.ts'
import { unfinishedCopyPrefix } from '../../shared/library/libraryFileNames.ts'
import { isExecutablePath } from '../../shared/library/libraryFileTypes.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import type { LibraryItem, LibraryProvenance } from '../../shared/records/library.ts'
import {
  type LibraryImportProgress,
  type LibraryImportResult,
  libraryImportProgressSchema,
} from '../../shared/records/libraryImports.ts'
import { forAll } from '../../workspace/repository/forAll.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { LibraryCatalog } from '../catalog/LibraryCatalog.ts'
import type { LibrarySourceNotes } from '../catalog/LibrarySourceNotes.ts'
import type { FileState, LibraryFileStates } from '../files/LibraryFileStates.ts'
import type { LibraryIntake } from '../LibraryIntake.ts'
import { concernsOneFile, describeFailure } from './importFailures.ts'
import {
  type BatchRow,
  type Candidate,
  type CandidateAction,
  type InspectionRow,
  type LibraryImportDatabase,
  longestPath,
} from './LibraryImportDatabase.ts'
import type { LibraryPlaces } from './LibraryPlaces.ts'
import { MemoryImport } from './MemoryImport.ts'
import type { ProgressReports } from './ProgressReports.ts'
import { copyAndHash } from './sourceFiles.ts'

interface RunNeeds {
  database: LibraryImportDatabase
  catalog: LibraryCatalog
  notes: LibrarySourceNotes
  intake: LibraryIntake
  memory: MemoryRepository
  places: LibraryPlaces
  states: LibraryFileStates
  reports: ProgressReports
  signal: AbortSignal
}

interface Copy {
  candidate: Candidate
  destination: string
  /** Its path on this computer. */
  target: string
  /** The whole copy, still under a name of its own. */
  file: string
  /**
   * The hash of what was really copied. It differs from the candidate's source_hash if the file
   * has changed since the inspection.
   */
  hash: string
  size: number
}

/** What the library has already. */
interface Known {
  candidate: Candidate
  hash: string
  item: LibraryItem
  /** Be it by this import. */
  isNew: boolean
}

/** Notes and commits take as long for fifty files as for one. */
const mostTogether = 50
/**
 * 64 MiB for one group, counted with the sizes the inspection found.
 */
const mostBytesTogether = 64 * 1024 * 1024
const mostOrigins = 10_000
const copying = { phase: 'copying', detail: 'Copying files into Library.' } as const

/** Carries out what an inspection has planned. Each group of files is safe before the next begins. */
export class ImportRun {
  #needs: RunNeeds
  #inspection: InspectionRow
  #batchId: string
  #startedAt = new Date()
  #total: { files: number; bytes: number }
  #done: { files: number; bytes: number }
  /** What earlier runs had copied, which tells nothing about the speed of this one. */
  #bytesBefore: number

  constructor(inspection: InspectionRow, batchId: string, needs: RunNeeds) {
    this.#inspection = inspection
    this.#batchId = batchId
    this.#needs = needs
    // The sums come from the database, so a run that is taken up again starts with the earlier
    // files counted as done.
    const sums = needs.database.sums(inspection.inspection_id)
    this.#total = {
      files: sums.copyFiles + sums.memoryFiles,
      bytes: sums.copyBytes + sums.memoryBytes,
    }
    this.#done = { files: sums.completedFiles, bytes: sums.completedBytes }
    this.#bytesBefore = sums.completedBytes
  }

  async run(): Promise<LibraryImportResult> {
    const { inspection_id: inspectionId } = this.#inspection
    this.#save(copying, 'copying')
    // Holds the cataloguing of the latest group. Each group waits for the one before, so two are
    // never catalogued at once.
    let cataloguing = Promise.resolve()
    try {
      await this.#forGroups(['copy', 'copy-inert', 'duplicate'], async (group) => {
        // The next files are copied while those before them are catalogued.
        const copies = await this.#copyAll(group.filter(({ action }) => action !== 'duplicate'))
        // If the group before has failed, nobody will bring in the copies just made, so they are
        // deleted. The next line then throws that failure.
        await cataloguing.catch(() => removeCopies(copies))
        await cataloguing
        // Not awaited on purpose: the loop goes on to copy the next group meanwhile.
        cataloguing = this.#bringIn(group, copies).then(() => this.#save(copying, 'copying'))
        // Keeps a failure from counting as an unhandled rejection while the next files are still
        // being copied. It isn't lost, because the original promise is awaited later.
        cataloguing.catch(() => {})
      })
    } finally {
      // Waits for the last group, and also after a failure, so that no cataloguing goes on once
      // the run has ended. If this promise fails, its error takes the place of an earlier one.
      await cataloguing
    }
    const cataloging = { phase: 'cataloging', detail: 'Assimilating detected memory.' } as const
    this.#save(cataloging, 'copying')
    const memory = new MemoryImport(this.#inspection, this.#batchId, this.#needs)
    await this.#forGroups(['memory', 'memory-duplicate'], async (group) => {
      this.#advance(cataloging, group[0]!.source_relative)
      const added = await memory.bringIn(group)
      this.#total.files += added.files
      this.#total.bytes += added.bytes
      // Duplicates don't count towards the files and bytes done.
      const own = group.filter(({ action }) => action === 'memory')
      this.#done.files += own.length
      this.#done.bytes += totalSize(own)
      this.#save(cataloging, 'copying')
    })
    // The figures of the result are read by batch and not from the counters of this run, so they
    // include what earlier runs of the same batch brought in.
    const { notes, duplicates, copiedBytes } = this.#needs.database.broughtIn(this.#batchId)
    const items = this.#needs.database.batchItems(this.#batchId)
    const created = items.filter(({ newly_created }) => newly_created).length
    const result: LibraryImportResult = {
      batchId: this.#batchId,
      importedItems: created + notes,
      duplicateItems: duplicates,
      exceptionCount: this.#needs.database.countExceptions(inspectionId, this.#batchId),
      copiedBytes,
      completedAt: new Date().toISOString(),
    }
    const detail = 'Files are available. Extraction and analysis continue while the app is open.'
    this.#save({ phase: 'completed', detail }, 'completed', JSON.stringify(result))
    return result
  }

  /** Says how the run has ended without a result. */
  end(phase: 'paused' | 'cancelled' | 'failed', detail: string) {
    // The running counters include files that were left out. The database knows what was really
    // completed, so the last report uses its sums.
    const sums = this.#needs.database.sums(this.#inspection.inspection_id)
    this.#done = { files: sums.completedFiles, bytes: sums.completedBytes }
    this.#save({ phase, detail: detail.slice(0, 2000) }, phase)
  }

  async #forGroups(actions: CandidateAction[], work: (group: Candidate[]) => Promise<void>) {
    const { database, signal } = this.#needs
    const { inspection_id: id } = this.#inspection
    // The group before may still be pending in the database while it is being catalogued. This
    // cursor, and not the state of the candidates, keeps them from being fetched a second time.
    for (let after = 0; ; ) {
      signal.throwIfAborted()
      const found = database.pendingCandidates(id, actions, after, mostTogether)
      if (found.length === 0) return
      const group = firstTogether(found)
      // The group may be shorter than what was fetched. The cursor stops at its last member, so
      // the rest is fetched again next time. This needs candidates in ascending sequence.
      after = group.at(-1)!.sequence
      await work(group)
    }
  }

  async #bringIn(group: Candidate[], copies: Copy[]) {
    const { catalog, places, memory } = this.#needs
    try {
      await places.whileCommitting(
        copies.map(({ destination }) => destination),
        async () => {
          const placed = await memory.withWrite(() => this.#place(copies))
          await this.#catalogue(placed)
        },
      )
    } finally {
      // Copies that were renamed no longer exist under their temporary name, and failing to delete
      // those is ignored. What is deleted are copies that were left out or whose content already
      // lay at the destination.
      await removeCopies(copies)
    }
    const own = group.filter(({ action }) => action !== 'duplicate')
    const duplicates = group.filter(({ action }) => action === 'duplicate')
    // Comes after the copies, because the item a duplicate refers to may have been catalogued only
    // just now, as part of the same group.
    await this.#extend(
      duplicates.flatMap((candidate) => {
        const hash = candidate.source_hash!
        const item = catalog.getByHash(hash)
        return item ? [{ candidate, hash, item, isNew: false }] : []
      }),
    )
    // Files that were left out count as done too, with the size from the inspection. Otherwise the
    // progress would never reach its total.
    this.#done.files += own.length
    this.#done.bytes += totalSize(own)
  }

  /** What can't be copied is noted and left out, unless nothing can be. */
  async #copyAll(candidates: Candidate[]) {
    const { signal } = this.#needs
    // Collects every temporary name of this group, so that half-written files can be found and
    // deleted as well.
    const files: string[] = []
    let failure: unknown
    const copies = await inParallel(candidates, async (candidate) => {
      // Once a failure stops the run, candidates that haven't begun are skipped. Those under way
      // still come to their end.
      if (failure) return null
      this.#advance(copying, candidate.source_relative)
      try {
        return await this.#copy(candidate, files)
      } catch (error) {
        // The first failure that concerns more than one file is kept, and later ones don't replace
        // it.
        if (signal.aborted || !(await this.#leaveOut(candidate, error))) failure ??= error
        return null
      }
    })
    // By now no copy is being written any more, so the files can be deleted without one appearing
    // afterwards. An abort is thrown with its own reason, even if a copy has failed as well.
    if (failure || signal.aborted) {
      await Promise.all(files.map((file) => rm(file, { force: true })))
      throw signal.aborted ? signal.reason : failure
    }
    return copies.filter((copy) => copy !== null)
  }

  async #copy(candidate: Candidate, files: string[]): Promise<Copy> {
    const { places, signal } = this.#needs
    const { source_path, source_relative, destination_relative: destination } = candidate
    if (!destination)
      throw new ProductError('internal', 'Import candidate has no Library destination.')
    const target = await places.resolve(destination)
    let expected = candidate.source_hash
    // The first copy counts only if the source held still and has the hash from the inspection. If
    // the plan says A and a steady copy gives B, that copy is deleted and the file is copied once
    // more. The second copy is taken with whatever hash it has, provided the source held still;
    // otherwise the file is given up.
    for (let tries = 1; ; tries++) {
      // Lies in the folder of the target, so that the later rename stays within one folder and
      // moves no content.
      const file = join(dirname(target), `${unfinishedCopyPrefix}${randomUUID()}`)
      // Noted before the copying begins, since even a failed attempt may leave a file behind.
      files.push(file)
      const { source_path: root } = this.#inspection
      const { hash, before, after } = await copyAndHash(source_path, file, root, signal)
      const isSteady = before.size === after.size && before.mtimeMs === after.mtimeMs
      if (isSteady && (hash === expected || tries > 1)) {
        // Neither mode lets the file be executed. Names that suggest a program are also closed to
        // everybody but the owner.
        await chmod(file, isExecutablePath(source_relative) ? 0o600 : 0o644)
        // Whoever reads the document later learns how old it is.
        await utimes(file, after.mtime, after.mtime)
        return { candidate, destination, target, file, hash, size: after.size }
      }
      await rm(file, { force: true })
      if (tries > 1)
        throw new ProductError('conflict', 'The source kept changing while it was being copied.')
      expected = hash
    }
  }

  /** Gives the copies their names. What lies there already with the same content is taken over. */
  async #place(copies: Copy[]) {
    const { places, signal, states } = this.#needs
    const placed: Copy[] = []
    const placedStates: [string, FileState][] = []
    await forAll(copies, async (copy) => {
      signal.throwIfAborted()
      const { destination, target, file, hash, candidate } = copy
      try {
        // Checked first because a rename may silently replace a file that lies there. An earlier
        // run that was killed may have placed the same content already, and then the new copy
        // isn't needed.
        if (!(await pathExists(target))) await rename(file, target)
        else if ((await places.hashAt(destination, signal)) !== hash) {
          const message =
            'The import destination was created by another operation. Review the source again.'
          throw new ProductError('conflict', message)
        }
        // Taken from the file in its final place, so that a later comparison of the folder finds
        // it unchanged.
        placedStates.push([destination, await stat(target)])
        placed.push(copy)
      } catch (failure) {
        if (signal.aborted || !(await this.#leaveOut(candidate, failure))) throw failure
      }
    })
    states.rememberAll(placedStates)
    return placed
  }

  async #catalogue(copies: Copy[]) {
    const { catalog, intake, database } = this.#needs
    const known: [Copy, LibraryItem][] = []
    const found: Copy[] = []
    for (const copy of copies) {
      // A path the catalog already has as present isn't added a second time. A missing item at
      // that path doesn't count, and its file goes through the intake like a new one.
      const item = catalog.getByPath(copy.destination)
      if (item && !item.missingAt) known.push([copy, item])
      else found.push(copy)
    }
    const items = await intake.add(
      found.map(({ candidate, destination, hash, size }) => ({
        relativePath: destination,
        size,
        contentHash: hash,
        origin: this.#originOf(candidate, hash),
        isInert: candidate.action === 'copy-inert',
      })),
    )
    database.together(() => {
      for (const [index, { candidate, hash, size }] of found.entries()) {
        // Relies on the intake answering its items in the order in which they were given.
        const { itemId } = items[index]!
        database.addBatchItem(this.#batchId, itemId, hash, true)
        // The size that was really copied replaces the one from the inspection.
        this.#complete({ ...candidate, size }, itemId)
      }
    })
    // A killed run had placed them, and perhaps the watch has found them since.
    const begun = database.batch(this.#batchId)!.created_at
    // An item found by the watch has no origin yet, and an empty list passes this test, so it
    // counts as created by this import. An origin from any other batch rules that out.
    const isOwn = ({ discoveredAt, provenance }: LibraryItem) =>
      discoveredAt >= begun && provenance.every(({ batchId }) => batchId === this.#batchId)
    await this.#extend(
      known.map(([{ candidate, hash }, item]) => ({ candidate, hash, item, isNew: isOwn(item) })),
    )
  }

  /** The library has these already, and learns where else they were. */
  async #extend(known: Known[]) {
    const { catalog, memory, notes, database } = this.#needs
    if (known.length === 0) return
    // Origins go first, and the items are then read anew, so that the notes are written with them.
    for (const each of known) this.#addOrigin(each)
    // Several duplicates may share one item, whose note is then written only once.
    const itemIds = new Set(known.map(({ item }) => item.itemId))
    const items = [...itemIds].flatMap((itemId) => catalog.get(itemId) ?? [])
    // The documents are there, and their notes are written again when they have been read.
    const update = (item: LibraryItem) =>
      notes.updateGenerated(item).catch((failure) => diagnostics.capture('import.failed', failure))
    // A note that can't be updated is reported to the diagnostics and doesn't stop the import.
    await memory.withWrite(() => forAll(items, update))
    // Last: what a killed run has begun here is done again.
    database.together(() => {
      for (const { candidate, item, isNew } of known) {
        database.addBatchItem(this.#batchId, item.itemId, item.revision, isNew)
        this.#complete(candidate, item.itemId)
      }
    })
  }

  #addOrigin({ candidate, hash, item: { itemId } }: Known) {
    const { catalog } = this.#needs
    const origin = this.#originOf(candidate, hash)
    // Read anew, because another duplicate in the same list may have added its origin a moment
    // ago. The copy in the argument wouldn't show it.
    const item = catalog.get(itemId)
    // An origin is known by its batch and path, so doing this step again after a killed run adds
    // nothing twice. Once the list is full, the oldest origin makes room for the newest.
    const isKnown = item?.provenance.some(
      ({ batchId, originalPath }) =>
        batchId === origin.batchId && originalPath === origin.originalPath,
    )
    if (!item || isKnown) return
    catalog.upsert({
      ...item,
      importedAt: item.importedAt ?? origin.importedAt,
      updatedAt: origin.importedAt,
      provenance: [...item.provenance, origin].slice(-mostOrigins),
    })
  }

  /**
   * The path is cut to its longest length before it is stored or compared, so that a very long
   * path is recognised again too.
   */
  #originOf({ source_relative }: Candidate, sourceHash: string): LibraryProvenance {
    return {
      batchId: this.#batchId,
      sourceLabel: this.#inspection.source_label,
      originalPath: source_relative.slice(0, longestPath),
      sourceHash,
      importedAt: new Date().toISOString(),
    }
  }

  #complete(candidate: Candidate, itemId: string) {
    this.#needs.database.completeCandidate(this.#batchId, { ...candidate, item_id: itemId })
  }

  /**
   * Answers true if the failure was noted and the run may go on without this file. False means
   * that it concerns more than one file, and the caller then stops the run.
   */
  async #leaveOut({ source_relative, destination_relative }: Candidate, failure: unknown) {
    const { database, places } = this.#needs
    const { inspection_id, source_path } = this.#inspection
    if (!(await concernsOneFile(failure, [source_path, places.folder]))) return false
    // The conflicts thrown by #copy and #place carry a message that is fit to be shown, so it is
    // passed on as it is.
    const isChanging = failure instanceof ProductError && failure.code === 'conflict'
    database.addException(
      inspection_id,
      {
        kind: isChanging ? 'source-changing' : 'unreadable-source',
        sourcePath: source_relative,
        destinationPath: destination_relative,
        detail: isChanging
          ? failure.message
          : failure instanceof ProductError
            ? 'The source stopped being a safe readable regular file before commit.'
            : describeFailure(failure),
      },
      this.#batchId,
    )
    return true
  }

  /**
   * For frequent steps: sends a report only when one is due and stores nothing. #save stores its
   * progress and sends it each time.
   */
  #advance(step: Pick<LibraryImportProgress, 'phase' | 'detail'>, currentPath: string) {
    const { reports } = this.#needs
    if (reports.isDue) reports.send(this.#progress(step, currentPath))
  }

  #save(
    step: Pick<LibraryImportProgress, 'phase' | 'detail'>,
    state: BatchRow['state'],
    result: string | null = null,
  ) {
    const progress = this.#progress(step, null)
    this.#needs.database.saveProgress(this.#inspection.inspection_id, progress, state, result)
    this.#needs.reports.send(progress)
  }

  #progress(step: Pick<LibraryImportProgress, 'phase' | 'detail'>, currentPath: string | null) {
    const { database } = this.#needs
    const now = new Date()
    // At least a millisecond, so that the first report doesn't divide by zero.
    const seconds = Math.max(0.001, (now.getTime() - this.#startedAt.getTime()) / 1000)
    // With 200 bytes from earlier runs, 600 done by now and 20 seconds gone, the rate is 400 / 20
    // = 20 bytes a second. If 1000 bytes are planned, the 400 that remain take 20 seconds. While
    // nothing has been copied in this run, the estimate is null.
    const rate = (this.#done.bytes - this.#bytesBefore) / seconds
    const remaining = Math.max(0, this.#total.bytes - this.#done.bytes)
    return libraryImportProgressSchema.parse({
      ...step,
      batchId: this.#batchId,
      completedFiles: this.#done.files,
      totalFiles: this.#total.files,
      completedBytes: this.#done.bytes,
      totalBytes: this.#total.bytes,
      currentPath,
      startedAt: this.#startedAt.toISOString(),
      updatedAt: now.toISOString(),
      etaSeconds: rate > 0 && remaining > 0 ? Math.round(remaining / rate) : null,
      remainingExceptions: database.countExceptions(this.#inspection.inspection_id, this.#batchId),
    })
  }
}

/** What has its own name by now isn't touched. */
async function removeCopies(copies: Pick<Copy, 'file'>[]) {
  await Promise.all(copies.map(({ file }) => unlink(file).catch(() => {})))
}

function totalSize(candidates: Candidate[]) {
  return candidates.reduce((sum, { size }) => sum + size, 0)
}

/** A few long films take as long as thousands of letters. */
function firstTogether(candidates: Candidate[]) {
  // Sizes of 40, 20 and 10 MiB add up to 40, 60 and 70, so the third file passes the limit and the
  // group holds the first two. A first file of 100 MiB gives an end of 0, which is raised to 1, so
  // it goes alone. Exactly 64 MiB still fits.
  let bytes = 0
  const end = candidates.findIndex(({ size }) => {
    bytes += size
    return bytes > mostBytesTogether
  })
  return end < 0 ? candidates : candidates.slice(0, Math.max(1, end))
}
