/*
 * Puts together the document library: the catalog holds what documents say, the intake takes new
 * ones in and hands them to a queue, and the queue runs them through processors and writes to
 * catalog and notes. File handling is opened on top of these and joined into the same result.
 * Semantic and visual analysis share one cached answer on whether the AI works, and status changes
 * are gathered before the window hears of them. The 'runtime' part is needed for the queue's
 * scope.
 */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { LibraryCatalog } from '../../../library/catalog/LibraryCatalog.ts'
import { LibrarySourceNotes } from '../../../library/catalog/LibrarySourceNotes.ts'
import { LocalTextExtractor } from '../../../library/extraction/LocalTextExtractor.ts'
import { LibraryIntake } from '../../../library/LibraryIntake.ts'
import { DocumentVisionAnalyzer } from '../../../library/processing/DocumentVisionAnalyzer.ts'
import { LibraryEvidencePromoter } from '../../../library/processing/LibraryEvidencePromoter.ts'
import { LibraryProcessingQueue } from '../../../library/processing/LibraryProcessingQueue.ts'
import { LibraryProcessorRegistry } from '../../../library/processing/LibraryProcessorRegistry.ts'
import { speechProcessor, textProcessor } from '../../../library/processing/localProcessors.ts'
import { SemanticAnalyzer } from '../../../library/processing/SemanticAnalyzer.ts'
import { RunProfilePins } from '../../../runtime/profiles/RunProfilePins.ts'
import type { LibraryItem } from '../../../shared/records/library.ts'
import type { TranscriptCatalog } from '../../../tasks/capture/evidence/localSources.ts'
import { sendWorkspaceEvent } from '../sendWorkspaceEvent.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { offerLibraryTools } from './offerLibraryTools.ts'
import { openLibraryFiles, type WorkspaceLibraryFiles } from './openLibraryFiles.ts'

export interface WorkspaceLibrary extends WorkspaceLibraryFiles {
  /** All documents and what they say, recordings too. */
  catalog: LibraryCatalog
  /** The notes that stand for them in memory. */
  notes: LibrarySourceNotes
  /** Where every new document comes in. */
  intake: LibraryIntake
  /** Reads and analyses them. `retry` begins anew with one. */
  queue: LibraryProcessingQueue
  /** What can read documents now. */
  processors: LibraryProcessorRegistry
  /** What recordings say, for task capture. */
  transcripts: TranscriptCatalog
}

const statusPauseMs = 1000
const healthPauseMs = 60_000

/** The documents beside the memory. Without it they can't be found, and stay as they are. */
export async function openLibrary(opening: WorkspaceOpening): Promise<WorkspaceLibrary> {
  const { folder, manifest, application } = opening
  const { memory } = application
  const catalog = new LibraryCatalog(folder, manifest)
  opening.onEnd(() => catalog.close())
  // A search index that isn't this catalog's own is rebuilt first, and awaited, so that notes,
  // queue and tools don't start on foreign results.
  if (catalog.hasForeignSearch()) await catalog.rebuildDerivedSearch()
  const notes = new LibrarySourceNotes(memory, manifest.sourceMemoryFolder, catalog)
  const processors = createProcessors(opening)
  const { pins } = opening.require('runtime')
  const queue = new LibraryProcessingQueue({
    folder: join(folder, manifest.libraryRoot),
    catalog,
    notes,
    registry: processors,
    promoter: new LibraryEvidencePromoter({ catalog, memory, manifest }),
    onStatus: announceTogether(opening),
    // The profile is looked up when a lease is wanted, so capacity is taken for the AI that this
    // document will use, not for the one set at opening.
    acquireProviderLease: (options) =>
      application.runtime.capacity.acquireRunCapacity(
        'library-analysis',
        profileInUse(opening),
        options,
      ),
    runtimeScope: pins,
  })
  opening.onEnd(() => queue.stop())
  const intake = new LibraryIntake({
    workspaceId: manifest.workspaceId,
    catalog,
    notes,
    // What the intake accepts goes straight to the queue. The queue therefore has to be made
    // before it.
    enqueue: (itemId) => queue.enqueue(itemId),
  })
  offerLibraryTools(opening, catalog)
  const library = { catalog, notes, intake, queue, processors }
  // The files need catalog, queue and processors, and the transcripts below need the files, so the
  // order here is fixed.
  const opened = openLibraryFiles(opening, library)
  const transcripts: TranscriptCatalog = {
    query: (query) => catalog.query(query),
    read: (itemId, offset, limit) => catalog.read(itemId, offset, limit),
    async recordedAt(itemId) {
      // The file's modification time stands for the time of recording. A missing file makes this
      // reject instead of giving a made-up date.
      const { mtime } = await stat(await opened.files.absolutePath(itemId))
      return mtime.toISOString()
    },
  }
  return { ...library, ...opened, transcripts }
}

