import { asMap } from '../asMap.ts'
import { textList } from './classifyMemoryDocument.ts'
import type { MemoryDocument } from './memoryDocument.ts'

/** What a link can find: whole documents, or the summaries of a list. */
type Linkable = Pick<MemoryDocument, 'id' | 'path' | 'title' | 'frontmatter'>

/** Everything by which a link can find a document. */
interface MemoryLinkKeys<D extends Linkable = MemoryDocument> {
  document: D
  id: string
  canonicalPath: string
  canonicalBasename: string
  /** The path in the folder from which the document was imported. */
  originalPath?: string
  originalBasename?: string
  importBatchId?: string
  titles: string[]
}

export interface LinkResolver<D extends Linkable = MemoryDocument> {
  /** The one document that the link means, if there is one. */
  resolve(target: string, linkingDocument?: Linkable): D | undefined
  /** All documents that a link could mean when it means none of them clearly. */
  candidates(target: string): D[]
}

type KeysOfIndex = (keys: MemoryLinkKeys<Linkable>) => (string | undefined)[]
type Index<D extends Linkable> = Map<string, MemoryLinkKeys<D>[]>

const byId: KeysOfIndex = (keys) => [keys.id]
const byCanonicalPath: KeysOfIndex = (keys) => [keys.canonicalPath]
const byImportPath: KeysOfIndex = (keys) => [keys.originalPath]
const byTitle: KeysOfIndex = (keys) => keys.titles
const byCanonicalBasename: KeysOfIndex = (keys) => [keys.canonicalBasename]
const byImportBasename: KeysOfIndex = (keys) => [keys.originalBasename]
const byCanonicalSuffix: KeysOfIndex = (keys) => pathTails(keys.canonicalPath)
const byImportSuffix: KeysOfIndex = (keys) => pathTails(keys.originalPath ?? '')

/** Each step is looser than the one before; the first that finds exactly one document decides. */
const steps: { index: KeysOfIndex; lookUp: 'id' | 'paths' | 'text' | 'name'; sameImport?: true }[] =
  [
    // So the system itself names related documents in the front matter.
    { index: byId, lookUp: 'id' },
    { index: byImportPath, lookUp: 'paths', sameImport: true },
    { index: byCanonicalPath, lookUp: 'paths' },
    { index: byImportPath, lookUp: 'paths' },
    { index: byTitle, lookUp: 'text' },
    { index: byImportBasename, lookUp: 'name', sameImport: true },
    { index: byCanonicalBasename, lookUp: 'name' },
    { index: byImportBasename, lookUp: 'name' },
    { index: byCanonicalSuffix, lookUp: 'paths' },
    { index: byImportSuffix, lookUp: 'paths' },
  ]

/** A resolver over these documents as they are now. A changed memory needs a new one. */
export function createLinkResolver<D extends Linkable>(documents: Iterable<D>): LinkResolver<D> {
  const snapshot = [...documents]
  let allKeys: MemoryLinkKeys<D>[] | undefined
  // Built when first asked for: a memory publishes a new resolver with every change, and most of
  // them answer few questions or none.
  const indexes = new Map<KeysOfIndex, Index<D>>()
  const indexOf = (keysOf: KeysOfIndex) => {
    allKeys ??= snapshot.map(documentLinkKeys)
    const index = indexes.get(keysOf) ?? buildIndex(allKeys, keysOf)
    indexes.set(keysOf, index)
    return index
  }

  const find = (target: string, linkingDocument?: Linkable) => {
    const text = normalizeLinkTarget(target)
    if (!text) return undefined
    const { originalPath, importBatchId } = linkingDocument ? importOrigin(linkingDocument) : {}
    const paths = [
      text,
      linkingDocument && resolveRelativeLinkTarget(target, linkingDocument.path),
      originalPath && resolveRelativeLinkTarget(target, originalPath),
    ]
    const candidates = { id: [target.trim()], paths, text: [text], name: [basename(text)] }
    for (const { index, lookUp, sameImport } of steps) {
      if (sameImport && !importBatchId) continue
      const filed = candidates[lookUp].flatMap((key) => (key && indexOf(index).get(key)) || [])
      const found = sameImport
        ? filed.filter((keys) => keys.importBatchId === importBatchId)
        : filed
      const [first, ...others] = found.map(({ document }) => document)
      if (first && others.every(({ path }) => path === first.path)) return first
    }
    return undefined
  }

  // Most links mean the same wherever they stand, and popular documents are linked to everywhere.
  const answers = new Map<string, D | undefined>()
  return {
    resolve(target, linkingDocument) {
      const isImported = asMap(linkingDocument?.frontmatter.importProvenance) !== undefined
      if (isImported || target.trimStart().startsWith('.')) return find(target, linkingDocument)
      if (!answers.has(target)) answers.set(target, find(target))
      return answers.get(target)
    },

    candidates(target) {
      const text = normalizeLinkTarget(target)
      const filed = [
        ...(indexOf(byCanonicalSuffix).get(text) ?? []),
        ...(indexOf(byCanonicalBasename).get(basename(text)) ?? []),
        ...(indexOf(byTitle).get(text) ?? []),
      ]
      return [...new Set(filed.map(({ document }) => document))]
    },
  }
}

