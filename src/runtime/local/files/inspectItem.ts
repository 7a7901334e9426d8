import type { Stats } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { systemErrorCode } from '../../../shared/errors/storageErrors.ts'
import { hashFile } from '../../../shared/node/storage/copyFile.ts'

/** What lies at a path, its last link not followed; null when there is nothing. */
export async function inspectItem(path: string) {
  try {
    const status = await lstat(path)
    return { type: entryKind(status), size: status.size, permissions: status.mode & 0o777 }
  } catch (failure) {
    if (systemErrorCode(failure) === 'ENOENT') return null
    throw failure
  }
}

export function entryKind(status: Stats) {
  if (status.isFile()) return 'file'
  if (status.isDirectory()) return 'directory'
  return status.isSymbolicLink() ? 'symlink' : 'other'
}

/** The digest of a file's bytes. Nothing else has a revision. */
export async function revisionOf(path: string, signal?: AbortSignal) {
  const item = await inspectItem(path)
  return item?.type === 'file' ? (await hashFile(path, signal)).sha256 : null
}
