import type { Dirent } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { collisionPath, isClutter } from '../../shared/library/libraryFileNames.ts'
import { contentKindForPath, mediaTypeForPath } from '../../shared/library/libraryFileTypes.ts'
import { libraryDestinationPath } from '../../shared/node/library/libraryDestinationPath.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { describeFailure } from './importFailures.ts'
import {
  hasSecretName,
  isCloudPlaceholder,
  isSkippedFolder,
  placeInMemoryRoot,
} from './importRules.ts'
import type {
  Candidate,
  InspectionRow,
  LibraryImportDatabase,
  NewException,
} from './LibraryImportDatabase.ts'
import type { LibraryPlaces } from './LibraryPlaces.ts'
import { classifyImportedMemoryPath, MemoryPlaces } from './memoryImports.ts'
import type { ProgressReports } from './ProgressReports.ts'
import { hashSourceFile, hasPrivateKeyHeader } from './sourceFiles.ts'

const mostFiles = 100_000
const mostAhead = 8

interface Needs {
  database: LibraryImportDatabase
  memory: MemoryRepository
  places: LibraryPlaces
  reports: ProgressReports
  signal: AbortSignal
}

interface Source {
  inspectionId: string
  /** The real path of the folder. */
  root: string
  label: string
  memoryRoots: string[]
  /** The one file that the user chose. */
  onlyFile: string | null
}

interface Reading {
  size: number
  mtimeMs: number
  hash: string | null
  failure?: unknown
}

