import { History } from 'lucide-react'
import { useMemo } from 'react'
import { memoryKindTraits } from '../../../../shared/memory/classifyMemoryDocument.ts'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { VirtualList } from '../../shell/elements/VirtualList.tsx'
import { memoryKindLabel } from '../../shell/memory/memoryKinds.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import styles from './RecentChangesPanel.module.css'

interface Props {
  documents: readonly MemorySummary[]
  onSelectDocument: (documentId: string) => void
}

/** All documents, those changed last first. */
export function RecentChangesPanel({ documents, onSelectDocument }: Props) {
  const format = useTimeFormat()
  const changed = useMemo(() => lastChangedFirst(documents), [documents])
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

/** Each time is read once, for there may be 10,000 of them. */
function lastChangedFirst(documents: readonly MemorySummary[]) {
  return documents
    .filter(({ updatedAt }) => updatedAt)
    .map((document) => ({ document, time: Date.parse(document.updatedAt!) || 0 }))
    .sort((a, b) => b.time - a.time)
    .map(({ document }) => document)
}
