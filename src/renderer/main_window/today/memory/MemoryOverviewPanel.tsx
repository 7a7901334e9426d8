import { useMemo } from 'react'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { activeProjects } from './activeProjects.ts'
import styles from './MemoryOverviewPanel.module.css'

interface Props {
  documents: readonly MemorySummary[]
}

/** How much the memory holds, in four figures. */
export function MemoryOverviewPanel({ documents }: Props) {
  const counts = useMemo(() => {
    const ofKind = (kind: MemorySummary['kind']) =>
      documents.filter((document) => document.kind === kind).length
    return [
      ['Active projects', activeProjects(documents).length],
      ['People', ofKind('person')],
      ['Recent meetings', ofKind('meeting')],
      ['Memory links', documents.reduce((sum, { links }) => sum + links.length, 0)],
    ] as const
  }, [documents])
  return (
    <dl className={styles.counts}>
      {counts.map(([label, count]) => (
        <div key={label} data-zero={count === 0}>
          <dt>{label}</dt>
          <dd>{count.toLocaleString()}</dd>
        </div>
      ))}
    </dl>
  )
}
