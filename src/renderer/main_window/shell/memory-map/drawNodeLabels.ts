import { sparseMapSize } from './linkVisibility.ts'
import { type DrawnNodes, type MapFrame, type MapScene, nodeRadius, toPixels } from './mapFrame.ts'
import type { MemoryMapPalette } from './mapPalette.ts'
import type { MemoryMapNode } from './projectMemoryGraph.ts'
import { type Box, TakenRoom } from './TakenRoom.ts'

type Context = CanvasRenderingContext2D
type Side = 'right' | 'left' | 'below'

/** Smaller nodes have no label of their own; they grow when the user comes closer. */
const smallestLabelled = 5.5

/** Labels as on a good map: the important places first, and none over another or over a sign. */
export function drawNodeLabels(
  context: Context,
  { palette, projection }: MapScene,
  frame: MapFrame,
  { nodes, byImportance, selected, hovered, focus }: DrawnNodes,
  taken: Box[],
) {
  const room = new TakenRoom(frame)
  for (const box of taken) room.take(box)
  for (const node of nodes) {
    const { x, y } = toPixels(frame, [node.x, node.y])
    const r = nodeRadius(node, frame)
    room.take({ left: x - r, right: x + r, top: y - r, bottom: y + r })
  }

  const centers = new Map(projection.regions.map(({ id, center }) => [id, center[0]]))
  const zoom = 1 / Math.sqrt(frame.ratio)
  const mustAll = focus !== null || nodes.length <= sparseMapSize
  const place = (node: MemoryMapNode) => {
    const isActive = node === selected || node === hovered
    const isForced = mustAll || isActive || isHeart(node)
    if (!isForced && node.size * zoom < smallestLabelled) return
    const { x, y } = toPixels(frame, [node.x, node.y])
    if (x < 0 || y < 0 || x > frame.width || y > frame.height) return
    // Away from the middle of the region, where its documents are.
    const isLeft = node.x < (centers.get(node.primaryCollectionId) ?? 0)
    const beside: Side[] = isLeft ? ['left', 'right'] : ['right', 'left']
    const sides: Side[] = isHeart(node) ? ['below', ...beside] : [...beside, 'below']
    // Clear of the ring around it.
    const distance = nodeRadius(node, frame) + (node === selected ? 18 : 7)
    const free = sides.find((side) => room.isFree(labelBox(node, frame, side, distance)))
    const side = free ?? (isForced ? sides[0] : undefined)
    if (!side) return
    const { left, right, top, bottom } = labelBox(node, frame, side, distance)
    room.take({ left: left - 10, right: right + 10, top: top - 6, bottom: bottom + 6 })
    drawNodeLabel(context, palette, layoutLabel(node, frame, side, distance), isActive)
  }

  const active = [hovered, selected].filter((node) => node !== undefined)
  for (const node of new Set(active)) place(node)
  const others = byImportance.filter((node) => !active.includes(node))
  for (const node of others) if (node.kind === 'instruction') place(node)
  for (const { semanticRole, center, radius } of projection.regions) {
    if (semanticRole !== 'instruction') continue
    const { x, y } = toPixels(frame, center)
    const [rx, ry] = [radius[0] * frame.scale, radius[1] * frame.scale]
    room.take({ left: x - rx, right: x + rx, top: y - ry, bottom: y + ry })
  }
  for (const node of others) if (node.kind !== 'instruction') place(node)
}

/** The one document in the middle of the map. */
function isHeart({ kind, size }: MemoryMapNode) {
  return kind === 'instruction' && size > 11
}

interface Label {
  text: string
  size: number
  weight: number
  align: CanvasTextAlign
  x: number
  y: number
}

function drawNodeLabel(
  context: Context,
  palette: MemoryMapPalette,
  { text, size, weight, align, x, y }: Label,
  isActive: boolean,
) {
  context.font = `${weight} ${size}px ${palette.face}`
  context.textAlign = align
  context.textBaseline = 'alphabetic'
  context.lineJoin = 'round'
  context.strokeStyle = palette.canvas
  context.lineWidth = isActive ? 7 : 4
  context.strokeText(text, x, y)
  context.fillStyle = isActive ? palette.ink : palette.inkSoft
  context.fillText(text, x, y)
}

function layoutLabel(node: MemoryMapNode, frame: MapFrame, side: Side, distance: number): Label {
  const isProminent = ['instruction', 'person', 'project'].includes(node.kind)
  const [size, weight, length] = isProminent ? [13, 650, 38] : [12, 540, 30]
  const text = truncateLabel(node.label, length)
  const { x, y } = toPixels(frame, [node.x, node.y])
  const beside = { text, size, weight, y: y + 0.34 * size }
  if (side === 'right') return { ...beside, align: 'left', x: x + distance }
  if (side === 'left') return { ...beside, align: 'right', x: x - distance }
  return { ...beside, align: 'center', x, y: y + distance + size - 2 }
}

function labelBox(node: MemoryMapNode, frame: MapFrame, side: Side, distance: number): Box {
  const { text, size, align, x, y } = layoutLabel(node, frame, side, distance)
  // Measuring ten thousand texts would take longer than all the drawing.
  const width = text.length * size * 0.53
  const left = align === 'left' ? x : align === 'right' ? x - width : x - width / 2
  return { left, right: left + width, top: y - size, bottom: y + 0.25 * size }
}

function truncateLabel(text: string, length: number) {
  return text.length <= length ? text : `${text.slice(0, length - 1)}…`
}
