/*
 * Assembles the library's catalog, notes, processing queue and intake around one memory. Files
 * enter through the intake, which hands item ids to the queue; the queue works with the registry's
 * processors, the notes and the promoter. All of them share one catalog, so a test can look there
 * for what became of a file. Cleanup is registered as the parts are made.
 */
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { LibraryCatalog } from '../../src/library/catalog/LibraryCatalog.ts'
import { LibrarySourceNotes } from '../../src/library/catalog/LibrarySourceNotes.ts'
import { LocalTextExtractor } from '../../src/library/extraction/LocalTextExtractor.ts'
import { LibraryIntake } from '../../src/library/LibraryIntake.ts'
import { LibraryEvidencePromoter } from '../../src/library/processing/LibraryEvidencePromoter.ts'
import { LibraryProcessingQueue } from '../../src/library/processing/LibraryProcessingQueue.ts'
import {
  LibraryProcessorRegistry,
  type SemanticProcessor,
} from '../../src/library/processing/LibraryProcessorRegistry.ts'
import { textProcessor } from '../../src/library/processing/localProcessors.ts'
import { libraryQuerySchema } from '../../src/shared/records/library.ts'
import type { MemoryRepository } from '../../src/workspace/repository/MemoryRepository.ts'
import { addToLibrary } from './addToLibrary.ts'
import { openMemory } from './openMemory.ts'

/** The library of a new workspace, with the memory beside it. Of documents, it reads plain text. */
export async function openLibraryParts(analyze?: SemanticProcessor['analyze']) {
  const { memory, root } = await openMemory()
  // Another call makes a new catalog, queue and intake over the same folder and the same memory
  // object, as if the library were opened a second time.
  const open = () => openParts(root, memory, analyze)
  return { ...open(), openAgain: open }
}

function openParts(root: string, memory: MemoryRepository, analyze?: SemanticProcessor['analyze']) {
  const { manifest } = memory
  const catalog = new LibraryCatalog(root, manifest)
  onTestFinished(() => catalog.close())
  const notes = new LibrarySourceNotes(memory, manifest.sourceMemoryFolder, catalog)
  // Rejects instead of answering with empty text, so a document that needs this reader fails
  // visibly.
  const reader = { readText: () => Promise.reject(new Error('Only plain text is read here.')) }
  const capability = { adapterId: 'test', mediaTypes: [], maximumBytes: null }
  // The semantic list stays empty without `analyze`. With it, the list holds one processor that
  // calls the test's function, so semantic work depends on that argument alone.
  const registry = new LibraryProcessorRegistry({
    documentText: [textProcessor(new LocalTextExtractor(reader))],
    visual: [],
    transcription: [],
    semantic: analyze
      ? [
          {
            capability: { ...capability, capabilities: ['semantic.analyze'] },
            available: async () => true,
            analyze,
          },
        ]
      : [],
  })
  const promoter = new LibraryEvidencePromoter({ catalog, memory, manifest })
  const folder = join(root, 'Library')
  const queue = new LibraryProcessingQueue({ folder, catalog, notes, registry, promoter })
  // Vitest runs these callbacks in reverse order, so the queue is stopped before the catalog it
  // works with is closed.
  onTestFinished(() => queue.stop())
  const intake = new LibraryIntake({
    workspaceId: manifest.workspaceId,
    catalog,
    notes,
    // Passes on only the item id, and returns the queue's answer to the intake.
    enqueue: (itemId) => queue.enqueue(itemId),
  })
  return {
    root,
    memory,
    catalog,
    notes,
    promoter,
    queue,
    intake,
    /** Puts files there, and answers their items. */
    add: (files: Record<string, string>) => addToLibrary(root, { intake }, files),
    // Parsing lets the schema complete the query, so a test gives just the text. The answer is
    // reduced to relative paths, in the order of the catalog.
    find: (text: string) =>
      catalog
        .query(libraryQuerySchema.parse({ text }))
        .items.map(({ relativePath }) => relativePath),
    // The item must be in the catalog already, since the path of its note is looked up there on
    // each call.
    noteOf: async (itemId: string) => memory.readByPath(catalog.get(itemId)!.sourceMemoryPath),
  }
}
