import { isAbsolute, relative, sep } from 'node:path'

/** Whether a path is the folder or lies below it. Links must have been resolved before. */
export function isPathInside(folder: string, path: string) {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}
