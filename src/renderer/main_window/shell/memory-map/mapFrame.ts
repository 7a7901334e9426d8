import type { Pixel } from './cameraStates.ts'
import type { DrawnLink, DrawnNode } from './mapContents.ts'
import type { RegionFlow } from './mapFacts.ts'
import type { MapPoint } from './mapLayout.ts'
import type { MemoryMapPalette } from './mapPalette.ts'
import type { MemoryMapRegion } from './projectMemoryGraph.ts'

/** The chart that the documents lie on. */
export interface MapScene {
  regions: MemoryMapRegion[]
  flows: RegionFlow[]
  palette: MemoryMapPalette
}

/** Where it stands in the window at this moment. */
export interface MapFrame {
  width: number
  height: number
  /** Of the camera: 1 shows the whole map, less is closer. */
  ratio: number
  /** Pixels for each map unit. */
  scale: number
  /** The pixel of the map's origin. */
  origin: Pixel
  /** How much larger the nodes are than in the home view of a middle-sized window. */
  growth: number
  /** Dots of the screen for each pixel. */
  density: number
}

/** The documents that are on the map now, and what the user points at. */
export interface ShownDocuments {
  /** The large ones last, over the small ones. */
  nodes: DrawnNode[]
  /** The order in which they get their labels as long as there is room. */
  byImportance: DrawnNode[]
  hovered: DrawnNode | undefined
  selected: DrawnNode | undefined
  /** When the user looks at one document's neighbourhood: its documents. */
  focus: ReadonlySet<string> | null
  activeLinks: DrawnLink[]
  /** The documents at their ends. */
  linked: ReadonlySet<DrawnNode>
}

/** With a document chosen, only what belongs to it stands out. */
export function isFaded(node: DrawnNode, { selected, hovered, linked }: ShownDocuments) {
  return selected !== undefined && linked.size > 0 && node !== hovered && !linked.has(node)
}

/** What is left of their colour. */
export const fadedOpacity = 0.35

export function toPixels({ scale, origin }: MapFrame, [x, y]: MapPoint): Pixel {
  return { x: origin.x + x * scale, y: origin.y - y * scale }
}

export function toMapPoint({ scale, origin }: MapFrame, { x, y }: Pixel): MapPoint {
  return [(x - origin.x) / scale, (origin.y - y) / scale]
}

export function nodeRadius(node: DrawnNode, { growth }: MapFrame) {
  return Math.max(3.5, Math.min(node.firstRadius * growth, node.largestRadius))
}

/** The control point of a curve that leaves the straight line by this part of its length. */
export function bentMiddle(from: Pixel, to: Pixel, bend: number): Pixel {
  return {
    x: (from.x + to.x) / 2 + (to.y - from.y) * bend,
    y: (from.y + to.y) / 2 - (to.x - from.x) * bend,
  }
}

export function strokeCurve(
  context: CanvasRenderingContext2D,
  from: Pixel,
  control: Pixel,
  to: Pixel,
) {
  context.beginPath()
  context.moveTo(from.x, from.y)
  context.quadraticCurveTo(control.x, control.y, to.x, to.y)
  context.stroke()
}

export function sizeCanvas(canvas: HTMLCanvasElement, { width, height, density }: MapFrame) {
  const size = { width: Math.round(width * density), height: Math.round(height * density) }
  // Setting the size also empties the canvas and takes time.
  if (canvas.width !== size.width) canvas.width = size.width
  if (canvas.height !== size.height) canvas.height = size.height
}

/** Sizes an overlay to its window and clears it. */
export function prepareLayerCanvas(canvas: HTMLCanvasElement, frame: MapFrame) {
  sizeCanvas(canvas, frame)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Memory Explorer canvas is unavailable')
  context.setTransform(frame.density, 0, 0, frame.density, 0, 0)
  context.clearRect(0, 0, frame.width, frame.height)
  return context
}
