import { fileNameOf } from './libraryFileTypes.ts'

/** With what the name of a copy begins that is still being written into the library. */
export const unfinishedCopyPrefix = '.tav-copy-'

const clutter = new Set(['.DS_Store', 'Thumbs.db', 'desktop.ini', '.gitkeep'])

/** What the system and other programs leave beside documents; nobody means to keep it. */
export function isClutter(path: string) {
  const name = fileNameOf(path)
  return clutter.has(name) || isOfficeLock(name)
}

/** Whether the library leaves this file of its folder alone. */
export function isIgnoredLibraryFile(path: string) {
  return isClutter(path) || fileNameOf(path).startsWith(unfinishedCopyPrefix)
}

/** Two paths with the same key are the same place, on some computer that shares the workspace. */
export function libraryPathKey(path: string) {
  return normalizeLibraryPath(path).normalize('NFC').toLocaleLowerCase('en-US')
}

export function normalizeLibraryPath(path: string) {
  return path.replaceAll('\\', '/').replace(/^\/+/, '')
}

/** Where a file lands whose own place is taken by another one. `importedAt` and `hash` are the import's. */
export function collisionPath(path: string, importedAt: string, hash: string) {
  const name = fileNameOf(path)
  const point = name.lastIndexOf('.')
  const end = point > 0 ? path.length - name.length + point : path.length
  const suffix = ` (imported ${importedAt.slice(0, 10)} ${hash.slice(0, 8)})`
  return path.slice(0, end) + suffix + path.slice(end)
}

/** Office programs put one beside each document that is open. */
function isOfficeLock(name: string) {
  return name.startsWith('~$') || /^\.~lock\..*#$/.test(name)
}