/** Walks through what the user chose and plans what happens to each file. It changes nothing there. */
export class SourceInspection {
  #needs: Needs
  #source: Source
  #createdAt = new Date().toISOString()
  #memoryPlaces: MemoryPlaces
  #sequence = 0
  #counts = {
    total_files: 0,
    total_bytes: 0,
    included_files: 0,
    included_bytes: 0,
    duplicate_files: 0,
    ignored_files: 0,
    exception_count: 0,
  }

  constructor(source: Source, needs: Needs) {
    this.#source = source
    this.#needs = needs
    this.#memoryPlaces = new MemoryPlaces(needs.memory)
  }

  async run() {
    const { database, reports } = this.#needs
    const { inspectionId, root, label, memoryRoots, onlyFile } = this.#source
    reports.send(this.#progress(null))
    if (onlyFile) await this.#inspectFile(onlyFile, await this.#readFile(onlyFile))
    else await this.#walk('')
    reports.send(this.#progress(null))
    const row: InspectionRow = {
      inspection_id: inspectionId,
      source_path: root,
      source_label: label,
      created_at: this.#createdAt,
      ...this.#counts,
      detected_memory_roots_json: JSON.stringify(memoryRoots),
    }
    database.saveInspection(row)
  }

  async #walk(folder: string, isSkipped = false) {
    const entries = await this.#list(folder)
    const placeOf = ({ name }: Dirent) => (folder ? `${folder}/${name}` : name)
    const files = isSkipped ? [] : entries.filter((entry) => entry.isFile()).map(placeOf)
    const readings = readAhead(files, (path) => this.#readFile(path))
    for (const entry of entries) {
      this.#needs.signal.throwIfAborted()
      const path = placeOf(entry)
      if (entry.isDirectory()) await this.#walk(path, isSkipped || isSkippedFolder(entry.name))
      else if (!entry.isFile()) this.#refuseSpecial(path, entry, isSkipped)
      else if (isSkipped) await this.#countSkipped(path)
      else await this.#inspectFile(path, await readings.next())
    }
  }

  async #list(folder: string) {
    try {
      return await readdir(join(this.#source.root, folder), { withFileTypes: true })
    } catch {
      const detail = 'This folder could not be read and was skipped.'
      this.#refuse({ kind: 'unreadable-source', sourcePath: folder || '.', detail })
      return []
    }
  }

  #refuseSpecial(sourcePath: string, entry: Dirent, isSkipped: boolean) {
    if (isSkipped) {
      this.#counts.ignored_files += 1
      return
    }
    const detail = entry.isSymbolicLink()
      ? 'Symbolic links are never followed.'
      : 'Sockets, devices, and other special files are not imported.'
    this.#refuse({ kind: 'unsupported-special-file', sourcePath, detail })
  }

  async #countSkipped(path: string) {
    const status = await lstat(join(this.#source.root, path)).catch(() => null)
    this.#countFile(path, status?.size ?? 0)
    this.#counts.ignored_files += 1
  }

  /** Never fails: what is wrong with the file is a part of the answer. */
  async #readFile(path: string): Promise<Reading> {
    const { root } = this.#source
    const file = join(root, path)
    const reading: Reading = { size: 0, mtimeMs: 0, hash: null }
    try {
      const { size, mtimeMs } = await lstat(file)
      Object.assign(reading, { size, mtimeMs })
      if (!isClutter(path) && !isCloudPlaceholder(path))
        reading.hash = await hashSourceFile(file, root, this.#needs.signal)
    } catch (failure) {
      reading.failure = failure
    }
    return reading
  }

  async #inspectFile(path: string, { size, mtimeMs, hash, failure }: Reading) {
    const { database, signal } = this.#needs
    const { inspectionId, root } = this.#source
    const file = join(root, path)
    this.#countFile(path, size)
    if (isClutter(path)) {
      this.#counts.ignored_files += 1
      return
    }
    this.#sequence += 1
    if (this.#sequence > mostFiles) {
      const message = 'This import contains more than 100,000 files. Split it into smaller folders.'
      throw new ProductError('validation-failed', message)
    }
    const left: Candidate = {
      inspection_id: inspectionId,
      sequence: this.#sequence,
      source_path: file,
      source_relative: path,
      destination_relative: null,
      size,
      mtime_ms: mtimeMs,
      source_hash: null,
      action: 'exception',
      media_type: null,
      content_kind: null,
      state: 'pending',
      item_id: null,
    }
    if (isCloudPlaceholder(path)) {
      const detail = 'The cloud placeholder has no locally readable document bytes.'
      this.#refuse({ kind: 'cloud-placeholder', sourcePath: path, detail })
      database.addCandidate(left)
      return
    }
    try {
      if (!hash) throw failure
      database.addCandidate(await this.#plan({ ...left, source_hash: hash }, hash))
    } catch (error) {
      signal.throwIfAborted()
      // Whatever is wrong with one file, the user wants the others. Without the drive there are none.
      await lstat(root)
      this.#refuse({
        kind: 'unreadable-source',
        sourcePath: path,
        detail: describeFailure(error),
      })
      database.addCandidate(left)
    }
  }

  async #plan(candidate: Candidate, hash: string): Promise<Candidate> {
    const { source_path, source_relative: path, size } = candidate
    const { root, memoryRoots } = this.#source
    const inMemory = placeInMemoryRoot(memoryRoots, path)
    if (inMemory && /\.md$/i.test(path)) return this.#planMemory(candidate, inMemory.path, hash)
    if (hasSecretName(path) || (await hasPrivateKeyHeader(source_path, size, root))) {
      const detail =
        'This file will be excluded because it may contain credentials or private-key material. Only a hash and redacted metadata will be retained.'
      this.#refuse({ kind: 'suspected-secret', sourcePath: path, detail, overrideAllowed: true })
      return candidate
    }
    const planned = {
      ...candidate,
      media_type: mediaTypeForPath(path),
      content_kind: contentKindForPath(path),
    }
    const { inspection_id: inspectionId } = candidate
    const present = this.#needs.places.ofContent(inspectionId, hash)
    if (present) {
      this.#include(size, true)
      return { ...planned, action: 'duplicate', destination_relative: present }
    }
    const own = libraryDestinationPath(inMemory?.path ?? path)
    const isTaken = await this.#needs.places.isTaken(inspectionId, own, hash)
    const destination = isTaken ? collisionPath(own, this.#createdAt, hash) : own
    if (isTaken) this.#addException(collision(path, destination))
    this.#include(size, false)
    return { ...planned, action: 'copy', destination_relative: destination }
  }

  async #planMemory(candidate: Candidate, path: string, hash: string): Promise<Candidate> {
    const { path: ownPlace } = classifyImportedMemoryPath(path)
    const place = await this.#memoryPlaces.memoryImportDestination(ownPlace, hash)
    this.#include(candidate.size, place.isDuplicate)
    return {
      ...candidate,
      destination_relative: place.path,
      action: place.isDuplicate ? 'memory-duplicate' : 'memory',
      media_type: 'text/markdown',
      content_kind: 'text',
    }
  }

  #include(size: number, isDuplicate: boolean) {
    this.#counts.included_files += 1
    this.#counts.included_bytes += size
    if (isDuplicate) this.#counts.duplicate_files += 1
  }

  #countFile(path: string, size: number) {
    this.#counts.total_files += 1
    this.#counts.total_bytes += size
    const { reports } = this.#needs
    if (reports.isDue) reports.send(this.#progress(path))
  }

  /** Leaves something out, and says why. */
  #refuse(exception: Omit<NewException, 'destinationPath'>) {
    this.#counts.ignored_files += 1
    this.#addException({ ...exception, destinationPath: null })
  }

  #addException(exception: NewException) {
    this.#counts.exception_count += 1
    this.#needs.database.addException(this.#source.inspectionId, exception)
  }

  #progress(currentPath: string | null) {
    const { total_files, total_bytes } = this.#counts
    return {
      batchId: this.#source.inspectionId,
      phase: 'scanning' as const,
      completedFiles: total_files,
      totalFiles: total_files,
      completedBytes: total_bytes,
      totalBytes: total_bytes,
      currentPath,
      startedAt: this.#createdAt,
      updatedAt: new Date().toISOString(),
      detail: 'Scanning source files and checking safe placement.',
    }
  }
}

export function collision(sourcePath: string, destinationPath: string): NewException {
  const detail =
    'A different file already uses this Library path. Both will be retained with a deterministic suffix.'
  return { kind: 'collision', sourcePath, destinationPath, detail }
}

/** Gives the readings in order, while the next files are read already. */
function readAhead(paths: string[], read: (path: string) => Promise<Reading>) {
  const readings: Promise<Reading>[] = []
  let begun = 0
  return {
    async next() {
      while (begun < paths.length && readings.length < mostAhead)
        readings.push(read(paths[begun++]!))
      return readings.shift()!
    },
  }
}
