import { productFolder } from '../../shared/memory/workspaceLayout.ts'

/** The form in which paths below the memory root are kept. */
export function normalizeMemoryPath(path: string) {
  return path.replaceAll('\\', '/').replace(/^\/+/, '')
}

/** The form in which they are compared: a workspace may be synced to a system that ignores case. */
export function pathKey(path: string) {
  return normalizeMemoryPath(path).toLowerCase()
}

export function isMarkdownPath(path: string) {
  return /\.md$/i.test(path)
}

const ignoredNames = [productFolder, '.git', 'node_modules']

/** Files and folders that are no memory. */
export function isIgnoredName(name: string) {
  return (
    ignoredNames.includes(name) ||
    name.startsWith('.tav-adoption-backup-') ||
    // In a path it would stand for a folder, so the file could be found but never be read.
    name.includes('\\')
  )
}

export function isMemoryPath(path: string) {
  return isMarkdownPath(path) && !normalizeMemoryPath(path).split('/').some(isIgnoredName)
}
