/*
 * Holds the fixed paths and choices of the window, and turns the id of a collection into a path
 * and back. The two functions share one prefix and must stay each other's inverse. Kinds and
 * colours are taken from the shared schemas, so a value added there appears here too.
 */
import {
  collectionColorSchema,
  memoryKindSchema,
} from '../../../../shared/memory/memoryDocument.ts'

/**
 * `as const` keeps each path as a literal type instead of a plain string.
 */
export const AppRoutes = {
  setup: '/setup',
  today: '/today',
  timeReturned: '/today/time-returned',
  conversations: '/conversations',
  conversationImport: '/conversations/import',
  work: '/work',
  memory: '/memory',
  memoryOverview: '/memory/overview',
  memoryPriorities: '/memory/priorities',
  memoryImport: '/memory/import',
  memoryExplorer: '/memory/explorer',
  memoryBrowse: '/memory/browse',
  memoryHealth: '/memory/health',
  activity: '/activity',
  settings: '/settings',
} as const

/** Lists over the whole memory; `savedViewsOf` says which of them hold a document. */
export const SavedMemoryViews = [
  {
    id: 'commitments',
    label: 'Open commitments',
    description: 'Promises, follow-ups, and obligations with an active owner.',
  },
  {
    id: 'relationship-freshness',
    label: 'Relationship freshness',
    description: 'People missing a recent touchpoint or freshness marker.',
  },
  {
    id: 'decisions',
    label: 'Decision record',
    description: 'Settled choices and canonical owners of decision evidence.',
  },
  {
    id: 'references',
    label: 'References and sources',
    description: 'Durable source material kept separate from live work.',
  },
  {
    id: 'planning',
    label: 'Planning periods',
    description: 'Weekly, monthly, quarterly, and recurring planning records.',
  },
  {
    id: 'archive',
    label: 'Archive',
    description: 'Inactive canonical records, distinct from recoverable trash.',
  },
] as const

/** In the order in which the window shows them. */
export const StandardMemoryKinds = memoryKindSchema.options
export const CollectionColors = collectionColorSchema.options

/**
 * The closing slash belongs to it: without one, a path such as `/memory/collections` would match
 * as well.
 */
const collectionPrefix = '/memory/collection/'

export function memoryCollectionPath(collectionId: string) {
  // Encoding keeps the id within one segment: `a/b` becomes `/memory/collection/a%2Fb` and is read
  // back as `a/b`.
  return collectionPrefix + encodeURIComponent(collectionId)
}

/** The collection that a path shows, if it shows one. */
export function collectionIdFromPath(path: string) {
  if (!path.startsWith(collectionPrefix)) return null
  // Anything after a further slash is dropped, so `x/y` gives `x`. An empty segment counts as no
  // collection.
  const segment = path.slice(collectionPrefix.length).split('/')[0]
  if (!segment) return null
  try {
    return decodeURIComponent(segment)
  } catch {
    // A stray percent sign, as in `50%`, makes decoding throw; the segment is then used as it
    // stands.
    return segment
  }
}
