import type { MemoryMapEdge } from './projectMemoryGraph.ts'

export type MemoryMapLinkMode = 'auto' | 'selected' | 'all' | 'off'

/** Up to here the links of a map can be taken in at a glance. */
export const sparseMapSize = 12
/** From here on the user looks at details, and the links around them say something. */
export const detailRatio = 0.62

export interface LinkView {
  linkMode: MemoryMapLinkMode
  selectedId: string | null
  hoveredId: string | null
  /** When the user looks at one document's neighbourhood: its documents. */
  focus: ReadonlySet<string> | null
  /** True where every link may be shown without anyone asking for it. */
  isDetailed: boolean
}

/** Active links belong to the document that the user points at or has chosen. */
export function linkVisibility(
  { source, target }: Pick<MemoryMapEdge, 'source' | 'target'>,
  { linkMode, selectedId, hoveredId, focus, isDetailed }: LinkView,
): 'hidden' | 'shown' | 'active' {
  const center = linkMode === 'selected' ? (selectedId ?? hoveredId) : (hoveredId ?? selectedId)
  const isIncident = center !== null && (source === center || target === center)
  if (linkMode === 'off' || (focus && !(focus.has(source) && focus.has(target)))) return 'hidden'
  if (isIncident) return 'active'
  if (focus || linkMode === 'all') return 'shown'
  return center === null && linkMode === 'auto' && isDetailed ? 'shown' : 'hidden'
}

export interface LinkFacts {
  linkMode: MemoryMapLinkMode
  selectedId: string | null
  selectedLinkCount: number
  edgeCount: number
  flowCount: number
  isDetailed: boolean
}

/** Says under the map's name what its lines mean now. */
export function linkModeCaption(facts: LinkFacts) {
  const { linkMode, selectedId, selectedLinkCount, flowCount, isDetailed } = facts
  if (linkMode === 'off') return 'Relationships hidden'
  if (linkMode === 'all') return 'All explicit relationships'
  const links = selectedLinkCount.toLocaleString()
  if (linkMode === 'selected')
    return selectedId ? `${links} links to selected memory` : 'Select a memory to reveal its links'
  if (selectedId) return `${links} direct relationships`
  if (isDetailed) return 'Local explicit relationships'
  if (flowCount > 0) return `${flowCount.toLocaleString()} regional relationship flows`
  return 'Select or zoom to reveal relationships'
}

export function linkModeStatus(facts: LinkFacts) {
  const { linkMode, selectedId, selectedLinkCount, edgeCount, flowCount, isDetailed } = facts
  const edges = edgeCount.toLocaleString()
  if (linkMode === 'off') return `${edges} links hidden`
  if (linkMode === 'all') return `${edges} links shown`
  if (selectedId) return `${selectedLinkCount.toLocaleString()} direct links shown`
  if (linkMode === 'selected') return 'select a memory to show links'
  if (isDetailed) return `${edges} local links shown`
  return `${flowCount.toLocaleString()} regional flows · ${edges} links indexed`
}
