import type { Pixel } from './cameraStates.ts'
import { sparseMapSize } from './linkVisibility.ts'
import type { DrawnNode } from './mapContents.ts'
import {
  type MapFrame,
  type MapScene,
  nodeRadius,
  type ShownDocuments,
  toPixels,
} from './mapFrame.ts'
import { isOnRegion } from './regionShapes.ts'
import type { Box, TakenRoom } from './TakenRoom.ts'
import { truncateLabel } from './truncateLabel.ts'

type Side = [dx: number, dy: number]
/** Right, left, below and above. */
const sides: [Side, Side, Side, Side] = [
  [1, 0],
  [-1, 0],
  [0, 1],
  [0, -1],
]

/** Smaller nodes have no label of their own; they grow when the user comes closer. */
const smallestLabelled = 5.5

/** Labels as on a good map: the important places first, and none over another or over a sign. */
export function drawNodeLabels(
  context: CanvasRenderingContext2D,
  { palette, regions }: MapScene,
  frame: MapFrame,
  { nodes, byImportance, selected, hovered, focus }: ShownDocuments,
  room: TakenRoom,
) {
  for (const node of nodes) {
    const { x, y } = toPixels(frame, [node.x, node.y])
    const r = nodeRadius(node, frame)
    room.take({ left: x - r, right: x + r, top: y - r, bottom: y + r })
  }
  context.textAlign = 'left'
  context.textBaseline = 'alphabetic'
  context.lineJoin = 'round'

  const centers = new Map(regions.map(({ id, center }) => [id, center[0]]))
  const zoom = 1 / Math.sqrt(frame.ratio)
  const mustAll = focus !== null || nodes.length <= sparseMapSize
  /** Says whether there was room. */
  const place = (node: DrawnNode) => {
    const isActive = node === selected || node === hovered
    const isForced = mustAll || isActive
    if (!isForced && node.size * zoom < smallestLabelled) return true
    const at = toPixels(frame, [node.x, node.y])
    if (at.x < 0 || at.y < 0 || at.x > frame.width || at.y > frame.height) return true

    const { text, size, weight } = labelOf(node)
    // Clear of the ring around it.
    const label = { at, size, distance: nodeRadius(node, frame) + (node === selected ? 18 : 7) }
    const isLeft = node.x < (centers.get(node.primaryCollectionId) ?? 0)
    const gaps = isForced || isHeart(node) ? [0, 20, 40, 60] : [0]
    const spots = gaps
      .flatMap((gap) => labelSides(node, isLeft).map((side) => ({ side, gap })))
      // Measuring ten thousand texts would take longer than all the drawing.
      .filter((spot) => room.isFree(labelBox(label, spot, 2 * size)))
    if (spots.length === 0 && !isForced) return false
    context.font = `${weight} ${size}px ${palette.face}`
    const { width } = context.measureText(text)
    const others = regions.filter(({ id, count }) => count > 0 && id !== node.primaryCollectionId)
    const free = spots.find((spot) => {
      const box = labelBox(label, spot, width)
      const isReached = spot.gap === 0 || room.isFree(leaderBox(label, spot))
      return isReached && room.isFree(box) && !isOnRegion(box, others, frame)
    })
    if (!free && !isForced) return false
    const spot = free ?? { side: labelSides(node, isLeft)[0]!, gap: 0 }
    const box = labelBox(label, spot, width)
    room.take(box, 10, 6)
    context.fillStyle = isActive ? palette.ink : palette.inkSoft
    if (spot.gap > 0) {
      const { left, right, top, bottom } = leaderBox(label, spot)
      context.fillRect(left - 0.5, top - 0.5, right - left + 1, bottom - top + 1)
    }
    const x = Math.max(4, Math.min(box.left, frame.width - width - 4))
    const baseline = box.bottom - 0.25 * size
    context.strokeStyle = palette.canvas
    context.lineWidth = isActive ? 7 : 4
    context.strokeText(text, x, baseline)
    context.fillText(text, x, baseline)
    return true
  }

  const active = [hovered, selected].filter((node) => node !== undefined)
  for (const node of new Set(active)) place(node)
  const others = byImportance.filter((node) => !active.includes(node))
  // The heart of the map comes first: a name beside it would pass for its own.
  others.filter(({ kind }) => kind === 'instruction').every(place)
  for (const { semanticRole, center, radius } of regions) {
    if (semanticRole !== 'instruction') continue
    const { x, y } = toPixels(frame, center)
    const [rx, ry] = [radius[0] * frame.scale, radius[1] * frame.scale]
    room.take({ left: x - rx, right: x + rx, top: y - ry, bottom: y + ry })
  }
  for (const node of others) if (node.kind !== 'instruction') place(node)
}

function labelOf({ kind, label }: DrawnNode) {
  return kind === 'instruction' || kind === 'person' || kind === 'project'
    ? { text: truncateLabel(label, 38), size: 13, weight: 650 }
    : { text: truncateLabel(label, 30), size: 12, weight: 540 }
}

/** The one document in the middle of the map. */
function isHeart({ kind, size }: DrawnNode) {
  return kind === 'instruction' && size > 11
}

/** Away from the middle of the region, where its documents are. */
function labelSides(node: DrawnNode, isLeft: boolean): Side[] {
  const [right, left, below, above] = sides
  if (isHeart(node)) return [above, below, right, left]
  const beside = isLeft ? [left, right] : [right, left]
  return node.kind === 'instruction' ? [...beside, below, above] : [...beside, below]
}

interface Label {
  at: Pixel
  distance: number
  size: number
}
interface Spot {
  side: Side
  /** To where there is room; a line then leads to the label. */
  gap: number
}

function labelBox({ at, distance, size }: Label, { side, gap }: Spot, width: number): Box {
  const [dx, dy] = side
  const height = 1.25 * size
  const left = at.x + dx * (distance + gap) + ((dx - 1) / 2) * width
  const top = at.y + dy * (distance + gap - 2) + ((dy - 1) / 2) * height
  return { left, right: left + width, top, bottom: top + height }
}

/** The way of the line to a label that stands apart. */
function leaderBox({ at, distance }: Label, { side, gap }: Spot): Box {
  const [dx, dy] = side
  const [x, y] = [at.x + dx * distance, at.y + dy * distance]
  const [endX, endY] = [x + dx * (gap - 4), y + dy * (gap - 4)]
  return {
    left: Math.min(x, endX),
    right: Math.max(x, endX),
    top: Math.min(y, endY),
    bottom: Math.max(y, endY),
  }
}
