import { unlink } from 'node:fs/promises'
import { ifPresent } from '../../errors/ifPresent.ts'
import { retryStorageStep } from './retryStorageStep.ts'
import { runSerialByPath } from './runSerialByPath.ts'
import { saveWithCheck, type WriteCheck } from './writeCheck.ts'

/** Afterwards the file is gone, also when it already was. */
export function removeFileSafely(path: string, check?: WriteCheck) {
  return runSerialByPath(path, (target) =>
    saveWithCheck(check, (check) => retryStorageStep(() => ifPresent(unlink(target)), check)),
  )
}
