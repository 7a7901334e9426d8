/*
 * Lists folders, creates them and checks typed names for a file dialog, and tells where such a
 * dialog can begin. Failures of the disk come back as sentences in `problem`, or as nothing found,
 * so the dialog always has something to show. Typed names pass through `problemOfName` before the
 * disk is touched, and `parentsOf` gives the trail of folders above the one shown.
 */
import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, parse, resolve } from 'node:path'
import type { FileQuestions, FolderEntry, Place } from '../page/pageTasks.ts'

/** Answers what a file dialog asks; the page itself never reads the disk. */
export const fileQuestions: FileQuestions = {
  async listFolder(path) {
    const parents = parentsOf(path)
    // The last of the parents is the folder itself. It is worked out before the disk is read, so a
    // folder that can't be opened still has its name and a way up.
    const place = { ...parents.at(-1)!, parents }
    try {
      const names = await readdir(path)
      const entries = await Promise.all(names.map((name) => readEntry(path, name)))
      return { ...place, entries: entries.filter((entry) => entry !== null).sort(foldersFirst) }
    } catch (error) {
      return { ...place, entries: [], problem: `“${place.name}” can't be opened: ${reason(error)}` }
    }
  },

  async createFolder({ folder, name }) {
    const problem = problemOfName(name)
    if (problem) return { problem }
    const path = join(folder, name.trim())
    try {
      // Not recursive, so a name that is taken fails with `EEXIST` instead of passing for a new
      // folder.
      await mkdir(path)
      return { path }
    } catch (error) {
      return { problem: `The folder can't be created: ${reason(error)}` }
    }
  },

  async findTarget({ folder, name }) {
    const path = join(folder, name.trim())
    const problem = problemOfName(name)
    if (problem) return { path, existing: null, problem }
    const found = await stat(path).catch(() => null)
    // Null means that nothing was found, which includes a failed `stat`. Whatever isn't a folder
    // counts as a file.
    return { path, existing: found && (found.isDirectory() ? 'folder' : 'file') }
  },
}

/** Where a file dialog begins and how the file is called. */
export async function splitPath(path: string | undefined, usualFolder: string) {
  // An absolute path stands for itself, a relative one lies in the usual folder, and none gives
  // that folder. With `/home/x`, `a.txt` becomes folder `/home/x` and name `a.txt`, unless it is a
  // folder itself.
  const whole = resolve(usualFolder, path ?? '')
  const isFolder = await stat(whole).then(
    (found) => found.isDirectory(),
    () => false,
  )
  return isFolder ? { folder: whole, name: '' } : { folder: dirname(whole), name: basename(whole) }
}

/** The folders in which people keep their things, as far as this computer has them. */
export async function usualPlaces(documents: string): Promise<Place[]> {
  const home = homedir()
  const places = [
    { name: 'Home', path: home },
    ...[join(home, 'Desktop'), documents, join(home, 'Downloads')].map(namePlace),
    ...(await volumes()),
    { name: 'Computer', path: parse(home).root },
  ]
  const exist = await Promise.all(places.map(({ path }) => stat(path).catch(() => null)))
  // `exist` has the order of `places`, so the index joins the two.
  return places.filter((_, index) => exist[index]?.isDirectory())
}

/** Disks that were plugged in. */
async function volumes() {
  const user = basename(homedir())
  const folders = ['/Volumes', `/media/${user}`, `/run/media/${user}`]
  const found = await Promise.all(
    folders.map(async (folder) => {
      // A system has only some of these folders, and a missing one counts as empty.
      const names = await readdir(folder).catch(() => [])
      return names.map((name) => namePlace(join(folder, name)))
    }),
  )
  return found.flat()
}

async function readEntry(folder: string, name: string): Promise<FolderEntry | null> {
  const path = join(folder, name)
  // A link into nowhere can't be chosen.
  const found = await stat(path).catch(() => null)
  return (
    found && {
      name,
      path,
      isFolder: found.isDirectory(),
      isHidden: name.startsWith('.'),
      size: found.size,
      changed: found.mtimeMs,
    }
  )
}

function foldersFirst(a: FolderEntry, b: FolderEntry) {
  if (a.isFolder !== b.isFolder) return a.isFolder ? -1 : 1
  return order.compare(a.name, b.name)
}

/**
 * Compares digits as numbers, so `film 2` comes before `film 10`.
 */
const order = new Intl.Collator(undefined, { numeric: true })

/** From the home folder, for a path within it, else from the top. */
function parentsOf(path: string): Place[] {
  // Ends the climb at home; elsewhere it ends where `dirname` returns its own input, at the root.
  // With home `/home/x`, `/home/x/a` gives Home, a, while `/media/d` gives Computer, media, d.
  if (path === homedir()) return [{ name: 'Home', path }]
  const parent = dirname(path)
  return parent === path ? [namePlace(path)] : [...parentsOf(parent), namePlace(path)]
}

function namePlace(path: string) {
  return { name: nameOf(path), path }
}

function nameOf(path: string) {
  // The root has no base name; a drive such as `C:\` is shown by its path.
  return basename(path) || (path === '/' ? 'Computer' : path)
}

function problemOfName(name: string) {
  if (name.trim() === '') return 'Type a name first.'
  // A separator or a name of one or two dots would let `join` lead out of the chosen folder. Three
  // dots are an ordinary name and pass.
  if (/[/\\\0]/.test(name) || /^\.{1,2}$/.test(name.trim())) {
    return 'A name can hold no slash.'
  }
  return undefined
}

function reason(error: unknown) {
  const { code, message } = error as NodeJS.ErrnoException
  if (code === 'ENOENT') return 'it is not there any more.'
  if (code === 'EACCES' || code === 'EPERM') return 'it is not yours to use.'
  if (code === 'EEXIST') return 'one of this name is already here.'
  return message
}
