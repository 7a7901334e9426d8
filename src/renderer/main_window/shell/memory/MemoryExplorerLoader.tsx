/*
 * Shows the memory map for the open workspace, built from the documents, manifest and selection in
 * the app store. Where the user last was in the map comes from the memory session, and each change
 * of the view is saved back there. The drawing code loads on demand, and prepareExplorer can start
 * that load, and the reading of all documents, before the page is shown.
 */
import { useNavigate } from 'react-router'
import { defaultFolderNames } from '../../../../shared/memory/workspaceLayout.ts'
import { loadLate } from '../elements/loadLate.tsx'
import { AppRoutes } from '../state/AppRoutes.ts'
import { useAppStore } from '../state/AppStore.ts'
import { readAllDocuments } from '../state/useAllDocuments.ts'
import { useMemorySession } from './MemorySession.tsx'

// The map brings its own drawing code, which no other page needs.
const MemoryExplorer = loadLate(
  async () => (await import('../memory-map/MemoryExplorer.tsx')).MemoryExplorer,
  'Drawing memory map…',
)

/** Before the press that opens it. */
export function prepareExplorer() {
  readAllDocuments()
  void MemoryExplorer.load()
}

/**
 * One shared array, so that renders without a manifest don't hand the map a new collections prop
 * each time.
 */
const noCollections: never[] = []

/** The memory as a map, as the user left it. */
export function MemoryExplorerLoader() {
  const navigate = useNavigate()
  const session = useMemorySession()
  const documents = useAppStore((store) => store.documents)
  const manifest = useAppStore((store) => store.manifest)
  const selectedId = useAppStore((store) => store.selectedId)
  // Also the key of the map: another id mounts it anew, which makes it start from that workspace's
  // saved view.
  const workspaceId = manifest?.workspaceId ?? 'unregistered-workspace'
  return (
    <MemoryExplorer
      key={workspaceId}
      workspaceId={workspaceId}
      documents={documents}
      collections={manifest?.collections ?? noCollections}
      folders={manifest?.folders ?? defaultFolderNames}
      selectedId={selectedId}
      onSelect={useAppStore.getState().select}
      initialViewState={session.read().explorer}
      onViewStateChange={session.saveExplorer}
      onImport={() => navigate(AppRoutes.memoryImport)}
    />
  )
}
