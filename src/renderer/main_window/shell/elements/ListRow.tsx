import type { ComponentProps, ReactNode } from 'react'
import styles from './ListRow.module.css'

interface Props extends Omit<ComponentProps<'button'>, 'title'> {
  icon: ReactNode
  /** Of what it is. */
  color: string
  title: ReactNode
  /** Stands beside the title. */
  facts: ReactNode
  /** One line, over the full width. */
  preview: ReactNode
}

/** One thing in any list of the window. */
export function ListRow({ icon, color, title, facts, preview, ...button }: Props) {
  return (
    <button type="button" className={styles.row} {...button}>
      <span className={styles.tile} data-color={color}>
        {icon}
      </span>
      <strong dir="auto">{title}</strong>
      <small>{facts}</small>
      <span className={styles.preview} dir="auto">
        {preview}
      </span>
    </button>
  )
}
