import type { Pixel } from './cameraStates.ts'
import type { RegionFlow } from './mapFacts.ts'
import type { MapPoint } from './mapLayout.ts'
import type { MemoryMapPalette } from './mapPalette.ts'
import type { MemoryMapEdge, MemoryMapNode, MemoryMapProjection } from './projectMemoryGraph.ts'

/** What the map shows. */
export interface MapScene {
  projection: MemoryMapProjection
  flows: RegionFlow[]
  palette: MemoryMapPalette
  selectedId: string | null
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
  /** Pixels for each unit of a node's size. */
  sizeFactor: number
}

export interface DrawnLink {
  edge: MemoryMapEdge
  source: MemoryMapNode
  target: MemoryMapNode
}

/** The nodes that are on the map now, and what the user points at. */
export interface DrawnNodes {
  /** The large ones last, over the small ones. */
  nodes: MemoryMapNode[]
  /** The order in which they get their labels as long as there is room. */
  byImportance: MemoryMapNode[]
  hovered: MemoryMapNode | undefined
  selected: MemoryMapNode | undefined
  /** When the user looks at one document's neighbourhood: its documents. */
  focus: ReadonlySet<string> | null
  activeLinks: DrawnLink[]
}

export function toPixels({ scale, origin }: MapFrame, [x, y]: MapPoint): Pixel {
  return { x: origin.x + x * scale, y: origin.y - y * scale }
}

export function nodeRadius({ size }: Pick<MemoryMapNode, 'size'>, { sizeFactor }: MapFrame) {
  return Math.max(3.5, size * sizeFactor)
}

/** The control point of a curve that leaves the straight line by this part of its length. */
export function bentMiddle(from: Pixel, to: Pixel, bend: number): Pixel {
  return {
    x: (from.x + to.x) / 2 + (to.y - from.y) * bend,
    y: (from.y + to.y) / 2 - (to.x - from.x) * bend,
  }
}

/** Sizes an overlay to its window and clears it. */
export function prepareLayerCanvas(canvas: HTMLCanvasElement, { width, height }: MapFrame) {
  // Finer than two pixels to one can't be seen, but would have to be filled.
  const density = Math.min(devicePixelRatio || 1, 2)
  const [pixelWidth, pixelHeight] = [width, height].map((size) =>
    Math.max(1, Math.round(size * density)),
  ) as MapPoint
  if (canvas.width !== pixelWidth) canvas.width = pixelWidth
  if (canvas.height !== pixelHeight) canvas.height = pixelHeight
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Memory Explorer canvas is unavailable')
  context.setTransform(density, 0, 0, density, 0, 0)
  context.clearRect(0, 0, width, height)
  return context
}
