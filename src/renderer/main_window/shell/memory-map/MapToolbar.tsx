import { Crosshair, Focus, List, Maximize, Minus, Plus, Waypoints } from 'lucide-react'
import { unclassifiedCollectionId } from '../../../../shared/memory/classifyMemoryDocument.ts'
import { IconButton } from '../elements/IconButton.tsx'
import { SearchField } from '../elements/SearchField.tsx'
import { SelectField } from '../elements/SelectField.tsx'
import styles from './MemoryExplorer.module.css'
import { normalizeLinkMode } from './mapStorage.ts'
import type { MemoryExplorerState } from './useMemoryExplorer.ts'

type Props = MemoryExplorerState & { hasSelection: boolean }

const linkModes = { auto: 'Auto', selected: 'Selected', all: 'All', off: 'Off' }

export function MapToolbar({ view, region, regions, links, hasSelection, ...explorer }: Props) {
  const isKnown = region === 'all' || regions.some(({ id }) => id === region)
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
      <SelectField
        label="Filter memory region"
        hiddenLabel
        value={region}
        onChange={({ target }) => explorer.changeFilter({ collectionId: target.value })}
      >
        <option value="all">All regions</option>
        {regions.map(({ id, label }) => (
          <option key={id} value={id}>
            {label}
          </option>
        ))}
        {!isKnown && <option value={unclassifiedCollectionId}>Unclassified</option>}
      </SelectField>
      <div className={styles.links} title="Choose how relationships appear on the memory map">
        <Waypoints {...icon} />
        <SelectField
          label="Link visibility"
          hiddenLabel
          value={links.linkMode}
          onChange={({ target }) => explorer.setLinkMode(normalizeLinkMode(target.value))}
        >
          {Object.entries(linkModes).map(([mode, label]) => (
            <option key={mode} value={mode}>
              Links · {label}
            </option>
          ))}
        </SelectField>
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
