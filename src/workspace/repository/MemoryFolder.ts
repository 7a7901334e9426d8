import { lstat, readdir, readFile, realpath, rm } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { isUnsafePathSegment } from '../../shared/memory/folderPaths.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import type { WorkspaceManifest } from '../../shared/records/workspaceManifest.ts'
import { pathExists } from '../../shared/storage/pathExists.ts'
import { WorkspacePathGuard } from '../../shared/storage/WorkspacePathGuard.ts'
import { readManifest } from '../readManifest.ts'
import { readTextFile } from '../readTextFile.ts'
import { isIgnoredName, isMarkdownPath, normalizeMemoryPath } from './memoryPaths.ts'
import { isTemporaryFile } from './writeTextFile.ts'

export interface DocumentFile {
  /** In the letter case that the file has. */
  path: string
  text: string
}

/** The folders of an open workspace: where memory lies and where its history is kept. */
export class MemoryFolder {
  /** The real path of the workspace. */
  readonly workspace: string
  readonly manifest: WorkspaceManifest
  #root: string
  #guard: WorkspacePathGuard

  private constructor(workspace: string, manifest: WorkspaceManifest, root: string) {
    this.workspace = workspace
    this.manifest = manifest
    this.#root = root
    this.#guard = new WorkspacePathGuard(root)
  }

  static async open(workspace: string) {
    const manifest = await readManifest(workspace)
    const root = await realpath(join(workspace, manifest.memoryRoot))
    return new MemoryFolder(workspace, manifest, root)
  }

  /** A path in the folder that holds the system's own files. */
  productPath(...segments: string[]) {
    return join(this.workspace, productFolder, ...segments)
  }

  /** Where the document with this path lies, or would lie. Refuses every way out of memory. */
  async locate(path: string) {
    return (await this.#findForeignName(path)) ?? this.#guard.resolve(normalizeMemoryPath(path))
  }

  async exists(path: string) {
    return pathExists(await this.locate(path))
  }

  /** The document file at a path, if there is one. Whatever is no UTF-8 in it is replaced. */
  read(path: string) {
    return this.#read(path, (file) => readFile(file, 'utf8'))
  }

  /** The same for a document that will be written back: refuses one in another encoding. */
  readEditable(path: string) {
    return this.#read(path, readTextFile)
  }

  /** The paths of all documents. */
  async listPaths() {
    return (await this.#listFiles('')).filter(isMarkdownPath)
  }

  /** Removes half-written files that a crash left. Only for who has the workspace's turn. */
  async removeLeftovers() {
    const inMemory = (await this.#listFiles('')).map((path) => join(this.#root, path))
    const own = ['.', 'indexes', 'transactions'].map(async (name) => {
      const folder = this.productPath(name)
      return (await readdir(folder).catch(() => [])).map((file) => join(folder, file))
    })
    // Other services save files of theirs beside the identities, and take no turn for it.
    const identities = this.productPath('identities.json')
    const isOwn = (file: string) =>
      dirname(file) !== dirname(identities) || file.startsWith(identities)
    const files = [...inMemory, ...(await Promise.all(own)).flat()].filter(isOwn)
    await Promise.all(files.filter(isTemporaryFile).map((file) => rm(file, { force: true })))
  }

  /** Reads a file that `listPaths` found, or nothing when it is gone by now. */
  readListed(path: string) {
    return ifPresent(readFile(join(this.#root, path), 'utf8'))
  }

  async #read(
    path: string,
    readText: (file: string) => Promise<string>,
  ): Promise<DocumentFile | undefined> {
    const file = await this.locate(path)
    const text = await ifPresent(readText(file))
    if (text === undefined) return undefined
    const normalized = normalizeMemoryPath(path)
    const found = relative(this.#root, file).replaceAll(sep, '/')
    // A link has the name by which it was asked for, not that of the file to which it leads.
    const isSame = found.toLowerCase() === normalized.toLowerCase()
    return { path: isSame ? found : normalized, text }
  }

  async #listFiles(folder: string): Promise<string[]> {
    const entries = await readdir(join(this.#root, folder), { withFileTypes: true })
    const found = entries.map((entry) => {
      if (isIgnoredName(entry.name)) return []
      const path = folder ? `${folder}/${entry.name}` : entry.name
      if (entry.isDirectory()) return this.#listFiles(path)
      return entry.isFile() ? [path] : []
    })
    return (await Promise.all(found)).flat()
  }

  /**
   * Other programs give names that this application does not, such as "What now?.md", because
   * Windows refuses them. Where such a file exists it can be used like any other.
   */
  async #findForeignName(path: string) {
    const segments = normalizeMemoryPath(path).split('/')
    if (process.platform === 'win32' || !segments.some(isUnsafePathSegment)) return undefined
    if (segments.some((segment) => !segment || /^\.+$|\0/.test(segment))) return undefined
    const file = join(this.#root, ...segments)
    const entry = await lstat(file).catch(() => undefined)
    return entry?.isFile() && (await realpath(file)) === file ? file : undefined
  }
}

async function ifPresent<T>(reading: Promise<T>) {
  try {
    return await reading
  } catch (failure) {
    if (systemErrorCode(failure) === 'ENOENT') return undefined
    throw failure
  }
}
