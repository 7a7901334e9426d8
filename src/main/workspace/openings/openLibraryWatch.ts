import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { takeUpDocuments } from './takeUpDocuments.ts'

export type WorkspaceLibraryWatch = object

/** What the library does once the workspace is open: it follows its folder and takes up imports. */
export async function openLibraryWatch(opening: WorkspaceOpening): Promise<WorkspaceLibraryWatch> {
  const library = opening.require('library')
  const { imports } = library
  const { watchers } = opening.application
  takeUpDocuments(opening, library)
  opening.onEnd(() => watchers.stopLibraryWatch())
  // The set-up goes on with its own ones.
  const ofSetup = (await opening.services.setup?.sources.inspectionIds()) ?? []
  const goOn = imports.hasPending(ofSetup)
    ? watchers.runExclusiveLibraryImport(() => imports.resumePending(ofSetup))
    : watchers.startLibraryWatch()
  inBackground(goOn, 'import.failed')
  return {}
}
