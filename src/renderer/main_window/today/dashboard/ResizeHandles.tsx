import type { ComponentProps } from 'react'
import styles from './ResizeHandles.module.css'
import type { ResizeEdge } from './usePointerHold.ts'

interface Props {
  /** Of the panel. */
  name: string
  /** Such a panel is always as wide as the page. */
  isStacked: boolean
  handleOf: (edges: ResizeEdge) => ComponentProps<'button'>
}

/** The edges of a panel by which it is sized. */
export function ResizeHandles({ name, isStacked, handleOf }: Props) {
  const edges: [ResizeEdge, string][] = [
    ['height', `Resize ${name} height`],
    ['width', `Resize ${name} width`],
    ['both', `Resize ${name}`],
  ]
  return edges
    .slice(0, isStacked ? 1 : 3)
    .map(([edge, label]) => (
      <button
        key={edge}
        type="button"
        className={styles.handle}
        data-edge={edge}
        aria-label={label}
        {...handleOf(edge)}
      />
    ))
}
