import { Map as MapIcon } from 'lucide-react'
import { HealthStateGlyphs, MemoryHealthStates } from '../memory/documentHealth.ts'
import { linkModeCaption, linkModeStatus } from './linkVisibility.ts'
import styles from './MemoryExplorer.module.css'
import type { MemoryExplorerState } from './useMemoryExplorer.ts'

/** The words around the map: its title, and keys to its colours and signs. */
export function MapLegend({ projection, health, links, isSparse, palette }: MemoryExplorerState) {
  const { nodes, regions } = projection
  return (
    <>
      <div className={styles.title} data-over-map aria-hidden>
        <strong>{isSparse ? 'Foundation view' : 'Living memory'}</strong>
        <span>{linkModeCaption(links)}</span>
        <span className={styles.hint}>Drag to move · Scroll to zoom</span>
      </div>
      {health.length > 0 && (
        <fieldset aria-label="Memory health key" className={styles.health} data-over-map>
          <span className="eyebrow">Health</span>
          {health.map(({ state, count }) => (
            <span key={state}>
              <i style={{ color: palette.health[state] }} aria-hidden>
                <b>{HealthStateGlyphs[state]}</b>
              </i>
              {MemoryHealthStates[state].shortLabel} <small>{count.toLocaleString()}</small>
            </span>
          ))}
        </fieldset>
      )}
      <div className={styles.foot}>
        <p className={styles.status} data-over-map role="status">
          <MapIcon size={16} strokeWidth={1.75} aria-hidden />
          {nodes.length.toLocaleString()} memories · {linkModeStatus(links)}
        </p>
        <ul aria-label="Memory region key" className={styles.regions} data-over-map>
          {regions.map(({ id, label, color, count }) => (
            <li key={id} data-color={color}>
              <span>{label}</span> <small>{count.toLocaleString()}</small>
            </li>
          ))}
        </ul>
      </div>
      <p className="visuallyHidden">
        Memory map regions:{' '}
        {regions.map(({ label, count }) => `${label} ${count.toLocaleString()}`).join(', ')}. Link
        visibility changes only the map rendering; every explicit relationship remains available in
        memory details and the accessible list.
      </p>
    </>
  )
}
