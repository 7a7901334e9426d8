import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'

/** Whether the file was on its way to take another one's place. */
export function isTemporaryFile(path: string) {
  return /\.tmp-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(path)
}

/**
 * Removes what killed writes have left in a folder and below it, or of one file there. Only for
 * whoever alone writes it, at a moment when nothing is being written.
 */
export async function removeUnfinishedWrites(folder: string, name = '') {
  const entries = await readdir(folder, { recursive: true }).catch(() => [])
  const files = entries.filter((file) => file.startsWith(name) && isTemporaryFile(file))
  // On a read-only disk they stay, and harm nobody.
  await Promise.allSettled(files.map((file) => rm(join(folder, file), { force: true })))
}
