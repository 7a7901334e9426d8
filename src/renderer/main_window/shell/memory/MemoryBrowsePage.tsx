/*
 * Lists every memory document that passes the typed filter and the saved view named in the
 * address. MemoryBrowsePage gathers the state: documents from the store, the filter from the
 * memory session, the view from the query string. It narrows them with browseDocuments and hands
 * the result to BrowseView, which only draws and reports back through callbacks. Clearing the view
 * is a navigation to the plain browse route, so the address stays the one place that holds it.
 */
import { Waypoints, X } from 'lucide-react'
import { useDeferredValue, useMemo } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { Button } from '../elements/Button.tsx'
import { EmptyState } from '../elements/EmptyState.tsx'
import { FullPage } from '../elements/FullPage.tsx'
import { SearchField } from '../elements/SearchField.tsx'
import { VirtualList } from '../elements/VirtualList.tsx'
import { AppRoutes } from '../state/AppRoutes.ts'
import { useAppStore } from '../state/AppStore.ts'
import { DocumentRow, documentRowHeight } from './DocumentRow.tsx'
import { browseDocuments } from './documentLists.ts'
import styles from './MemoryListPage.module.css'
import { useSavedMemoryFilter } from './MemorySession.tsx'
import { memoryKindPluralLabel } from './memoryKinds.ts'
import { savedViewLabel } from './savedViews.ts'

/** The whole memory as one list. */
export function MemoryBrowsePage() {
  const navigate = useNavigate()
  const [parameters] = useSearchParams()
  // Null only when the address has no view parameter at all; "?view=" gives an empty string, which
  // is passed on as a view id.
  const viewId = parameters.get('view')
  // Kept under its own key, apart from the "collection:" keys that the collection pages use.
  const [filter, setFilter] = useSavedMemoryFilter('browse')
  // The field follows the typing at once, and the list as soon as it can.
  const text = useDeferredValue(filter)
  const documents = useAppStore((store) => store.documents)
  // While a key press is being drawn, text still has its previous value, so the memo returns the
  // old list and the field stays quick. React then renders again with the new text, and only that
  // pass filters the documents.
  const listed = useMemo(() => browseDocuments(documents, text, viewId), [documents, text, viewId])
  return (
    <BrowseView
      documents={listed}
      filter={filter}
      onFilter={setFilter}
      viewLabel={viewId === null ? null : savedViewLabel(viewId)}
      onClearView={() => navigate(AppRoutes.memoryBrowse)}
      onShowMap={() => navigate(AppRoutes.memoryExplorer)}
    />
  )
}

interface Props {
  /**
   * Already narrowed by filter and view; its length is the count in the summary.
   */
  documents: MemorySummary[]
  /**
   * The text as typed, which can be a moment ahead of the documents shown.
   */
  filter: string
  onFilter: (text: string) => void
  /**
   * Null means that no saved view is active: the clear button is then left out, and without a
   * filter the summary speaks of the whole workspace.
   */
  viewLabel: string | null
  onClearView: () => void
  onShowMap: () => void
}

/**
 * Holds no state of its own. Rows are keyed by path, and each row shows that path as its detail
 * and the plural label of its kind as its fact, unless a draft pill takes that place.
 */
function BrowseView({ documents, filter, onFilter, viewLabel, onClearView, onShowMap }: Props) {
  return (
    <FullPage
      className={styles.page}
      title={
        <p className={styles.summary} role="status">
          <strong>{documents.length.toLocaleString()}</strong>{' '}
          {filter || viewLabel !== null ? 'matching memories' : 'memories in this workspace'}
        </p>
      }
      controls={
        <>
          <SearchField
            label="Filter all memory"
            placeholder="Filter titles and paths"
            className={styles.filter}
            value={filter}
            onChange={onFilter}
          />
          {viewLabel !== null && (
            <Button
              className={styles.tool}
              icon={<X size={16} aria-hidden />}
              title={`Clear ${viewLabel} view`}
              onClick={onClearView}
            >
              <span>Clear {viewLabel} view</span>
            </Button>
          )}
          <Button
            className={styles.tool}
            icon={<Waypoints size={16} aria-hidden />}
            title="View relationships"
            onClick={onShowMap}
          >
            <span>View relationships</span>
          </Button>
        </>
      }
    >
      {documents.length === 0 ? (
        <EmptyState
          title="No matching memory"
          text="Try a different title, folder, or collection name."
        />
      ) : (
        <div className={styles.columns}>
          <VirtualList
            label="Memories"
            items={documents}
            rowHeight={documentRowHeight}
            getKey={({ path }) => path}
            renderRow={(document) => (
              <DocumentRow document={document} detail={document.path}>
                {memoryKindPluralLabel(document.kind)}
              </DocumentRow>
            )}
          />
        </div>
      )}
    </FullPage>
  )
}
