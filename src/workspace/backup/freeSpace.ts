import { statfs } from 'node:fs/promises'
import { dirname } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { nearestExistingAncestor } from './backupPaths.ts'

/** Other programs use the same drive, and folders take space too. */
const reserve = 1.05

export async function compareSpace(destination: string, totalBytes: number) {
  const { bavail, bsize } = await statfs(await nearestExistingAncestor(dirname(destination)))
  const availableBytes = bavail * bsize
  return { totalBytes, availableBytes, sufficientSpace: availableBytes >= totalBytes * reserve }
}

export async function requireSpace(destination: string, totalBytes: number, operation: string) {
  const { sufficientSpace } = await compareSpace(destination, totalBytes)
  if (!sufficientSpace) throw noSpaceError(operation)
}

/** In the user's words when the drive filled up after all, as with many small files. */
export function explainFullDrive(failure: unknown, operation: string) {
  return systemErrorCode(failure) === 'ENOSPC' ? noSpaceError(operation, failure) : failure
}

function noSpaceError(operation: string, cause?: unknown) {
  const message = `The ${operation} destination does not have enough free space.`
  return new ProductError('validation-failed', message, {}, { cause })
}
