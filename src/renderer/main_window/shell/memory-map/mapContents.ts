import type { DrawnLink } from './mapFrame.ts'
import type { MemoryMapNode, MemoryMapProjection } from './projectMemoryGraph.ts'

/** A projection, sorted and linked up for drawing. */
export interface MapContents {
  nodeOf: Map<string, MemoryMapNode>
  /** The large ones last, over the small ones. */
  nodes: MemoryMapNode[]
  /** The order in which they get their labels as long as there is room. */
  byImportance: MemoryMapNode[]
  links: DrawnLink[]
}

export function readMapContents({ nodes, edges }: MemoryMapProjection): MapContents {
  const nodeOf = new Map(nodes.map((node) => [node.id, node]))
  const links = edges.map((edge) => {
    return { edge, source: nodeOf.get(edge.source)!, target: nodeOf.get(edge.target)! }
  })
  const linkCounts = new Map<MemoryMapNode, number>()
  for (const end of links.flatMap(({ source, target }) => [source, target]))
    linkCounts.set(end, (linkCounts.get(end) ?? 0) + 1)
  const importance = (node: MemoryMapNode) =>
    (node.kind === 'instruction' ? 1000 : 1) *
    node.size *
    Math.log2(2 + (linkCounts.get(node) ?? 0))
  const ranks = new Map(nodes.map((node) => [node, importance(node)]))
  return {
    nodeOf,
    nodes: nodes.toSorted((a, b) => a.size - b.size),
    byImportance: nodes.toSorted((a, b) => ranks.get(b)! - ranks.get(a)!),
    links,
  }
}

/** A document and all that it links to or is linked from; nothing when it isn't on the map. */
export function neighborhood({ nodeOf, links }: MapContents, id: string | null) {
  if (id === null || !nodeOf.has(id)) return null
  const incident = links.filter(({ edge }) => edge.source === id || edge.target === id)
  return new Set([id, ...incident.flatMap(({ edge }) => [edge.source, edge.target])])
}
