/*
 * Keeps the catalog and the source notes in step with the files of the library folder. Changes
 * made by other programs come in through catalogFile and markMissing, and the user's own through
 * move and trash. An outside rename arrives as two reports in either order, which are matched by
 * equal content and by times that lie close together, so that the older item keeps its identity.
 * The content hash doubles as the revision: as long as it stays the same, what has been read from
 * a document still holds. Paths are checked and normalised before the disk is touched.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, rename, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { ifFound } from '../../shared/errors/ifFound.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isIgnoredLibraryFile } from '../../shared/library/libraryFileNames.ts'
import { fileNameOf } from '../../shared/library/libraryFileTypes.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { hashFile } from '../../shared/node/storage/copyFile.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import { WorkspacePathGuard } from '../../shared/node/storage/WorkspacePathGuard.ts'
import { type LibraryItem, libraryQuerySchema } from '../../shared/records/library.ts'
import type { WorkspaceManifest } from '../../shared/records/workspaceManifest.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { LibraryCatalog } from '../catalog/LibraryCatalog.ts'
import type { LibrarySourceNotes } from '../catalog/LibrarySourceNotes.ts'
import type { LibraryIntake } from '../LibraryIntake.ts'
import type { LibraryFileStates } from './LibraryFileStates.ts'

interface Needs {
  workspace: string
  manifest: Pick<WorkspaceManifest, 'libraryRoot'>
  catalog: LibraryCatalog
  notes: LibrarySourceNotes
  intake: LibraryIntake
  memory: Pick<MemoryRepository, 'move' | 'trash'>
  /** Lets a document be read again. */
  onQueued(item: LibraryItem): void
  states: LibraryFileStates
  /** Digests files that only another program may read. Its answer is nothing where it can't. */
  fingerprints?: { fingerprint(path: string, signal?: AbortSignal): Promise<string | undefined> }
}

interface Report {
  signal?: AbortSignal
  /** When the change was noticed: thousands of files of a renamed folder wait for their turn. */
  noticedAt?: Date
}

/** How far apart a file may go and come and still count as renamed. */
const renameWindowMs = 15_000

/** The door to the files of the library folder, which the catalog follows. */
export class LibraryService {
  #needs: Needs
  #guard: WorkspacePathGuard

  constructor(needs: Needs) {
    this.#needs = needs
    // The guard is rooted at the library folder and not at the workspace, so the paths it resolves
    // are relative to the library.
    this.#guard = new WorkspacePathGuard(join(needs.workspace, needs.manifest.libraryRoot))
  }

  query(query: unknown) {
    return this.#needs.catalog.query(libraryQuerySchema.parse(query))
  }

  read(itemId: string, offset: number, limit: number) {
    return this.#needs.catalog.read(itemId, offset, limit)
  }

  /**
   * Also answers an item whose file is missing. Only absolutePath refuses those.
   */
  requireItem(itemId: string) {
    const item = this.#needs.catalog.get(itemId)
    if (item) return item
    throw new ProductError('not-found', 'Library item not found.')
  }

  async absolutePath(itemId: string) {
    const { missingAt, relativePath } = this.requireItem(itemId)
    if (missingAt) throw new ProductError('not-found', 'The Library source is missing.')
    return this.#resolve(relativePath)
  }

  // What other programs do in the folder.

