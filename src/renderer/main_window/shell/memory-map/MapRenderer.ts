import { animate } from './animate.ts'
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
import { flowCurves } from './flowCurves.ts'
import { followGestures } from './followGestures.ts'
import { GraphicsLayer, hasGraphics } from './GraphicsLayer.ts'
import {
  detailRatio,
  linkVisibility,
  type MemoryMapLinkMode,
  sparseMapSize,
} from './linkVisibility.ts'
import { glideBetween, type MapContents, neighborhood, readMapContents } from './mapContents.ts'
import type { RegionFlow } from './mapFacts.ts'
import {
  fadedOpacity,
  type MapFrame,
  nodeRadius,
  prepareLayerCanvas,
  type ShownDocuments,
  toPixels,
} from './mapFrame.ts'
import type { MemoryMapPalette } from './mapPalette.ts'
import { PlainLayer } from './PlainLayer.ts'
import type { MemoryMapProjection } from './projectMemoryGraph.ts'
import { TakenRoom } from './TakenRoom.ts'

export interface MapView {
  projection: MemoryMapProjection
  flows: RegionFlow[]
  palette: MemoryMapPalette
  selectedId: string | null
  linkMode: MemoryMapLinkMode
  /** Only the selected document and its neighbours are shown. */
  focusNeighborhood: boolean
}

interface MapListeners {
  onSelect: (documentId: string) => void
  /** The user has come close enough for details, or has left them. */
  onDetailChange: (isClose: boolean) => void
  onCameraRest: (camera: CameraState) => void
}

