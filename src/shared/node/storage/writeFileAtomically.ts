import { randomUUID } from 'node:crypto'
import { open, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { replaceFile } from './fileReplacer.ts'
import { makeFolder } from './makeFolder.ts'
import { retryStorageStep } from './retryStorageStep.ts'
import { runSerialByPath } from './runSerialByPath.ts'
import { saveWithCheck, type WriteCheck } from './writeCheck.ts'

/** Afterwards the file holds exactly the content; after a failure or a crash, what it held before. */
export function writeFileAtomically(
  path: string,
  content: string | Uint8Array | (string | Uint8Array)[] | AsyncIterable<string>,
  check?: WriteCheck,
  /** The rights of others to the file. By itself, only the user has any. */
  mode?: number,
) {
  return runSerialByPath(path, (target) =>
    saveWithCheck(check, async (check) => {
      // In the target's own folder, because a file can only be moved in one step within a volume.
      const temporary = `${target}.tmp-${randomUUID()}`
      await check()
      await makeFolder(dirname(target))
      const file = await open(temporary, 'wx', 0o600)
      try {
        try {
          await writeFile(file, content, 'utf8')
          if (mode !== undefined) await file.chmod(mode)
          // Without this, a power loss could leave the new name on an empty file.
          await file.sync()
        } finally {
          await file.close()
        }
        await retryStorageStep(() => replaceFile(temporary, target), check)
      } finally {
        await rm(temporary, { force: true }).catch(() => {})
      }
    }),
  )
}

export async function writeJsonAtomically(path: string, value: unknown, check?: WriteCheck) {
  const text = JSON.stringify(value, null, 2)
  // It would leave a file that nobody can read again.
  if (text === undefined) throw new TypeError('This value cannot be written as JSON.')
  return writeFileAtomically(path, `${text}\n`, check)
}
