/*
 * Rebuilds a workspace from a full backup in a staging folder beside the destination and renames
 * it into place at the end. Everything that can be refused cheaply is checked first; then the
 * files are copied and verified, the workspace is opened once, and the snapshots are handed to
 * their stores. Those stores lie outside the staging folder, so deleting it does not undo them:
 * until the folder is published, each failure has to roll them back as well.
 */
import { mkdir, realpath, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { eachInParallel } from '../../shared/eachInParallel.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { copyFile } from '../../shared/node/storage/copyFile.ts'
import type { BackupManifest } from '../../shared/records/backups.ts'
import { readManifest } from '../readManifest.ts'
import { MemoryRepository } from '../repository/MemoryRepository.ts'
import { type BackupOptions, BackupProgressCounter } from './BackupProgressCounter.ts'
import { conversationSnapshotEntry, routineSnapshotEntry } from './backupLayout.ts'
import {
  backupStagingPath,
  prepareBackupDestination,
  resolveBackupEntry,
  resolveBackupPath,
} from './backupPaths.ts'
import { recordCompletion } from './backupReceipts.ts'
import { workspaceIdentityHash } from './backupSource.ts'
import { explainFullDrive, requireSpace } from './freeSpace.ts'
import { createStaging, publishFolder, removeStaging } from './publishFolder.ts'
import { checkLedger, readBackupEntries, readRestorableManifest } from './readBackup.ts'
import {
  type RestoredConversations,
  type RestoredRoutines,
  requireStores,
  type SnapshotStores,
} from './snapshots.ts'

export interface RestoreNeeds extends SnapshotStores {
  /** Builds anew what the library of a workspace derives from its documents. */
  rebuildLibrarySearch?: (workspace: string) => Promise<void>
}

/**
 * Turns a full backup into a workspace, and answers what it is a backup of. Nothing appears, or stays
 * changed, unless all of it did.
 */
export async function restoreBackup(
  needs: RestoreNeeds,
  backupFolder: string,
  destination: string,
  { signal, onProgress }: BackupOptions,
) {
  // The real path is used from here on, because entries are later compared with it by their own
  // real paths; a link left in it would make them seem to lie outside.
  const backup = await realpath(backupFolder).catch((cause) => {
    throw new ProductError('not-found', 'Backup folder not found.', {}, { cause })
  })
  const manifest = await readRestorableManifest(backup)
  const target = await prepareBackupDestination(backup, destination)
  // Asked before anything is written, so a missing store stops the restore while there is nothing
  // to undo.
  const stores = requireStores(manifest, needs)
  await checkLedger(backup, manifest)

  // For a target `/data/work` this gives `/data/.work.restoring-` and a random UUID, so the final
  // rename stays within one parent folder.
  const staging = backupStagingPath(target, 'restoring')
  const progress = new BackupProgressCounter(onProgress)
  let routines: RestoredRoutines | undefined
  let conversations: RestoredConversations | undefined
  try {
    const { entryCount, totalBytes } = manifest
    // Five percent is asked on top: a backup of 1000 bytes needs 1050 free.
    await requireSpace(target, totalBytes, 'restore')
    progress.expect(entryCount, totalBytes)
    progress.report('validating')
    await createStaging(staging)
    await copyEntries(backup, staging, manifest, progress, signal)
    // Has to follow the copying, as it reads the workspace manifest from the copied files.
    await completeWorkspace(staging, manifest)
    await needs.rebuildLibrarySearch?.(staging)

    const { workspaceId } = manifest
    if (stores.routines) {
      const file = join(staging, routineSnapshotEntry)
      routines = await stores.routines.restoreSnapshot(workspaceId, file, signal)
      // The snapshot has served its purpose; removed before publishing, it does not end up in the
      // restored workspace.
      await rm(file)
    }
    if (stores.conversations) {
      const file = join(staging, conversationSnapshotEntry)
      conversations = await stores.conversations.restoreSnapshot(workspaceId, file, signal)
      // Compared after `conversations` is assigned, so that a mismatch is rolled back by the
      // handler below.
      if (conversations.conversationCount !== manifest.conversationCount) {
        const message = 'The conversation count does not match the backup manifest.'
        throw new ProductError('validation-failed', message)
      }
      await rm(file)
    }
    await publishFolder(staging, target, signal)
  } catch (cause) {
    // When this fails too, the copy stays: somebody may need what it holds.
    try {
      // Undone in reverse order. The `finally` gives the routines their turn even when this
      // throws, but the error then leaves the handler, and the staging folder is not removed.
      await conversations?.rollback()
    } finally {
      await routines?.rollback()
    }
    await removeStaging(staging)
    // Decided by the signal and not by the error: once it is aborted, whatever failed is reported
    // as a cancellation, with the failure kept as its cause.
    if (!signal?.aborted) throw explainFullDrive(cause, 'restore')
    progress.report('cancelled')
    const message = 'Restore cancelled; no destination was published.'
    throw new ProductError('cancelled', message, {}, { cause })
  }
  // Only after the folder has its final name, and outside the `try`: from here on nothing is
  // rolled back.
  await routines?.commit()
  await recordCompletion(target, 'full-workspace-restore', manifest)
  progress.report('completed')
  return manifest
}

/**
 * Copies each entry to the same relative path in staging and hashes it on the way, so the bytes
 * compared with the ledger are those that were copied.
 */
async function copyEntries(
  backup: string,
  staging: string,
  manifest: BackupManifest,
  progress: BackupProgressCounter,
  signal: AbortSignal | undefined,
) {
  let count = 0
  // Entries are drawn from the ledger while others are being copied, so they may finish in any
  // order; only their number is checked at the end.
  await eachInParallel(readBackupEntries(backup), async (entry) => {
    signal?.throwIfAborted()
    const file = await resolveBackupEntry(backup, entry.path)
    const copy = await copyFile(file, resolveBackupPath(staging, entry.path), signal)
    if (copy.sha256 !== entry.sha256) {
      const message = `Backup checksum mismatch: ${entry.path}`
      throw new ProductError('validation-failed', message)
    }
    count += 1
    progress.copied(entry)
  })
  if (count !== manifest.entryCount)
    throw new ProductError('validation-failed', 'The backup entry count is incomplete.')
}

/** Makes the copied files a workspace that can be opened. */
async function completeWorkspace(staging: string, backup: BackupManifest) {
  // Checked before the folders are made, since their names come from this manifest.
  const manifest = await readManifest(staging)
  if (workspaceIdentityHash(manifest) !== backup.workspaceIdentityHash) {
    const message = 'The restored workspace identity does not match the backup.'
    throw new ProductError('validation-failed', message)
  }
  // A backup holds no empty folders, but a workspace without one of these counts as damaged.
  const { memoryRoot, libraryRoot, sourceMemoryFolder, folders } = manifest
  const memoryFolders = [sourceMemoryFolder, ...Object.values(folders)]
  for (const folder of [libraryRoot, ...memoryFolders.map((name) => join(memoryRoot, name))])
    await mkdir(join(staging, folder), { recursive: true })
  // Finishes or takes back what was under way when the backup was made, and builds the index.
  await new MemoryRepository({ writes: noTurns }).open(staging)
}

/** Nobody else knows of a folder that is being restored. */
const noTurns = { isHeld: () => true, run: <T>(_path: string, work: () => Promise<T>) => work() }