/** Links and labels come back so long after the last movement. */
const restAfter = 160
const fadeTime = 140
/** So far from the map's edge a chosen document has room for its name. */
const edge = 60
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
  #graphics: GraphicsLayer | PlainLayer
  #camera: CameraMover
  #resized: ResizeObserver
  #endGestures: () => void

  #view: MapView
  #contents: MapContents
  #shown!: ShownDocuments
  #hoveredId: string | null = null
  #isClose: boolean

  #stopGlide = () => {}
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
    this.#graphics = hasGraphics()
      ? new GraphicsLayer(this.#dots, () => this.#redrawAll())
      : new PlainLayer(this.#dots)
    stage.replaceChildren(this.#guides, this.#dots, this.#signs)
    this.#camera = new CameraMover(camera, (state) => this.#follow(state))
    this.#endGestures = followGestures(stage, {
      onPan: (by, isCoarse) => this.#camera.pan(by, isCoarse ? 320 : 0),
      onZoom: (factor, isCoarse, at) => this.#camera.zoom(factor, isCoarse ? 160 : 0, at),
      onPoint: (at) => this.#hover(at && this.#nodeAt(at)),
      onPress: (at) => {
        const id = this.#nodeAt(at)
        if (id) listeners.onSelect(id)
        return id !== null
      },
    })
    this.#resized = new ResizeObserver(() => this.#resize())
    // Also tells when the window comes to a finer screen.
    this.#resized.observe(stage, { box: 'device-pixel-content-box' })
    this.#chooseNodes()
    this.#resize()
  }

  show(view: MapView) {
    if (view === this.#view) return
    const { projection } = this.#view
    this.#view = view
    if (view.projection !== projection) this.#changeContents(readMapContents(view.projection))
    if (!this.#contents.nodeOf.has(this.#hoveredId ?? '')) this.#hoveredId = null
    this.#areDotsStale = true
    this.#chooseNodes()
  }

  zoom(factor: number) {
    this.#camera.zoom(factor, 180)
  }

  showAll() {
    this.#camera.moveTo(homeCamera, 280)
  }

  /** Brings the documents that are shown now into view. */
  fitToDocuments(duration: number) {
    // Where they will be: some may still be moving.
    const { focus } = this.#shown
    const nodes = this.#view.projection.nodes.filter(({ id }) => !focus || focus.has(id))
    const covered = Math.max(0, ...this.#coveredPlaces().map(({ bottom }) => bottom))
    const camera = fitCameraToNodes(nodes, this.#camera.viewport, covered)
    if (camera) this.#camera.moveTo(camera, duration)
  }

  close() {
    this.#camera.stop()
    this.#stopGlide()
    if (this.#restTimer) this.#listeners.onCameraRest(this.#camera.state)
    clearTimeout(this.#restTimer)
    cancelAnimationFrame(this.#frame)
    this.#resized.disconnect()
    this.#endGestures()
    this.#graphics.close()
  }

  #changeContents(contents: MapContents) {
    this.#stopGlide()
    const glide = glideBetween(this.#contents, contents)
    this.#contents = contents
    this.#stopGlide = animate(320, (part) => {
      glide(part)
      this.#graphics.refill()
      this.#redrawAll()
    })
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
  #chooseLinks(shown: Pick<ShownDocuments, 'nodes' | 'byImportance' | 'focus'>) {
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
    const activeLinks = links.filter((_, index) => visibilities[index] === 'active')
    this.#shown = {
      ...shown,
      activeLinks,
      linked: new Set(activeLinks.flatMap(({ source, target }) => [source, target])),
      hovered: nodeOf.get(this.#hoveredId ?? ''),
      selected: nodeOf.get(selectedId ?? ''),
    }
    const isFocused = this.#shown.selected !== undefined && activeLinks.length > 0
    this.#dots.style.opacity = isFocused ? String(fadedOpacity) : ''
    this.#redraw()
  }

  #nodeAt(at: Pixel) {
    const frame = this.#currentFrame()
    let found: string | null = null
    let closest = reach
    // The large ones come last and win: they are drawn over the others.
    for (const node of this.#shown.nodes) {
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
    this.#chooseLinks(this.#shown)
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
    this.#chooseLinks(this.#shown)
  }

  #resize() {
    const { clientWidth: width, clientHeight: height } = this.#stage
    this.#camera.viewport = { width, height }
    // The chosen document has just opened beside the map, and took a part of it.
    this.#keepSelectedInSight()
    this.#redrawAll()
  }

  #keepSelectedInSight() {
    const selected = this.#contents.nodeOf.get(this.#view.selectedId ?? '')
    if (!selected) return
    const { width, height } = this.#camera.viewport
    const at = toPixels(this.#currentFrame(), [selected.x, selected.y])
    const inward = (place: number, size: number) =>
      Math.min(size - edge, Math.max(edge, place)) - place
    const by = { x: inward(at.x, width), y: inward(at.y, height) }
    if (by.x || by.y) this.#camera.pan(by, 0)
  }

  #redrawAll() {
    this.#areDotsStale = true
    this.#redraw()
  }

  #redraw() {
    // Kept when it waits already: in a movement, each step comes just before the last one is drawn.
    this.#frame ||= requestAnimationFrame(() => {
      this.#frame = 0
      this.#draw()
    })
  }

  #draw() {
    const frame = this.#currentFrame()
    if (!frame.width || !frame.height) return
    const { linkMode, selectedId, flows, palette } = this.#view
    const { regions, nodes } = this.#contents
    const scene = { regions, flows, palette }
    const rested = performance.now() - this.#restingSince
    const areFlowsShown =
      linkMode === 'auto' &&
      selectedId === null &&
      this.#hoveredId === null &&
      nodes.length > sparseMapSize &&
      !this.#isClose
    const curves = areFlowsShown ? flowCurves(scene, frame) : []
    drawGuidesLayer(prepareLayerCanvas(this.#guides, frame), scene, frame, curves)
    if (this.#areDotsStale) this.#graphics.draw(frame, palette, rested >= 0)
    this.#areDotsStale = false
    const labelOpacity = Math.min(1, Math.max(0, rested / fadeTime))
    const signs = prepareLayerCanvas(this.#signs, frame)
    const room = new TakenRoom(frame, this.#coveredPlaces())
    drawSemanticsLayer(signs, scene, frame, this.#shown, curves, labelOpacity, room)
    if (rested >= 0 && labelOpacity < 1) this.#redraw()
  }

  /** Where the window's own words lie over the map. */
  #coveredPlaces() {
    const { left, top } = this.#stage.getBoundingClientRect()
    const words = this.#stage.parentElement?.querySelectorAll('[data-over-map]') ?? []
    return [...words].map((element) => {
      const box = element.getBoundingClientRect()
      return {
        left: box.left - left,
        right: box.right - left,
        top: box.top - top,
        bottom: box.bottom - top,
      }
    })
  }

  #currentFrame(): MapFrame {
    const { state, viewport } = this.#camera
    const { ratio } = state
    const place = projectCamera(state, viewport)
    // Nodes grow more slowly than the room between them. A small neighbourhood has room at once.
    const { focus } = this.#shown
    const isRoomy = focus !== null && focus.size <= 40
    const growth = isRoomy ? 10 : Math.min(1.2, (place.scale * ratio) / 200) / ratio ** 0.6
    // Finer than two dots to a pixel can't be seen, but would have to be filled.
    const density = Math.min(devicePixelRatio || 1, 2)
    return { ...viewport, ...place, ratio, growth, density }
  }
}
