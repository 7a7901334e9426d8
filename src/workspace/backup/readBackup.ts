/*
 * Reads and checks what a backup says about itself before a restore relies on it. The manifest is
 * needed first, because its hash and totals are what the ledger is measured against. The ledger's
 * entries are then streamed, once for this check and again by whoever copies them. Whether the
 * listed files exist and match their own hashes is left to that copying.
 */
import { createReadStream } from 'node:fs'
import { join } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { hashFile } from '../../shared/node/storage/copyFile.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import {
  type BackupManifest,
  backupEntrySchema,
  backupManifestSchema,
} from '../../shared/records/backups.ts'
import { backupEntriesFile, backupManifestFile } from './backupLayout.ts'
import { resolveBackupPath } from './backupPaths.ts'

/** The manifest of a folder that is a full backup. Its files are yet to be checked. */
export async function readRestorableManifest(backup: string): Promise<BackupManifest> {
  const manifest = await readRecordFile(
    join(backup, backupManifestFile),
    backupManifestSchema,
  ).catch((cause) => {
    // A failure with a system code is passed on as it is, since it tells nothing about the
    // manifest's content.
    throw systemErrorCode(cause) ? cause : notRestorable(cause)
  })
  if (manifest?.kind === 'full-workspace' && manifest.restorable) return manifest
  throw notRestorable()
}

function notRestorable(cause?: unknown) {
  const message = 'Only a version-3 full workspace backup can be restored.'
  return new ProductError('validation-failed', message, {}, { cause })
}

/** Fails unless the ledger is the one that the manifest speaks of and stays inside the backup. */
export async function checkLedger(backup: string, manifest: BackupManifest) {
  // Compared before a line is parsed, so a cut or altered ledger is reported as such and not as a
  // JSON error.
  const { sha256 } = await hashFile(join(backup, backupEntriesFile))
  if (sha256 !== manifest.entriesHash)
    throw new ProductError('validation-failed', 'The backup entry ledger checksum is invalid.')
  let entryCount = 0
  let totalBytes = 0
  for await (const { path, size } of readBackupEntries(backup)) {
    // Called only for its refusal; the file need not exist yet.
    resolveBackupPath(backup, path)
    entryCount += 1
    totalBytes += size
  }
  if (entryCount === manifest.entryCount && totalBytes === manifest.totalBytes) return
  const message = 'The backup entry ledger does not match its declared totals.'
  throw new ProductError('validation-failed', message)
}

/** Reads the ledger line by line. */
export async function* readBackupEntries(backup: string) {
  let rest = ''
  for await (const text of createReadStream(join(backup, backupEntriesFile), 'utf8')) {
    const lines = `${rest}${text}`.split('\n')
    // The last piece may be a line cut by the chunk's end, so it waits: "A\nB" followed by "C\n"
    // yields A, then BC, and leaves nothing over.
    rest = lines.pop()!
    for (const line of lines) if (line.trim()) yield backupEntrySchema.parse(JSON.parse(line))
  }
  if (rest.trim()) yield backupEntrySchema.parse(JSON.parse(rest))
}