  /** Takes in a file that is new or changed. Answers its item, if it is one. */
  async catalogFile(given: string, { signal, noticedAt = new Date() }: Report = {}) {
    signal?.throwIfAborted()
    const path = validateLibraryPath(given)
    if (isIgnoredLibraryFile(path)) return null
    const { catalog, intake } = this.#needs
    const file = await this.#resolve(path)
    // A file that has vanished since it was noticed, or a folder, ends here with null and not with
    // an error.
    const status = await stat(file).catch(() => null)
    if (!status?.isFile()) return null
    const contentHash = await this.#fingerprint(file, signal)
    // Hashing turns its failures into undefined, an abort among them. Without this second check, a
    // cancelled call would look like a file that can't be read.
    signal?.throwIfAborted()
    if (!contentHash) return null
    const { size } = status
    const fingerprint = { size, contentHash, revision: contentHash }

    // The status dates from before the hashing. If the file was written to meanwhile, its time
    // differs from the one remembered, and findLibraryChanges reports it again.
    this.#needs.states.remember(path, status)
    const known = catalog.getByPath(path)
    if (known) {
      // Two names that differ in letter case alone can't both be kept on every computer.
      const isOther = known.relativePath !== path && !known.missingAt
      // With b.txt in the catalog and B.TXT reported, two separate files mean that the newcomer is
      // refused. If it is the same file, or b.txt has gone, the item takes on the new spelling.
      if (isOther && (await this.#isOtherFile(known.relativePath, file))) return null
      return this.#update(known, path, fingerprint)
    }
    // The old name went first if exactly one missing item has this content and went less than 15
    // seconds before or after. With none, or one that went earlier, the file becomes a new item.
    // With several, it becomes a new item that carries a question.
    const missing = catalog.getMissingByHash(contentHash)
    if (missing.length === 1 && isRecent(missing[0]!.missingAt, noticedAt))
      return this.#rename(missing[0]!, path, { missingAt: null })
    const [item] = await intake.add([
      {
        relativePath: path,
        size,
        contentHash,
        discoveredAt: noticedAt.toISOString(),
        question:
          missing.length > 1
            ? 'This externally added file matches multiple recently missing Library identities.'
            : undefined,
      },
    ])
    return item!
  }

  /**
   * The counterpart of catalogFile for when the new name came first, so that the file already has
   * a fresh item. The older item takes over the path and content of that successor and keeps its
   * own id.
   */
  async markMissing(given: string, { noticedAt = new Date() }: Report = {}) {
    const path = validateLibraryPath(given)
    const { catalog, notes, memory } = this.#needs
    const item = catalog.getByPath(path)
    // Another file whose name differs in letter case may be the one that has gone.
    if (!item || item.relativePath !== path || item.missingAt) return
    catalog.markMissing(path, noticedAt.toISOString())
    const added = catalog
      .getActiveByHash(item.revision)
      .filter((other) => other.itemId !== item.itemId && isRecent(other.discoveredAt, noticedAt))
    const [successor] = added
    if (successor && added.length === 1) {
      const note = await notes.optionalByPath(successor.sourceMemoryPath)
      if (note) await ifFound(memory.trash(note.id, note.revision))
      // The successor and its note go before the older item takes the path. Otherwise two items
      // would hold the same path for a while.
      catalog.remove(successor.itemId)
      const { size, contentHash, revision } = successor
      await this.#rename(item, successor.relativePath, {
        size,
        contentHash,
        revision,
        missingAt: null,
      })
      return
    }
    // With two or more candidates nothing is guessed: the old item stays missing and each
    // candidate is marked. With none, as after a plain deletion, the loop does nothing.
    for (const other of added)
      catalog.recordProcessingException(
        other,
        'reconciliation-required',
        'An external rename could not be matched to one unique Library identity.',
      )
  }

  // What the user does with an item.

  async move(itemId: string, destination: string) {
    const { catalog } = this.#needs
    const item = this.requireItem(itemId)
    const path = validateLibraryPath(destination)
    const present = catalog.getByPath(path)
    const target = await this.#guard.resolve(path)
    // Changing a.txt to A.txt finds the item itself under its other spelling, and the file on disk
    // may answer to both names, so neither counts as a conflict. Moving an item to exactly the
    // path it has is refused.
    const isOwn = present?.itemId === itemId && present.relativePath !== path
    if ((present && !isOwn) || (!isOwn && (await pathExists(target))))
      throw new ProductError('conflict', 'A Library item already uses that path.')
    // Throws for a missing source before any folder is made. The catalog changes only after the
    // file has moved, so a failed rename leaves it as it was.
    const file = await this.absolutePath(itemId)
    await mkdir(dirname(target), { recursive: true })
    await rename(file, target)
    return this.#rename(item, path)
  }

  async trash(itemId: string) {
    const { workspace, catalog, notes, memory } = this.#needs
    const item = this.requireItem(itemId)
    const file = await this.absolutePath(itemId)
    // The random folder keeps files of the same name apart, and the library path is kept below it:
    // New/b.txt ends up as trash/library/<random id>/New/b.txt in the product folder.
    const place = ['trash', 'library', randomUUID(), item.relativePath]
    const target = join(workspace, productFolder, ...place)
    await mkdir(dirname(target), { recursive: true })
    await rename(file, target)
    // The item stays in the catalog as missing and isn't removed. Its file has already moved by
    // then.
    catalog.markMissing(item.relativePath, new Date().toISOString())
    const note = await notes.resolveForItem(item)
    if (note) await ifFound(memory.trash(note.id, note.revision))
    return { itemId, trashed: true as const }
  }

  /** Lets the note follow its document, unless the user has put it elsewhere. */
  async mirrorGeneratedSourceMove(before: LibraryItem, after: LibraryItem) {
    const { catalog, notes, memory } = this.#needs
    // The note counts as untouched if it lies exactly where the old library path puts it.
    // Otherwise it stays where it is, and only its generated content is updated.
    if (before.sourceMemoryPath === notes.pathForLibraryPath(before.relativePath)) {
      const path = notes.pathForLibraryPath(after.relativePath)
      const note = await notes.optionalByPath(before.sourceMemoryPath)
      if (note && path !== before.sourceMemoryPath) {
        await memory.move(note.id, path, note.revision)
        // Changes the object the caller handed in, so that the caller goes on with the path the
        // note has now.
        after.sourceMemoryPath = path
        catalog.upsert(after)
      }
    }
    await notes.updateGenerated(after)
  }

