/*
 * Picks at most one message for the place of the map. The order of the checks decides, since
 * several flags may be true together: no documents comes first, then filters that hide them, then
 * missing graphics.
 */
import { Download, Map as MapIcon } from 'lucide-react'
import { Button } from '../elements/Button.tsx'
import styles from './MemoryExplorer.module.css'

interface Props {
  canDraw: boolean
  isEmpty: boolean
  isFilteredOut: boolean
  onImport: () => void
  onClearFilters: () => void
}

/** Stands over the chart when there is nothing on it. */
export function MapNotice({ canDraw, isEmpty, isFilteredOut, onImport, onClearFilters }: Props) {
  if (isEmpty)
    return (
      <div className={styles.notice}>
        <MapIcon size={28} strokeWidth={1.5} aria-hidden />
        <h2>Your memory starts here</h2>
        <p>Bring in your notes to see people, projects, and ideas connect.</p>
        <Button kind="primary" icon={<Download size={16} aria-hidden />} onClick={onImport}>
          Import memory
        </Button>
      </div>
    )
  // Reached only when isEmpty is false, so clearing the filters is offered and not the import.
  if (isFilteredOut)
    return (
      <div className={styles.notice}>
        <h2>No matching memories</h2>
        <Button onClick={onClearFilters}>Clear filters</Button>
      </div>
    )
  // Missing graphics are told only when there would be something to draw; otherwise the messages
  // above already fill the place.
  if (canDraw) return null
  // The alert role has screen readers announce this message when it appears; the two above carry
  // no such role.
  return (
    <div className={styles.notice} role="alert">
      <h2>The map can’t be drawn here</h2>
      <p>
        It needs the computer’s graphics (WebGL 2), which this window can’t use. All your memories
        are in the list below.
      </p>
    </div>
  )
}
