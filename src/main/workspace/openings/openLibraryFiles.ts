/*
 * Opens the file side of the library on top of the catalog, queue and processors made before it:
 * file states, the file service, previews and imports. Files that the service queues go to the
 * same processing queue as other documents. Import progress goes to the window, to a set-up if one
 * is under way, and into usage counts once an import is complete.
 */
import { LibraryFileStates } from '../../../library/files/LibraryFileStates.ts'
import { LibraryPreviewResolver } from '../../../library/files/LibraryPreviewResolver.ts'
import { LibraryService } from '../../../library/files/LibraryService.ts'
import { LibraryImportService } from '../../../library/import/LibraryImportService.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import type { LibraryImportProgress } from '../../../shared/records/libraryImports.ts'
import { packagedFileOperations } from '../packagedFileOperations.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import type { WorkspaceLibrary } from './openLibrary.ts'

export interface WorkspaceLibraryFiles {
  /** The files of the library folder, and what is done with them. */
  files: LibraryService
  /** How they were when they were last read. */
  states: LibraryFileStates
  /** Finds what a preview shows. */
  previews: LibraryPreviewResolver
  /** Brings documents in. `onProgress` tells of each import. */
  imports: LibraryImportService
}

/**
 * The parameter type leaves out what is made here, and the transcripts, because those read through
 * `files` and can't exist yet.
 */
export function openLibraryFiles(
  opening: WorkspaceOpening,
  library: Omit<WorkspaceLibrary, keyof WorkspaceLibraryFiles | 'transcripts'>,
): WorkspaceLibraryFiles {
  const { folder: workspace, manifest, application } = opening
  const { catalog, queue, processors } = library
  const { memory } = application
  const states = new LibraryFileStates(workspace)
  opening.onEnd(() => states.close())
  const needs = { ...library, workspace, manifest, memory, states }
  const files = new LibraryService({
    ...needs,
    onQueued: ({ itemId }) => queue.enqueue(itemId),
    fingerprints: packagedFileOperations(application.desktop.application),
  })
  const previews = new LibraryPreviewResolver({ catalog, files })
  const imports = new LibraryImportService({
    ...needs,
    // Asked anew at each call, since processors can come and go. Capabilities of unavailable ones
    // are left out: with one available for text and one unavailable for speech, just those for
    // text remain.
    discoverCapabilities: async () =>
      (await processors.discover()).flatMap(({ available, capabilities }) =>
        available ? capabilities : [],
      ),
  })
  opening.onEnd(() => imports.close())
  imports.onProgress((progress) => reportImport(opening, progress))
  return { files, states, previews, imports }
}

/** Tells the window and the set-up, and counts what was brought in. */
function reportImport(opening: WorkspaceOpening, progress: LibraryImportProgress) {
  const { application, services } = opening
  const { phase, batchId, completedFiles, remainingExceptions = 0 } = progress
  application.sendToWindow('library.import.progress', progress)
  // Taking an import back is shown in the window, but is neither progress for the set-up nor a
  // result to count.
  if (phase === 'undoing' || phase === 'undone') return
  const tellSetup = async () => {
    // The corpus progress is awaited before the journey hears of the result, so the journey
    // doesn't move on ahead of it. Without a set-up both calls are skipped.
    await services.setup?.sources.observeCorpusProgress(progress)
    if (phase !== 'completed') return
    await services.setup?.journey.observeResult({ kind: 'library-import', batchId }, completedFiles)
  }
  // Not awaited: trouble in the set-up is captured and holds up neither the import nor the
  // counting below.
  tellSetup().catch((failure) => diagnostics.capture('setup.failed', failure, { stage: 'storage' }))
  if (phase !== 'completed') return
  const { maker } = application
  const feature = { feature: 'memory.import', mode: 'interactive' } as const
  // An import that brought in nothing is no result, but still has an outcome. With 10 files and 2
  // exceptions both events are recorded, the outcome as 'partial'; with 0 files and none, just the
  // outcome, as 'completed'.
  if (completedFiles > 0) maker.recordUsageEvent({ name: 'result.completed', ...feature })
  const outcome = remainingExceptions
    ? ({ outcome: 'partial', failure: 'incomplete' } as const)
    : ({ outcome: 'completed' } as const)
  maker.recordUsageEvent({ name: 'feature.outcome', ...feature, ...outcome })
}
