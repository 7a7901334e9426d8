import { randomUUID } from 'node:crypto'
import { lstat, readdir, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { isPathInside } from '../../shared/node/storage/isPathInside.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'

/** Where an entry lies below the root. Refuses every path that leads anywhere else. */
export function resolveBackupPath(root: string, path: string) {
  if (isAbsolute(path)) refuse('Backup paths must be relative.', path)
  const segments = path.replaceAll('\\', '/').split('/')
  if (segments.some((segment) => ['', '.', '..'].includes(segment)))
    refuse('The backup contains an invalid path.', path)
  // Joined as it is: where a name may hold a backslash, the file keeps its name.
  const target = join(root, path)
  if (!isPathInside(root, target)) refuse('The backup path escapes its root.', path)
  return target
}

/** The file of an entry, which must truly lie in the backup folder. */
export async function resolveBackupEntry(backup: string, path: string) {
  const file = resolveBackupPath(backup, path)
  const entry = await lstat(file).catch((failure) => {
    if (!['ENOENT', 'ENOTDIR'].includes(systemErrorCode(failure) ?? '')) throw failure
  })
  if (!entry)
    throw new ProductError('validation-failed', 'The backup references a missing entry.', { path })
  if (!entry.isFile())
    throw new ProductError('validation-failed', 'Backup entries must be regular files.', { path })
  if (!isPathInside(backup, await realpath(file)))
    refuse('A backup entry resolves outside the backup folder.', path)
  return file
}

function refuse(message: string, path: string): never {
  throw new ProductError('invalid-path', message, { path })
}

/** The real place of a new or empty folder that does not overlap the source. */
export async function prepareBackupDestination(source: string, destination: string) {
  const target = await realPlace(destination)
  await assertSeparateFolders(source, target)
  const names = await readdir(target).catch((failure) => {
    const code = systemErrorCode(failure)
    if (code === 'ENOENT') return []
    if (code === 'ENOTDIR') return ['a file']
    throw failure
  })
  if (names.length) throw new ProductError('validation-failed', 'Destination must be new or empty.')
  return target
}

/** A backup inside its own source would grow for ever. */
export async function assertSeparateFolders(source: string, destination: string) {
  const [from, to] = await Promise.all([realPlace(source), realPlace(destination)])
  if (!isPathInside(from, to) && !isPathInside(to, from)) return
  const message = 'Backup source and destination must be separate folders.'
  throw new ProductError('validation-failed', message)
}

/** The folder in which the backup is built, on the same volume, so that one move publishes it. */
export function backupStagingPath(destination: string, label: string) {
  return join(dirname(destination), `.${basename(destination)}.${label}-${randomUUID()}`)
}

export async function nearestExistingAncestor(path: string): Promise<string> {
  const place = resolve(path)
  if (await pathExists(place)) return place
  if (dirname(place) !== place) return nearestExistingAncestor(dirname(place))
  throw new ProductError('not-found', 'Backup destination parent not found.')
}

/** The path without links on its way, also when its end does not exist yet. */
async function realPlace(path: string) {
  const ancestor = await nearestExistingAncestor(path)
  return join(await realpath(ancestor), relative(ancestor, resolve(path)))
}
