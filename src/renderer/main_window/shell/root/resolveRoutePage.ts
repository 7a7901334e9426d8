import { titleCaseSlug } from '../helpers/titleCaseSlug.ts'
import { collectionIdFromPath, LegacyRouteRedirects } from '../state/AppRoutes.ts'
import { pages } from './pages.tsx'

interface RoutePage {
  section: string
  title: string
  /** Memory pages stand under the memory's own navigation. */
  isMemory: boolean
}

/** What the shell calls the page of a path, and how it frames it. */
export function resolveRoutePage(
  path: string,
  collectionLabels: ReadonlyMap<string, string> = new Map(),
): RoutePage {
  const target = LegacyRouteRedirects[path] ?? path
  const collectionId = collectionIdFromPath(target)
  if (collectionId) {
    const title = collectionLabels.get(collectionId) ?? titleCaseSlug(collectionId)
    return { section: 'Memory', title, isMemory: true }
  }
  const unknown = { section: 'Tavrin', title: 'Today' }
  const { section, title } = pages.find((page) => page.path === target) ?? unknown
  return { section, title, isMemory: section === 'Memory' }
}
