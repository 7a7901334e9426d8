import type { Pixel } from './cameraStates.ts'
import { sparseMapSize } from './linkVisibility.ts'
import type { DrawnNode } from './mapContents.ts'
import {
  type MapFrame,
  type MapScene,
  nodeRadius,
  type ShownDocuments,
  toMapPoint,
  toPixels,
} from './mapFrame.ts'
import { regionAt } from './regionShapes.ts'
import type { Box, TakenRoom } from './TakenRoom.ts'

type Side = 'right' | 'left' | 'below' | 'above'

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
  context.strokeStyle = palette.canvas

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
    const distance = nodeRadius(node, frame) + (node === selected ? 18 : 7)
    const boxOn = (side: Side, width: number) => boxBeside(at, side, distance, width, size)
    const isLeft = node.x < (centers.get(node.primaryCollectionId) ?? 0)
    // Measuring ten thousand texts would take longer than all the drawing.
    const sides = labelSides(node, isLeft).filter(
      (side) => isForced || room.isFree(boxOn(side, 2 * size)),
    )
    if (sides.length === 0) return false
    context.font = `${weight} ${size}px ${palette.face}`
    const { width } = context.measureText(text)
    const others = regions.filter(({ id }) => id !== node.primaryCollectionId)
    const isAbroad = ({ left, right, top }: Box) =>
      [left, (left + right) / 2, right].some((x) =>
        regionAt(others, toMapPoint(frame, { x, y: top })),
      )
    const free = sides.find((side) => {
      const box = boxOn(side, width)
      return room.isFree(box) && !isAbroad(box)
    })
    if (!free && !isForced) return false
    const { left, right, top, bottom } = boxOn(free ?? sides[0]!, width)
    room.take({ left: left - 10, right: right + 10, top: top - 6, bottom: bottom + 6 })
    const x = Math.max(4, Math.min(left, frame.width - width - 4))
    const baseline = bottom - 0.25 * size
    context.lineWidth = isActive ? 7 : 4
    context.strokeText(text, x, baseline)
    context.fillStyle = isActive ? palette.ink : palette.inkSoft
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

function truncateLabel(text: string, length: number) {
  return text.length <= length ? text : `${text.slice(0, length - 1).trimEnd()}…`
}

/** Away from the middle of the region, where its documents are; the heart of the map is even. */
function labelSides({ kind }: DrawnNode, isLeft: boolean): Side[] {
  if (kind === 'instruction') return ['below', 'above', 'right', 'left']
  return isLeft ? ['left', 'right', 'below'] : ['right', 'left', 'below']
}

function boxBeside(
  { x, y }: Pixel,
  side: Side,
  distance: number,
  width: number,
  size: number,
): Box {
  const height = 1.25 * size
  const left =
    side === 'right' ? x + distance : side === 'left' ? x - distance - width : x - width / 2
  const top =
    side === 'below'
      ? y + distance - 2
      : side === 'above'
        ? y - distance - height + 2
        : y - 0.66 * size
  return { left, right: left + width, top, bottom: top + height }
}
