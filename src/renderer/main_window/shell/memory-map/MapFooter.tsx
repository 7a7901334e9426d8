/*
 * Turns the projection into a total, a key with one coloured entry for each region, and a hidden
 * sentence that repeats the key for screen readers. It keeps no state: numbers and wording follow
 * from the props at each render.
 */
import { Map as MapIcon } from 'lucide-react'
import { linkModeStatus } from './linkVisibility.ts'
import styles from './MemoryExplorer.module.css'
import type { MemoryExplorerState } from './useMemoryExplorer.ts'

/** Says in numbers what the map shows, and which colour stands for what. */
export function MapFooter({ projection, links }: MemoryExplorerState) {
  // The total is the length of nodes, while each region brings its own count; nothing here adds
  // the counts up. Without regions the key is an empty list.
  const { nodes, regions } = projection
  return (
    <footer className={styles.footer}>
      <p className={styles.status} role="status">
        <MapIcon size={16} strokeWidth={1.75} aria-hidden />
        {nodes.length.toLocaleString()} memories · {linkModeStatus(links)}
      </p>
      <ul aria-label="Memory region key" className={styles.regions}>
        {regions.map(({ id, label, color, count }) => (
          <li key={id} data-color={color}>
            <span>{label}</span> <small>{count.toLocaleString()}</small>
          </li>
        ))}
      </ul>
      <p className="visuallyHidden">
        Memory map regions:{' '}
        {regions.map(({ label, count }) => `${label} ${count.toLocaleString()}`).join(', ')}. Link
        visibility changes only the map rendering; every explicit relationship remains available in
        memory details and the accessible list.
      </p>
    </footer>
  )
}
