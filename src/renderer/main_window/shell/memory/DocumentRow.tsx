import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { StatusPill } from '../elements/StatusPill.tsx'
import { useAppStore } from '../state/AppStore.ts'
import styles from './DocumentRow.module.css'
import { KindIcon } from './KindIcon.tsx'
import { useHasMemoryDraft } from './memoryDrafts.ts'

interface Props {
  document: MemorySummary
  detail: string
  children: ReactNode
}

export const documentRowHeight = 60

/** One document of a list. Choosing it opens it beside the list. */
export function DocumentRow({ document: { id, kind, title }, detail, children }: Props) {
  const isSelected = useAppStore(({ selectedId }) => selectedId === id)
  const hasDraft = useHasMemoryDraft(id)
  return (
    <button
      type="button"
      className={styles.row}
      aria-current={isSelected || undefined}
      onClick={() => useAppStore.getState().select(id)}
    >
      <span className={styles.icon}>
        <KindIcon kind={kind} />
      </span>
      <span className={styles.text}>
        <strong>{title}</strong>
        <span>{detail}</span>
      </span>
      {hasDraft && <StatusPill tone="accent">Unsaved draft</StatusPill>}
      <span className={styles.side}>{children}</span>
      <ChevronRight size={16} className={styles.arrow} />
    </button>
  )
}
