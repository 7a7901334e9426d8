/*
 * Plans imports, carries them out, and takes them back. inspect checks the chosen path and has
 * every file planned in the import database; start hands that plan to an ImportRun, which works
 * through what is still pending; undo reverses a batch. The plan and the progress are on disk, so
 * a later service can go on with a batch, while the maps in memory guard against running or
 * undoing one batch twice at the same time. Inspections, runs and undos go through #track, which
 * lets close stop them and wait before the database goes.
 */
import { randomUUID } from 'node:crypto'
import { lstat, mkdir, realpath, rm, stat, statfs } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { ifFound } from '../../shared/errors/ifFound.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { describeStorageFailure } from '../../shared/errors/storageErrors.ts'
import { collisionPath, unfinishedCopyPrefix } from '../../shared/library/libraryFileNames.ts'
import {
  contentKindForPath,
  fileNameOf,
  mediaTypeForPath,
} from '../../shared/library/libraryFileTypes.ts'
import { Notices } from '../../shared/Notices.ts'
import { libraryDestinationPath } from '../../shared/node/library/libraryDestinationPath.ts'
import { isPathInside } from '../../shared/node/storage/isPathInside.ts'
import { listFilesRecursively } from '../../shared/node/storage/listFilesRecursively.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import type { ProcessorCapability } from '../../shared/records/library.ts'
import {
  type ImportExceptionPage,
  type ImportInspection,
  importExceptionPageSchema,
  importInspectionSchema,
  type LibraryImportBatch,
  type LibraryImportProgress,
  type LibraryImportResult,
  libraryImportBatchSchema,
  libraryImportProgressSchema,
} from '../../shared/records/libraryImports.ts'
import type { WorkspaceManifest } from '../../shared/records/workspaceManifest.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { LibraryCatalog } from '../catalog/LibraryCatalog.ts'
import type { LibrarySourceNotes } from '../catalog/LibrarySourceNotes.ts'
import type { LibraryFileStates } from '../files/LibraryFileStates.ts'
import type { LibraryIntake } from '../LibraryIntake.ts'
import { ImportRun } from './ImportRun.ts'
import {
  assertInspectionId,
  assertSeparateFolders,
  detectMemoryRoots,
  parseMemoryRoots,
  placeInMemoryRoot,
} from './importRules.ts'
import { type BatchRow, type Candidate, LibraryImportDatabase } from './LibraryImportDatabase.ts'
import { LibraryPlaces } from './LibraryPlaces.ts'
import { ProgressReports } from './ProgressReports.ts'
import { collision, SourceInspection } from './SourceInspection.ts'
import { undoImport } from './undoImport.ts'

/**
 * These parts belong to the caller: close ends the import database opened here and leaves the
 * catalog, the memory and the file states open.
 */
interface Needs {
  workspace: string
  manifest: Pick<WorkspaceManifest, 'libraryRoot'>
  catalog: LibraryCatalog
  notes: LibrarySourceNotes
  intake: LibraryIntake
  memory: MemoryRepository
  states: LibraryFileStates
  /** What the processors can do now. */
  discoverCapabilities(): Promise<ProcessorCapability[]>
}

interface EvidencePage {
  items: { kind: 'memory' | 'document'; id: string }[]
  nextOffset: number | null
}

/** A copy needs a little more than its bytes. */
const spaceFactor = 1.05
/**
 * Limits the sample that preflight shows; exceptionCount still gives the full number.
 */
const mostSamples = 50
/**
 * Serves as the abort reason in close and as the error that #end throws, so a caller sees the same
 * failure wherever the stop was noticed.
 */
const closed = new ProductError('cancelled', 'The workspace has closed.')

/** Brings documents of the user's into the library and the memory, in two steps: first it only looks. */
export class LibraryImportService {
  #needs: Needs
  #folder: string
  #database: LibraryImportDatabase
  /**
   * One instance shared by planning, runs and undos, so isCommittingLibraryPath asks the same
   * object that the runs work with.
   */
  #places: LibraryPlaces
  #notices = new Notices<{ progress: (progress: LibraryImportProgress) => void }>()
  /**
   * Aborted once, by close. After that #track refuses new work, so a closed service can't be used
   * again.
   */
  #stop = new AbortController()
  /**
   * Holds a batch from its start until its end is recorded. cancel finds the controller here,
   * start refuses a second run, and undo refuses a batch that is still running.
   */
  #runs = new Map<string, AbortController>()
  #undoing = new Map<string, Promise<LibraryImportResult>>()
  #work = new Set<Promise<unknown>>()

