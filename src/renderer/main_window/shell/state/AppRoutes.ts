/*
 * Holds the addresses of the app's pages, and builds and reads those that carry data. Collection
 * ids are encoded into a path by one function and decoded by another, which share a prefix.
 */
import type { SetupHandoff } from '../../../../shared/records/setupJourney.ts'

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

/** Opens the day that the set-up has prepared, which Today then confirms. */
export function setupHandoffUrl({
  token,
  revision,
  localDate,
}: Pick<SetupHandoff, 'token' | 'revision' | 'localDate'>) {
  // `URLSearchParams` escapes the values, so they can be passed as they are.
  const query = new URLSearchParams({
    view: 'overview',
    setupHandoff: token,
    setupRevision: revision,
    setupDate: localDate,
  })
  return `${AppRoutes.today}?${query}`
}

const collectionPrefix = '/memory/collection/'

/**
 * Encoding keeps a slash within the id from splitting the path: `a/b` becomes `a%2Fb`, which
 * `collectionIdFromPath` turns back.
 */
export function memoryCollectionPath(collectionId: string) {
  return collectionPrefix + encodeURIComponent(collectionId)
}

/** The collection that a path shows, if it shows one. */
export function collectionIdFromPath(path: string) {
  if (!path.startsWith(collectionPrefix)) return null
  // Only the first segment after the prefix counts, so `/memory/collection/note/x` gives `note`.
  // The bare prefix gives an empty segment and thus null.
  const segment = path.slice(collectionPrefix.length).split('/')[0]
  if (!segment) return null
  try {
    return decodeURIComponent(segment)
  } catch {
    // `decodeURIComponent` throws on a malformed escape such as a lone `%`; the segment is then
    // used as it stands.
    return segment
  }
}

/** Paths of earlier versions, which remembered places may still hold. */
export const LegacyRouteRedirects: Record<string, string> = {
  '/': AppRoutes.today,
  '/people': memoryCollectionPath('person'),
  '/projects': memoryCollectionPath('project'),
  '/meetings': memoryCollectionPath('meeting'),
  '/journal': memoryCollectionPath('journal'),
  '/notes': memoryCollectionPath('note'),
  '/explorer': AppRoutes.memoryExplorer,
}
