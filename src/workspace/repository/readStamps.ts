import { once } from 'node:events'
import type { BigIntStats } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { Worker } from 'node:worker_threads'

/** A thread pays for its start only when it has more to look at than this. */
const fewFiles = 500

type Stamp = string | null

/**
 * The stamps of files, in their order. Whoever changes a file or puts another one in its place gives it
 * another stamp, also when its size and its time are made to look the same. Null stands for a file that
 * cannot be looked at, or that may still change without getting another stamp. A network drive may tell
 * of a new stamp late; the change then shows as soon as the search has read the text.
 */
export async function readStamps(files: string[]): Promise<Stamp[]> {
  // Some disks count time in steps of two seconds. Within one, a file can change twice.
  const settledNs = BigInt(Date.now() - 3000) * 1_000_000n
  if (files.length <= fewFiles) {
    const read = (file: string) =>
      lstat(file, { bigint: true }).then(
        (status) => stampOf(status, settledNs),
        () => null,
      )
    return Promise.all(files.map(read))
  }
  const thread = new Worker(`(${readAll})(${stampOf})`, {
    eval: true,
    workerData: { files, settledNs },
  })
  const [stamps] = await once(thread, 'message')
  return stamps
}

// The thread gets the source texts of these functions, so they must use nothing outside themselves.

function stampOf({ ino, size, mtimeNs, ctimeNs }: BigIntStats, settledNs: bigint): Stamp {
  const isSettled = mtimeNs < settledNs && ctimeNs < settledNs
  return isSettled ? `${ino} ${size} ${mtimeNs} ${ctimeNs}` : null
}

function readAll(stamp: typeof stampOf) {
  const { lstatSync } = process.getBuiltinModule('node:fs')
  const { parentPort, workerData } = process.getBuiltinModule('node:worker_threads')
  const { files, settledNs } = workerData
  const read = (file: string) => {
    try {
      return stamp(lstatSync(file, { bigint: true }), settledNs)
    } catch {
      return null
    }
  }
  parentPort!.postMessage(files.map(read))
}
