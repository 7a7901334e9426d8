import { statfs } from 'node:fs/promises'
import { dirname } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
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
  if (sufficientSpace) return
  const message = `The ${operation} destination does not have enough free space.`
  throw new ProductError('validation-failed', message)
}
