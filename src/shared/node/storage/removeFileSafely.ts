import { unlink } from 'node:fs/promises'
import { systemErrorCode } from '../../errors/storageErrors.ts'
import { retryStorageStep } from './retryStorageStep.ts'
import { runSerialByPath } from './runSerialByPath.ts'
import { saveWithCheck, type WriteCheck } from './writeCheck.ts'

/** Afterwards the file is gone, also when it already was. */
export function removeFileSafely(path: string, check?: WriteCheck) {
  return runSerialByPath(path, (target) =>
    saveWithCheck(check, (check) => retryStorageStep(() => unlinkIfPresent(target), check)),
  )
}

async function unlinkIfPresent(path: string) {
  try {
    await unlink(path)
  } catch (failure) {
    if (systemErrorCode(failure) !== 'ENOENT') throw failure
  }
}
