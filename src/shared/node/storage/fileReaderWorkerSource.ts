/**
 * The program of the thread that reads one file for a `WorkerFileReader`. It is a text, so that it
 * needs no file of its own beside the bundle of whichever process reads.
 */
export const fileReaderWorkerSource = `
const { closeSync, fstatSync, openSync, readSync, statSync } = require('node:fs')
const { parentPort, workerData } = require('node:worker_threads')

const maximumBytes = 32 * 1024 * 1024

function revisionOf({ dev, ino, mode, uid, gid, size, mtimeNs, ctimeNs }) {
  return [dev, ino, mode, uid, gid, size, mtimeNs, ctimeNs].join(':')
}

function readFile({ file, knownRevision }) {
  const revision = revisionOf(statSync(file, { bigint: true }))
  if (revision === knownRevision) return { unchanged: revision }

  const opened = openSync(file, 'r')
  try {
    const requireUnchanged = (status) => {
      if (revisionOf(status) !== revision) throw new Error('The file changed while it was read.')
    }
    const status = fstatSync(opened, { bigint: true })
    requireUnchanged(status)
    if (status.size > maximumBytes) throw new Error('The file is too large.')

    // One byte more than expected, so that a file that grows meanwhile is noticed.
    const bytes = Buffer.alloc(Number(status.size) + 1)
    let length = 0
    for (let read = -1; read !== 0; length += read) {
      read = readSync(opened, bytes, length, Math.min(64 * 1024, bytes.length - length), null)
    }
    if (length !== Number(status.size)) throw new Error('The file changed while it was read.')
    requireUnchanged(fstatSync(opened, { bigint: true }))
    requireUnchanged(statSync(file, { bigint: true }))
    return { text: bytes.toString('utf8', 0, length), revision }
  } finally {
    closeSync(opened)
  }
}

let answer
try {
  answer = readFile(workerData)
} catch (failure) {
  answer = { missing: failure.code === 'ENOENT' }
}
parentPort.postMessage(answer)
parentPort.close()
`
