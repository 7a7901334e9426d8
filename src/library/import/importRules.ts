import { readdir, realpath } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { extensionOf, fileNameOf } from '../../shared/library/libraryFileTypes.ts'
import { isPathInside } from '../../shared/node/storage/isPathInside.ts'

const skippedFolders = new Set([
  '.git',
  '.tav',
  '.claude',
  '.codex',
  '.cache',
  '.gradle',
  '.next',
  '.nuxt',
  '.parcel-cache',
  '.pytest_cache',
  '.terraform',
  '.venv',
  '__pycache__',
  'build',
  'coverage',
  'dist',
  'node_modules',
  'target',
])
const cloudPlaceholders = new Set(['.gdoc', '.gsheet', '.gslides', '.icloud'])
const memoryMarkers = new Set([
  'now.md',
  'instructions',
  'people',
  'projects',
  'meetings',
  'journal',
  'notes',
])
const secretWords = [
  'id_rsa',
  'id_ed25519',
  'credentials?',
  'secrets?',
  'private[-_]?key',
  'service[-_]?account',
  'api[-_]?key',
]
const secretName = new RegExp(`(?:^|[._-])(?:${secretWords.join('|')})(?:$|[._-])`, 'i')

/** What programs make anew at any time, and what is Tavrin's own. */
export function isSkippedFolder(name: string) {
  return skippedFolders.has(name.toLowerCase())
}

/** Its document lies in an online service. */
export function isCloudPlaceholder(path: string) {
  return cloudPlaceholders.has(extensionOf(path))
}

export function hasSecretName(path: string) {
  return secretName.test(fileNameOf(path))
}

/** The folders of an earlier memory: "." for the source itself, else one that lies in it. */
export async function detectMemoryRoots(source: string) {
  const entries = await readdir(source, { withFileTypes: true })
  const isVault = (name: string) => name.toLowerCase() === 'vault'
  if (isVault(basename(source)) && hasMemoryMarkers(entries.map(({ name }) => name))) return ['.']
  const vault = entries.find((entry) => entry.isDirectory() && isVault(entry.name))?.name
  const names = vault ? await readdir(join(source, vault)).catch(() => []) : []
  return vault && hasMemoryMarkers(names) ? [vault] : []
}

function hasMemoryMarkers(names: string[]) {
  return names.filter((name) => memoryMarkers.has(name.toLowerCase())).length >= 2
}

/** The memory folder that a path of the source belongs to, and the path below it. */
export function placeInMemoryRoot(roots: string[], path: string) {
  const root = roots.find(
    (root) => root === '.' || `${path}/`.toLowerCase().startsWith(`${root}/`.toLowerCase()),
  )
  if (root === undefined) return null
  return { root, path: root === '.' ? path : path.slice(root.length + 1) }
}

export function parseMemoryRoots(json: string): string[] {
  const roots: unknown = JSON.parse(json)
  if (Array.isArray(roots) && roots.every((root) => typeof root === 'string')) return roots
  throw new ProductError('validation-failed', 'Import inspection memory roots are invalid.')
}

export function assertInspectionId(id: string) {
  if (/^[a-z\d-]{8,200}$/i.test(id)) return
  throw new ProductError('validation-failed', 'Invalid import inspection ID.')
}

/** Else an import would bring in what it has just brought in. */
export async function assertSeparateFolders(source: string, workspace: string) {
  const real = await realpath(workspace)
  if (!isPathInside(source, real) && !isPathInside(real, source)) return
  const message = 'Import source and active workspace must be separate folders.'
  throw new ProductError('validation-failed', message)
}