function buildIndex<D extends Linkable>(allKeys: MemoryLinkKeys<D>[], keysOf: KeysOfIndex) {
  const index: Index<D> = new Map()
  for (const keys of allKeys) {
    for (const key of new Set(keysOf(keys))) {
      const filed = index.get(key ?? '')
      if (filed) filed.push(keys)
      else if (key) index.set(key, [keys])
    }
  }
  return index
}

export function documentLinkKeys<D extends Linkable>(document: D): MemoryLinkKeys<D> {
  const { id, title, frontmatter } = document
  const canonicalPath = normalizeLinkTarget(document.path)
  const origin = importOrigin(document)
  const names = [title, ...textList(frontmatter.aliases), ...textList(frontmatter.alias)]
  return {
    document,
    id,
    canonicalPath,
    canonicalBasename: basename(canonicalPath),
    ...origin,
    ...(origin.originalPath && { originalBasename: basename(origin.originalPath) }),
    titles: [...new Set(names.map(normalizeLinkTarget))].filter(Boolean),
  }
}

/** No system has longer ones, and a text of megabytes would be filed once for each of its parts. */
const longestPath = 4096

function importOrigin({ frontmatter }: Linkable) {
  const { originalPath, batchId } = asMap(frontmatter.importProvenance) ?? {}
  const isPath = typeof originalPath === 'string' && originalPath.length <= longestPath
  const path = isPath && normalizeLinkTarget(originalPath)
  return {
    ...(path && { originalPath: path }),
    ...(typeof batchId === 'string' && batchId && { importBatchId: batchId }),
  }
}

/** The form in which targets, paths and titles are compared. */
export function normalizeLinkTarget(target: string) {
  let text = target.trim()
  if (text.startsWith('[[') && text.endsWith(']]')) text = text.slice(2, -2).split(/[|#]/, 1)[0]!
  return (
    text
      .replaceAll('\\', '/')
      .replace(/^\.\//, '')
      .replace(/\.md$/i, '')
      .replace(/\/{2,}/g, '/')
      .replace(/^\//, '')
      .toLowerCase()
      // Some systems store an accent in a file's name as a sign of its own.
      .normalize()
  )
}

/** The path that a target beginning with `./` or `../` means in a document at this path. */
export function resolveRelativeLinkTarget(target: string, path: string) {
  // Hardly any link is relative, and every missing one is asked.
  if (!/^\s*\.\.?[\\/]/.test(target)) return undefined
  const relative = target
    .trim()
    .replaceAll('\\', '/')
    .replace(/\.md$/i, '')
    .toLowerCase()
    .normalize()
  const segments = normalizeLinkTarget(path).split('/').slice(0, -1)
  for (const segment of relative.split('/')) {
    if (segment === '..') segments.pop()
    else if (segment && segment !== '.') segments.push(segment)
  }
  return segments.join('/')
}

function basename(path: string) {
  return path.slice(path.lastIndexOf('/') + 1)
}

/** `a/b/c`, `b/c` and `c`. */
function pathTails(path: string) {
  const segments = path.split('/')
  return segments.map((_, index) => segments.slice(index).join('/'))
}
