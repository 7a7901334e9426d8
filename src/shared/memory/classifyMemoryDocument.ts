import { compareTexts } from '../compareTexts.ts'
import type { WorkspaceManifest } from '../records/workspaceManifest.ts'
import { isInsideFolder, normalizeFolderPath } from './folderPaths.ts'
import {
  type CollectionColor,
  type Frontmatter,
  type MemoryCollection,
  type MemoryKind,
  memoryKindSchema,
} from './memoryDocument.ts'

export type MemoryFolders = WorkspaceManifest['folders']

export const memoryKindTraits: Record<
  MemoryKind,
  { color: CollectionColor; label: string; folderKey: keyof MemoryFolders }
> = {
  instruction: { color: 'gold', label: 'Instructions', folderKey: 'instructions' },
  person: { color: 'teal', label: 'People', folderKey: 'people' },
  project: { color: 'ember', label: 'Projects', folderKey: 'projects' },
  meeting: { color: 'blue', label: 'Meetings', folderKey: 'meetings' },
  journal: { color: 'violet', label: 'Journal', folderKey: 'journal' },
  note: { color: 'sage', label: 'Notes', folderKey: 'notes' },
}

/** The primary collection of a document that belongs to none. No collection may have this id. */
export const unclassifiedCollectionId = 'unclassified'

export interface MemoryClassification {
  kind: MemoryKind
  collectionIds: string[]
  primaryCollectionId: string
  /** Which rule decided the kind. */
  source: 'frontmatter' | 'collection-path' | 'legacy-path' | 'fallback'
}

/** What kind of document this is and in which collections the user finds it. */
export function classifyMemoryDocument(
  { path, frontmatter }: { path: string; frontmatter: Frontmatter },
  collections: MemoryCollection[],
  folders?: MemoryFolders,
): MemoryClassification {
  const { ordered, containing, classified } = placeOf(path, collections)
  const names = textList(frontmatter.collections ?? frontmatter.collection).map(normalName)
  const tags = textList(frontmatter.tags).map(normalTag)
  const isNamed = ({ id, label }: MemoryCollection) =>
    names.includes(id.toLowerCase()) || names.includes(label.toLowerCase())
  const isTagged = (collection: MemoryCollection) =>
    collection.tags.some((tag) => tags.includes(tag.toLowerCase()))
  const named = names.length ? ordered.filter(isNamed) : []
  const tagged = tags.length ? ordered.filter(isTagged) : []
  const declared = declaredKind(frontmatter)
  const followsPlace = containing.length > 0 && named.length + tagged.length === 0
  const known = followsPlace && classified.get(declared)
  if (known) return known

  const { kind, source } = decideKind()
  const ofKind =
    source === 'fallback' ? [] : ordered.filter(({ matchKinds }) => matchKinds.includes(kind))
  const members = [...named, ...tagged, ...containing, ...ofKind]
  const collectionIds = [...new Set(members.map(({ id }) => id))]
  const primaryCollectionId = collectionIds[0] ?? unclassifiedCollectionId
  const classification = { kind, collectionIds, primaryCollectionId, source }
  if (followsPlace) classified.set(declared, classification)
  return classification

  function decideKind(): Pick<MemoryClassification, 'kind' | 'source'> {
    const stated = declared ?? (named[0] ?? tagged[0])?.semanticRole
    if (stated) return { kind: stated, source: 'frontmatter' }
    if (containing[0]) return { kind: containing[0].semanticRole, source: 'collection-path' }
    const legacy =
      normalizeFolderPath(path).toLowerCase() === 'claude.md'
        ? 'instruction'
        : folders && kindOfFolder(folders, path)
    return legacy ? { kind: legacy, source: 'legacy-path' } : { kind: 'note', source: 'fallback' }
  }
}

/** The kind alone. Also knows the folders and types of memories that were kept elsewhere before. */
export function memoryKindForPath(
  path: string,
  frontmatter: Frontmatter,
  collections?: MemoryCollection[],
  folders?: MemoryFolders,
): MemoryKind {
  if (collections) {
    const { kind, source } = classifyMemoryDocument({ path, frontmatter }, collections, folders)
    return source === 'fallback' ? (legacyKind(path, frontmatter) ?? 'note') : kind
  }
  const topFolder = firstSegment(path)
  return (
    legacyKind(path, frontmatter) ??
    declaredKind(frontmatter) ??
    memoryKindSchema.options.find(
      (kind) => memoryKindTraits[kind].label.toLowerCase() === topFolder,
    ) ??
    'note'
  )
}

