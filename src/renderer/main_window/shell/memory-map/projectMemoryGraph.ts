/*
 * Turns memory documents into the plain data that the map draws. Each document is first assigned
 * to its collections; the primary ones are counted, because the counts set the size of the
 * regions. Only then can nodes be placed, since a node needs the centre and radius of its region.
 * Edges come from links and frontmatter relations, resolved among the same documents. Nothing is
 * kept between calls, so equal input gives an equal chart.
 */
import { compareTexts } from '../../../../shared/compareTexts.ts'
import {
  classifyMemoryDocument,
  type MemoryFolders,
  textList,
  unclassifiedCollectionId,
} from '../../../../shared/memory/classifyMemoryDocument.ts'
import { createLinkResolver } from '../../../../shared/memory/LinkResolver.ts'
import type {
  CollectionColor,
  MemoryCollection,
  MemoryKind,
  MemorySummary,
} from '../../../../shared/memory/memoryDocument.ts'
import { countEach } from '../helpers/countEach.ts'
import { documentHealthStates, type MemoryHealthState } from '../memory/documentHealth.ts'
import { layoutRegions, type MapPoint, placeInRegion, regionRadius } from './mapLayout.ts'

/** The memory as a chart: a region per collection, a node per document, an edge per reference. */
export interface MemoryMapProjection {
  nodes: MemoryMapNode[]
  edges: MemoryMapEdge[]
  regions: MemoryMapRegion[]
}

export interface MemoryMapRegion {
  id: string
  label: string
  color: CollectionColor
  semanticRole: MemoryKind
  center: MapPoint
  /** The half-axes of its ellipse. */
  radius: MapPoint
  /**
   * Above the ellipse, as y grows upwards on the map: a centre at 0.88 with a half-axis of 0.3
   * gives 0.88 + 0.3 + 0.1 = 1.28.
   */
  labelPosition: MapPoint
  /**
   * Counts primary collections only, so a document in two collections isn't counted twice.
   */
  count: number
  system: boolean
}

export interface MemoryMapNode {
  id: string
  label: string
  kind: MemoryKind
  collectionIds: string[]
  primaryCollectionId: string
  color: CollectionColor
  x: number
  y: number
  size: number
  health: MemoryHealthState[]
}

/** Points from the document that holds the reference to the one that it means. */
export interface MemoryMapEdge {
  /**
   * Source, target and type joined by colons.
   */
  id: string
  source: string
  target: string
  type: 'wikilink' | 'frontmatter'
  explicit: true
}

interface MemoryMapOrganization {
  collections: MemoryCollection[]
  folders: MemoryFolders
}

const nodeSizes: Record<MemoryKind, number> = {
  instruction: 11,
  person: 9.5,
  project: 8.5,
  meeting: 7,
  journal: 5.5,
  note: 6,
}
/**
 * Larger than any size by kind, so the anchor stands out among the other instructions.
 */
const anchorSize = 17

const unclassifiedRegion: MemoryCollection = {
  id: unclassifiedCollectionId,
  label: 'Unclassified',
  color: 'slate',
  semanticRole: 'note',
  paths: [],
  matchKinds: [],
  tags: [],
  order: 10_000,
  system: true,
}

