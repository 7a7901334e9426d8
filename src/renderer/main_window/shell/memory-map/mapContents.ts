import { countEach } from '../helpers/countEach.ts'
import type {
  MemoryMapEdge,
  MemoryMapNode,
  MemoryMapProjection,
  MemoryMapRegion,
} from './projectMemoryGraph.ts'

/** A document on the map. It may still be on its way to the place that the projection gives it. */
export interface DrawnNode extends MemoryMapNode {
  /** In pixels, when the whole map is in view. */
  firstRadius: number
  /** However close the user comes. */
  largestRadius: number
}

export interface DrawnLink {
  edge: MemoryMapEdge
  source: DrawnNode
  target: DrawnNode
}

/** A projection, sorted and linked up for drawing. */
export interface MapContents {
  regions: MemoryMapRegion[]
  nodeOf: Map<string, DrawnNode>
  /** The large ones last, over the small ones. */
  nodes: DrawnNode[]
  /** The order in which they get their labels as long as there is room. */
  byImportance: DrawnNode[]
  links: DrawnLink[]
}

export function readMapContents({ nodes, edges, regions }: MemoryMapProjection): MapContents {
  const counts = new Map(regions.map(({ id, count }) => [id, count]))
  const drawn = nodes.map((node) => drawnNode(node, counts.get(node.primaryCollectionId) ?? 0))
  const nodeOf = new Map(drawn.map((node) => [node.id, node]))
  const links = edges.map((edge) => {
    return { edge, source: nodeOf.get(edge.source)!, target: nodeOf.get(edge.target)! }
  })
  const linkCounts = countEach(links.flatMap(({ source, target }) => [source, target]))
  const importance = (node: DrawnNode) =>
    (node.kind === 'instruction' ? 1000 : 1) *
    node.size *
    Math.log2(2 + (linkCounts.get(node) ?? 0))
  const ranks = new Map(drawn.map((node) => [node, importance(node)]))
  return {
    regions: regions.map((region) => ({ ...region })),
    nodeOf,
    nodes: drawn.toSorted((a, b) => a.size - b.size),
    byImportance: drawn.toSorted((a, b) => ranks.get(b)! - ranks.get(a)!),
    links,
  }
}

/** In a full region the documents begin as small dots that hardly cover each other. */
function drawnNode(node: MemoryMapNode, neighbors: number): DrawnNode {
  const crowding = Math.max(0.28, Math.min(1, Math.sqrt(40 / Math.max(1, neighbors))))
  return { ...node, firstRadius: node.size * crowding, largestRadius: node.size * 1.9 }
}

/** A document and all that it links to or is linked from; nothing when it isn't on the map. */
export function neighborhood({ nodeOf, links }: MapContents, id: string | null) {
  if (id === null || !nodeOf.has(id)) return null
  const incident = links.filter(({ edge }) => edge.source === id || edge.target === id)
  return new Set([id, ...incident.flatMap(({ edge }) => [edge.source, edge.target])])
}

/**
 * Puts what both maps hold where it was, and returns how to bring it to its new place: regions grow
 * and make room as memories come and go, and the user must not lose the one that he looks at.
 */
export function glideBetween(before: MapContents, after: MapContents) {
  const nodes = after.nodes.flatMap((node) => {
    const from = before.nodeOf.get(node.id)
    const isMoved = from && (from.x !== node.x || from.y !== node.y)
    return isMoved ? [{ node, from: { x: from.x, y: from.y }, to: { x: node.x, y: node.y } }] : []
  })
  const regions = after.regions.flatMap((region) => {
    const from = before.regions.find(({ id }) => id === region.id)
    return from ? [{ region, from: { ...from }, to: { ...region } }] : []
  })
  return (part: number) => {
    const between = (from: number, to: number) => from + (to - from) * part
    for (const { node, from, to } of nodes) {
      node.x = between(from.x, to.x)
      node.y = between(from.y, to.y)
    }
    for (const { region, from, to } of regions)
      for (const place of ['center', 'radius', 'labelPosition'] as const) {
        const [[fromX, fromY], [toX, toY]] = [from[place], to[place]]
        region[place] = [between(fromX, toX), between(fromY, toY)]
      }
  }
}
