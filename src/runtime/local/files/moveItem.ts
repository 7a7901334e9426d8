/*
 * Moves items by a plain rename where the system allows it, and otherwise by a checked copy. The
 * copy is made in a stage outside the turn, compared with its source by content hash, and renamed
 * into place within a turn. Cheap stamps taken before the copy and again in that turn show whether
 * the source changed meanwhile.
 */
import { cp, lstat, mkdir, readdir, readlink, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { compareTexts } from '../../../shared/compareTexts.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { systemErrorCode } from '../../../shared/errors/storageErrors.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import { hashFile } from '../../../shared/node/storage/copyFile.ts'
import type { CopyStages } from './CopyStages.ts'
import { entryKind, inspectItem } from './inspectItem.ts'

/** Does the work when nobody else changes the workspace. */
type InTurn = <T>(work: () => Promise<T>) => Promise<T>

/**
 * Moves a file or a whole folder to where nothing is yet. To another disk it is copied before the
 * turn begins, since all other changes wait for its end.
 */
export async function moveItem(
  source: string,
  destination: string,
  { stages, inTurn }: { stages: CopyStages; inTurn: InTurn },
) {
  try {
    await inTurn(() => renameToNew(source, destination))
    return { sourceRetained: false }
  } catch (failure) {
    // Only a rename across disks leads on to copying; a taken destination, for one, fails here.
    if (systemErrorCode(failure) !== 'EXDEV') throw failure
  }
  const before = await stampOf(source)
  return stages.use(destination, async (stage) => {
    // Link targets are copied as written. Node would otherwise make relative ones absolute, and
    // the hashes below would differ.
    const options = { recursive: true, errorOnExist: true, force: false, preserveTimestamps: true }
    await cp(source, stage, { ...options, verbatimSymlinks: true })
    const [original, copy] = await Promise.all([hashFileTree(source), hashFileTree(stage)])
    if (original !== copy) {
      throw new ProductError('conflict', 'The staged cross-volume copy failed validation')
    }
    return inTurn(async () => {
      if ((await stampOf(source)) !== before) {
        throw new ProductError('conflict', 'The item changed while it was copied. Try again.')
      }
      await renameToNew(stage, destination)
      // The destination is complete by now, so a failed removal is reported through
      // `sourceRetained` and does not fail the move.
      const isRemoved = await rm(source, { recursive: true }).then(
        () => true,
        () => false,
      )
      return { sourceRetained: !isRemoved }
    })
  })
}

async function renameToNew(source: string, destination: string) {
  await mkdir(dirname(destination), { recursive: true })
  // `rename` can replace an existing file without complaint. The check holds only because callers
  // run this within a turn.
  if (await inspectItem(destination)) {
    throw new ProductError('conflict', 'The destination already exists')
  }
  await rename(source, destination)
}

/** Equal for a file or folder and its copy. */
export async function hashFileTree(path: string): Promise<string> {
  const status = await lstat(path)
  switch (entryKind(status)) {
    case 'symlink':
      return sha256Hex(`symlink\0${await readlink(path)}`)
    case 'file':
      // Permissions count too: equal bytes with modes 644 and 600 give different hashes.
      return sha256Hex(`file\0${status.mode & 0o777}\0${(await hashFile(path)).sha256}`)
    case 'other':
      return sha256Hex(`other\0${status.size}`)
    case 'directory': {
      const entries: string[] = []
      // `readdir` promises no order, so names are sorted to make equal folders hash alike.
      for (const name of (await readdir(path)).sort(compareTexts)) {
        entries.push(`${name}\0${await hashFileTree(join(path, name))}`)
      }
      return sha256Hex(`directory\0${entries.join('')}`)
    }
  }
}

/** Another one as soon as anything in it was written, without reading its files. */
async function stampOf(path: string): Promise<string> {
  const status = await lstat(path)
  const stamps = [[status.ino, status.size, status.mtimeMs, status.ctimeMs].join()]
  if (status.isDirectory()) {
    for (const name of await readdir(path)) stamps.push(name, await stampOf(join(path, name)))
  }
  return stamps.join('/')
}
