import { access, lstat, readdir, readFile, realpath, rm, stat } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import type { IndexedDocument } from '../../shared/memory/memoryDocument.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { readUnchanged } from '../../shared/node/memory/readUnchanged.ts'
import { readFiles } from '../../shared/node/readTexts.ts'
import { isTemporaryFile } from '../../shared/node/storage/unfinishedWrites.ts'
import { WorkspacePathGuard } from '../../shared/node/storage/WorkspacePathGuard.ts'
import type { WorkspaceManifest } from '../../shared/records/workspaceManifest.ts'
import { readManifest } from '../readManifest.ts'
import { readTextFile } from '../readTextFile.ts'
import {
  isIgnoredName,
  isMarkdownPath,
  isMemoryPath,
  normalizeMemoryPath,
  pathKey,
} from './memoryPaths.ts'
import { readStamps } from './readStamps.ts'

export interface DocumentFile {
  /** In the letter case that the file has. */
  path: string
  text: string
  /** In milliseconds since the epoch; absent for a text that is just being written. */
  writtenAt?: number
}

/** The folders of an open workspace: where memory lies and where its history is kept. */
export class MemoryFolder {
  /** The real path of the workspace. */
  readonly workspace: string
  readonly manifest: WorkspaceManifest
  #root: string
  #guard: WorkspacePathGuard
  /** Half-written files in memory, as far as documents have been listed. */
  #leftovers: string[] = []

  private constructor(workspace: string, manifest: WorkspaceManifest, root: string) {
    this.workspace = workspace
    this.manifest = manifest
    this.#root = root
    this.#guard = new WorkspacePathGuard(root)
  }

  static async open(workspace: string) {
    const manifest = await readManifest(workspace)
    // What lies outside would be missing in every backup.
    const root = await new WorkspacePathGuard(workspace).resolve(manifest.memoryRoot)
    return new MemoryFolder(workspace, manifest, root)
  }

  /** A path in the folder that holds the system's own files. */
  productPath(...segments: string[]) {
    return join(this.workspace, productFolder, ...segments)
  }

  /** Where the document with this path lies, or would lie. Refuses every way out of memory. */
  locate(path: string) {
    return this.#guard.resolve(normalizeMemoryPath(path), { allowForeignNames: true })
  }

  /** The same for a new document. Refuses what it can't be called, on this computer or another one. */
  async locateNew(path: string) {
    const file = await this.#guard.resolve(normalizeMemoryPath(path))
    if (isMemoryPath(path)) return file
    const message = 'A memory must be a Markdown file whose name ends with ".md".'
    throw new ProductError('invalid-path', message, { path })
  }

