/*
 * Counts the documents of the app store by collection and by saved view, and lists both as buttons
 * that lead to the matching page. MemoryOverviewPage does the counting and holds the navigation,
 * while OverviewView only draws what it is given and reports presses by id. The counts are worked
 * out again when the documents change, those of the collections also when the manifest does.
 */
import { ArrowRight } from 'lucide-react'
import { useMemo } from 'react'
import { useNavigate } from 'react-router'
import type { MemoryCollection } from '../../../../shared/memory/memoryDocument.ts'
import { PanelHeading } from '../elements/PanelHeading.tsx'
import { countEach } from '../helpers/countEach.ts'
import { AppRoutes, memoryCollectionPath } from '../state/AppRoutes.ts'
import { useAppStore } from '../state/AppStore.ts'
import { collectionsInOrder } from './collectionsInOrder.ts'
import { countByCollection } from './documentLists.ts'
import styles from './MemoryOverviewPage.module.css'
import { memoryKindRoleText } from './memoryKinds.ts'
import { SavedViewIcon } from './SavedViewIcon.tsx'
import { SavedMemoryViews, savedViewsOf } from './savedViews.ts'

/** What the memory holds, by collection and by saved view. */
export function MemoryOverviewPage() {
  const navigate = useNavigate()
  const documents = useAppStore((store) => store.documents)
  const manifest = useAppStore((store) => store.manifest)
  // The list comes from the manifest and not from the counts, so a collection without documents
  // still appears, with 0. Until there is a manifest the list is empty.
  const collections = useMemo(() => {
    const counts = manifest ? countByCollection(documents, manifest) : new Map<string, number>()
    return collectionsInOrder(manifest?.collections ?? []).map((collection) => ({
      collection,
      count: counts.get(collection.id) ?? 0,
    }))
  }, [documents, manifest])
  // One document adds one to each view that savedViewsOf gives for it: with two views it counts
  // twice, with none not at all. The counts therefore need not add up to the number of documents.
  const views = useMemo(() => {
    const counts = countEach(documents.flatMap((document) => savedViewsOf(document)))
    return SavedMemoryViews.map((view) => ({ ...view, count: counts.get(view.id) ?? 0 }))
  }, [documents])
  return (
    <OverviewView
      collections={collections}
      views={views}
      onOpenCollection={(id) => navigate(memoryCollectionPath(id))}
      onOpenView={(id) => navigate(`${AppRoutes.memoryBrowse}?view=${id}`)}
    />
  )
}

interface Props {
  collections: { collection: MemoryCollection; count: number }[]
  views: { id: string; label: string; description: string; count: number }[]
  onOpenCollection: (id: string) => void
  onOpenView: (id: string) => void
}

/**
 * 999 is shown as it is, while 1000 goes through the local format and reads 1,000 in American
 * English. A zero is marked in data-zero for the style sheet.
 */
function Count({ value }: { value: number }) {
  return (
    <span className={styles.count} data-zero={value === 0}>
      {/* Below a thousand nothing is grouped, and the first format of a process holds up its start. */}
      {value < 1000 ? value : value.toLocaleString()}
    </span>
  )
}

/**
 * The number before a collection is its own order plus one, padded to two digits, and not its
 * place in this list: order 0 shows as 01, order 11 as 12. A gap in the orders thus shows as a gap
 * in the numbers.
 */
function OverviewView({ collections, views, onOpenCollection, onOpenView }: Props) {
  return (
    <div className={styles.page} data-keeps-width>
      <section>
        <PanelHeading title="Memory collections" />
        <ul className={styles.collections}>
          {collections.map(({ collection: { id, label, color, order, semanticRole }, count }) => (
            <li key={id}>
              <button type="button" data-color={color} onClick={() => onOpenCollection(id)}>
                <span className={styles.position}>{String(order + 1).padStart(2, '0')}</span>
                <strong>{label}</strong>
                <Count value={count} />
                <span className={styles.role}>{memoryKindRoleText(semanticRole)}</span>
                <ArrowRight size={16} />
              </button>
            </li>
          ))}
        </ul>
      </section>
      <section>
        <PanelHeading title="Saved views" />
        <ul className={styles.views}>
          {views.map(({ id, label, description, count }) => (
            <li key={id}>
              <button type="button" onClick={() => onOpenView(id)}>
                <SavedViewIcon viewId={id} />
                <span className={styles.view}>
                  <strong>{label}</strong>
                  <span>{description}</span>
                </span>
                <Count value={count} />
                <ArrowRight size={16} />
              </button>
            </li>
          ))}
        </ul>
      </section>
    </div>
  )
}
