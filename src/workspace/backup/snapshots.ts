/*
 * Carries data that a workspace keeps outside its folder into a backup, and settles which stores a
 * restore must have. On the way out, each store present writes a snapshot into the staging folder,
 * and the paths and facts are returned for the backup's own records. On the way back, those facts
 * decide which stores are used, so a backup made without a store can be restored without it.
 */
import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { BackupManifest } from '../../shared/records/backups.ts'
import { conversationSnapshotEntry, routineSnapshotEntry } from './backupLayout.ts'
import type { AddedRecords, BackupPlace } from './writeBackup.ts'

export interface RestoredConversations {
  conversationCount: number
  rollback(): Promise<void>
}

/** Keeps the conversations of a workspace, which live outside its folder. */
interface ConversationSnapshots {
  writeSnapshot(
    workspaceId: string,
    path: string,
    signal?: AbortSignal,
  ): Promise<{ conversationCount: number }>
  restoreSnapshot(
    workspaceId: string,
    path: string,
    signal?: AbortSignal,
  ): Promise<RestoredConversations>
}

/**
 * Unlike conversations, routines need a `commit`, which the restore calls once the workspace is
 * published; `rollback` is for a failure before that.
 */
export interface RestoredRoutines {
  commit(): Promise<void>
  rollback(): Promise<void>
}

/** Keeps the routine state of a workspace, which lives outside its folder. */
export interface RoutineSnapshots {
  writeSnapshot(workspaceId: string, path: string, signal?: AbortSignal): Promise<unknown>
  restoreSnapshot(
    workspaceId: string,
    path: string,
    signal?: AbortSignal,
  ): Promise<RestoredRoutines>
}

/** A backup made without one of them holds nothing of its kind. */
export interface SnapshotStores {
  conversations?: ConversationSnapshots
  routines?: RoutineSnapshots
}

export async function addSnapshots(
  { conversations, routines }: SnapshotStores,
  { staging, workspaceManifest: { workspaceId }, signal }: BackupPlace,
): Promise<AddedRecords> {
  const paths: string[] = []
  // Notes the entry's relative path, makes its parent folder and answers the full path, so a store
  // finds the place ready to write to.
  const add = async (path: string) => {
    paths.push(path)
    await mkdir(dirname(join(staging, path)), { recursive: true })
    return join(staging, path)
  }
  // Stays 0 both without a store and with an empty one; `conversationsIncluded` tells the two
  // apart.
  let conversationCount = 0
  if (conversations) {
    const file = await add(conversationSnapshotEntry)
    const written = await conversations.writeSnapshot(workspaceId, file, signal)
    conversationCount = written.conversationCount
  }
  if (routines) await routines.writeSnapshot(workspaceId, await add(routineSnapshotEntry), signal)
  const facts = {
    conversationCount,
    conversationsIncluded: Boolean(conversations),
    routinesIncluded: Boolean(routines),
  }
  return { paths, facts }
}

/** The stores that a restore needs. Without them it would silently lose what the backup holds. */
export function requireStores(manifest: BackupManifest, stores: SnapshotStores): SnapshotStores {
  // A store that the backup holds nothing for is dropped even when it is available; otherwise the
  // restore would look for a snapshot that was never written.
  const routines = manifest.routinesIncluded ? stores.routines : undefined
  const conversations = manifest.conversationsIncluded ? stores.conversations : undefined
  if (manifest.routinesIncluded && !routines)
    throw new ProductError(
      'runtime-unavailable',
      'Routine storage is unavailable. Restore cannot finish without preserving recovery state.',
    )
  if (manifest.conversationsIncluded && !conversations)
    throw new ProductError(
      'runtime-unavailable',
      'Conversation storage is unavailable. Restore cannot finish without preserving conversation history.',
    )
  // An undefined store here means there is nothing to restore, so the caller can simply skip it.
  return { routines, conversations }
}
