import { randomUUID } from 'node:crypto'
import { chmod, mkdir, open, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { replaceFile } from '../../shared/storage/fileReplacer.ts'

interface Options {
  /** Runs when everything is ready. Its failure leaves the file as it was. */
  beforeReplacing?: () => void | Promise<void>
  /** False for a file that is made anew at every start: it need not outlive a loss of power. */
  isDurable?: boolean
}

/** Writes a file of the user's workspace whole or not at all, and keeps its permissions. */
export async function writeTextFile(
  path: string,
  content: string | Uint8Array,
  { beforeReplacing, isDurable = true }: Options = {},
) {
  // Only the beginning of a long name leaves room for the rest.
  const name = `${basename(path).slice(0, 50)}.tmp-${randomUUID()}`
  const temporary = join(dirname(path), name)
  try {
    const file = await openInFolder(temporary)
    try {
      await file.writeFile(content)
      if (isDurable) await file.sync()
    } finally {
      await file.close()
    }
    const replaced = await stat(path).catch(() => undefined)
    if (replaced) await chmod(temporary, replaced.mode & 0o7777)
    await beforeReplacing?.()
    await replaceFile(temporary, path)
  } catch (failure) {
    await rm(temporary, { force: true }).catch(() => {})
    throw failure
  }
}

/** Whether the file was on its way to take another one's place. */
export function isTemporaryFile(path: string) {
  return /\.tmp-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(path)
}

async function openInFolder(path: string) {
  try {
    return await open(path, 'w')
  } catch (failure) {
    if (systemErrorCode(failure) !== 'ENOENT') throw failure
    await mkdir(dirname(path), { recursive: true })
    return open(path, 'w')
  }
}
