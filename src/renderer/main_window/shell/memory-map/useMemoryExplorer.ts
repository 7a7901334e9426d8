/*
 * Holds the state of the map's page and derives what it shows. Documents, collections and folders
 * become a whole projection; the filter picks documents from it, and these get a projection of
 * their own, from which flows, health and link counts follow. The result goes to the renderer as
 * one memoized view. Camera moves are separate commands, sent from effects or from the actions
 * returned here.
 */
import { useDeferredValue, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { unclassifiedCollectionId } from '../../../../shared/memory/classifyMemoryDocument.ts'
import { type LinkFacts, type MemoryMapLinkMode, sparseMapSize } from './linkVisibility.ts'
import type { ExplorerViewState, MemoryExplorerProps } from './MemoryExplorer.tsx'
import {
  countSelectedLinks,
  filterMapDocuments,
  regionFlows,
  summarizeMapHealth,
} from './mapFacts.ts'
import { useMemoryMapPalette } from './mapPalette.ts'
import { readLinkMode, writeLinkMode } from './mapStorage.ts'
import { isProtocol, projectMemoryGraph } from './projectMemoryGraph.ts'
import { useMapRenderer } from './useMapRenderer.ts'

const firstView: ExplorerViewState = {
  query: '',
  collectionId: 'all',
  showList: false,
  listScrollTop: 0,
  focusNeighborhood: false,
}

export type MemoryExplorerState = ReturnType<typeof useMemoryExplorer>

/** Everything that the map's page shows, and what can be done on it. */
export function useMemoryExplorer(props: MemoryExplorerProps) {
  const { collections, folders, selectedId, workspaceId, onSelect, onViewStateChange } = props
  const [view, setView] = useState({ ...firstView, ...props.initialViewState })
  const [linkMode, setLinkMode] = useState(() => readLinkMode(workspaceId))
  const palette = useMemoryMapPalette()
  // Builds on the latest state, so that several changes in one event don't overwrite each other.
  const change = (part: Partial<ExplorerViewState>) => setView((now) => ({ ...now, ...part }))
  // The owner hears of the first view too, and before the browser paints.
  useLayoutEffect(() => onViewStateChange(view), [view, onViewStateChange])
  useEffect(() => writeLinkMode(workspaceId, linkMode), [workspaceId, linkMode])

  // The collection of a saved filter may be gone.
  const region = ['all', unclassifiedCollectionId, ...collections.map(({ id }) => id)].includes(
    view.collectionId,
  )
    ? view.collectionId
    : 'all'
  // The field follows every key at once, and the map as soon as there is time.
  const query = useDeferredValue(view.query)
  // Built from all documents whatever the filter says: the filter reads memberships from it, and
  // the page gets its regions from it.
  const whole = useMemo(
    () => projectMemoryGraph(props.documents, { collections, folders }),
    [props.documents, collections, folders],
  )
  const documents = useMemo(
    () => filterMapDocuments(props.documents, whole, region, query),
    [props.documents, whole, region, query],
  )
  // When the filter hands back the very array it was given, the whole projection is reused.
  // Otherwise the chosen documents are laid out anew, with counts and region sizes of their own.
  const projection = useMemo(
    () =>
      documents === props.documents
        ? whole
        : projectMemoryGraph(documents, { collections, folders }),
    [props.documents, whole, documents, collections, folders],
  )
  const flows = useMemo(() => regionFlows(projection), [projection])
  const health = useMemo(() => summarizeMapHealth(projection), [projection])
  const selectedLinkCount = useMemo(
    () => countSelectedLinks(projection, selectedId),
    [projection, selectedId],
  )

  const { focusNeighborhood } = view
  // Its identity matters: the renderer is shown the view again whenever this object is a new one.
  const map = useMemo(
    () => ({ projection, flows, palette, selectedId, linkMode, focusNeighborhood }),
    [projection, flows, palette, selectedId, linkMode, focusNeighborhood],
  )
  const { stage, renderer, canDraw, isClose } = useMapRenderer(map, workspaceId, onSelect)

  const isFiltered = region !== 'all' || query.trim() !== ''
  // Stands after useMapRenderer on purpose. Effects run in the order of their calls, so the
  // renderer has the filtered documents before it is told to fit them.
  useChangeEffect([region, query], () => {
    if (isFiltered) renderer.current?.fitToDocuments(320)
    else renderer.current?.showAll()
  })
  useChangeEffect([focusNeighborhood, selectedId], () => {
    // A selected document that the filter has removed leaves the camera where it is.
    if (focusNeighborhood && projection.nodes.some(({ id }) => id === selectedId))
      renderer.current?.fitToDocuments(360)
  })

  const showAll = () => {
    // Leaving the focus also triggers the effect above, but that one moves the camera only while
    // the focus is on.
    change({ focusNeighborhood: false })
    renderer.current?.showAll()
  }
  // Counts what the filter leaves, so a narrow filter turns on the details of a large memory even
  // from afar.
  const isSparse = projection.nodes.length <= sparseMapSize
  const links: LinkFacts = {
    linkMode,
    selectedId,
    selectedLinkCount,
    edgeCount: projection.edges.length,
    flowCount: flows.length,
    isDetailed: isSparse || isClose,
  }
  return {
    stage,
    canDraw,
    palette,
    view,
    region,
    regions: whole.regions,
    documents,
    projection,
    health,
    links,
    isSparse,
    /** Changes with what the list holds. */
    filter: `${region} ${query}`,
    change,
    /** A new list begins at its top. */
    changeFilter: (part: Partial<ExplorerViewState>) => change({ ...part, listScrollTop: 0 }),
    showAll,
    setLinkMode: (mode: MemoryMapLinkMode) => setLinkMode(mode),
    // A smaller camera ratio is closer, hence the factor below 1: 1 / 1.55 is about 0.645.
    zoomIn: () => renderer.current?.zoom(1 / 1.55),
    zoomOut: () => renderer.current?.zoom(1.55),
    // Switching off goes through showAll, so the camera returns from the neighbourhood to the
    // whole map.
    toggleFocus: () => (focusNeighborhood ? showAll() : change({ focusNeighborhood: true })),
    returnToInstructions() {
      // Looks only among the filtered documents. If no instruction is left there, the selection
      // stays and just the view is reset.
      const instructions = documents.filter(({ kind }) => kind === 'instruction')
      const target = instructions.find(isProtocol) ?? instructions[0]
      if (target) onSelect(target.id)
      showAll()
    },
  }
}

/** Runs when one of these values has changed, and not for the first ones. */
function useChangeEffect(values: readonly unknown[], run: () => void) {
  const last = useRef(values)
  // Has no dependency list, so it runs after each render and calls the newest closure. On the
  // first run both sides are the same array and nothing happens. Going from ['all', 'a'] to
  // ['note', 'a'] differs in one value, which is enough.
  useEffect(() => {
    if (values.every((value, index) => value === last.current[index])) return
    last.current = values
    run()
  })
}
