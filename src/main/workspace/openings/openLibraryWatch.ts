import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { takeUpDocuments } from './takeUpDocuments.ts'

export type WorkspaceLibraryWatch = object

/** What the library does once the workspace is open: it follows its folder and takes up imports. */
export async function openLibraryWatch(opening: WorkspaceOpening): Promise<WorkspaceLibraryWatch> {
  takeUpDocuments(opening, opening.require('library'))
  return {}
}
