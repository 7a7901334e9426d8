/*
 * Turns the present path into a page, with routes made from the `pages` table, one for
 * collections, one for each legacy path, and a catch-all that leads to the first page. A boundary
 * around them shows `FailedPage` when a page throws, and hands it the retry for its button.
 */
import { TriangleAlert } from 'lucide-react'
import { Route, Routes, useLocation } from 'react-router'
import { EmptyState } from '../elements/EmptyState.tsx'
import { Redirect } from '../elements/Redirect.tsx'
import { RenderBoundary } from '../elements/RenderBoundary.tsx'
import { MemoryCollectionPage } from '../memory/MemoryCollectionPage.tsx'
import { ofWholeMemory } from '../memory/ofWholeMemory.tsx'
import { LegacyRouteRedirects } from '../state/AppRoutes.ts'
import { useAppStore } from '../state/AppStore.ts'
import type { AppearanceControls } from '../state/appearance.ts'
import { FirstPage, pages } from './pages.tsx'

/**
 * Wrapped once, outside the component: wrapping it during a render would make a new component type
 * each time, and React would remount the page.
 */
const CollectionPage = ofWholeMemory(MemoryCollectionPage)

/** The page of the present path. */
export function RouteStage(appearance: AppearanceControls) {
  const { pathname } = useLocation()
  // Undefined until the store has a manifest. As part of the key below, a change of workspace
  // remounts the page even when the path stays the same.
  const workspace = useAppStore((store) => store.manifest?.workspaceId)
  return (
    <RenderBoundary subject={pathname} fallback={(retry) => <FailedPage onRetry={retry} />}>
      {/* What a page holds belongs to its workspace and its path. */}
      <Routes key={`${workspace} ${pathname}`}>
        {pages.map(({ path, Content }) => (
          <Route key={path} path={path} element={<Content {...appearance} />} />
        ))}
        <Route path="/memory/collection/:collectionId" element={<CollectionPage />} />
        {Object.entries(LegacyRouteRedirects).map(([path, target]) => (
          <Route key={path} path={path} element={<Redirect to={target} />} />
        ))}
        <Route path="*" element={<FirstPage />} />
      </Routes>
    </RenderBoundary>
  )
}

export function FailedPage({ onRetry }: { onRetry: () => void }) {
  return (
    <EmptyState
      icon={<TriangleAlert size={24} strokeWidth={1.5} />}
      Heading="h1"
      title="This page could not be shown"
      text="Your memory is safe, and the other pages still work."
      actionLabel="Try again"
      onAction={onRetry}
    />
  )
}
