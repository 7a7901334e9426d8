import { randomUUID } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { eachInParallel } from '../../shared/eachInParallel.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isPathWithin } from '../../shared/memory/folderPaths.ts'
import { memoryRoot, productFolder } from '../../shared/memory/workspaceLayout.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { copyFile, hashFile } from '../../shared/node/storage/copyFile.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import {
  type BackupEntry,
  type BackupManifest,
  type BackupReceipt,
  backupManifestSchema,
} from '../../shared/records/backups.ts'
import type { WorkspaceManifest } from '../../shared/records/workspaceManifest.ts'
import { isMarkdownPath, pathKey } from '../repository/memoryPaths.ts'
import { type BackupOptions, BackupProgressCounter } from './BackupProgressCounter.ts'
import { backupEntriesFile, backupManifestFile } from './backupLayout.ts'
import { backupStagingPath, prepareBackupDestination, resolveBackupPath } from './backupPaths.ts'
import { recordCompletion, recordFailure } from './backupReceipts.ts'
import { findSource, workspaceIdentityHash } from './backupSource.ts'
import { copyDatabase } from './copyDatabase.ts'
import { explainFullDrive, requireSpace } from './freeSpace.ts'
import {
  type BackupFile,
  listBackupFiles,
  listBackupPaths,
  totalSize,
  wasRemoved,
} from './listBackupFiles.ts'
import { createStaging, publishFolder, removeStaging } from './publishFolder.ts'

/** Somebody who saves all the time must not keep a backup from ending. */
const mostRounds = 5

/**
 * Changes of memory under way. The record of one that began after its documents were copied would
 * make the restored workspace tell of a change that was interrupted.
 */
const changes = `${productFolder}/transactions`

interface BackupPlan {
  kind: BackupManifest['kind']
  operation: BackupReceipt['operation']
  /** What the user calls it. */
  name: string
  stagingLabel: string
  isIncluded: (path: string) => boolean
  /** How many files more than the workspace's are sure to be written. */
  addedFiles: number
  /** Writes what comes from elsewhere than the workspace's files. */
  addRecords: (place: BackupPlace) => Promise<AddedRecords>
}

export interface BackupPlace {
  source: string
  staging: string
  workspaceManifest: WorkspaceManifest
  signal?: AbortSignal
}

export interface AddedRecords {
  /** The entries that were added. */
  paths: string[]
  /** What the backup's manifest says of them. */
  facts: Partial<BackupManifest>
}

/** Copies a workspace, or a part of it, into a folder that appears only when it is complete. */
export async function writeBackup(
  workspace: string,
  destination: string,
  { signal, onProgress }: BackupOptions,
  plan: BackupPlan,
) {
  const { root: source, workspaceManifest } = await findSource(workspace)
  const target = await prepareBackupDestination(source, destination)
  const staging = backupStagingPath(target, plan.stagingLabel)
  const progress = new BackupProgressCounter(onProgress)
  let manifest: BackupManifest
  try {
    const files = await listBackupFiles(source, plan.isIncluded)
    refuseNameClash(files)
    progress.expect(files.length + plan.addedFiles, totalSize(files))
    await requireSpace(target, totalSize(files), plan.name)
    const place = { source, staging, workspaceManifest, signal }
    manifest = await writeBackupFolder(plan, place, files, progress)
    await publishFolder(staging, target, signal)
  } catch (cause) {
    await removeStaging(staging)
    if (!signal?.aborted) {
      const failure = explainFullDrive(cause, plan.name)
      await recordFailure(source, plan.operation, 'failed', failure)
      throw failure
    }
    progress.report('cancelled')
    const message = 'Backup cancelled; no destination was published.'
    const cancelled = new ProductError('cancelled', message, {}, { cause })
    await recordFailure(source, plan.operation, 'cancelled', cancelled)
    throw cancelled
  }
  await recordCompletion(source, plan.operation, manifest)
  progress.report('completed')
  return manifest
}

