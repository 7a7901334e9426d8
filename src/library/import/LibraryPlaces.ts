import { libraryPathKey } from '../../shared/library/libraryFileNames.ts'
import { hashFile } from '../../shared/node/storage/copyFile.ts'
import { WorkspacePathGuard } from '../../shared/node/storage/WorkspacePathGuard.ts'
import type { LibraryCatalog } from '../catalog/LibraryCatalog.ts'
import type { LibraryImportDatabase } from './LibraryImportDatabase.ts'

interface Needs {
  /** The library folder. */
  folder: string
  catalog: LibraryCatalog
  database: LibraryImportDatabase
}

/** Which places of the library are taken, be it only by what an import has planned. */
export class LibraryPlaces {
  #needs: Needs
  #guard: WorkspacePathGuard
  /** Keys of the places where files of an import are being put. */
  #committing = new Set<string>()

  constructor(needs: Needs) {
    this.#needs = needs
    this.#guard = new WorkspacePathGuard(needs.folder)
  }

  get folder() {
    return this.#needs.folder
  }

  resolve(path: string) {
    return this.#guard.resolve(path, { allowForeignNames: true })
  }

  /** Where this content lies or will lie. */
  ofContent(inspectionId: string, hash: string) {
    const { database, catalog } = this.#needs
    return (
      database.plannedPlace(inspectionId, hash) ?? catalog.getByHash(hash)?.relativePath ?? null
    )
  }

  /** Whether other content has the place. What is missing there keeps it. */
  async isTaken(inspectionId: string, path: string, hash: string) {
    const { database, catalog } = this.#needs
    const planned = database.plannedHash(inspectionId, path)
    if (planned && planned !== hash) return true
    const item = catalog.getByPath(path)
    if (item) return item.contentHash !== hash
    return (await this.hashAt(path).catch(() => hash)) !== hash
  }

  async hashAt(path: string, signal?: AbortSignal) {
    const { sha256 } = await hashFile(await this.resolve(path), signal)
    return sha256
  }

  isCommitting(path: string) {
    return this.#committing.has(libraryPathKey(path))
  }

  /** Until the work has ended, the watch leaves these places alone. */
  async whileCommitting<T>(paths: string[], work: () => Promise<T>) {
    const keys = paths.map(libraryPathKey)
    for (const key of keys) this.#committing.add(key)
    try {
      return await work()
    } finally {
      for (const key of keys) this.#committing.delete(key)
    }
  }
}
