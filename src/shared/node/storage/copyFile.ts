import { createHash } from 'node:crypto'
import * as fs from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import { systemErrorCode } from '../../errors/storageErrors.ts'

// Not the handles of `node:fs/promises`, which take twice the time for thousands of small files.
const open = promisify(fs.open)
const fstat = promisify(fs.fstat)
const read = promisify(fs.read)
const write = promisify(fs.writeFile)
const close = promisify(fs.close)
const fsync = promisify(fs.fsync)
const futimes = promisify(fs.futimes)

const pieceSize = 1024 * 1024

/**
 * Copies a file into a new one, reading it once, and tells what was written. The copy has the time of
 * the file: in a restored workspace, nothing must look as if it had just been changed.
 */
export function copyFile(source: string, target: string, signal?: AbortSignal) {
  return withFile(open(source, 'r'), (from) =>
    withFile(createFile(target), async (to) => {
      const { atime, mtime } = await fstat(from)
      const written = await readPieces(from, (piece) => write(to, piece), signal)
      await futimes(to, atime, mtime)
      return written
    }),
  )
}

/** The same from a file that is open. The copy is on the disk when this ends. */
export function copyOpenFile(from: number, target: string, signal?: AbortSignal) {
  return withFile(createFile(target), async (to) => {
    const written = await readPieces(from, (piece) => write(to, piece), signal)
    await fsync(to)
    return written
  })
}

export function hashOpenFile(file: number, signal?: AbortSignal) {
  return readPieces(file, undefined, signal)
}

export function hashFile(path: string, signal?: AbortSignal) {
  return withFile(open(path, 'r'), (file) => readPieces(file, undefined, signal))
}

/** The first bytes of a file of any size, and the digest of them all. */
export async function readStartAndHash(path: string, length: number, signal?: AbortSignal) {
  const start: Uint8Array[] = []
  let missing = length
  const keep = async (piece: Uint8Array) => {
    if (missing <= 0) return
    // The piece is read into again.
    start.push(Uint8Array.from(piece.subarray(0, missing)))
    missing -= piece.length
  }
  const whole = await withFile(open(path, 'r'), (file) => readPieces(file, keep, signal))
  return { ...whole, start: Buffer.concat(start) }
}

async function readPieces(
  file: number,
  use?: (piece: Uint8Array) => Promise<void>,
  signal?: AbortSignal,
) {
  const hash = createHash('sha256')
  // Whatever another program adds from now on is not of this moment.
  const { size: available } = await fstat(file)
  const buffer = Buffer.allocUnsafe(Math.min(available, pieceSize))
  let size = 0
  while (size < available) {
    signal?.throwIfAborted()
    const length = Math.min(buffer.length, available - size)
    const { bytesRead } = await read(file, buffer, 0, length, null)
    if (!bytesRead) break
    const piece = buffer.subarray(0, bytesRead)
    hash.update(piece)
    await use?.(piece)
    size += bytesRead
  }
  return { size, sha256: hash.digest('hex') }
}

/** Closes the file after the work, whatever comes of it. */
export async function withFile<T>(opening: Promise<number>, work: (file: number) => Promise<T>) {
  const file = await opening
  try {
    return await work(file)
  } finally {
    await close(file)
  }
}

/** Never opens a file that exists, nor makes the folder before it is known to be missing. */
function createFile(path: string) {
  const create = () => open(path, 'wx', 0o600)
  return create().catch(async (failure) => {
    if (systemErrorCode(failure) !== 'ENOENT') throw failure
    await mkdir(dirname(path), { recursive: true })
    return create()
  })
}
