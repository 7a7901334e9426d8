/*
 * Lists the documents that have a date of change and hands the id of a pressed one to
 * onSelectDocument. While useAllDocuments has no list to give, UnreadMemory stands in. The sorted
 * order is remembered for each documents array, so drawing the panel again from the same array
 * needs no second sort.
 */
import { History } from 'lucide-react'
import { memoryKindTraits } from '../../../../shared/memory/classifyMemoryDocument.ts'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { VirtualList } from '../../shell/elements/VirtualList.tsx'
import { memoryKindLabel } from '../../shell/memory/memoryKinds.ts'
import { UnreadMemory } from '../../shell/memory/UnreadMemory.tsx'
import { useAllDocuments } from '../../shell/state/useAllDocuments.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import styles from './RecentChangesPanel.module.css'

interface Props {
  onSelectDocument: (documentId: string) => void
}

/** All documents, those changed last first. */
export function RecentChangesPanel({ onSelectDocument }: Props) {
  const format = useTimeFormat()
  const documents = useAllDocuments()
  if (!documents) return <UnreadMemory />
  const changed = lastChangedFirst(documents)
  // Also reached when there are documents but none has an updatedAt.
  if (changed.length === 0) return <EmptyPanel icon={History}>No recent changes</EmptyPanel>
  return (
    <VirtualList
      items={changed}
      rowHeight={48}
      getKey={({ id }) => id}
      label="Recent changes"
      className={styles.changes}
      renderRow={({ id, kind, title, updatedAt = '' }) => (
        <button type="button" onClick={() => onSelectDocument(id)}>
          <span className={styles.dot} data-color={memoryKindTraits[kind].color} />
          <strong dir="auto">{title}</strong>
          <small>
            {memoryKindLabel(kind)} · {format(updatedAt, 'day')}
          </small>
        </button>
      )}
    />
  )
}

/** There may be 10,000 of them, in the same order each time that the overview is opened. */
const orders = new WeakMap<readonly MemorySummary[], readonly MemorySummary[]>()

/**
 * The array's identity is the key: a new array is sorted afresh, while one changed in place would
 * keep its old order. As the keys are weak, an order can go when its array does.
 */
function lastChangedFirst(documents: readonly MemorySummary[]) {
  const known = orders.get(documents)
  if (known) return known
  // Each date is parsed once here, not at every comparison. One that can't be parsed gives NaN,
  // which would upset the sort, so it counts as 0, the start of 1970, and lands behind present
  // dates.
  const order = documents
    .filter(({ updatedAt }) => updatedAt)
    .map((document) => ({ document, time: Date.parse(document.updatedAt!) || 0 }))
    .sort((a, b) => b.time - a.time)
    .map(({ document }) => document)
  orders.set(documents, order)
  return order
}
