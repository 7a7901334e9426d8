import { AppRoutes, collectionIdFromPath, memoryCollectionPath } from './AppRoutes.ts'

interface RoutePage {
  section: string
  title: string
  /** Memory pages stand under the memory's own navigation. */
  isMemory: boolean
  /** The map fills the page, which then doesn't scroll. */
  isExplorer: boolean
}

const page = (section: string, title: string): RoutePage => ({
  section,
  title,
  isMemory: section === 'Memory',
  isExplorer: title === 'Explorer',
})

const RoutePageTable: Record<string, RoutePage> = {
  [AppRoutes.setup]: page('Setup', 'Set up Tavrin'),
  [AppRoutes.today]: page('Command Center', 'Today'),
  [AppRoutes.timeReturned]: page('Command Center', 'Time returned'),
  [AppRoutes.conversations]: page('Tavrin', 'Conversations'),
  [AppRoutes.conversationImport]: page('Tavrin', 'Import conversations'),
  [AppRoutes.work]: page('Operations', 'Work'),
  [AppRoutes.memory]: page('Memory', 'Explorer'),
  [AppRoutes.memoryOverview]: page('Memory', 'Overview'),
  [AppRoutes.memoryPriorities]: page('Memory', 'Priorities'),
  [AppRoutes.memoryImport]: page('Memory', 'Import'),
  [AppRoutes.memoryExplorer]: page('Memory', 'Explorer'),
  [AppRoutes.memoryBrowse]: page('Memory', 'Browse'),
  [AppRoutes.memoryHealth]: page('Memory', 'Health'),
  [AppRoutes.activity]: page('Operations', 'Activity'),
  [AppRoutes.settings]: page('Application', 'Settings'),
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

/** What the shell calls the page of a path, and how it frames it. */
export function resolveRoutePage(
  path: string,
  collectionLabels: ReadonlyMap<string, string> = new Map(),
): RoutePage {
  const known = RoutePageTable[path]
  if (known) return known
  const collectionId = collectionIdFromPath(path)
  if (collectionId) {
    const label = collectionLabels.get(collectionId) ?? titleCaseSlug(collectionId)
    return { section: 'Memory', title: label, isMemory: true, isExplorer: false }
  }
  const redirected = LegacyRouteRedirects[path]
  return redirected ? resolveRoutePage(redirected, collectionLabels) : page('Tavrin', 'Today')
}

export function titleCaseSlug(text: string) {
  return text.replace(/[-_]+/g, ' ').replace(/(^|\s)\p{L}/gu, (start) => start.toUpperCase())
}
