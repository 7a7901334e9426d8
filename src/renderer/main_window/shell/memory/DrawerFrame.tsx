import { X } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'
import type { MemoryDocument, MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { IconButton } from '../elements/IconButton.tsx'
import { useAppStore } from '../root/AppStore.ts'
import styles from './DrawerFrame.module.css'
import { KindIcon } from './KindIcon.tsx'
import { memoryKindLabel } from './memoryKinds.ts'

interface Props {
  document: MemoryDocument | MemorySummary
  children: ReactNode
  /** Something in it has the focus for itself. */
  isEditing?: boolean
  /** What stays in sight below the text. */
  footer?: ReactNode
  onKeyDown?: (event: KeyboardEvent) => void
}

/** The drawer's head, and the room in which a document scrolls. */
export function DrawerFrame({ document, children, isEditing = false, footer, onKeyDown }: Props) {
  const { kind, title, path } = document
  const page = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!isEditing) page.current?.focus()
  }, [isEditing])
  return (
    <aside aria-label={title} className={styles.frame} onKeyDown={onKeyDown}>
      <header className={styles.head}>
        <div>
          <p className={`eyebrow ${styles.kind}`}>
            <KindIcon kind={kind} size={14} />
            {memoryKindLabel(kind)}
          </p>
          <h2>{title}</h2>
          <p className={styles.path}>{path}</p>
        </div>
        <IconButton
          label="Close detail"
          icon={<X size={18} />}
          onClick={() => useAppStore.getState().select(null)}
        />
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the text scrolls by keyboard from the start. */}
      <div ref={page} className={styles.page} tabIndex={0}>
        {children}
      </div>
      {footer}
    </aside>
  )
}