  constructor(needs: Needs) {
    const { workspace, manifest, catalog } = needs
    this.#needs = needs
    this.#folder = join(workspace, manifest.libraryRoot)
    this.#database = new LibraryImportDatabase(workspace)
    this.#places = new LibraryPlaces({ folder: this.#folder, catalog, database: this.#database })
  }

  /** What was under way goes on when the workspace opens next. */
  async close() {
    // The order matters. The abort keeps new work from joining the set and asks running work to
    // stop; the database closes after all of it has settled, since that work may still write to
    // it.
    this.#stop.abort(closed)
    await Promise.allSettled(this.#work)
    this.#database.close()
  }

  onProgress(listener: (progress: LibraryImportProgress) => void) {
    return this.#notices.on('progress', listener)
  }

  // Before an import.

  /** Plans what an import does with each file. With `memory`, all of it is of an earlier memory. */
  inspect(path: string, inspectionId: string, { memory = false } = {}): Promise<ImportInspection> {
    return this.#track(async () => {
      assertInspectionId(inspectionId)
      // What is just being taken back would pass for present, and wouldn't be brought in again.
      await Promise.allSettled(this.#undoing.values())
      // Links are resolved first, so the checks and the plan use the real location. A path that
      // can't be resolved or read counts as gone.
      const source = await realpath(path).catch(() => null)
      const status = source && (await stat(source).catch(() => null))
      if (!source || !status) throw sourceGoneError()
      if (!status.isDirectory() && !status.isFile())
        throw new ProductError('validation-failed', 'Choose a document or folder.')
      await assertSeparateFolders(source, this.#needs.workspace)
      const isFolder = status.isDirectory()
      // A single file is planned as its folder restricted to one name: for /a/b.txt the root is /a
      // and onlyFile is b.txt.
      const root = isFolder ? source : dirname(source)
      // '.' stands for the root itself, so all of it counts as memory. A single file gets no
      // memory roots unless the caller asks for memory.
      const memoryRoots = memory ? ['.'] : isFolder ? await detectMemoryRoots(root) : []
      // The old plan goes after the checks, so a path that is refused leaves an earlier plan under
      // this id as it was.
      this.#database.forgetPlan(inspectionId)
      // basename gives an empty string for a root such as '/', so the label falls back to the
      // whole path.
      const inspection = new SourceInspection(
        {
          inspectionId,
          root,
          label: basename(source) || source,
          memoryRoots,
          onlyFile: isFolder ? null : basename(source),
        },
        {
          database: this.#database,
          memory: this.#needs.memory,
          places: this.#places,
          reports: this.#reports(),
          signal: this.#stop.signal,
        },
      )
      await inspection.run()
      return this.preflight(inspectionId)
    })
  }

  /** What lies in another chosen folder comes with that one. */
  async inspectSelections(paths: string[], prefix: string) {
    // The set drops a folder chosen twice, also when one choice was a link to the other. A path
    // that doesn't exist makes the whole call fail before anything is planned.
    const chosen = [...new Set(await Promise.all(paths.map((path) => realpath(path))))]
    const isOutermost = (path: string) =>
      !chosen.some((other) => other !== path && isPathInside(other, path))
    const inspections: ImportInspection[] = []
    // Numbers count the folders that remain: /a, /a/b and /c with the prefix 'x' become x-0 for /a
    // and x-1 for /c. If one inspection fails, the plans finished before it stay in the database.
    for (const [index, path] of chosen.filter(isOutermost).entries())
      inspections.push(await this.inspect(path, `${prefix}-${index}`))
    return inspections
  }

  async preflight(inspectionId: string): Promise<ImportInspection> {
    const inspection = this.#inspection(inspectionId)
    const sums = this.#database.sums(inspectionId)
    const availableBytes = await this.#availableBytes()
    const capabilities = await this.#needs.discoverCapabilities()
    // File counts come from the stored inspection, while the sums are taken anew from the
    // candidates. Notes count in newItemBytes but not in requiredCopyBytes. For 1000 bytes to
    // copy, sufficientSpace asks for at least 1050 free.
    return importInspectionSchema.parse({
      inspectionId,
      sourcePath: inspection.source_path,
      sourceLabel: inspection.source_label,
      totalFiles: inspection.total_files,
      totalBytes: inspection.total_bytes,
      includedFiles: inspection.included_files,
      includedBytes: inspection.included_bytes,
      newLibraryFiles: sums.copyFiles,
      memoryFiles: sums.memoryFiles,
      newItemBytes: sums.copyBytes + sums.memoryBytes,
      requiredCopyBytes: sums.copyBytes,
      availableBytes,
      sufficientSpace: availableBytes >= spaceFactor * sums.copyBytes,
      availableCapabilities: [...new Set(capabilities)],
      duplicateFiles: inspection.duplicate_files,
      ignoredFiles: inspection.ignored_files,
      detectedMemoryRoots: parseMemoryRoots(inspection.detected_memory_roots_json),
      exceptionCount: inspection.exception_count,
      exceptionSample: this.#database.exceptions(inspectionId, null, 0, mostSamples),
    })
  }

  /** Takes a file along that may hold passwords or keys. Nobody will read what it says. */
  async overrideException(inspectionId: string, exceptionId: string): Promise<ImportInspection> {
    assertInspectionId(inspectionId)
    assertInspectionId(exceptionId)
    const inspection = this.#inspection(inspectionId)
    const database = this.#database
    const ids = { inspectionId, exceptionId }
    // A batch in any state closes this door, also one that has failed or was undone.
    if (database.get('SELECT 1 FROM import_batches WHERE inspection_id = @inspectionId', ids)) {
      const message = 'Import exceptions can only be overridden before copying begins.'
      throw new ProductError('conflict', message)
    }
    // The query is the permission check: the exception must belong to this inspection, allow an
    // override and be a suspected secret. Anything else gets the same refusal.
    const exception = database.get<{ source_path: string }>(
      `SELECT source_path FROM import_exceptions WHERE inspection_id = @inspectionId
        AND exception_id = @exceptionId AND override_allowed = 1 AND kind = 'suspected-secret'`,
      ids,
    )
    if (!exception)
      throw new ProductError('validation-failed', 'This import exception cannot be overridden.')
    const path = exception.source_path
    // An exception holds no link to its candidate, so the two are matched by the path within the
    // source.
    const candidate = database.get<Candidate>(
      `SELECT * FROM candidates WHERE inspection_id = @inspectionId AND action = 'exception'
        AND source_relative = @path ORDER BY sequence LIMIT 1`,
      { inspectionId, path },
    )
    const hash = candidate?.source_hash
    if (!hash)
      throw new ProductError('not-found', 'The excluded source file is no longer available.')

    // If the same content already has a place, the file becomes a duplicate that points there, and
    // neither a free name nor a copy is needed.
    const present = this.#places.ofContent(inspectionId, hash)
    const roots = parseMemoryRoots(inspection.detected_memory_roots_json)
    const own = libraryDestinationPath(placeInMemoryRoot(roots, path)?.path ?? path)
    // A place held by something else isn't overwritten: the file gets another name built from the
    // inspection's date and its hash, and the change is noted as a collision.
    const isTaken = !present && (await this.#places.isTaken(inspectionId, own, hash))
    const destination = isTaken ? collisionPath(own, inspection.created_at, hash) : own
    // Everything that has to be awaited is done before this point, because the transaction must be
    // synchronous. As one change, the candidate, the exceptions and the stored counts can't drift
    // apart.
    database.together(() => {
      // A new copy is recorded as opaque bytes whatever its extension says, while a duplicate
      // keeps the type that its path suggests.
      database.saveCandidate({
        ...candidate,
        action: present ? 'duplicate' : 'copy-inert',
        destination_relative: present ?? destination,
        media_type: present ? mediaTypeForPath(path) : 'application/octet-stream',
        content_kind: present ? contentKindForPath(path) : 'opaque',
      })
      database.run('DELETE FROM import_exceptions WHERE exception_id = @exceptionId', ids)
      if (isTaken) database.addException(inspectionId, collision(path, destination))
      // The file moves from ignored to included. Without a collision 4 exceptions become 3; with
      // one they stay 4, since the collision replaces the secret.
      database.saveInspection({
        ...inspection,
        included_files: inspection.included_files + 1,
        included_bytes: inspection.included_bytes + candidate.size,
        duplicate_files: inspection.duplicate_files + (present ? 1 : 0),
        ignored_files: Math.max(0, inspection.ignored_files - 1),
        exception_count: inspection.exception_count - (isTaken ? 0 : 1),
      })
    })
    return this.preflight(inspectionId)
  }

  // The import.

  /** Does what was planned, or what of it is left. */
  start(inspectionId: string): Promise<LibraryImportResult> {
    return this.#track(async () => {
      const inspection = this.#inspection(inspectionId)
      const { pendingCopyBytes } = this.#database.sums(inspectionId)
      // Counts just the copies still pending, so a resumed import isn't refused for space that its
      // finished files have already used. With 8 of 10 MB copied, it needs 2.1 MB.
      if ((await this.#availableBytes()) < spaceFactor * pendingCopyBytes) {
        const message = 'Library does not have enough free space for this import.'
        throw new ProductError('validation-failed', message)
      }
      // Goes on with a batch that was interrupted or paused, under its old id, so that one undo
      // covers all its runs. Failed, cancelled and undone batches aren't picked up: a new batch
      // then takes what is still pending.
      const begun = this.#database.get<BatchRow>(
        `SELECT * FROM import_batches WHERE inspection_id = @inspectionId
          AND state IN ('copying', 'paused') ORDER BY created_at LIMIT 1`,
        { inspectionId },
      )
      const batchId = begun?.batch_id ?? randomUUID()
      if (this.#runs.has(batchId))
        throw new ProductError('conflict', 'This import is running already.')
      const cancel = new AbortController()
      // No await lies between the check above and this entry, so two calls for the same batch
      // can't both get past it.
      this.#runs.set(batchId, cancel)
      try {
        // The size includes this run, so 1 means that no other is at work. Otherwise the cleaning
        // could delete a copy that another run is still writing.
        if (begun && this.#runs.size === 1) await this.#removeLeftovers()
        // The run stops for either reason; #end looks at the two signals to tell a cancelled
        // import from a closing workspace.
        const signal = AbortSignal.any([cancel.signal, this.#stop.signal])
        const run = new ImportRun(inspection, batchId, {
          ...this.#needs,
          database: this.#database,
          places: this.#places,
          reports: this.#reports(),
          signal,
        })
        // The await keeps the finally block from running early. The batch leaves #runs after the
        // run has ended and #end has recorded how, so no second run can start in between.
        return await run.run().catch((failure) => this.#end(run, inspectionId, cancel, failure))
      } finally {
        this.#runs.delete(batchId)
      }
    })
  }

  /** Whether anything was there to stop. */
  cancel(batchId: string) {
    const run = this.#runs.get(batchId)
    // This just asks the run to stop. How it ended, paused or cancelled, is settled later in #end,
    // so a true result doesn't mean that it has stopped yet.
    run?.abort(new ProductError('cancelled', 'Import cancelled.'))
    return run !== undefined
  }

  resume(batchId: string) {
    // Goes by the inspection: start then takes its earliest batch that is copying or paused.
    return this.start(this.#batch(batchId).inspection_id)
  }

  /** Goes on with what an end of the application has interrupted. */
  async resumePending(exceptInspections: string[] = []) {
    const inspections = this.#interrupted().filter((id) => !exceptInspections.includes(id))
    let failure: unknown
    for (const inspectionId of inspections) {
      this.#stop.signal.throwIfAborted()
      // One import that fails doesn't hold up the rest. The first failure is kept and thrown after
      // the others have had their turn.
      await this.start(inspectionId).catch((error) => (failure ??= error))
    }
    if (failure) throw failure
  }

  hasPending(exceptInspections: string[] = []) {
    return this.#interrupted().some((id) => !exceptInspections.includes(id))
  }

  /** Takes the files back out of the library. Memory documents stay, with their own history. */
  undo(batchId: string): Promise<LibraryImportResult> {
    // The user has left the page meanwhile, and presses the button again.
    const known = this.#undoing.get(batchId)
    if (known) return known
    const undoing = this.#track(async () => {
      // Thrown inside the async function, so the caller gets a rejected promise here and not a
      // synchronous error.
      if (this.#runs.has(batchId))
        throw new ProductError('conflict', 'Pause this import before you undo it.')
      this.#batch(batchId)
      const { workspace, catalog, notes, memory } = this.#needs
      const { signal } = this.#stop
      return undoImport(batchId, {
        workspace,
        catalog,
        notes,
        memory,
        signal,
        database: this.#database,
        places: this.#places,
        reports: this.#reports(),
      })
    })
    // Entered in the same turn in which the work began, so a second call can't slip in before it.
    // The entry goes once the undo settles, and after a failure the user can try again.
    this.#undoing.set(batchId, undoing)
    const forget = () => this.#undoing.delete(batchId)
    undoing.then(forget, forget)
    return undoing
  }

  // What is known of imports.

  progress(batchId: string): LibraryImportProgress | null {
    const batch = this.#database.batch(batchId)
    return batch ? libraryImportProgressSchema.parse(JSON.parse(batch.progress_json)) : null
  }

  exceptions(batchId: string, offset: number, limit: number): ImportExceptionPage {
    const { inspection_id: inspectionId } = this.#batch(batchId)
    // Out-of-range values are moved into range and not refused: an offset of -5 becomes 0, a limit
    // of 0 becomes 1 and one of 200 becomes 50.
    const start = Math.max(0, offset)
    const most = Math.min(50, Math.max(1, limit))
    const items = this.#database.exceptions(inspectionId, batchId, start, most)
    const total = this.#database.countExceptions(inspectionId, batchId)
    const end = start + items.length
    // With 120 exceptions, offset 50 and limit 50, the page ends at 100 and that is the next
    // offset. The page from 100 has 20 items, ends at 120 and gives null.
    return importExceptionPageSchema.parse({ items, total, nextOffset: end < total ? end : null })
  }

  latest(): LibraryImportBatch | null {
    // The batch written to last, which needn't be the one begun last: an undo of an older batch
    // can bring it to the front.
    const batch = this.#database.get<BatchRow>(
      'SELECT * FROM import_batches ORDER BY updated_at DESC LIMIT 1',
      {},
    )
    if (!batch) return null
    const { source_path, source_label } = this.#inspection(batch.inspection_id)
    // Either state makes undoAvailable false, as does a batch without noted items.
    const isUndone = batch.state === 'undone' || batch.state === 'partially-undone'
    return libraryImportBatchSchema.parse({
      batchId: batch.batch_id,
      inspectionId: batch.inspection_id,
      sourcePath: source_path,
      sourceLabel: source_label,
      state: batch.state,
      createdAt: batch.created_at,
      updatedAt: batch.updated_at,
      result: batch.result_json && JSON.parse(batch.result_json),
      undoAvailable: !isUndone && this.#database.batchItems(batch.batch_id).length > 0,
    })
  }

  /** What an import has brought in, for whoever learns from it. What has gone since is left out. */
  async evidenceReferencePage(
    inspectionId: string,
    limit: number,
    offset = 0,
  ): Promise<EvidencePage> {
    // Completed duplicates are part of these rows, so a document that was in the library before
    // the import can appear too.
    const rows = this.#database.all<Candidate>(
      `SELECT * FROM candidates WHERE inspection_id = @inspectionId AND state = 'completed'
       ORDER BY sequence LIMIT @limit OFFSET @offset`,
      { inspectionId, limit, offset },
    )
    const items: EvidencePage['items'] = []
    for (const { action, destination_relative, item_id } of rows) {
      // The prefix covers 'memory' and 'memory-duplicate'. Such rows are found by path, and a
      // document that is no longer there is skipped; the other rows use the item id stored with
      // them.
      if (action.startsWith('memory') && destination_relative) {
        const document = await ifFound(this.#needs.memory.readByPath(destination_relative))
        if (document) items.push({ kind: 'memory', id: document.id })
      } else if (item_id) items.push({ kind: 'document', id: item_id })
    }
    // The offset counts rows and not items. If 3 of 100 rows have lost their document, the page
    // has 97 items and the next still starts at 100. A last page that is exactly full leads to one
    // more, empty page.
    return { items, nextOffset: rows.length === limit ? offset + rows.length : null }
  }

  async evidenceReferences(inspectionId: string, limit: number, offset: number) {
    return (await this.evidenceReferencePage(inspectionId, limit, offset)).items
  }

  inspectionForBatch(batchId: string) {
    return this.#database.batch(batchId)?.inspection_id ?? null
  }

  /** The watch leaves alone what an import is just putting there. */
  isCommittingLibraryPath(path: string) {
    return this.#places.isCommitting(path)
  }

  /**
   * Records how a run ended and throws in every case. A closing workspace is checked first and
   * writes nothing, so the batch remains 'copying' for resumePending to find. If nobody cancelled,
   * it is a real failure; otherwise the user has stopped the run.
   */
  async #end(
    run: ImportRun,
    inspectionId: string,
    cancel: AbortController,
    failure: unknown,
  ): Promise<never> {
    // The batch stays under way, and the next opening goes on with it.
    if (this.#stop.signal.aborted) throw closed
    if (!cancel.signal.aborted) {
      const isThere = await pathExists(this.#inspection(inspectionId).source_path)
      // Its drive has been pulled out.
      const reason = isThere ? failure : sourceGoneError(failure)
      run.end('failed', describeRunFailure(reason))
      throw reason
    }
    // Any completed file of the inspection makes this a pause, which start can pick up again. With
    // none there is nothing to keep, and the batch ends as cancelled.
    const isBegun = this.#database.get(
      `SELECT 1 FROM candidates WHERE inspection_id = @inspectionId AND state = 'completed' LIMIT 1`,
      { inspectionId },
    )
    const detail = isBegun
      ? 'Import paused. Committed files remain available; resume or undo this batch.'
      : 'Import cancelled before any file committed.'
    run.end(isBegun ? 'paused' : 'cancelled', detail)
    throw new ProductError('cancelled', detail)
  }

  /** Those of a killed run. No other may be writing there. */
  async #removeLeftovers() {
    // The listed paths are relative to the library folder, so they are joined to it again. With
    // force, a file that has vanished meanwhile is no error.
    for (const path of await listFilesRecursively(this.#folder))
      if (fileNameOf(path).startsWith(unfinishedCopyPrefix))
        await rm(join(this.#folder, path), { force: true })
  }

  #interrupted() {
    // Grouping names an inspection once even if several of its batches were copying, and the
    // earliest begun comes first. Paused batches are left out: the user stopped those, and they
    // wait for resume.
    return this.#database
      .all<{ id: string }>(
        `SELECT inspection_id AS id FROM import_batches WHERE state = 'copying'
         GROUP BY inspection_id ORDER BY min(created_at)`,
      )
      .map(({ id }) => id)
  }

  #inspection(inspectionId: string) {
    const inspection = this.#database.inspection(inspectionId)
    if (inspection) return inspection
    throw new ProductError('not-found', 'Import inspection not found.')
  }

  #batch(batchId: string) {
    const batch = this.#database.batch(batchId)
    if (batch) return batch
    throw new ProductError('not-found', 'Import batch not found.')
  }

  async #availableBytes() {
    // Fails if the workspace itself is gone, for instance with its drive. Without this check the
    // recursive mkdir below would create an empty one at the same path.
    await lstat(this.#needs.workspace)
    // The user may have deleted it while it was empty.
    await mkdir(this.#folder, { recursive: true })
    // bavail counts the blocks open to ordinary users, which can be fewer than all free ones;
    // times the block size it gives bytes.
    const { bavail, bsize } = await statfs(this.#folder)
    return bavail * bsize
  }

  #reports() {
    // Each inspection, run or undo gets a reporter of its own, and all of them feed the same
    // listeners.
    return new ProgressReports((progress) => this.#notices.emit('progress', progress))
  }

  /** The end of the workspace waits for it. */
  #track<T>(work: () => Promise<T>) {
    // After close this throws at once, before any work begins, and as a synchronous error instead
    // of a rejected promise.
    this.#stop.signal.throwIfAborted()
    const running = work()
    this.#work.add(running)
    const forget = () => this.#work.delete(running)
    // Handles both outcomes, so this side chain can't cause an unhandled rejection of its own. The
    // caller still gets the original promise with its failure.
    running.then(forget, forget)
    return running
  }
}

function sourceGoneError(cause?: unknown) {
  // The cause keeps the error that the run met first, when there is one.
  return new ProductError('not-found', 'Import source not found.', {}, { cause })
}

function describeRunFailure(failure: unknown) {
  const message = failure instanceof Error ? failure.message : ''
  // The || also passes over empty texts, so a failure without a message still gets a readable
  // sentence.
  return describeStorageFailure(failure) || message || 'Import failed.'
}
