import { classifyArtifactRole } from '../../shared/memory/documentRoles.ts'
import { toMemorySummary } from '../../shared/memory/documentText.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import type { MemoryRefreshResult } from '../../shared/records/memoryRepository.ts'
import type { MemoryChange, WorkspaceEvent } from '../../shared/records/workspaceEvents.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { WorkspaceManager } from '../../workspace/WorkspaceManager.ts'
import type { FileChangeBatch } from './ChangeBatcher.ts'

export interface ApplyNeeds {
  memory: Pick<MemoryRepository, 'open' | 'snapshot' | 'refreshFilesystemChanges'>
  manager: Pick<WorkspaceManager, 'reconcileCollectionFolderMoves'>
}

/** More fit into no event; the window then reads its memory anew. */
const mostAnnouncedChanges = 2000
/** The next try may wait longer: the watcher must not stand behind a long save. */
const longestWaitMs = 1000

/** Takes outside changes into the index. Answers what to tell the window, if anything changed. */
export async function applyWorkspaceFileChanges(
  workspace: string,
  { changes, before, changedPath }: FileChangeBatch,
  signal: AbortSignal,
  { memory, manager }: ApplyNeeds,
): Promise<Pick<WorkspaceEvent, 'type' | 'path' | 'memoryChanges' | 'memoryRefresh'> | undefined> {
  const options = { signal, waitMs: longestWaitMs }
  const refreshed = await memory.refreshFilesystemChanges(changes, options)
  const memoryChanges = announcedChanges(refreshed)
  if (!refreshed.upserted.length && !refreshed.deletedDocumentIds.length) return undefined

  signal.throwIfAborted()
  const after = memory.snapshot()
  const { moved } = await manager.reconcileCollectionFolderMoves(workspace, before, after)
  // The kind of a document follows from the folders that the manifest names.
  if (moved.length) await memory.open(workspace)

  const event = { type: 'changed', path: changedPath } as const
  return moved.length || memoryChanges.length > mostAnnouncedChanges
    ? { ...event, memoryChanges: [], memoryRefresh: 'full' }
    : { ...event, memoryChanges, memoryRefresh: 'patch' }
}

function announcedChanges({ upserted, deletedDocumentIds }: MemoryRefreshResult): MemoryChange[] {
  const isShown = ({ path, frontmatter }: MemoryDocument) =>
    classifyArtifactRole(path, frontmatter) !== 'source'
  return [
    ...deletedDocumentIds.map((documentId) => ({ type: 'deleted', documentId }) as const),
    ...upserted
      .filter(isShown)
      .map((document) => ({ type: 'changed', document: toMemorySummary(document) }) as const),
  ]
}
