/*
 * Paints the map's dots and links with the 2D canvas. showNodes and showLinks store what they are
 * given, and nothing is painted until draw goes through both arrays, links first so that the dots
 * lie on top.
 */
import type { GraphicsLayer } from './GraphicsLayer.ts'
import type { DrawnLink, DrawnNode } from './mapContents.ts'
import { type MapFrame, nodeRadius, prepareLayerCanvas, toPixels } from './mapFrame.ts'
import type { MemoryMapPalette } from './mapPalette.ts'

/** Draws dots and lines where the window can't use a graphics card: slower, and just as well. */
export class PlainLayer implements Pick<GraphicsLayer, keyof GraphicsLayer> {
  #canvas: HTMLCanvasElement
  #nodes: DrawnNode[] = []
  #links: DrawnLink[] = []

  constructor(canvas: HTMLCanvasElement) {
    this.#canvas = canvas
  }

  showNodes(nodes: DrawnNode[]) {
    this.#nodes = nodes
  }

  showLinks(links: DrawnLink[]) {
    // Going from no links to no links is no change; any other call reports one, even with the same
    // links.
    const isChange = links.length > 0 || this.#links.length > 0
    this.#links = links
    return isChange
  }

  /**
   * Nothing to do here: draw reads positions straight from the stored nodes and links each time.
   */
  refill() {}

  draw(frame: MapFrame, palette: MemoryMapPalette, withLinks: boolean) {
    const context = prepareLayerCanvas(this.#canvas, frame)
    if (withLinks) {
      // Many links are drawn fainter: up to 200 are opaque, 400 get 0.5, and beyond some 3,300 it
      // stays at 0.06. Without links the division gives Infinity, which Math.min turns into 1.
      context.globalAlpha = Math.min(1, Math.max(0.06, 200 / this.#links.length))
      // A path is stroked in one colour, so each type gets a path of its own.
      for (const type of ['wikilink', 'frontmatter'] as const) {
        context.strokeStyle = type === 'wikilink' ? palette.edge : palette.edgeStructured
        context.beginPath()
        for (const { edge, source, target } of this.#links) {
          if (edge.type !== type) continue
          const [from, to] = [source, target].map(({ x, y }) => toPixels(frame, [x, y]))
          context.moveTo(from!.x, from!.y)
          context.lineTo(to!.x, to!.y)
        }
        context.stroke()
      }
    }
    context.globalAlpha = 0.78
    for (const node of this.#nodes) {
      const { x, y } = toPixels(frame, [node.x, node.y])
      context.fillStyle = palette.collections[node.color]
      context.beginPath()
      context.arc(x, y, nodeRadius(node, frame), 0, 2 * Math.PI)
      context.fill()
    }
  }

  close() {}
}