  async #update(
    known: LibraryItem,
    relativePath: string,
    fingerprint: Pick<LibraryItem, 'size' | 'contentHash' | 'revision'>,
  ) {
    const { catalog, notes, onQueued } = this.#needs
    const isSame = known.revision === fingerprint.revision
    const isSamePlace = known.relativePath === relativePath
    // Nothing is written for a file that is as the catalog knows it, so reporting the same file
    // twice does no harm.
    if (isSame && isSamePlace && !known.missingAt) return known
    const item: LibraryItem = {
      ...known,
      ...fingerprint,
      relativePath,
      displayName: fileNameOf(relativePath),
      // What is known of this content holds as before, as when its drive comes back.
      ...(!isSame && { extractionStatus: 'queued', analysisStatus: 'queued' }),
      updatedAt: new Date().toISOString(),
      missingAt: null,
    }
    catalog.upsert(item)
    // Takes the old revision, since what was derived from that content is what no longer holds.
    if (!isSame) await notes.markDerivedEvidenceStale(known.itemId, known.revision)
    if (isSamePlace) await notes.updateGenerated(item)
    else await this.mirrorGeneratedSourceMove(known, item)
    // Comes after the catalog is written, so that whoever looks the item up finds its new path and
    // revision. An unchanged document is queued too if its reading never came to an end.
    if (!isSame || isUnfinished(item)) onQueued(item)
    return item
  }

  /**
   * Shared by move and by both orders of an outside rename. The outside ones also clear missingAt
   * through the changes, while move passes none.
   */
  async #rename(before: LibraryItem, relativePath: string, changes: Partial<LibraryItem> = {}) {
    const after: LibraryItem = {
      ...before,
      ...changes,
      relativePath,
      displayName: fileNameOf(relativePath),
      updatedAt: new Date().toISOString(),
    }
    this.#needs.catalog.upsert(after)
    await this.mirrorGeneratedSourceMove(before, after)
    // While it was away, its turn to be read may have passed.
    if (isUnfinished(after)) this.#needs.onQueued(after)
    return after
  }

  /**
   * Answers undefined where the file can't be hashed here, and catalogFile then leaves the file
   * alone.
   */
  #fingerprint(file: string, signal?: AbortSignal) {
    const { fingerprints } = this.#needs
    if (fingerprints) return fingerprints.fingerprint(file, signal)
    return hashFile(file, signal).then(
      ({ sha256 }) => sha256,
      () => undefined,
    )
  }

  #resolve(path: string) {
    return this.#guard.resolve(validateLibraryPath(path), { allowForeignNames: true })
  }

  /**
   * Compares inode numbers, as bigint because large ones lose digits as plain numbers and could
   * look equal. If the known path has no file any more, the answer is false, and the new name may
   * take over.
   */
  async #isOtherFile(path: string, file: string) {
    const [known, present] = await Promise.all(
      [await this.#resolve(path), file].map((each) =>
        stat(each, { bigint: true }).catch(() => null),
      ),
    )
    return known !== null && known?.ino !== present?.ino
  }
}

/**
 * Turns New\b.txt into New/b.txt on Windows only, since a backslash may be part of a name
 * elsewhere. An empty path, /a.txt, C:/a.txt and New/../a.txt are all refused.
 */
function validateLibraryPath(path: string) {
  const normal = process.platform === 'win32' ? path.replaceAll('\\', '/') : path
  const isRelative = normal !== '' && !/^(?:\/|[a-z]:\/)/i.test(normal)
  if (isRelative && !normal.split('/').some((name) => name === '.' || name === '..')) return normal
  throw new ProductError('invalid-path', 'Library paths must be contained relative paths.')
}

/**
 * The distance counts in both directions, because either report may come first. 14,999 ms still
 * match, 15,000 ms don't, and an item without a time never does.
 */
function isRecent(time: string | null, now: Date) {
  return time !== null && Math.abs(now.getTime() - Date.parse(time)) < renameWindowMs
}

/**
 * One status that is waiting or under way is enough. Any other status, such as ready, counts as
 * ended.
 */
function isUnfinished({ extractionStatus, analysisStatus }: LibraryItem) {
  const isBegun = (status: string) => ['queued', 'extracting', 'analyzing'].includes(status)
  return isBegun(extractionStatus) || isBegun(analysisStatus)
}
