/*
 * Reads the files of an import through descriptors that have been checked first, so that hashing,
 * copying, decoding and the search for key headers work on the file that passed. The hashing,
 * copying and reading functions get their descriptor from openSourceSafely and hand it to a
 * callback through withFile. Change is noticed in two ways: stableSourceHash compares the size and
 * time of the path around a hash, while readVerifiedSource compares digests. copyAndHash judges
 * nothing itself and leaves both states to its caller.
 */
import * as fs from 'node:fs'
import { lstat, realpath, stat } from 'node:fs/promises'
import { promisify } from 'node:util'
import { decodeText } from '../../shared/documents/decodeText.ts'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { copyOpenFile, hashOpenFile, withFile } from '../../shared/node/storage/copyFile.ts'
import { isPathInside } from '../../shared/node/storage/isPathInside.ts'

const open = promisify(fs.open)
const close = promisify(fs.close)
const fstat = promisify(fs.fstat) as (
  file: number,
  options: { bigint: true },
) => Promise<fs.BigIntStats>
const readFile = promisify(fs.readFile) as (file: number) => Promise<Buffer>
const read = promisify(fs.read)

/**
 * A platform without one of these flags leaves it undefined; 0 then adds nothing to the combined
 * flags.
 */
const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = fs.constants
const mostKeyBytes = 131_072
const keyHeadBytes = 16_384

/**
 * Opens a file of an import for reading. `root` is the real path of the folder that the user chose:
 * whoever else may write there must not lead the import elsewhere, nor let it wait for ever.
 */
export async function openSourceSafely(path: string, root: string) {
  let file: number
  try {
    // O_NOFOLLOW refuses a symbolic link as the last part of the path, and O_NONBLOCK keeps a
    // named pipe without a writer from holding up the open.
    file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  } catch (cause) {
    const message = 'The source is no longer a readable regular file.'
    throw new ProductError('validation-failed', message, {}, { cause })
  }
  try {
    const opened = await fstat(file, { bigint: true })
    if (!opened.isFile())
      throw new ProductError('validation-failed', 'The source changed into a non-regular file.')
    const real = await realpath(path)
    if (!isPathInside(root, real)) {
      const message = 'The source resolved outside the selected import folder.'
      throw new ProductError('invalid-path', message)
    }
    // The path is looked up again after the open, so it may name another file by now. Device and
    // inode together identify a file; as bigints they stay exact above 2^53, where numbers would
    // round.
    const { dev, ino } = await stat(real, { bigint: true })
    if (dev !== opened.dev || ino !== opened.ino)
      throw new ProductError('conflict', 'The source path changed while it was being opened.')
    return file
  } catch (failure) {
    // The caller gets no descriptor when a check fails, so it has to be closed here.
    await close(file)
    throw failure
  }
}

export async function hashSourceFile(path: string, root: string, signal?: AbortSignal) {
  const { sha256 } = await withFile(openSourceSafely(path, root), (file) =>
    hashOpenFile(file, signal),
  )
  return sha256
}

/** The digest of a file that nobody changed meanwhile. */
export async function stableSourceHash(path: string, root: string, signal?: AbortSignal) {
  // One change during the hash is forgiven by a second try; a change in both ends in a conflict.
  for (let tries = 0; tries < 2; tries++) {
    const before = await sourceStatus(path)
    const hash = await hashSourceFile(path, root, signal)
    const { size, mtimeMs } = await sourceStatus(path)
    if (size === before.size && mtimeMs === before.mtimeMs) return { hash, size, mtimeMs }
  }
  throw new ProductError('conflict', 'The source kept changing while it was being checked.')
}

/** The text of a file that is still the one with this digest. */
export async function readVerifiedSource(path: string, root: string, hash: string) {
  const content = await withFile(openSourceSafely(path, root), readFile)
  // The digest is of the raw bytes, so it must be compared before decoding.
  if (sha256Hex(content) === hash) return decodeText(content)
  const message = 'The source changed after import review. Review the folder again.'
  throw new ProductError('conflict', message)
}

/** Writes a new file with what the source holds, and tells how that one was before and after. */
export function copyAndHash(path: string, target: string, root: string, signal?: AbortSignal) {
  return withFile(openSourceSafely(path, root), async (file) => {
    const before = await statusOf(file)
    const { sha256 } = await copyOpenFile(file, target, signal)
    return { hash: sha256, before, after: await statusOf(file) }
  })
}

/** Whether a small file begins like a private key. */
export async function hasPrivateKeyHeader(path: string, size: number, root: string) {
  if (size > mostKeyBytes) return false
  return withFile(openSourceSafely(path, root), async (file) => {
    // A file of 40,000 bytes has its first 16,384 read, one of 900 bytes just those 900. The read
    // may still return less if the file has shrunk, hence bytesRead below.
    const head = Buffer.alloc(Math.min(size, keyHeadBytes))
    const { bytesRead } = await read(file, head, 0, head.length, 0)
    const text = head.toString('utf8', 0, bytesRead)
    return /-----BEGIN (?:(?:RSA|EC|OPENSSH|PGP) )?PRIVATE KEY(?: BLOCK)?-----/.test(text)
  })
}

async function sourceStatus(path: string) {
  // lstat doesn't follow links, so a file replaced by a link counts as no regular file.
  const status = await ifPresent(lstat(path))
  if (!status) throw new ProductError('not-found', 'Import source file not found.')
  if (status.isFile()) return status
  throw new ProductError('validation-failed', 'The import source is no longer a regular file.')
}

async function statusOf(file: number) {
  const { size, mtimeMs, mtime } = await fstat(file, { bigint: true })
  return { size: Number(size), mtimeMs: Number(mtimeMs), mtime }
}
