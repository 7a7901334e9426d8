/*
 * Derives plain facts from a map's projection: how strongly regions are connected, how often each
 * health state occurs, how many links a document has and which documents match a filter. The
 * functions keep no state and leave their input unchanged. Flows go by a document's primary
 * collection alone, while the filter also accepts its other collections.
 */
import { compareTexts } from '../../../../shared/compareTexts.ts'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { countEach } from '../helpers/countEach.ts'
import { type MemoryHealthState, MemoryHealthStates } from '../memory/documentHealth.ts'
import type { MemoryMapProjection } from './projectMemoryGraph.ts'

export interface RegionFlow {
  id: string
  sourceRegionId: string
  targetRegionId: string
  /** References between the two regions, in both directions. */
  count: number
}

/** How strongly the regions are connected, the strongest first. */
export function regionFlows({ nodes, edges }: MemoryMapProjection): RegionFlow[] {
  const regionOf = new Map(nodes.map(({ id, primaryCollectionId }) => [id, primaryCollectionId]))
  const flows = new Map<string, RegionFlow>()
  for (const { source, target } of edges) {
    const ends = [regionOf.get(source), regionOf.get(target)]
    // Sorting the two ids makes direction irrelevant: a link from person to note and one back
    // share one id and give a count of 2. An end without a node is filtered out first, which
    // leaves the second id undefined, and the link is skipped below.
    const [sourceRegionId, targetRegionId] = ends
      .filter((id) => id !== undefined)
      .sort(compareTexts)
    if (!sourceRegionId || !targetRegionId || sourceRegionId === targetRegionId) continue
    const id = `${sourceRegionId}:${targetRegionId}`
    const count = (flows.get(id)?.count ?? 0) + 1
    flows.set(id, { id, sourceRegionId, targetRegionId, count })
  }
  // Equal counts are ordered by id, so that the result does not depend on the order of the edges.
  // flowCurves cuts this list off and chooses bends by position in it.
  return [...flows.values()].sort((a, b) => b.count - a.count || compareTexts(a.id, b.id))
}

/** How many documents are in each state that occurs, in the order in which states are shown. */
export function summarizeMapHealth({ nodes }: MemoryMapProjection) {
  // A document with two states counts in both, so the sum can exceed the number of documents.
  const counts = countEach(nodes.flatMap(({ health }) => health))
  return (Object.keys(MemoryHealthStates) as MemoryHealthState[]).flatMap((state) => {
    const count = counts.get(state)
    return count ? [{ state, count }] : []
  })
}

export function countSelectedLinks({ edges }: MemoryMapProjection, selectedId: string | null) {
  if (!selectedId) return 0
  // Counts edges, not neighbours: a link there and one back make 2, and a link of a document to
  // itself makes 1.
  return edges.filter(({ source, target }) => source === selectedId || target === selectedId).length
}

/** The documents of one region (`all` for every region) whose title holds the text. */
export function filterMapDocuments(
  documents: MemorySummary[],
  { nodes }: MemoryMapProjection,
  region: string,
  query: string,
) {
  const text = query.trim().toLowerCase()
  // Returns the given array itself, including documents that have no node on the map. Every other
  // filter requires a node.
  if (region === 'all' && !text) return documents
  const members = new Set(
    nodes
      .filter(
        ({ collectionIds, primaryCollectionId }) =>
          region === 'all' || primaryCollectionId === region || collectionIds.includes(region),
      )
      .map(({ id }) => id),
  )
  // An empty text is contained in every title, so a region alone filters by membership. The order
  // of the documents is kept.
  return documents.filter(({ id, title }) => members.has(id) && title.toLowerCase().includes(text))
}
