import { lstat } from 'node:fs/promises'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { describeStorageFailure, systemErrorCode } from '../../shared/errors/storageErrors.ts'

/** What can't be placed or read, while others can. */
const codesOfOneFile = new Set(['EEXIST', 'EILSEQ', 'EINVAL', 'EISDIR', 'ENAMETOOLONG', 'ENOTDIR'])

/** For the user, who reads it beside the name of the file. */
export function describeFailure(failure: unknown) {
  const message =
    failure instanceof ProductError ? failure.message : describeStorageFailure(failure)
  return message ?? 'This file could not be read and was skipped.'
}

/** Whether only this file is at fault. A full disk or a missing drive concerns all. */
export async function concernsOneFile(failure: unknown, folders: string[]) {
  for (const folder of folders) if (!(await lstat(folder).catch(() => null))) return false
  if (failure instanceof ProductError) return failure.code !== 'cancelled'
  const { syscall } = Object(failure) as { syscall?: unknown }
  return syscall === 'read' || codesOfOneFile.has(systemErrorCode(failure) ?? '')
}
