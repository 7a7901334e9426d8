/*
 * Shows the documents of the collection named in the route, with a title filter and a dialog for
 * adding one. MemoryCollectionPage resolves the id against the workspace manifest and draws an
 * empty state if that fails. Collection then holds the filter and the open state of the dialog,
 * and narrows the store's documents in two steps. CollectionView draws the result beside a panel
 * that describes the collection's role, and StatusOrDate supplies the fact at the end of each row.
 */
import { Plus } from 'lucide-react'
import { useDeferredValue, useMemo, useState } from 'react'
import { useParams } from 'react-router'
import type { MemoryCollection, MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import type { WorkspaceManifest } from '../../../../shared/records/workspaceManifest.ts'
import { Button } from '../elements/Button.tsx'
import { EmptyState } from '../elements/EmptyState.tsx'
import { FullPage } from '../elements/FullPage.tsx'
import { SearchField } from '../elements/SearchField.tsx'
import { VirtualList } from '../elements/VirtualList.tsx'
import { useAppStore } from '../state/AppStore.ts'
import { useTimeFormat } from '../state/useTimeFormat.ts'
import { DocumentRow, documentRowHeight } from './DocumentRow.tsx'
import { documentsOfCollection } from './documentLists.ts'
import { KindIcon } from './KindIcon.tsx'
import { MemoryCreateDialog } from './MemoryCreateDialog.tsx'
import styles from './MemoryListPage.module.css'
import { useSavedMemoryFilter } from './MemorySession.tsx'
import { memoryKindDescription, memoryKindLabel, memoryKindRoleText } from './memoryKinds.ts'
import { previewWithoutTitle } from './previewWithoutTitle.ts'

/** One collection: its documents, and a place to add to them. */
export function MemoryCollectionPage() {
  const { collectionId } = useParams()
  const manifest = useAppStore((store) => store.manifest)
  // Undefined both without a manifest and for an id that the manifest does not list; the two cases
  // share one message.
  const collection = manifest?.collections.find(({ id }) => id === collectionId)
  if (!manifest || !collection) {
    return (
      <EmptyState
        title="Collection not found"
        text="This collection may have been renamed or removed in Memory Organization settings."
      />
    )
  }
  // Split off so that the hooks in Collection can rely on a collection and a manifest that exist.
  return <Collection collection={collection} manifest={manifest} />
}

interface CollectionProps {
  collection: MemoryCollection
  manifest: WorkspaceManifest
}

function Collection({ collection, manifest }: CollectionProps) {
  const { id, semanticRole } = collection
  // The id is part of the key, so each collection keeps its own filter: an id of "people" is
  // stored under "collection:people".
  const [filter, setFilter] = useSavedMemoryFilter(`collection:${id}`)
  // Lowercased here once, since the titles are lowercased before they are compared.
  const text = useDeferredValue(filter).toLowerCase()
  // The dialog is mounted only while this is true, so each opening starts with empty fields.
  const [isCreating, setCreating] = useState(false)
  const documents = useAppStore((store) => store.documents)
  // Kept apart from the filtering below, so that typing does not sort out the membership of all
  // documents again.
  const members = useMemo(
    () => documentsOfCollection(documents, id, manifest),
    [documents, id, manifest],
  )
  // Matches any part of the title, without regard to case: "Ann" becomes "ann" and also finds
  // "Joanna". An empty filter keeps every member, because each string includes the empty one.
  const listed = useMemo(
    () => members.filter(({ title }) => title.toLowerCase().includes(text)),
    [members, text],
  )
  return (
    <>
      <CollectionView
        collection={collection}
        documents={listed}
        filter={filter}
        onFilter={setFilter}
        onCreate={() => setCreating(true)}
      />
      {isCreating && (
        <MemoryCreateDialog
          kind={semanticRole}
          onClose={() => setCreating(false)}
          onCreated={() => setCreating(false)}
        />
      )}
    </>
  )
}

interface ViewProps {
  collection: MemoryCollection
  /**
   * The members left after the filter, so the count in the summary falls while the user filters.
   */
  documents: MemorySummary[]
  /**
   * Also picks the text of the empty state: with a filter the user is told to try another, without
   * one that the collection has yet to fill.
   */
  filter: string
  onFilter: (text: string) => void
  /**
   * Never called for a journal collection, which gets no button for it.
   */
  onCreate: () => void
}

/**
 * The panel about the collection stands outside the choice between list and empty state, so it
 * stays in sight when nothing matches. Its line of paths is left out when the collection has none.
 */
function CollectionView({ collection, documents, filter, onFilter, onCreate }: ViewProps) {
  const { label, color, semanticRole, paths } = collection
  return (
    <FullPage
      className={styles.page}
      title={
        <p className={styles.summary} role="status">
          <strong>{documents.length.toLocaleString()}</strong> {label} in this workspace
        </p>
      }
      controls={
        <>
          <SearchField
            label={`Filter ${label}`}
            placeholder={`Filter ${label.toLowerCase()}`}
            className={styles.filter}
            value={filter}
            onChange={onFilter}
          />
          {/* The journal writes itself, day by day. */}
          {semanticRole !== 'journal' && (
            <Button
              kind="primary"
              className={styles.tool}
              icon={<Plus size={16} aria-hidden />}
              title={`New ${memoryKindLabel(semanticRole)}`}
              onClick={onCreate}
            >
              <span>New {memoryKindLabel(semanticRole)}</span>
            </Button>
          )}
        </>
      }
    >
      <div className={styles.columns}>
        {documents.length === 0 ? (
          <EmptyState
            icon={<KindIcon kind={semanticRole} size={24} />}
            title={`No ${label.toLowerCase()} found`}
            text={
              filter
                ? 'Try a different filter.'
                : 'This region will fill as your working memory develops.'
            }
          />
        ) : (
          <VirtualList
            label={label}
            items={documents}
            rowHeight={documentRowHeight}
            getKey={({ path }) => path}
            renderRow={(document) => (
              <DocumentRow document={document} detail={previewWithoutTitle(document)}>
                <StatusOrDate document={document} />
              </DocumentRow>
            )}
          />
        )}
        <aside className={styles.region} data-color={color}>
          <p className="eyebrow">{label} region</p>
          <h2>{memoryKindRoleText(semanticRole)}</h2>
          <p>{memoryKindDescription(semanticRole)}</p>
          {paths.length > 0 && <p className={styles.paths}>{paths.join(' · ')}</p>}
          <div className={styles.glyph} aria-hidden>
            <KindIcon kind={semanticRole} size={96} />
          </div>
        </aside>
      </div>
    </FullPage>
  )
}

/**
 * Prefers the status written in the document's frontmatter, and falls back to the day of its last
 * change.
 */
function StatusOrDate({ document: { frontmatter, updatedAt } }: { document: MemorySummary }) {
  // Called before the early return, because React needs the same hooks in the same order on every
  // render.
  const format = useTimeFormat()
  // Frontmatter can hold values of other types. A status of 3, for example, is passed over and the
  // date is shown.
  if (typeof frontmatter.status === 'string') return frontmatter.status
  return updatedAt ? format(updatedAt, 'day') : 'No recorded change'
}
