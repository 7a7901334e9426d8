import { randomUUID } from 'node:crypto'
import { type FileHandle, open, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { replaceFile } from '../../shared/node/storage/fileReplacer.ts'
import { makeFolder } from '../../shared/node/storage/makeFolder.ts'
import { finishAll } from './finishAll.ts'

interface Options {
  /** Runs while the content is written. The file is replaced when both are done. */
  meanwhile?: () => Promise<void>
  /** Runs when everything is ready. Its failure leaves the file as it was. */
  beforeReplacing?: () => void | Promise<void>
  /** False for a file that is made anew at every start: it need not outlive a loss of power. */
  isDurable?: boolean
}

/** Writes a file of the user's workspace whole or not at all, and keeps its permissions. */
export async function writeTextFile(
  path: string,
  content: string | Uint8Array | Buffer[],
  { meanwhile, beforeReplacing, isDurable = true }: Options = {},
) {
  // Only the beginning of a long name leaves room for the rest.
  const name = `${basename(path).slice(0, 50)}.tmp-${randomUUID()}`
  const temporary = join(dirname(path), name)
  try {
    const file = await openInFolder(temporary, 'w')
    try {
      const write = async () => {
        await (Array.isArray(content) ? writeParts(file, content) : file.writeFile(content))
        if (isDurable) await file.sync()
      }
      await finishAll([meanwhile?.(), write(), copyMode(path, file)])
    } finally {
      await file.close()
    }
    await beforeReplacing?.()
    await replaceFile(temporary, path)
  } catch (failure) {
    await rm(temporary, { force: true }).catch(() => {})
    throw failure
  }
}

async function writeParts(file: FileHandle, parts: Buffer[]) {
  const { bytesWritten } = await file.writev(parts)
  const length = parts.reduce((sum, part) => sum + part.length, 0)
  // A disk that gets full on the way fails only the next write.
  if (bytesWritten < length) await file.writeFile(Buffer.concat(parts).subarray(bytesWritten))
}

/** Gives a file the permissions of another one, if there is one. */
async function copyMode(path: string, file: FileHandle) {
  const present = await stat(path).catch(() => undefined)
  if (present) await file.chmod(present.mode & 0o7777)
}

/** Opens a file for writing; makes its folder when that is missing. */
export async function openInFolder(path: string, flags: 'w' | 'a+') {
  try {
    return await open(path, flags)
  } catch (failure) {
    if (systemErrorCode(failure) !== 'ENOENT') throw failure
    await makeFolder(dirname(path))
    return open(path, flags)
  }
}
