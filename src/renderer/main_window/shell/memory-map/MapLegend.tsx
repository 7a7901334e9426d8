/*
 * Writes the title and, when there are health states to explain, their key over the map. Both
 * blocks carry data-over-map, by which MapRenderer finds and measures them, so that fitted
 * documents and labels can take account of the covered places. Without that attribute a block
 * would count as free room.
 */
import { HealthStateGlyphs, MemoryHealthStates } from '../memory/documentHealth.ts'
import { linkModeCaption } from './linkVisibility.ts'
import styles from './MemoryExplorer.module.css'
import type { MemoryExplorerState } from './useMemoryExplorer.ts'

/** What is written on the map's corners: its title, and the key to its signs. */
export function MapLegend({ health, links, isSparse, palette }: MemoryExplorerState) {
  // The title is hidden from screen readers, and so is each glyph, whose shortLabel stands beside
  // it as text.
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
    </>
  )
}