  /** Whether anything is at a path, were it a link that leads nowhere. */
  async exists(path: string) {
    const entry = await ifPresent(lstat(join(this.#root, normalizeMemoryPath(path))))
    return entry !== undefined
  }

  /** The document file at a path, if there is one. Whatever is no UTF-8 in it is replaced. */
  read(path: string) {
    return this.#read(path, (file) => readFile(file, 'utf8'))
  }

  /** The same for a document that will be written back: refuses one in another encoding. */
  readEditable(path: string) {
    return this.#read(path, readTextFile)
  }

  /** The stamps of these documents, by their paths. */
  async readStamps(paths: string[]) {
    const stamps = await readStamps(paths.map((path) => this.#fileOf(path)))
    return new Map(paths.map((path, index) => [path, stamps[index]!]))
  }

  /** The texts of these documents, by the batch. One that cannot be read keeps none of the others away. */
  async *readAll(
    paths: string[],
    onUnreadable: (path: string) => void,
  ): AsyncGenerator<DocumentFile[]> {
    let index = 0
    for await (const batch of readFiles(paths.map((path) => this.#fileOf(path)))) {
      const files: DocumentFile[] = []
      for (const read of batch) {
        const path = paths[index++]!
        // Another try tells whether it is gone or cannot be read.
        const file = read ?? (await this.#readListed(path).catch(() => void onUnreadable(path)))
        if (file) files.push({ path, ...file })
      }
      yield files
    }
    await this.assertPresent()
  }

  /** The whole documents by the batch, as far as their files have the texts that were indexed. */
  readUnchanged(documents: IndexedDocument[]) {
    return readUnchanged(this.#root, documents)
  }

  /** The paths of the documents below a folder. */
  async listDocuments(folder: string, onUnreadable: (path: string) => void): Promise<string[]> {
    const entries = await readdir(this.#fileOf(folder), { withFileTypes: true }).catch(
      (failure) => {
        if (!folder) throw failure
        if (!isAbsence(failure)) onUnreadable(folder)
        return []
      },
    )
    const documents: string[] = []
    const inner: Promise<string[]>[] = []
    for (const entry of entries) {
      if (isIgnoredName(entry.name)) continue
      const path = folder ? `${folder}/${entry.name}` : entry.name
      if (entry.isDirectory()) inner.push(this.listDocuments(path, onUnreadable))
      else if (!entry.isFile()) continue
      else if (isMarkdownPath(path)) documents.push(path)
      else if (isTemporaryFile(path)) this.#leftovers.push(this.#fileOf(path))
    }
    return documents.concat(...(await Promise.all(inner)))
  }

  /** Fails when all of memory is away, for instance with its drive: then nothing was deleted. */
  assertPresent() {
    return access(this.#root)
  }

  /**
   * Removes half-written files that a crash left, in memory those that were found with the documents.
   * Only for who has the workspace's turn.
   */
  async removeLeftovers() {
    const own = ['.', 'indexes', 'transactions', 'history', 'trash'].map(async (name) => {
      const recursive = name !== '.'
      const files = await readdir(this.productPath(name), { recursive }).catch(() => [])
      // Other services save files of theirs beside the identities, and take no turn for it.
      const isOwn = (file: string) => recursive || file.startsWith('identities.json')
      return files.filter(isOwn).map((file) => this.productPath(name, file))
    })
    const leftovers = (await Promise.all(own)).flat().filter(isTemporaryFile)
    // On a read-only disk they stay, and harm nobody.
    const all = [...leftovers, ...this.#leftovers.splice(0)]
    await Promise.allSettled(all.map((file) => rm(file, { force: true })))
  }

  /** The document at a path as `readAll` would find it: links are none, wherever they lead. */
  async readUnlinked(path: string): Promise<DocumentFile | undefined> {
    const file = await ifPresent(realpath(join(this.#root, normalizeMemoryPath(path))))
    if (file === undefined) await this.assertPresent()
    const found = file && this.#pathOf(file)
    if (!found || found.startsWith('../') || !isSameName(found, path)) return undefined
    const read = await this.#readListed(found)
    return read && { path: found, ...read }
  }

  /** Whether the path leads to its file without a link, in just these letters. */
  async isUnlinked(path: string) {
    const file = await realpath(this.#fileOf(path)).catch(() => null)
    return file !== null && this.#pathOf(file) === path
  }

  async #read(
    path: string,
    readText: (file: string) => Promise<string>,
  ): Promise<DocumentFile | undefined> {
    const file = await this.locate(path)
    const read = await ifPresent(readTimed(file, readText))
    if (!read) return undefined
    const found = this.#pathOf(file)
    // A link has the name by which it was asked for, not that of the file to which it leads.
    return { path: isSameName(found, path) ? found : normalizeMemoryPath(path), ...read }
  }

  /** Reads a file that was just found, or nothing when it is gone by now. */
  #readListed(path: string) {
    return ifPresent(readTimed(join(this.#root, path), (file) => readFile(file, 'utf8')))
  }

  /** Faster than `join`, which counts for thousands. */
  #fileOf(path: string) {
    return `${this.#root}${sep}${path}`
  }

  #pathOf(file: string) {
    return relative(this.#root, file).replaceAll(sep, '/')
  }
}

async function readTimed(file: string, readText: (file: string) => Promise<string>) {
  const [text, { mtimeMs }] = await Promise.all([readText(file), stat(file)])
  return { text, writtenAt: mtimeMs }
}

/** Whether two paths differ at most in letter case and in how accents are stored. */
function isSameName(a: string, b: string) {
  return pathKey(a.normalize()) === pathKey(b.normalize())
}

/** What means that no document is there; also when a folder is in its place, or the reverse. */
const absenceCodes = ['ENOENT', 'ENOTDIR', 'EISDIR', 'ELOOP']

function isAbsence(failure: unknown) {
  return absenceCodes.includes(systemErrorCode(failure) ?? '')
}

async function ifPresent<T>(reading: Promise<T>) {
  try {
    return await reading
  } catch (failure) {
    if (isAbsence(failure)) return undefined
    throw failure
  }
}
