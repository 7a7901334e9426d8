import { classifyMemoryDocument } from '../../../../shared/memory/classifyMemoryDocument.ts'
import { narrativeStatus } from '../../../../shared/memory/documentRoles.ts'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import type { WorkspaceManifest } from '../../../../shared/records/workspaceManifest.ts'
import { countEach } from '../helpers/countEach.ts'
import { matchesSavedView } from './savedViews.ts'

type Organization = Pick<WorkspaceManifest, 'collections' | 'folders'>

/** The documents of a saved view, if one is named, that hold the text in one of their names. */
export function browseDocuments(documents: MemorySummary[], text: string, viewId: string | null) {
  const wanted = text.trim().toLowerCase()
  const holdsText = (document: MemorySummary) =>
    [document.title, document.path, narrativeStatus(document) ?? ''].some((name) =>
      name.toLowerCase().includes(wanted),
    )
  return documents.filter(
    (document) =>
      (viewId === null || matchesSavedView(document, viewId)) && (!wanted || holdsText(document)),
  )
}

export function documentsOfCollection(
  documents: MemorySummary[],
  collectionId: string,
  { collections, folders }: Organization,
) {
  return documents.filter((document) =>
    classifyMemoryDocument(document, collections, folders).collectionIds.includes(collectionId),
  )
}

/** How many documents each collection holds. One document may belong to several. */
export function countByCollection(
  documents: MemorySummary[],
  { collections, folders }: Organization,
) {
  return countEach(
    documents.flatMap(
      (document) => classifyMemoryDocument(document, collections, folders).collectionIds,
    ),
  )
}
