import { ArrowLeft, X } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'
import { memoryKindTraits } from '../../../../shared/memory/classifyMemoryDocument.ts'
import type { MemoryDocument, MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { IconButton } from '../elements/IconButton.tsx'
import { useAppStore } from '../state/AppStore.ts'
import styles from './DrawerFrame.module.css'
import { KindIcon } from './KindIcon.tsx'
import { memoryKindLabel } from './memoryKinds.ts'

interface Props {
  document: MemoryDocument | MemorySummary
  children: ReactNode
  /** The document was just chosen. */
  isOpening?: boolean
  isEditing?: boolean
  /** What stays in sight below the text. */
  footer?: ReactNode
  onKeyDown?: (event: KeyboardEvent) => void
}

/** The drawer's head, and the room in which a document scrolls. */
export function DrawerFrame({
  document: { kind, title, path },
  children,
  isOpening = false,
  isEditing = false,
  footer,
  onKeyDown,
}: Props) {
  const page = useRef<HTMLDivElement>(null)
  const previous = useAppStore(({ trail, documents }) =>
    documents.find((document) => document.id === trail.at(-1)),
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: the button that starts or ends the editing is gone with its focus.
  useEffect(() => {
    // Whoever went on elsewhere while the text was read or saved stays there.
    if (isOpening || document.activeElement === document.body) page.current?.focus()
  }, [isOpening, isEditing])
  return (
    <aside aria-label={title} className={styles.frame} onKeyDown={onKeyDown}>
      <header className={styles.head}>
        <div>
          <p className={`eyebrow ${styles.kind}`} data-color={memoryKindTraits[kind].color}>
            {previous && (
              <IconButton
                small
                label={`Back to ${previous.title}`}
                icon={<ArrowLeft size={16} />}
                onClick={useAppStore.getState().stepBack}
              />
            )}
            <KindIcon kind={kind} size={14} />
            {memoryKindLabel(kind)}
          </p>
          <h2 dir="auto">{title}</h2>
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
