import { mkdir, open, rename, rm, rmdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import { unusableFolderError } from '../unusableFolderError.ts'
import { syncFolder } from './syncFolder.ts'

/** Makes the folder in which a copy is built. */
export async function createStaging(staging: string) {
  await mkdir(staging, { recursive: true }).catch((cause) => {
    throw unusableFolderError(cause)
  })
}

/** Gives a finished folder its final name: it appears there whole, or not at all. */
export async function publishFolder(staging: string, destination: string, signal?: AbortSignal) {
  await syncFolder(staging)
  signal?.throwIfAborted()
  // Refuses a folder that somebody filled in the meantime.
  if (await pathExists(destination)) await rmdir(destination)
  await rename(staging, destination)
  await syncNames(dirname(destination))
}

export async function removeStaging(staging: string) {
  try {
    await rm(staging, { recursive: true, force: true, maxRetries: 5 })
  } catch (failure) {
    // The caller has the more important failure to tell.
    recordStorageFailure(failure)
  }
}

/** Without this, a drive that is pulled out now may still have the folder under its old name. */
async function syncNames(folder: string) {
  // Not every system can do this, and the folder is published either way.
  const names = await open(folder).catch(() => undefined)
  await names?.sync().catch(() => {})
  await names?.close()
}
