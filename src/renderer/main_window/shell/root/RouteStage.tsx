import { TriangleAlert } from 'lucide-react'
import { lazy, Suspense } from 'react'
import { Navigate, Route, Routes, useLocation } from 'react-router'
import { EmptyState } from '../elements/EmptyState.tsx'
import { LoadingPanel } from '../elements/LoadingPanel.tsx'
import { MemoryBrowsePage } from '../memory/MemoryBrowsePage.tsx'
import { MemoryCollectionPage } from '../memory/MemoryCollectionPage.tsx'
import { MemoryExplorerLoader } from '../memory/MemoryExplorerLoader.tsx'
import { MemoryOverviewPage } from '../memory/MemoryOverviewPage.tsx'
import { MemoryRouteRedirect } from '../memory/MemoryRouteRedirect.tsx'
import { AppRoutes } from './AppRoutes.ts'
import { useAppStore } from './AppStore.ts'
import type { AppearanceControls } from './appearance.ts'
import { LaterPage, laterPages } from './LaterPage.tsx'
import { RenderBoundary } from './RenderBoundary.tsx'
import { LegacyRouteRedirects } from './resolveRoutePage.ts'

const SettingsPage = lazy(async () => {
  const { SettingsPage } = await import('../settings/SettingsPage.tsx')
  return { default: SettingsPage }
})

/** Where the window begins, until the day has a page of its own. */
const firstPage = <Navigate to={AppRoutes.memoryOverview} replace />

/** The page of the present path. A page that shows a workspace begins anew with another one. */
export function RouteStage(appearance: AppearanceControls) {
  const { pathname } = useLocation()
  const workspace = useAppStore((store) => store.manifest?.workspaceId)
  return (
    <RenderBoundary subject={pathname} fallback={(retry) => <FailedPage onRetry={retry} />}>
      <Suspense fallback={<LoadingPanel>Opening the page…</LoadingPanel>}>
        <Routes>
          <Route path={AppRoutes.memory} element={<MemoryRouteRedirect />} />
          <Route path={AppRoutes.memoryOverview} element={<MemoryOverviewPage />} />
          <Route path={AppRoutes.memoryBrowse} element={<MemoryBrowsePage key={workspace} />} />
          <Route path={AppRoutes.memoryExplorer} element={<MemoryExplorerLoader />} />
          <Route
            path="/memory/collection/:collectionId"
            element={<MemoryCollectionPage key={`${workspace} ${pathname}`} />}
          />
          <Route path={AppRoutes.settings} element={<SettingsPage {...appearance} />} />
          <Route path={AppRoutes.today} element={firstPage} />
          {Object.keys(laterPages).map((path) => (
            <Route key={path} path={path} element={<LaterPage path={path} />} />
          ))}
          {Object.entries(LegacyRouteRedirects).map(([path, target]) => (
            <Route key={path} path={path} element={<Navigate to={target} replace />} />
          ))}
          <Route path="*" element={firstPage} />
        </Routes>
      </Suspense>
    </RenderBoundary>
  )
}

function FailedPage({ onRetry }: { onRetry: () => void }) {
  return (
    <EmptyState
      icon={<TriangleAlert size={24} strokeWidth={1.5} />}
      title="This page could not be shown"
      text="Your memory is safe, and the other pages still work."
      actionLabel="Try again"
      onAction={onRetry}
    />
  )
}
