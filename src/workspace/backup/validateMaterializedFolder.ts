/*
 * Writes a small file with a random name into the folder, renames it, reads it back and deletes
 * it. A failure at any of these steps comes back as a result with the error's message instead of
 * being thrown, and then all three abilities are reported as false, even if the writing had
 * worked.
 */
import { randomUUID } from 'node:crypto'
import { readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { MaterializedFolderProbe } from '../../shared/records/backups.ts'

/** Tries whether a folder that another program synchronizes can be used like a local one. */
export async function validateMaterializedFolder(folder: string): Promise<MaterializedFolderProbe> {
  const probe = join(folder, `.tav-cloud-probe-${randomUUID()}`)
  const [written, renamed] = [`${probe}.tmp`, `${probe}.renamed`]
  try {
    await writeFile(written, 'Tavrin sync probe\n', { flag: 'wx' })
    await rename(written, renamed)
    const readable = (await readFile(renamed, 'utf8')).includes('sync probe')
    await rm(renamed)
    const detail = 'Read, write, and rename probes completed.'
    return { readable, writable: true, renameAtomic: true, detail }
  } catch (failure) {
    // The failure may have come before or after the rename, so both names are tried, and a failed
    // removal must not replace the first failure.
    await Promise.allSettled([written, renamed].map((file) => rm(file, { force: true })))
    const detail = failure instanceof Error ? failure.message : 'Cloud folder probe failed.'
    return { readable: false, writable: false, renameAtomic: false, detail }
  }
}
