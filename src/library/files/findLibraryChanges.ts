/*
 * Compares the files on disk with the catalog and with the sizes and times remembered for them,
 * and answers which paths are gone and which need another look. It only reads, and leaves acting
 * on the answer to its caller.
 */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { inParallel } from '../../shared/inParallel.ts'
import { isIgnoredLibraryFile } from '../../shared/library/libraryFileNames.ts'
import type { LibraryCatalog } from '../catalog/LibraryCatalog.ts'
import type { FileState, LibraryFileStates } from './LibraryFileStates.ts'

interface Needs {
  catalog: Pick<LibraryCatalog, 'presentPaths'>
  states: LibraryFileStates
}

/** What other programs did to the library while nobody watched. */
export async function findLibraryChanges(root: string, { catalog, states }: Needs) {
  const { files, unread } = await listFiles(root)
  const listed = new Set(catalog.presentPaths())
  const known = states.all()
  // No content is read here. A file that lies there while the catalog has it as missing counts as
  // changed, whatever its size and time.
  const isUnchanged = (path: string, { size, mtimeMs }: FileState) => {
    const before = known.get(path)
    return listed.has(path) && before?.size === size && before.mtimeMs === mtimeMs
  }
  // Nobody knows what lies in a folder that can't be read, as when its drive is missing.
  const isGone = (path: string) =>
    !files.has(path) && !unread.some((folder) => !folder || path.startsWith(`${folder}/`))
  return {
    gone: [...listed].filter(isGone),
    changed: [...files].flatMap(([path, state]) => (isUnchanged(path, state) ? [] : [path])),
  }
}

async function listFiles(root: string) {
  const paths: string[] = []
  // The root stands here as an empty string and shields every path. The entry New shields
  // New/b.txt but not Newer/c.txt, because the slash is part of the comparison.
  const unread: string[] = []
  const visit = async (folder: string) => {
    // Each folder catches its own failure, so an unreadable subfolder doesn't make its parent
    // count as unread.
    try {
      const entries = await readdir(join(root, folder), { withFileTypes: true })
      for (const entry of entries) {
        const path = folder ? `${folder}/${entry.name}` : entry.name
        if (entry.isDirectory()) await visit(path)
        else if (!isIgnoredLibraryFile(path)) paths.push(path)
      }
    } catch {
      unread.push(folder)
    }
  }
  await visit('')
  const files = new Map<string, FileState>()
  await inParallel(paths, async (path) => {
    // Follows links, so a link to a folder, which the walk doesn't enter, is dropped here as not
    // being a file.
    const status = await stat(join(root, path)).catch(() => null)
    if (status?.isFile()) files.set(path, { size: status.size, mtimeMs: status.mtimeMs })
  })
  return { files, unread }
}
