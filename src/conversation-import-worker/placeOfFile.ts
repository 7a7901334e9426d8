import { lstat, realpath } from 'node:fs/promises'
import { isPathInside } from '../shared/node/storage/isPathInside.ts'

/** Where a file of a source is now. A link could lead anywhere, so it counts as gone. */
export async function placeOfFile(root: string, path: string) {
  try {
    if (!(await lstat(path)).isFile()) return 'gone'
    const [realRoot, realPath] = await Promise.all([realpath(root), realpath(path)])
    return isPathInside(realRoot, realPath) ? 'inside' : 'outside'
  } catch {
    return 'gone'
  }
}
