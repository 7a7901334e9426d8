import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { compareTexts } from '../../../shared/compareTexts.ts'
import { entryKind } from './inspectItem.ts'

interface ListOptions {
  recursive: boolean
  maximumDepth: number
  limit: number
  /** What nobody is to see, nor what lies in it. */
  isHidden(path: string): boolean
}

type ListEntry = {
  path: string
  type: ReturnType<typeof entryKind>
  size: number
  modifiedAt: string
}

/** Each folder is followed by what lies in it. */
export async function listFolder(folder: string, options: ListOptions) {
  const entries: ListEntry[] = []
  let hasClosedFolder = false

  /** In a home folder there is always one that nobody may look into, and the rest is of use without it. */
  const namesIn = async (place: string) => {
    const names = await readdir(place).catch((failure) => {
      if (place === folder) throw failure
      hasClosedFolder = true
      return []
    })
    return names.sort(compareTexts)
  }

  /** Answers false when the limit ended the list. */
  const list = async (place: string, depth: number): Promise<boolean> => {
    for (const name of await namesIn(place)) {
      const path = join(place, name)
      if (options.isHidden(path)) continue
      if (entries.length === options.limit) return false
      const status = await lstat(path).catch(() => null)
      if (!status) continue
      const type = entryKind(status)
      entries.push({ path, type, size: status.size, modifiedAt: status.mtime.toISOString() })
      const isOpened = options.recursive && type === 'directory' && depth < options.maximumDepth
      if (isOpened && !(await list(path, depth + 1))) return false
    }
    return true
  }
  const isWhole = await list(folder, 1)
  return { entries, truncated: !isWhole || hasClosedFolder }
}
