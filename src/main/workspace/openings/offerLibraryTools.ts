/*
 * Connects the library catalog to the memory tools, then offers those named `library_` to AI runs.
 * The names are read once, after the catalog is configured, and both steps are undone when the
 * workspace ends.
 */
import type { LibraryCatalog } from '../../../library/catalog/LibraryCatalog.ts'
import { libraryForModel } from '../../../library/catalog/libraryForModel.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** Lets AI runs find, read and show documents. */
export function offerLibraryTools(opening: WorkspaceOpening, catalog: LibraryCatalog) {
  const { runtime, memoryTools } = opening.application
  opening.onEnd(memoryTools.configureLibrary(libraryForModel(catalog)))
  opening.onEnd(
    runtime.tools.add({
      names: memoryTools.names.filter((name) => name.startsWith('library_')),
      execute: (name, input, context) => memoryTools.execute(name, input, context),
    }),
  )
}