/** Places every document by its id alone, so that the user finds it where it was. */
export function projectMemoryGraph(
  documents: MemorySummary[],
  organization: MemoryMapOrganization,
): MemoryMapProjection {
  // Runs parallel to the documents: the nodes below look up their membership by index, so neither
  // list may be filtered or sorted in between.
  const memberships = documents.map((document) =>
    classifyMemoryDocument(document, organization.collections, organization.folders),
  )
  const regions = buildRegions(
    organization.collections,
    memberships.map(({ primaryCollectionId }) => primaryCollectionId),
  )
  const regionOf = new Map(regions.map((region) => [region.id, region]))
  const anchor = anchorInstruction(documents)

  const nodes = documents.map((document, index): MemoryMapNode => {
    const { collectionIds, primaryCollectionId } = memberships[index]!
    // The id sets the direction and the share of the distance, the region its centre and reach. A
    // document therefore keeps its direction but moves outwards a little as its region grows.
    const region = regionOf.get(primaryCollectionId)
    // Compared by identity. Without any instruction the anchor is undefined, which equals no
    // document.
    const isAnchor = document === anchor
    return {
      id: document.id,
      label: document.title,
      kind: document.kind,
      collectionIds,
      primaryCollectionId,
      color: region?.color ?? 'slate',
      ...placeInRegion(document, region, isAnchor),
      size: isAnchor ? anchorSize : nodeSizes[document.kind],
      health: documentHealthStates(document),
    }
  })
  return { nodes, edges: findEdges(documents), regions }
}

function buildRegions(collections: MemoryCollection[], primaryIds: string[]): MemoryMapRegion[] {
  const counts = countEach(primaryIds)
  // Copied first, because sort works in place and the array belongs to the caller. The id settles
  // equal orders, so that places in the ring don't depend on the order of the input.
  const shown = [...collections].sort((a, b) => a.order - b.order || compareTexts(a.id, b.id))
  // Comes last and only when needed. It has a fixed place too, so it doesn't push the standard
  // regions into the ring.
  if (counts.has(unclassifiedCollectionId)) shown.push(unclassifiedRegion)

  const { centers, size } = layoutRegions(shown.map(({ id }) => id))
  return shown.map(({ id, label, color, semanticRole, system }, index) => {
    const count = counts.get(id) ?? 0
    const center = centers[index]!
    const radius = regionRadius(semanticRole, count, size)
    const labelPosition: MapPoint = [center[0], center[1] + radius[1] + 0.1]
    return { id, label, color, semanticRole, center, radius, labelPosition, count, system }
  })
}

/** The document at the heart of the map: how Tavrin works for this user. */
function anchorInstruction(documents: MemorySummary[]) {
  // A file named protocol.md wins, then a title "Instruction" or "Instructions", then the lowest
  // id. The last step makes the choice independent of the order of the documents.
  const instructions = documents.filter(({ kind }) => kind === 'instruction')
  return (
    instructions.find(isProtocol) ??
    instructions.find(({ title }) => /^instructions?$/i.test(title)) ??
    instructions.toSorted((a, b) => compareTexts(a.id, b.id))[0]
  )
}

export function isProtocol({ path }: Pick<MemorySummary, 'path'>) {
  // The name must be whole: "Instructions/Protocol.md" and "protocol.md" match, "MyProtocol.md"
  // doesn't.
  return /(^|\/)protocol\.md$/i.test(path)
}

function findEdges(documents: MemorySummary[]) {
  // Knows only the documents given here, so in a filtered map a reference to a hidden document
  // makes no edge.
  const resolver = createLinkResolver(documents)
  const edges = new Map<string, MemoryMapEdge>()
  for (const document of documents) {
    const { people, projects, relationships } = document.frontmatter
    const relations = [people, projects, relationships].flatMap(textList)
    const add = (type: MemoryMapEdge['type'], reference: string) => {
      const source = document.id
      const target = resolver.resolve(reference, document)?.id
      if (!target || target === source) return
      // The direction is part of the key: A to B and B to A stay two edges, while repeated
      // references in one direction share one.
      const pair = `${source}:${target}`
      // A relation says more than a link in the text. The map keeps the place of the first mention.
      if (type === 'frontmatter' || !edges.has(pair))
        edges.set(pair, { id: `${pair}:${type}`, source, target, type, explicit: true })
    }
    // Links go first, so a pair found in both ways keeps the place of its link but ends with the
    // type and id of the relation.
    for (const link of document.links) add('wikilink', link)
    for (const relation of relations) add('frontmatter', relation)
  }
  return [...edges.values()]
}
