import { on } from 'node:events'
import { Worker } from 'node:worker_threads'

/** A thread pays for its start only when it has more to read than this. */
const fewFiles = 500

/**
 * What lies in thousands of small files, by their paths, without those that can't be read. Read one by
 * one, they would hold up the start for a second; few of them are left to whoever needs them.
 */
export async function readManyFiles(paths: string[]): Promise<Map<string, Buffer>> {
  if (paths.length <= fewFiles) return new Map()
  const thread = new Worker(`(${readAll})()`, { eval: true, workerData: paths })
  const all = new Map<string, Buffer>()
  for await (const [found] of on(thread, 'message') as AsyncIterable<[Map<string, Uint8Array>]>) {
    if (!found.size) break
    for (const [path, { buffer, byteOffset, byteLength }] of found)
      all.set(path, Buffer.from(buffer, byteOffset, byteLength))
  }
  return all
}

/** The thread gets the source text of this function, so it must use nothing outside itself. */
function readAll() {
  const { readFileSync } = process.getBuiltinModule('node:fs')
  const { parentPort, workerData } = process.getBuiltinModule('node:worker_threads')
  let found = new Map<string, Uint8Array>()
  for (const path of workerData) {
    try {
      found.set(path, readFileSync(path))
    } catch {}
    if (found.size < 500) continue
    parentPort!.postMessage(found)
    found = new Map()
  }
  if (found.size) parentPort!.postMessage(found)
  // Tells that this was all.
  parentPort!.postMessage(new Map())
}
