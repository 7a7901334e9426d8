import { isSourceNote } from '../../shared/memory/documentRoles.ts'
import type { MemoryRefreshResult } from '../../shared/records/memoryRepository.ts'
import type { MemoryChange, WorkspaceEvent } from '../../shared/records/workspaceEvents.ts'
import type { PlacedDocument } from '../../workspace/followMovedFolders.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { WorkspaceManager } from '../../workspace/WorkspaceManager.ts'
import type { SendToWindow } from '../channels/registerChannel.ts'
import type { FileChangeBatch } from './ChangeBatcher.ts'
import { sendWorkspaceEvent } from './sendWorkspaceEvent.ts'

export interface ApplyNeeds {
  memory: Pick<
    MemoryRepository,
    | 'open'
    | 'snapshot'
    | 'refreshFilesystemChanges'
    | 'onUnnoticedChange'
    | 'problems'
    | 'saveCache'
  >
  manager: Pick<WorkspaceManager, 'reconcileCollectionFolderMoves'>
  sendToWindow: SendToWindow
}

/** More fit into no event; the window then reads its memory anew. */
const mostAnnouncedChanges = 2000
/** The batch comes again later: the watcher must not stand behind a long save. */
const longestWaitMs = 1000

/**
 * Takes outside changes into the index and tells the window what became of them. Gives the memory as it
 * was when collections followed moved folders, if any did.
 */
export async function applyWorkspaceFileChanges(
  workspace: string,
  { changes, before, changedPath }: FileChangeBatch,
  signal: AbortSignal,
  needs: ApplyNeeds,
) {
  const { memory, sendToWindow } = needs
  const announce = (news: Partial<WorkspaceEvent>) => {
    if (signal.aborted) return
    sendWorkspaceEvent(sendToWindow, { type: 'changed', path: changedPath, ...news })
  }

  const options = { signal, waitMs: longestWaitMs }
  const refreshed = await memory.refreshFilesystemChanges(changes, options)
  // Before the folders are looked at: that may fail, and the next try finds nothing new to announce.
  if (refreshed.upserted.length || refreshed.deletedDocumentIds.length) {
    const memoryChanges = announcedChanges(refreshed)
    const isPatch = memoryChanges.length <= mostAnnouncedChanges
    announce(isPatch ? { memoryRefresh: 'patch', memoryChanges } : { memoryRefresh: 'full' })
  }

  if (signal.aborted) return undefined
  const moved = await followFolders(workspace, before, needs)
  if (moved) announce({ memoryRefresh: 'full' })
  return moved
}

/** Lets collections follow the folders that the user moved. */
export async function followFolders(
  workspace: string,
  before: PlacedDocument[],
  { memory, manager }: ApplyNeeds,
) {
  if (!before.length) return undefined
  const after = memory.snapshot()
  const { moved } = await manager.reconcileCollectionFolderMoves(workspace, before, after)
  if (!moved.length) return undefined
  // The kind of a document follows from the folders that the manifest names.
  await memory.open(workspace)
  return after
}

function announcedChanges({ upserted, deletedDocumentIds }: MemoryRefreshResult): MemoryChange[] {
  return [
    ...deletedDocumentIds.map((documentId) => ({ type: 'deleted', documentId }) as const),
    ...upserted
      .filter((document) => !isSourceNote(document))
      .map((document) => ({ type: 'changed', document }) as const),
  ]
}