/** On most computers, and on most drives that backups go to, two such memories would be one file. */
function refuseNameClash(files: BackupFile[]) {
  const memories = new Map<string, string>()
  for (const { path } of files) {
    if (!isPathWithin(memoryRoot, path) || !isMarkdownPath(path)) continue
    const other = memories.get(pathKey(path))
    memories.set(pathKey(path), path)
    if (!other) continue
    const message = `“${other}” and “${path}” have names that differ in capital letters alone. Rename one of them, or this copy could not be used everywhere.`
    throw new ProductError('conflict', message, { paths: [other, path] })
  }
}

async function writeBackupFolder(
  plan: BackupPlan,
  place: BackupPlace,
  files: BackupFile[],
  progress: BackupProgressCounter,
) {
  const { staging, workspaceManifest } = place
  await createStaging(staging)
  const entries = await copyWorkspaceInUse(plan, place, files, progress)
  const { paths, facts } = await plan.addRecords(place)
  for (const path of paths) entries.push({ path, ...(await hashFile(join(staging, path))) })
  progress.copiedAll(entries.length, totalSize(entries))

  const ledger = entries.map((entry) => `${JSON.stringify(entry)}\n`).join('')
  await writeFile(join(staging, backupEntriesFile), ledger, { flag: 'wx', mode: 0o600 })
  const manifest = backupManifestSchema.parse({
    formatVersion: 3,
    kind: plan.kind,
    backupId: randomUUID(),
    workspaceId: workspaceManifest.workspaceId,
    workspaceIdentityHash: workspaceIdentityHash(workspaceManifest),
    createdAt: new Date().toISOString(),
    restorable: plan.kind === 'full-workspace',
    entryCount: entries.length,
    totalBytes: totalSize(entries),
    entriesFile: backupEntriesFile,
    entriesHash: sha256Hex(ledger),
    unresolvedLibraryReferences: 0,
    conversationCount: 0,
    conversationsIncluded: false,
    routinesIncluded: false,
    ...facts,
  } satisfies BackupManifest)
  await writeJsonAtomically(join(staging, backupManifestFile), manifest)
  return manifest
}

/**
 * Copies until nothing has come or gone meanwhile. Otherwise a folder that is renamed during a long
 * copy would be missing under both names.
 */
async function copyWorkspaceInUse(
  plan: BackupPlan,
  { source, staging, signal }: BackupPlace,
  files: BackupFile[],
  progress: BackupProgressCounter,
) {
  const entries = new Map<string, BackupEntry>()
  let missing = files.map(({ path }) => path)
  for (let round = 1; ; round++) {
    await eachInParallel(missing, async (path) => {
      signal?.throwIfAborted()
      const copy = await copyIntoBackup(source, staging, path, signal)
      if (!copy) return
      const entry = { path, ...copy }
      entries.set(path, entry)
      progress.copied(entry)
    })
    if (round === mostRounds) break

    const present = new Set(await listBackupPaths(source, plan.isIncluded))
    const gone = [...entries.keys()].filter((path) => !present.has(path))
    for (const path of gone) {
      entries.delete(path)
      await rm(join(staging, path))
    }
    missing = [...present].filter((path) => !entries.has(path) && !isPathWithin(changes, path))
    if (!gone.length && !missing.length) break
  }
  return [...entries.values()]
}

/** Nothing for a file that was removed since the listing: the workspace stays in use meanwhile. */
async function copyIntoBackup(source: string, staging: string, path: string, signal?: AbortSignal) {
  const from = resolveBackupPath(source, path)
  const to = resolveBackupPath(staging, path)
  try {
    const isDatabase = /\.sqlite$/i.test(path) && (await copyDatabase(from, to, signal))
    return isDatabase ? await hashFile(to) : await copyFile(from, to, signal)
  } catch (failure) {
    if (!signal?.aborted && (await wasRemoved(source, from))) return undefined
    throw failure
  }
}
