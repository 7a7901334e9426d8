import { randomUUID } from 'node:crypto'
import { appendFile, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import type { BackupManifest, BackupReceipt } from '../../shared/records/backups.ts'

type Operation = BackupReceipt['operation']

export function recordCompletion(workspace: string, operation: Operation, backup: BackupManifest) {
  const { backupId, entryCount, totalBytes } = backup
  return append(workspace, {
    ...newReceipt(operation),
    status: 'completed',
    backupId,
    entryCount,
    totalBytes,
  })
}

export function recordFailure(
  workspace: string,
  operation: Operation,
  status: 'failed' | 'cancelled',
  failure: unknown,
) {
  const error =
    failure instanceof Error
      ? failure.message.slice(0, 1000)
      : 'The operation failed without a structured error.'
  return append(workspace, { ...newReceipt(operation), status, error })
}

function newReceipt(operation: Operation) {
  return { receiptId: randomUUID(), operation, occurredAt: new Date().toISOString() }
}

/** Never fails: a full drive must not turn a good backup into a failed one, nor hide a failure. */
async function append(workspace: string, receipt: BackupReceipt) {
  const folder = join(workspace, productFolder, 'backup')
  try {
    // Not its parents: a workspace that has gone must not come back as an empty one.
    if (!(await pathExists(folder))) await mkdir(folder)
    await appendFile(join(folder, 'receipts.ndjson'), `${JSON.stringify(receipt)}\n`)
  } catch (failure) {
    recordStorageFailure(failure)
  }
}
