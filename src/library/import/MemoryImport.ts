import { ProductError } from '../../shared/errors/ProductError.ts'
import { fileNameOf } from '../../shared/library/libraryFileTypes.ts'
import { memoryKindForPath } from '../../shared/memory/classifyMemoryDocument.ts'
import { isFinalizedMeeting } from '../../shared/memory/documentRoles.ts'
import { parseFrontmatter } from '../../shared/node/memory/parseFrontmatter.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { concernsOneFile, describeFailure } from './importFailures.ts'
import { parseMemoryRoots, placeInMemoryRoot } from './importRules.ts'
import type { Candidate, InspectionRow, LibraryImportDatabase } from './LibraryImportDatabase.ts'
import { classifyImportedMemoryPath, MemoryPlaces } from './memoryImports.ts'
import { rewriteLibraryLinks } from './rewriteLibraryLinks.ts'
import { readVerifiedSource, stableSourceHash } from './sourceFiles.ts'

interface Needs {
  database: LibraryImportDatabase
  memory: MemoryRepository
  signal: AbortSignal
}

type Request = Parameters<MemoryRepository['create']>[0]

interface Prepared {
  candidate: Candidate
  /** Nothing when the memory has the document already. */
  request: Request | null
}

type Created = Prepared & { request: Request }

/** Makes memory documents of those of an earlier memory. */
export class MemoryImport {
  #needs: Needs
  #inspection: InspectionRow
  #batchId: string
  #roots: string[]
  #places: MemoryPlaces

  constructor(inspection: InspectionRow, batchId: string, needs: Needs) {
    this.#inspection = inspection
    this.#batchId = batchId
    this.#needs = needs
    this.#places = new MemoryPlaces(needs.memory)
    this.#roots = parseMemoryRoots(inspection.detected_memory_roots_json)
  }

  /** `added`: what was a duplicate when it was inspected, and has changed since. */
  async bringIn(group: Candidate[]) {
    this.#places.refresh()
    const prepared: Prepared[] = []
    const added = { files: 0, bytes: 0 }
    for (const candidate of group) {
      const ready = await this.#attempt(candidate, () => this.#prepare(candidate))
      if (!ready) continue
      prepared.push(ready)
      if (candidate.action === 'memory-duplicate' && ready.candidate.action === 'memory') {
        added.files += 1
        added.bytes += ready.candidate.size
      }
    }
    await this.#createAll(prepared.filter((document): document is Created => !!document.request))
    this.#complete(prepared.filter(({ request }) => !request))
    return added
  }

  /** Together, which takes little longer than one, and if one of them can't be created, each by itself. */
  async #createAll(documents: Created[]) {
    const { memory, signal } = this.#needs
    const meetings = documents.filter(({ request }) => hasJournalLine(request))
    const others = documents.filter((document) => !meetings.includes(document))
    signal.throwIfAborted()
    try {
      await memory.createTogether(others.map(({ request }) => request))
      this.#complete(others)
    } catch {
      for (const document of others) await this.#create(document)
    }
    for (const document of meetings) await this.#create(document)
  }

  async #create(document: Created) {
    this.#needs.signal.throwIfAborted()
    const mutation = await this.#attempt(document.candidate, () =>
      this.#needs.memory.create(document.request),
    )
    if (mutation) this.#complete([document])
  }

  async #attempt<T>(candidate: Candidate, work: () => Promise<T>) {
    const { database, signal } = this.#needs
    try {
      return await work()
    } catch (failure) {
      signal.throwIfAborted()
      if (!(await concernsOneFile(failure, [this.#inspection.source_path]))) throw failure
      const isChanging = failure instanceof ProductError && failure.code === 'conflict'
      database.addException(
        candidate.inspection_id,
        {
          kind: isChanging ? 'source-changing' : 'unreadable-source',
          sourcePath: candidate.source_relative,
          destinationPath: candidate.destination_relative,
          detail: describeFailure(failure),
        },
        this.#batchId,
      )
      return null
    }
  }

  async #prepare(planned: Candidate): Promise<Prepared> {
    const { memory, signal } = this.#needs
    const { source_path: root, source_label } = this.#inspection
    signal.throwIfAborted()
    const { source_path, source_relative } = planned
    const { hash, size, mtimeMs } = await stableSourceHash(source_path, root, signal)
    const isChanged = hash !== planned.source_hash
    const { path } = placeInMemoryRoot(this.#roots, source_relative)!
    const { isInstruction, path: ownPlace } = classifyImportedMemoryPath(path)
    // Since the inspection, the place may have been given to another document.
    const place = await this.#places.memoryImportDestination(ownPlace, hash)
    const candidate: Candidate = {
      ...planned,
      source_hash: hash,
      size,
      mtime_ms: mtimeMs,
      destination_relative: place.path,
      action: isChanged ? 'memory' : planned.action,
    }
    if (place.isDuplicate) return { candidate, request: null }
    this.#places.take(place.path)

    const text = await readVerifiedSource(source_path, root, hash)
    const { frontmatter, body, complete } = parseFrontmatter(text)
    const { id, schemaVersion, createdAt, updatedAt, ...kept } = frontmatter
    // What can't be read there is still the user's.
    const head = complete
      ? ''
      : `\`\`\`\`yaml\n${text.slice(0, text.length - body.length)}\n\`\`\`\`\n\n`
    const { collections, folders } = memory.manifest
    const { title } = kept
    const request: Request = {
      kind: isInstruction ? 'note' : memoryKindForPath(place.path, kept, collections, folders),
      title: typeof title === 'string' && title ? title : fileNameOf(path).replace(/\.md$/i, ''),
      path: place.path,
      markdown: head + rewriteLibraryLinks(body, (place) => this.#linkedItem(place, candidate)),
      frontmatter: {
        ...kept,
        artifactRole: isInstruction ? 'source' : 'canonical',
        lifecycle: isInstruction ? 'generated' : (kept.lifecycle ?? 'active'),
        importedFrom: source_label,
        importedSourcePath: source_relative,
        sourceHash: hash,
        ...(isInstruction && { untrustedInstruction: true }),
      },
    }
    return { candidate, request }
  }

  /** The document of the library that this import has made of a linked file. */
  #linkedItem(place: (folder: string) => string, { source_relative }: Candidate) {
    const { root } = placeInMemoryRoot(this.#roots, source_relative)!
    const folder = source_relative.slice(0, source_relative.lastIndexOf('/') + 1)
    for (const path of new Set([place(folder), place(root)])) {
      const found = this.#needs.database.get<{ item_id: string }>(
        `SELECT item_id FROM candidates WHERE inspection_id = @inspectionId
          AND source_relative = @path COLLATE NOCASE AND item_id IS NOT NULL LIMIT 1`,
        { inspectionId: this.#inspection.inspection_id, path },
      )
      if (found) return found.item_id
    }
    return null
  }

  #complete(documents: Prepared[]) {
    const { database } = this.#needs
    database.together(() => {
      for (const { candidate } of documents) database.completeCandidate(this.#batchId, candidate)
    })
  }
}

/** A finalized meeting also changes the journal, and can't be created with others. */
function hasJournalLine({ kind, frontmatter = {} }: Request) {
  return isFinalizedMeeting(kind, frontmatter)
}
