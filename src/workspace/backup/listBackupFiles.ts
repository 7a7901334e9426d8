import { lstat, readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { inParallel } from '../../shared/inParallel.ts'
import { isPathWithin } from '../../shared/memory/folderPaths.ts'
import { manifestFile, productFolder } from '../../shared/memory/workspaceLayout.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import { isTemporaryFile } from '../../shared/node/storage/unfinishedWrites.ts'
import { backupEntriesFile, backupManifestFile } from './backupLayout.ts'

export interface BackupFile {
  /** Relative to the workspace, with "/". */
  path: string
  size: number
}

const skippedFolders = new Set(['.git', 'node_modules'])

/**
 * What a database keeps beside itself while it is in use. Next to a copy of the database, which is
 * complete without it, it would change or damage that copy.
 */
const databaseCompanion = /\.sqlite-(wal|shm|journal)$/i

/** Whether the file is gone in a moment, or was left half-written by a crash. */
function isPassing(path: string) {
  return databaseCompanion.test(path) || isTemporaryFile(path)
}

export async function listBackupFiles(root: string, isIncluded: (path: string) => boolean) {
  const paths = await listBackupPaths(root, isIncluded)
  return inParallel(paths, async (path): Promise<BackupFile> => {
    // A file that is gone by now is passed over when its turn comes.
    const size = await lstat(join(root, path)).then(
      (entry) => entry.size,
      () => 0,
    )
    return { path, size }
  })
}

/** The files below the root that belong into the backup. Links are never followed. */
export async function listBackupPaths(root: string, isIncluded: (path: string) => boolean) {
  const paths: string[] = []
  const readFolder = (folder: string) => {
    const place = join(root, folder)
    return readdir(place, { withFileTypes: true }).catch(async (failure) => {
      if (await wasRemoved(root, place)) return []
      throw failure
    })
  }
  const visit = async (folder: string) => {
    for (const entry of await readFolder(folder)) {
      const path = folder ? `${folder}/${entry.name}` : entry.name
      if (entry.isDirectory()) {
        if (!skippedFolders.has(entry.name)) await visit(path)
      } else if (entry.isFile() && !isPassing(path) && isIncluded(path)) {
        paths.push(path)
      }
    }
  }
  await visit('')
  return paths
}

export function totalSize(files: { size: number }[]) {
  return files.reduce((sum, { size }) => sum + size, 0)
}

/**
 * Whether a file or folder that was listed is gone by now. One that is still listed but cannot be
 * reached, for instance because its name is in another encoding, must not be left out in silence;
 * nor must everything, because the workspace's drive was pulled out.
 */
export async function wasRemoved(root: string, path: string) {
  const names = await readdir(dirname(path)).catch((): string[] => [])
  if (names.includes(basename(path))) return false
  return pathExists(join(root, productFolder, manifestFile))
}

/** Folders of the system whose content is built anew, or means nothing on another day. */
const derivedFolders = new Set([
  'index',
  'indexes',
  'thumbnail',
  'thumbnails',
  'session',
  'sessions',
  'run',
  'runs',
  'staging',
  'cache',
])

/** A backup describes itself under these names, so those of an older one can't be copied into it. */
const reservedPaths = [
  backupManifestFile,
  backupEntriesFile,
  `${productFolder}/conversation-backup`,
  `${productFolder}/routine-backup`,
  `${productFolder}/write-coordination`,
]

/** Whether a full backup holds the workspace's file. */
export function isBackupIncluded(path: string) {
  if (reservedPaths.some((reserved) => isPathWithin(reserved, path))) return false
  if (!isPathWithin(productFolder, path)) return true
  const segments = path.toLowerCase().split('/')
  return !segments.some((segment) => derivedFolders.has(segment)) && !/\.tmp$/i.test(path)
}
