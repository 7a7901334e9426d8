import { ifFound } from '../../shared/errors/ifFound.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import type { Frontmatter, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { escapeLibrarySegment } from '../../shared/node/library/libraryDestinationPath.ts'
import type { LibraryItem } from '../../shared/records/library.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { isIgnoredName } from '../../workspace/repository/memoryPaths.ts'
import type { LibraryCatalog } from './LibraryCatalog.ts'
import { markStale } from './markStale.ts'
import {
  blockEnd,
  blockStart,
  latestOrigins,
  renderSourceNote,
  type SourceFindings,
} from './renderSourceNote.ts'

type Memory = Pick<
  MemoryRepository,
  'createGeneratedSources' | 'list' | 'listSources' | 'patch' | 'read' | 'readByPath'
>

/** How often a note is written again that somebody else has just changed. */
const mostTries = 5

/** The notes that stand for the documents of the library in memory. Below its block each is the user's. */
export class LibrarySourceNotes {
  #memory: Memory
  #folder: string
  #catalog: Pick<LibraryCatalog, 'relink'> | undefined

  /** The catalog learns where the user has moved a note. */
  constructor(memory: Memory, folder: string, catalog?: Pick<LibraryCatalog, 'relink'>) {
    this.#memory = memory
    this.#folder = folder
    this.#catalog = catalog
  }

  pathForLibraryPath(path: string) {
    const segments = path.replaceAll('\\', '/').split('/').map(noteSegment)
    return `${this.#folder}/${segments.join('/')}.source.md`
  }

  /** Creates the item's note, unless something lies at its path. */
  async ensureSkeleton(item: LibraryItem) {
    if (await this.optionalByPath(item.sourceMemoryPath)) return
    const note = newNote(item)
    try {
      await this.#memory.createGeneratedSources([note])
    } catch (failure) {
      if (!isConflict(failure)) throw failure
      // A copy of the note has its id, perhaps one in the trash.
      const { id, ...frontmatter } = note.frontmatter
      await this.#memory.createGeneratedSources([{ ...note, frontmatter }])
    }
  }

  /**
   * The same for items without a note: thousands take little longer than one. Where one can't be
   * written, the others are all the same.
   */
  async ensureSkeletons(items: LibraryItem[]) {
    if (items.length === 0) return
    try {
      await this.#memory.createGeneratedSources(items.map(newNote))
    } catch {
      const failures: unknown[] = []
      for (const item of items)
        await this.ensureSkeleton(item).catch((failure) => failures.push(failure))
      if (failures.length) throw failures[0]
    }
  }

  /** What the findings leave out stays as it was, as long as the note is about the same revision. */
  async updateGenerated(item: LibraryItem, findings: SourceFindings = {}) {
    for (let tries = 1; ; tries++) {
      const note = await this.resolveForItem(item)
      if (!note) {
        // An import was taken back while the AI still read this document.
        if (item.missingAt) return
        await this.ensureSkeleton(item)
        continue
      }
      const markdown = withBlock(note, item, findings)
      const frontmatter = libraryFields(item)
      if (markdown === note.markdown && isSame(note.frontmatter, frontmatter)) return
      try {
        const { id: documentId, revision: expectedRevision } = note
        await this.#memory.patch({ documentId, expectedRevision, markdown, frontmatter })
        return
      } catch (failure) {
        // The user may be writing there.
        if (!isConflict(failure) || tries === mostTries) throw failure
      }
    }
  }

  /** Marks whatever memory knows from this revision: the document says something else by now. */
  async markDerivedEvidenceStale(itemId: string, revision: string) {
    const staleAt = new Date().toISOString()
    const mark = (frontmatter: Frontmatter) => markStale(frontmatter, { itemId, revision }, staleAt)
    for (const { id, frontmatter } of await this.#memory.list()) {
      if (!mark(frontmatter)) continue
      const patch = async () => {
        const { frontmatter, markdown, revision: expectedRevision } = await this.#memory.read(id)
        const fields = mark(frontmatter) ?? undefined
        if (fields)
          await this.#memory.patch({
            documentId: id,
            expectedRevision,
            markdown,
            frontmatter: fields,
          })
      }
      // The user may be writing there. A finished meeting stays as it was.
      await patch().catch((failure) => {
        if (isConflict(failure)) return patch()
        if (!(failure instanceof ProductError && failure.code === 'unsupported')) throw failure
      })
    }
  }

  optionalByPath(path: string) {
    return ifFound(this.#memory.readByPath(path))
  }

  /** The item's note, also where the user has moved it. */
  async resolveForItem(item: LibraryItem) {
    const present = await this.optionalByPath(item.sourceMemoryPath)
    if (present) return present
    const sources = await this.#memory.listSources()
    const own = sources.filter(({ frontmatter }) => frontmatter.libraryItemId === item.itemId)
    if (own.length !== 1) return null
    item.sourceMemoryPath = own[0]!.path
    this.#catalog?.relink(item)
    return this.optionalByPath(item.sourceMemoryPath)
  }
}

/** Each system must accept it, and the memory must take it for a document. */
function noteSegment(name: string) {
  return (isIgnoredName(name) ? '%5F' : '') + escapeLibrarySegment(name)
}

function newNote(item: LibraryItem) {
  return {
    kind: 'note' as const,
    title: item.displayName,
    path: item.sourceMemoryPath,
    markdown: `${renderSourceNote(item)}\n\n## Notes\n`,
    frontmatter: {
      title: item.displayName,
      id: `library-source-${item.itemId}`,
      type: 'source',
      lifecycle: 'generated',
      ...libraryFields(item),
    } as Frontmatter,
  }
}

function libraryFields(item: LibraryItem): Frontmatter {
  return {
    recordRole: 'reference',
    artifactRole: 'source',
    libraryItemId: item.itemId,
    libraryPath: item.relativePath,
    libraryRevision: item.revision,
    libraryContentHash: item.contentHash,
    libraryMediaType: item.mediaType,
    librarySize: item.size,
    libraryProvenance: latestOrigins(item),
    extractionStatus: item.extractionStatus,
    analysisStatus: item.analysisStatus,
  }
}

/** The text with a new block in place of the present one, or before all else where none is whole. */
function withBlock(
  { markdown, frontmatter }: MemoryDocument,
  item: LibraryItem,
  findings: SourceFindings,
) {
  const start = markdown.indexOf(blockStart)
  const end = start < 0 ? -1 : markdown.indexOf(blockEnd, start)
  if (end < 0) {
    const whole = [renderSourceNote(item, findings), markdown.trimStart()].join('\n\n')
    return `${whole.trimEnd()}\n`
  }
  const isSameRevision = frontmatter.libraryRevision === item.revision
  const present = isSameRevision ? markdown.slice(start, end) : ''
  const block = renderSourceNote(item, findings, present)
  return markdown.slice(0, start) + block + markdown.slice(end + blockEnd.length)
}

function isSame(present: Frontmatter, fields: Frontmatter) {
  return Object.entries(fields).every(([name, value]) => isSameJson(present[name], value))
}

function isConflict(failure: unknown) {
  return failure instanceof ProductError && failure.code === 'conflict'
}
