import { CameraMover } from './CameraMover.ts'
import {
  type CameraState,
  fitCameraToNodes,
  homeCamera,
  type Pixel,
  projectCamera,
} from './cameraStates.ts'
import { drawGuidesLayer } from './drawGuidesLayer.ts'
import { drawSemanticsLayer } from './drawSemanticsLayer.ts'
import { followGestures } from './followGestures.ts'
import { GraphicsLayer } from './GraphicsLayer.ts'
import {
  detailRatio,
  linkVisibility,
  type MemoryMapLinkMode,
  sparseMapSize,
} from './linkVisibility.ts'
import { type MapContents, neighborhood, readMapContents } from './mapContents.ts'
import {
  type DrawnNodes,
  type MapFrame,
  type MapScene,
  nodeRadius,
  prepareLayerCanvas,
  toPixels,
} from './mapFrame.ts'

export interface MapView extends MapScene {
  linkMode: MemoryMapLinkMode
  /** Only the selected document and its neighbours are shown. */
  focusNeighborhood: boolean
}

export interface MapListeners {
  onSelect: (documentId: string) => void
  /** The user has come close enough for details, or has left them. */
  onDetailChange: (isClose: boolean) => void
  onCameraRest: (camera: CameraState) => void
}

/** Links and labels come back so long after the last movement. */
const restAfter = 160
const fadeTime = 140
/** How far from a small dot the pointer still means it. */
const reach = 5

/**
 * The drawn map, in three layers: the chart below, links and dots from the graphics card, signs and
 * labels above. Close it in the end.
 */
export class MapRenderer {
  #stage: HTMLElement
  #listeners: MapListeners
  #guides = document.createElement('canvas')
  #dots = document.createElement('canvas')
  #signs = document.createElement('canvas')
  #graphics: GraphicsLayer
  #camera: CameraMover
  #resized: ResizeObserver
  #endGestures: () => void

  #view: MapView
  #contents: MapContents
  #drawn!: DrawnNodes
  #hoveredId: string | null = null
  #isClose: boolean

  #frame = 0
  /** The graphics card's layer only changes with the camera, the documents and their links. */
  #areDotsStale = true
  #restTimer: ReturnType<typeof setTimeout> | undefined
  #restingSince = Number.NEGATIVE_INFINITY

