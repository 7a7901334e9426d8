import { randomUUID } from 'node:crypto'
import * as z from 'zod'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import {
  contentKindForPath,
  fileNameOf,
  mediaTypeForPath,
} from '../shared/library/libraryFileTypes.ts'
import { isSourceNote } from '../shared/memory/documentRoles.ts'
import type { MemoryDocument } from '../shared/memory/memoryDocument.ts'
import {
  type AnalysisStatus,
  analysisStatusSchema,
  type LibraryItem,
  type LibraryProvenance,
  libraryProvenanceSchema,
} from '../shared/records/library.ts'
import { recordIdSchema } from '../shared/records/scalars.ts'
import type { LibraryCatalog } from './catalog/LibraryCatalog.ts'
import type { LibrarySourceNotes } from './catalog/LibrarySourceNotes.ts'

/** A file of the library folder that the catalog doesn't have yet. */
interface NewLibraryFile {
  relativePath: string
  size: number
  contentHash: string
  /** The import that brings it; without one it was found in the folder. */
  origin?: LibraryProvenance
  /** Nobody may read what it says: it may hold passwords or keys. */
  isInert?: boolean
  /** When it was noticed, if that wasn't a moment ago. */
  discoveredAt?: string
  /** What the user has to settle about it, see `reconciliation-required`. */
  question?: string
}

interface Needs {
  workspaceId: string
  catalog: LibraryCatalog
  notes: LibrarySourceNotes
  /** Lets the documents be read. */
  enqueue(itemId: string): void
}

/** Where every new document comes in, whoever found it: it is catalogued, gets its note, and is read. */
export class LibraryIntake {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Fifty at a time take little longer than one. A document that an earlier catalog knew is the same
   * item again: its note says which one it was.
   */
  async add(files: NewLibraryFile[]): Promise<LibraryItem[]> {
    const { catalog, notes, enqueue } = this.#needs
    const made = await Promise.all(files.map((file) => this.#makeItem(file)))
    const items = made.map(({ item }) => item)
    catalog.together(() => {
      for (const [index, item] of items.entries()) {
        catalog.upsert(item)
        const { question } = files[index]!
        if (question) catalog.recordProcessingException(item, 'reconciliation-required', question)
      }
    })
    // The documents themselves are safe, and each gets its note when it has been read.
    await notes
      .ensureSkeletons(made.filter(({ hasNote }) => !hasNote).map(({ item }) => item))
      .catch((failure) => diagnostics.capture('import.failed', failure))
    for (const [index, item] of items.entries()) {
      if (files[index]!.isInert) continue
      const isKnown = item.extractionStatus === 'ready'
      if (isKnown && !(await catalog.restoreExtractedContent(item)))
        catalog.setStatuses(item.itemId, item.revision, { extractionStatus: 'queued' })
      enqueue(item.itemId)
    }
    return items.map(({ itemId }) => catalog.get(itemId)!)
  }

  async #makeItem(file: NewLibraryFile) {
    const { relativePath, size, contentHash, origin, isInert, question } = file
    const { workspaceId, catalog, notes } = this.#needs
    const missing = catalog.getByPath(relativePath)
    const sourceMemoryPath = missing?.sourceMemoryPath ?? notes.pathForLibraryPath(relativePath)
    const note = await notes.optionalByPath(sourceMemoryPath)
    const known = missing ? identityOf(missing, note !== null) : note && this.#identityIn(note)
    const isSame = known?.revision === contentHash
    const provenance = [...(known?.provenance ?? []), ...(origin ? [origin] : [])]
    const now = new Date().toISOString()
    const item: LibraryItem = {
      schemaVersion: 1,
      itemId: known?.itemId ?? randomUUID(),
      workspaceId,
      relativePath,
      displayName: fileNameOf(relativePath),
      mediaType: isInert ? 'application/octet-stream' : mediaTypeForPath(relativePath),
      contentKind: isInert ? 'opaque' : contentKindForPath(relativePath),
      size,
      contentHash,
      revision: contentHash,
      sourceMemoryPath,
      extractionStatus: isSame && known.isExtracted ? 'ready' : 'queued',
      analysisStatus: question ? 'needs-review' : isSame ? known.analysisStatus : 'queued',
      importedAt: provenance.at(-1)?.importedAt ?? null,
      discoveredAt: file.discoveredAt ?? now,
      updatedAt: now,
      missingAt: null,
      provenance,
    }
    return { item: isInert ? { ...item, ...inertStatuses } : item, hasNote: note !== null }
  }

  /** Which item the note stands for, unless the catalog has that one elsewhere. */
  #identityIn(note: MemoryDocument) {
    if (!isSourceNote(note)) return undefined
    const { libraryItemId, libraryRevision, libraryProvenance } = note.frontmatter
    const { extractionStatus, analysisStatus } = note.frontmatter
    const itemId = recordIdSchema.safeParse(libraryItemId).data
    if (!itemId || this.#needs.catalog.get(itemId)) return undefined
    return {
      itemId,
      revision: libraryRevision,
      provenance: z.array(libraryProvenanceSchema).safeParse(libraryProvenance).data ?? [],
      isExtracted: extractionStatus === 'ready',
      analysisStatus: finishedStatus(analysisStatusSchema.safeParse(analysisStatus).data),
    }
  }
}

const inertStatuses = { extractionStatus: 'metadata-only', analysisStatus: 'ready' } as const

/**
 * A file that comes back to its place is the same item, whatever it holds by now. Without its note,
 * which went to the trash when an import was taken back, nobody knows any more what the AI has found.
 */
function identityOf(missing: LibraryItem, hasNote: boolean) {
  const { itemId, revision, provenance, extractionStatus, analysisStatus } = missing
  const isExtracted = extractionStatus === 'ready'
  return {
    itemId,
    revision,
    provenance,
    isExtracted,
    analysisStatus: hasNote ? finishedStatus(analysisStatus) : 'queued',
  }
}

function finishedStatus(status: AnalysisStatus | undefined): AnalysisStatus {
  return status === 'ready' || status === 'needs-review' ? status : 'queued'
}
