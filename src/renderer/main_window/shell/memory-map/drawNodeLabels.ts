import { truncateLabel } from '../../../../shared/truncateLabel.ts'
import type { Pixel } from './cameraStates.ts'
import { sparseMapSize } from './linkVisibility.ts'
import type { DrawnNode } from './mapContents.ts'
import {
  isFaded,
  type MapFrame,
  type MapScene,
  nodeRadius,
  type ShownDocuments,
  toPixels,
} from './mapFrame.ts'
import { isOnRegion } from './regionShapes.ts'
import type { Box, TakenRoom } from './TakenRoom.ts'

/** Smaller nodes have no label of their own; they grow when the user comes closer. */
const smallestLabelled = 5.5

/** Labels as on a good map: the important places first, and none over another or over a sign. */
export function drawNodeLabels(
  context: CanvasRenderingContext2D,
  { palette, regions }: MapScene,
  frame: MapFrame,
  shown: ShownDocuments,
  room: TakenRoom,
) {
  const { nodes, byImportance, selected, hovered, focus, linked } = shown
  // The names of those that belong to the chosen one may cover the others.
  const named = (node: DrawnNode) => !isFaded(node, shown)
  for (const node of nodes.filter(named)) {
    const { x, y } = toPixels(frame, [node.x, node.y])
    const r = nodeRadius(node, frame)
    room.take({ left: x - r, right: x + r, top: y - r, bottom: y + r })
  }
  context.textAlign = 'left'
  context.textBaseline = 'alphabetic'
  context.lineJoin = 'round'
  context.strokeStyle = palette.canvas

  const regionOf = new Map(regions.map((region) => [region.id, region]))
  const zoom = 1 / Math.sqrt(frame.ratio)
  const isRoomy = focus !== null || nodes.length <= sparseMapSize
  /** Says whether there was room. */
  const place = (node: DrawnNode) => {
    const isActive = node === selected || node === hovered
    const isWanted = isActive || isRoomy || isHeart(node) || linked.has(node)
    if (!isWanted && node.size * zoom < smallestLabelled) return true
    const at = toPixels(frame, [node.x, node.y])
    if (at.x < 0 || at.y < 0 || at.x > frame.width || at.y > frame.height) return true

    const { text, size, weight } = labelOf(node)
    // Clear of the ring around it.
    const label = { at, size, distance: nodeRadius(node, frame) + (node === selected ? 18 : 7) }
    const region = regionOf.get(node.primaryCollectionId)
    const sides = labelSides(node, node.x < (region?.center[0] ?? 0))
    const spots = isWanted ? withFarSpots(sides) : sides
    // Measuring ten thousand texts would take longer than all the drawing.
    const likely = spots.filter((spot) => room.isFree(labelBox(label, spot, 2 * size)))
    if (likely.length === 0 && !isActive) return false
    context.font = `${weight} ${size}px ${palette.face}`
    const { width } = context.measureText(text)
    const others = regions.filter((other) => other !== region && other.count > 0)
    const free = likely.find((spot) => {
      const box = labelBox(label, spot, width)
      const isReached = spot.gap === 0 || room.isFree(leaderBox(label, spot))
      return isReached && room.isFree(box) && !isOnRegion(box, others, frame)
    })
    if (!free && !isActive) return false

    const spot = free ?? sides[0]!
    const box = labelBox(label, spot, width)
    room.take(box, 10, 6)
    context.fillStyle = isActive || linked.has(node) ? palette.ink : palette.inkSoft
    if (spot.gap > 0) {
      const { left, right, top, bottom } = leaderBox(label, spot)
      context.fillRect(left, top, right - left, bottom - top)
    }
    const x = Math.max(4, Math.min(box.left, frame.width - width - 4))
    const baseline = box.bottom - 0.25 * size
    context.lineWidth = isActive ? 7 : 4
    context.strokeText(text, x, baseline)
    context.fillText(text, x, baseline)
    return true
  }

  const active = [hovered, selected].filter((node) => node !== undefined)
  for (const node of new Set(active)) place(node)
  const others = byImportance.filter((node) => named(node) && !active.includes(node))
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

interface Label {
  at: Pixel
  distance: number
  size: number
}

/** Where a label may stand: on one side of its node, or further out with a line leading there. */
interface Spot {
  dx: number
  dy: number
  gap: number
}

const right = { dx: 1, dy: 0, gap: 0 }
const left = { dx: -1, dy: 0, gap: 0 }
const below = { dx: 0, dy: 1, gap: 0 }
const above = { dx: 0, dy: -1, gap: 0 }

/** Away from the middle of the region, where its documents are. */
function labelSides(node: DrawnNode, isLeft: boolean): Spot[] {
  if (isHeart(node)) return [above, below, right, left]
  const sides = isLeft ? [left, right, below] : [right, left, below]
  return node.kind === 'instruction' ? [...sides, above] : sides
}

function withFarSpots(sides: Spot[]) {
  return [0, 20, 40, 60].flatMap((gap) => sides.map((side) => ({ ...side, gap })))
}

function labelBox({ at, distance, size }: Label, { dx, dy, gap }: Spot, width: number): Box {
  const height = 1.25 * size
  const left = at.x + dx * (distance + gap) + ((dx - 1) / 2) * width
  const top = at.y + dy * (distance + gap - 2) + ((dy - 1) / 2) * height
  return { left, right: left + width, top, bottom: top + height }
}

/** The thin line from a node to a label that stands apart. */
function leaderBox({ at, distance }: Label, { dx, dy, gap }: Spot): Box {
  const middle = distance + (gap - 4) / 2
  const [x, y] = [at.x + dx * middle, at.y + dy * middle]
  const [width, height] = [Math.abs(dx) * (gap - 4) + 1, Math.abs(dy) * (gap - 4) + 1]
  return { left: x - width / 2, right: x + width / 2, top: y - height / 2, bottom: y + height / 2 }
}
