/*
 * Lays out the search field, the region and link pickers and the buttons that steer the map. It
 * holds no state: values come from the explorer's state, and each control calls one of the
 * explorer's functions, whose result returns with the next render. Filters are changed one field
 * at a time, so the search passes only query and the region picker only collectionId.
 */
import { Crosshair, Focus, List, Maximize, Minus, Plus, Waypoints } from 'lucide-react'
import { unclassifiedCollectionId } from '../../../../shared/memory/classifyMemoryDocument.ts'
import { IconButton } from '../elements/IconButton.tsx'
import { Picker } from '../elements/Picker.tsx'
import { SearchField } from '../elements/SearchField.tsx'
import type { MemoryMapLinkMode } from './linkVisibility.ts'
import styles from './MemoryExplorer.module.css'
import type { MemoryExplorerState } from './useMemoryExplorer.ts'

/**
 * The selection comes separately from the explorer's state. Without one, the focus button is
 * disabled and shown as not pressed, even while view.focusNeighborhood is still true.
 */
type Props = MemoryExplorerState & { hasSelection: boolean }

/**
 * The type refuses a value that is no link mode, but doesn't demand an entry for each mode: a new
 * mode must be added here before it can be picked.
 */
const linkModes: { value: MemoryMapLinkMode; label: string }[] = [
  { value: 'auto', label: 'Links · Auto' },
  { value: 'selected', label: 'Links · Selected' },
  { value: 'all', label: 'Links · All' },
  { value: 'off', label: 'Links · Off' },
]

export function MapToolbar({ view, region, regions, links, hasSelection, ...explorer }: Props) {
  // The chosen region may have no entry in regions. 'all' counts as known because its option is
  // always added below.
  const isKnown = region === 'all' || regions.some(({ id }) => id === region)
  // If region is unclassifiedCollectionId and regions lacks it, isKnown is false and the last
  // option is added, so the picker still has an entry for its value. If regions has it already,
  // nothing is added and it doesn't appear twice.
  const regionOptions = [
    { value: 'all', label: 'All regions' },
    ...regions.map(({ id, label }) => ({ value: id, label })),
    ...(isKnown ? [] : [{ value: unclassifiedCollectionId, label: 'Unclassified' }]),
  ]
  // Shared by the icons below, which are hidden from screen readers because each control gets its
  // name from its label.
  const icon = { size: 18, strokeWidth: 1.75, 'aria-hidden': true }
  return (
    <div className={styles.toolbar}>
      <SearchField
        label="Search memory map"
        placeholder="Find a person, project, or decision"
        className={styles.search}
        value={view.query}
        onChange={(query) => explorer.changeFilter({ query })}
      />
      <Picker
        label="Filter memory region"
        hiddenLabel
        className={styles.picker}
        value={region}
        options={regionOptions}
        onChange={(collectionId) => explorer.changeFilter({ collectionId })}
      />
      <div className={styles.links} title="Choose how relationships appear on the memory map">
        <Waypoints {...icon} />
        <Picker
          label="Link visibility"
          hiddenLabel
          className={styles.picker}
          value={links.linkMode}
          options={linkModes}
          onChange={explorer.setLinkMode}
        />
      </div>
      <fieldset aria-label="Map controls" className={styles.controls}>
        <IconButton label="Zoom in" icon={<Plus {...icon} />} onClick={explorer.zoomIn} />
        <IconButton label="Zoom out" icon={<Minus {...icon} />} onClick={explorer.zoomOut} />
        <IconButton
          label="Fit entire memory"
          icon={<Maximize {...icon} />}
          onClick={explorer.showAll}
        />
        <IconButton
          label="Focus selected neighborhood"
          icon={<Focus {...icon} />}
          aria-pressed={hasSelection && view.focusNeighborhood}
          disabled={!hasSelection}
          onClick={explorer.toggleFocus}
        />
        <IconButton
          label="Return to Instructions"
          icon={<Crosshair {...icon} />}
          onClick={explorer.returnToInstructions}
        />
        <IconButton
          label="Toggle accessible list"
          icon={<List {...icon} />}
          aria-pressed={view.showList}
          onClick={() => explorer.change({ showList: !view.showList })}
        />
      </fieldset>
    </div>
  )
}