const legacyTypes = new Map<string, MemoryKind>([
  ...['daily', 'daily-note', 'day'].map((type) => [type, 'journal'] as const),
  ...['reference', 'source', 'content', 'decision', 'commitment', 'plan', 'weekly', 'monthly'].map(
    (type) => [type, 'note'] as const,
  ),
  ...['quarterly', 'moc', 'status', 'summary', 'template'].map((type) => [type, 'note'] as const),
])

const legacyFolders = new Map<string, MemoryKind>([
  ['daily', 'journal'],
  ...['references', 'reference', 'content', 'weekly', 'archive'].map(
    (folder) => [folder, 'note'] as const,
  ),
])

function legacyKind(path: string, frontmatter: Frontmatter) {
  return legacyTypes.get(frontmatterType(frontmatter)) ?? legacyFolders.get(firstSegment(path))
}

/** The type that the front matter names, in the one form in which types are compared. */
export function frontmatterType({ type }: Frontmatter) {
  return typeof type === 'string' ? normalName(type) : ''
}

/** The six collections of a new workspace, one for each kind. */
export function defaultCollections(folders: MemoryFolders): MemoryCollection[] {
  return memoryKindSchema.options.map((kind, order) => {
    const { label, color, folderKey } = memoryKindTraits[kind]
    const paths = [normalizeFolderPath(folders[folderKey])]
    const base = { id: kind, label, color, semanticRole: kind, paths, matchKinds: [kind] }
    return { ...base, tags: [], order, system: true }
  })
}

/** Where a new document of this kind goes when nobody names a path. */
export function collectionFolderForKind(
  { collections, folders }: Pick<WorkspaceManifest, 'collections' | 'folders'>,
  kind: MemoryKind,
) {
  const collection = [...collections]
    .sort((a, b) => a.order - b.order)
    .find(({ semanticRole, paths }) => semanticRole === kind && paths.length > 0)
  return collection?.paths[0] ?? folders[memoryKindTraits[kind].folderKey]
}

/** The texts of a front-matter field that holds one text or a list. */
export function textList(value: unknown) {
  const values = Array.isArray(value) ? value : [value]
  return values.filter((item) => typeof item === 'string')
}

export function normalTag(tag: string) {
  return normalName(tag.startsWith('#') ? tag.slice(1) : tag)
}

function normalName(name: string) {
  return name.trim().toLowerCase()
}

function declaredKind({ type }: Frontmatter) {
  return memoryKindSchema.options.find((kind) => kind === type)
}

function kindOfFolder(folders: MemoryFolders, path: string) {
  return memoryKindSchema.options.find((kind) =>
    isInsideFolder(folders[memoryKindTraits[kind].folderKey], path),
  )
}

/** What follows from the collections and a folder alone, for thousands of documents share it. */
interface Place {
  ordered: MemoryCollection[]
  containing: MemoryCollection[]
  /** By their declared kind, the documents that name no collection. */
  classified: Map<MemoryKind | undefined, MemoryClassification>
}

const places = new WeakMap<MemoryCollection[], Map<string, Place>>()

function placeOf(path: string, collections: MemoryCollection[]) {
  const folder = path.slice(0, Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'), 0))
  const byFolder = places.get(collections) ?? new Map<string, Place>()
  const known = byFolder.get(folder)
  if (known) return known

  const ordered = inOrder(collections)
  const containing = ordered
    .filter(({ paths }) => paths.some((outer) => isInsideFolder(outer, folder)))
    .sort((a, b) => longestPath(b) - longestPath(a))
  const place: Place = { ordered, containing, classified: new Map() }
  places.set(collections, byFolder.set(folder, place))
  return place
}

function inOrder(collections: MemoryCollection[]) {
  return [...collections].sort((a, b) => a.order - b.order || compareTexts(a.id, b.id))
}

function longestPath({ paths }: MemoryCollection) {
  return Math.max(...paths.map((path) => normalizeFolderPath(path).length))
}

function firstSegment(path: string) {
  return path.replaceAll('\\', '/').split('/', 1)[0]!.toLowerCase()
}
