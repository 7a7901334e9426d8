import { once } from 'node:events'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'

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

/**
 * The unfinished files in thousands of folders below this one, by their paths from there. A thread looks
 * for them: the main process would be busy with it for seconds.
 */
export async function findUnfinishedWrites(folder: string): Promise<string[]> {
  const thread = new Worker(`(${findAll})(${isTemporaryFile})`, {
    eval: true,
    workerData: folder,
  })
  const [files] = await once(thread, 'message')
  return files
}

/** The thread gets the source text of this function, so it must use nothing outside itself. */
function findAll(isWanted: (path: string) => boolean) {
  const { readdirSync } = process.getBuiltinModule('node:fs')
  const { parentPort, workerData } = process.getBuiltinModule('node:worker_threads')
  const entries: string[] = readdirSync(workerData, { recursive: true, encoding: 'utf8' })
  parentPort!.postMessage(entries.filter(isWanted))
}
