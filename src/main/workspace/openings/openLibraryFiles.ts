import { LibraryFileStates } from '../../../library/files/LibraryFileStates.ts'
import { LibraryPreviewResolver } from '../../../library/files/LibraryPreviewResolver.ts'
import { LibraryService } from '../../../library/files/LibraryService.ts'
import { LibraryImportService } from '../../../library/import/LibraryImportService.ts'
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
  /** The set-up goes on with its own imports, and brings this when it opens. */
  inspectionsOfSetup?: () => Promise<string[]>
}

export function openLibraryFiles(
  opening: WorkspaceOpening,
  library: Omit<WorkspaceLibrary, keyof WorkspaceLibraryFiles | 'transcripts'>,
): WorkspaceLibraryFiles {
  const { folder: workspace, manifest, application } = opening
  const { catalog, queue, processors } = library
  const { memory, sendToWindow } = application
  const states = new LibraryFileStates(workspace)
  opening.onEnd(() => states.close())
  const needs = { ...library, workspace, manifest, memory, states }
  const files = new LibraryService({ ...needs, onQueued: ({ itemId }) => queue.enqueue(itemId) })
  const previews = new LibraryPreviewResolver({ catalog, files })
  const imports = new LibraryImportService({
    ...needs,
    discoverCapabilities: async () =>
      (await processors.discover()).flatMap(({ available, capabilities }) =>
        available ? capabilities : [],
      ),
  })
  opening.onEnd(() => imports.close())
  imports.onProgress((progress) => sendToWindow('library.import.progress', progress))
  return { files, states, previews, imports }
}