  constructor(stage: HTMLElement, view: MapView, camera: CameraState, listeners: MapListeners) {
    this.#stage = stage
    this.#view = view
    this.#listeners = listeners
    this.#contents = readMapContents(view.projection)
    this.#isClose = camera.ratio <= detailRatio
    this.#graphics = new GraphicsLayer(this.#dots, () => this.#redrawAll())
    stage.replaceChildren(this.#guides, this.#dots, this.#signs)
    this.#camera = new CameraMover(camera, (state) => this.#follow(state))
    this.#endGestures = followGestures(stage, {
      onPan: (by) => this.#camera.pan(by),
      onThrow: ({ x, y }) => this.#camera.pan({ x: x * 90, y: y * 90 }, movement(320)),
      onZoom: (factor, at, isCoarse) => this.#camera.zoom(factor, isCoarse ? movement(160) : 0, at),
      onPoint: (at) => this.#hover(at && this.#nodeAt(at)),
      onPress: (at) => {
        const id = this.#nodeAt(at)
        if (id) listeners.onSelect(id)
      },
    })
    this.#resized = new ResizeObserver(() => this.#resize())
    this.#resized.observe(stage)
    this.#resize()
    this.#chooseNodes()
  }

  show(view: MapView) {
    if (view === this.#view) return
    const { projection } = this.#view
    this.#view = view
    if (view.projection !== projection) this.#contents = readMapContents(view.projection)
    if (!this.#contents.nodeOf.has(this.#hoveredId ?? '')) this.#hoveredId = null
    this.#areDotsStale = true
    this.#chooseNodes()
  }

  zoom(factor: number) {
    this.#camera.zoom(factor, movement(180))
  }

  showAll() {
    this.#camera.moveTo(homeCamera, movement(280))
  }

  /** Brings the documents that are shown now into view. */
  fitToDocuments(duration: number) {
    const camera = fitCameraToNodes(this.#drawn.nodes, this.#camera.viewport)
    if (camera) this.#camera.moveTo(camera, movement(duration))
  }

  close() {
    this.#camera.stop()
    if (this.#restTimer) this.#listeners.onCameraRest(this.#camera.state)
    clearTimeout(this.#restTimer)
    cancelAnimationFrame(this.#frame)
    this.#resized.disconnect()
    this.#endGestures()
    this.#graphics.close()
  }

  #chooseNodes() {
    const { focusNeighborhood, selectedId } = this.#view
    const focus = focusNeighborhood ? neighborhood(this.#contents, selectedId) : null
    const isShown = ({ id }: { id: string }) => !focus || focus.has(id)
    const nodes = this.#contents.nodes.filter(isShown)
    const byImportance = this.#contents.byImportance.filter(isShown)
    this.#graphics.showNodes(nodes)
    this.#chooseLinks({ nodes, byImportance, focus })
  }

  /** Also decides what stands out. */
  #chooseLinks(shown: Pick<DrawnNodes, 'nodes' | 'byImportance' | 'focus'>) {
    const { linkMode, selectedId } = this.#view
    const { nodeOf, links, nodes } = this.#contents
    const isDetailed = this.#isClose || nodes.length <= sparseMapSize
    const view = {
      linkMode,
      selectedId,
      hoveredId: this.#hoveredId,
      focus: shown.focus,
      isDetailed,
    }
    const visibilities = links.map(({ edge }) => linkVisibility(edge, view))
    if (this.#graphics.showLinks(links.filter((_, index) => visibilities[index] === 'shown')))
      this.#areDotsStale = true
    this.#drawn = {
      ...shown,
      activeLinks: links.filter((_, index) => visibilities[index] === 'active'),
      hovered: nodeOf.get(this.#hoveredId ?? ''),
      selected: nodeOf.get(selectedId ?? ''),
    }
    this.#redraw()
  }

  #nodeAt(at: Pixel) {
    const frame = this.#currentFrame()
    let found: string | null = null
    let closest = reach
    // The large ones come last and win: they are drawn over the others.
    for (const node of this.#drawn.nodes) {
      const { x, y } = toPixels(frame, [node.x, node.y])
      const distance = Math.max(0, Math.hypot(at.x - x, at.y - y) - nodeRadius(node, frame))
      if (distance > closest) continue
      closest = distance
      found = node.id
    }
    return found
  }

  #hover(id: string | null) {
    if (id === this.#hoveredId) return
    this.#hoveredId = id
    this.#stage.toggleAttribute('data-pointing', id !== null)
    this.#chooseLinks(this.#drawn)
  }

  #follow(camera: CameraState) {
    clearTimeout(this.#restTimer)
    this.#restingSince = Number.POSITIVE_INFINITY
    this.#restTimer = setTimeout(() => {
      this.#restTimer = undefined
      this.#restingSince = performance.now()
      this.#redrawAll()
      this.#listeners.onCameraRest(camera)
    }, restAfter)
    this.#redrawAll()
    const isClose = camera.ratio <= detailRatio
    if (isClose === this.#isClose) return
    this.#isClose = isClose
    this.#listeners.onDetailChange(isClose)
    this.#chooseLinks(this.#drawn)
  }

  #resize() {
    const { clientWidth: width, clientHeight: height } = this.#stage
    this.#camera.viewport = { width, height }
    this.#redrawAll()
  }

  #redrawAll() {
    this.#areDotsStale = true
    this.#redraw()
  }

  #redraw() {
    cancelAnimationFrame(this.#frame)
    this.#frame = requestAnimationFrame(() => this.#draw())
  }

  #draw() {
    const frame = this.#currentFrame()
    if (!frame.width || !frame.height) return
    const { linkMode, selectedId, projection, palette } = this.#view
    const rested = performance.now() - this.#restingSince
    const showFlows =
      linkMode === 'auto' &&
      selectedId === null &&
      this.#hoveredId === null &&
      projection.nodes.length > sparseMapSize &&
      !this.#isClose
    drawGuidesLayer(prepareLayerCanvas(this.#guides, frame), this.#view, frame, showFlows)
    if (this.#areDotsStale) this.#graphics.draw(frame, palette, rested >= 0)
    this.#areDotsStale = false
    const labelOpacity = Math.min(1, Math.max(0, rested / (movement(fadeTime) || 1)))
    const signs = prepareLayerCanvas(this.#signs, frame)
    drawSemanticsLayer(signs, this.#view, frame, this.#drawn, showFlows, labelOpacity)
    if (rested >= 0 && labelOpacity < 1) this.#redraw()
  }

  #currentFrame(): MapFrame {
    const { state, viewport } = this.#camera
    const { ratio } = state
    const place = projectCamera(state, viewport)
    const sizeFactor = nodeSizeFactor(this.#drawn.nodes.length, ratio, place.scale * ratio)
    return { ...viewport, ...place, ratio, sizeFactor }
  }
}

/**
 * In a full map or a small window the nodes begin as small dots that hardly cover each other, and
 * grow more slowly than the room between them.
 */
function nodeSizeFactor(count: number, ratio: number, homeScale: number) {
  const crowding = Math.max(0.28, Math.sqrt(220 / Math.max(1, count)))
  const firstSize = Math.min(1, crowding * (homeScale / 200))
  return Math.min(1 / Math.sqrt(ratio), firstSize / ratio ** 0.7, 1.9)
}

/** No movement for those who have asked the system for less. */
function movement(duration: number) {
  return matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : duration
}
