import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { takeUpDocuments } from './takeUpDocuments.ts'

export type WorkspaceLibraryWatch = object

/** To look at thousands of files would keep the window waiting for its first answers. */
const windowFirstMs = 3000

/** What the library does once the workspace is open: it follows its folder and takes up imports. */
export async function openLibraryWatch(opening: WorkspaceOpening): Promise<WorkspaceLibraryWatch> {
  const library = opening.require('library')
  const { imports } = library
  const { watchers } = opening.application
  takeUpDocuments(opening, library)
  opening.onEnd(() => watchers.stopLibraryWatch())
  // The set-up goes on with its own ones.
  const ofSetup = (await opening.services.setup?.sources.inspectionIds()) ?? []
  if (imports.hasPending(ofSetup)) {
    const resume = () => imports.resumePending(ofSetup)
    inBackground(watchers.runExclusiveLibraryImport(resume), 'import.failed')
    return {}
  }
  const follow = () => inBackground(watchers.startLibraryWatch(), 'import.failed')
  const timer = setTimeout(follow, windowFirstMs)
  opening.onEnd(() => clearTimeout(timer))
  return {}
}