function createProcessors(opening: WorkspaceOpening) {
  const { folder, manifest, application } = opening
  const { documents, runtime } = application
  const { libraryReader: reader, transcriber } = documents
  // Both AI analysers get the same `available`, so they share its cache; calling askHealth for
  // each would ask the program twice.
  const ai = {
    runtime: runtime.registry,
    workspace: { workspaceId: manifest.workspaceId, workspacePath: folder },
    available: askHealth(opening),
  }
  return new LibraryProcessorRegistry({
    documentText: [textProcessor(new LocalTextExtractor(reader))],
    visual: [new DocumentVisionAnalyzer({ ...ai, documents: reader })],
    transcription: [speechProcessor(transcriber)],
    semantic: [new SemanticAnalyzer(ai)],
  })
}

/** The AI of the document that this call belongs to. */
function profileInUse({ application }: WorkspaceOpening) {
  // A pin made for the current work wins over the background default, so this has to be called
  // within that work, not ahead of it.
  return RunProfilePins.current ?? application.shell.aiDefaults.backgroundProfile
}

/** Whether the AI can work. Its program isn't asked for each of thousands of documents. */
function askHealth(opening: WorkspaceOpening) {
  const { registry, notices } = opening.application.runtime
  // By connection. The promise itself is kept, so documents that ask at the same moment wait for
  // one inspection.
  const answers = new Map<string, { at: number; isHealthy: Promise<boolean> }>()
  // A new sign-in may turn the answer around, so nothing old is kept for the rest of the minute.
  opening.onEnd(notices.on('accountChanged', () => answers.clear()))
  return () => {
    const { connectionId, runtime } = registry.connection(profileInUse(opening))
    const known = answers.get(connectionId)
    // The age counts from when the question was put. Asked at 0 s, a call at 59 s gets the same
    // answer, and one at 60 s asks anew. A failed inspection counts as not healthy and is kept
    // just as long.
    if (known && Date.now() - known.at < healthPauseMs) return known.isHealthy
    const isHealthy = runtime.inspectHealth().then(
      ({ status }) => status === 'healthy',
      () => false,
    )
    answers.set(connectionId, { at: Date.now(), isHealthy })
    return isHealthy
  }
}

/** An import changes thousands of documents, and the window reads the library anew for each event. */
function announceTogether(opening: WorkspaceOpening) {
  const { sendToWindow } = opening.application
  let timer: NodeJS.Timeout | undefined
  let latest: LibraryItem
  opening.onEnd(() => clearTimeout(timer))
  return (item: LibraryItem) => {
    latest = item
    // `??=` leaves a running timer alone, so a steady stream still gives an event about once a
    // second instead of putting it off. If 500 documents change within that second, one event goes
    // out, with the path of the last.
    timer ??= setTimeout(() => {
      timer = undefined
      const path = join(opening.folder, opening.manifest.libraryRoot, latest.relativePath)
      sendWorkspaceEvent(sendToWindow, { type: 'changed', path })
    }, statusPauseMs)
  }
}
