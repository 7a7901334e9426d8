import type { ComponentProps, ReactNode } from 'react'
import { memoryKindTraits } from '../../../../shared/memory/classifyMemoryDocument.ts'
import type { MemoryKind } from '../../../../shared/memory/memoryDocument.ts'
import { KindIcon } from './KindIcon.tsx'
import styles from './MemoryRow.module.css'

interface Props extends Omit<ComponentProps<'button'>, 'title'> {
  kind: MemoryKind
  title: ReactNode
  /** Stands beside the title. */
  facts: ReactNode
  /** One line, over the full width. */
  preview: ReactNode
}

/** One memory in any list of the window. */
export function MemoryRow({ kind, title, facts, preview, ...button }: Props) {
  return (
    <button type="button" className={styles.row} {...button}>
      <span className={styles.tile} data-color={memoryKindTraits[kind].color}>
        <KindIcon kind={kind} />
      </span>
      <strong dir="auto">{title}</strong>
      <small>{facts}</small>
      <span className={styles.preview} dir="auto">
        {preview}
      </span>
    </button>
  )
}
