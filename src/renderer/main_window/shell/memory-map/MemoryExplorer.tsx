/*
 * Lays out the page around the memory map: a toolbar, the stage with its legend and footer, and a
 * list of documents. The hook useMemoryExplorer takes the props and returns state and handlers in
 * one object, which is spread into toolbar, legend and footer so that they work on the same view.
 * Where canDraw is false, a notice stands in for the stage, the footer is left out, and the list
 * appears whatever view.showList says.
 */
import type { MemoryFolders } from '../../../../shared/memory/classifyMemoryDocument.ts'
import type { MemoryCollection, MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { Notice } from '../elements/Notice.tsx'
import { EmptyMap } from './EmptyMap.tsx'
import { MapFooter } from './MapFooter.tsx'
import { MapLegend } from './MapLegend.tsx'
import { MapList } from './MapList.tsx'
import { MapToolbar } from './MapToolbar.tsx'
import styles from './MemoryExplorer.module.css'
import { useMemoryExplorer } from './useMemoryExplorer.ts'

/** What the user has set on the map's page; kept while the window is open. */
export interface ExplorerViewState {
  query: string
  /** `all`, the id of a collection, or `unclassified`. */
  collectionId: string
  showList: boolean
  /**
   * Written by the list's onScroll and handed back to it as firstScrollTop, so the place outlives
   * the list while that is hidden.
   */
  listScrollTop: number
  focusNeighborhood: boolean
}

export interface MemoryExplorerProps {
  documents: MemorySummary[]
  collections: MemoryCollection[]
  folders: MemoryFolders
  selectedId: string | null
  workspaceId: string
  initialViewState?: ExplorerViewState | undefined
  onViewStateChange: (view: ExplorerViewState) => void
  onImport: () => void
  onSelect: (documentId: string) => void
}

/** The memory as a map to look around in. Has the size of the element around it. */
export function MemoryExplorer(props: MemoryExplorerProps) {
  // The list is keyed by explorer.filter: another filter mounts a new list instead of updating the
  // old one.
  const explorer = useMemoryExplorer(props)
  // These documents come from the hook, not straight from the props. When they are empty while
  // props.documents is not, EmptyMap learns through hasDocuments that there are memories which the
  // current view leaves out.
  const { stage, canDraw, view, documents, projection, isSparse } = explorer
  return (
    <section
      aria-label="Visual Memory Explorer"
      className={styles.explorer}
      data-sparse={isSparse}
      data-fills-stage
    >
      <MapToolbar {...explorer} hasSelection={props.selectedId !== null} />
      {canDraw ? (
        <div className={styles.map}>
          <div
            ref={stage}
            role="application"
            aria-label="Memory map"
            // biome-ignore lint/a11y/noNoninteractiveTabindex: its arrow keys move the map.
            tabIndex={0}
            className={styles.stage}
          />
          <MapLegend {...explorer} />
          {documents.length === 0 && (
            <EmptyMap
              hasDocuments={props.documents.length > 0}
              onImport={props.onImport}
              onClearFilters={() => explorer.changeFilter({ query: '', collectionId: 'all' })}
            />
          )}
        </div>
      ) : (
        <div className={styles.failure}>
          <Notice tone="warning" title="The map can’t be drawn here">
            All your memories are in the list.
          </Notice>
        </div>
      )}
      {canDraw && <MapFooter {...explorer} />}
      {(view.showList || !canDraw) && (
        <MapList
          key={explorer.filter}
          documents={documents}
          projection={projection}
          selectedId={props.selectedId}
          isAlone={!canDraw}
          firstScrollTop={view.listScrollTop}
          onScroll={(listScrollTop) => explorer.change({ listScrollTop })}
          onSelect={props.onSelect}
        />
      )}
    </section>
  )
}
