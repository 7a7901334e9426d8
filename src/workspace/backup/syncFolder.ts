import { execFile } from 'node:child_process'
import { open, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { eachInParallel } from '../../shared/eachInParallel.ts'

const execute = promisify(execFile)

/** Afterwards all files below the folder survive a power loss or the pulling of the drive. */
export async function syncFolder(folder: string) {
  if (process.platform === 'linux') {
    // One request for the volume: one for each of 10,000 files takes minutes on an external drive.
    const isDone = await execute('sync', ['-f', folder]).then(
      () => true,
      () => false,
    )
    if (isDone) return
  }
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  await eachInParallel(entries, async (entry) => {
    if (!entry.isFile()) return
    const file = await open(join(entry.parentPath, entry.name), 'r+')
    await file.sync().finally(() => file.close())
  })
}
