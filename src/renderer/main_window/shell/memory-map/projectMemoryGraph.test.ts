/*
 * Checks the chart that projectMemoryGraph builds from small made-up documents: where regions and
 * nodes lie, which edges remain, and how the filter and the flows read the result. The expected
 * places are exact numbers, so a change to the layout formulas or the id hash shows up here as
 * documents that would move for the user.
 */
import { expect, test } from 'vitest'
import { memoryDocument } from '../../../../../test/support/memoryDocument.ts'
import { defaultCollections } from '../../../../shared/memory/classifyMemoryDocument.ts'
import { toMemorySummary } from '../../../../shared/memory/documentText.ts'
import { defaultFolderNames } from '../../../../shared/memory/workspaceLayout.ts'
import { filterMapDocuments, regionFlows } from './mapFacts.ts'
import { projectMemoryGraph } from './projectMemoryGraph.ts'

const folders = defaultFolderNames
const collections = defaultCollections(folders)
const read = (path: string, text = '') => toMemorySummary(memoryDocument(path, text))
/**
 * The second argument replaces the standard collections, it doesn't add to them.
 */
const project = (documents: ReturnType<typeof read>[], extra = collections) =>
  projectMemoryGraph(documents, { collections: extra, folders })
const regionIds = (map: ReturnType<typeof project>) => map.regions.map(({ id }) => id)

test('an empty memory is a chart of its collections', () => {
  const map = project([])
  expect(map).toMatchObject({ nodes: [], edges: [] })
  expect(map.regions.map(({ id, center, count }) => [id, center, count])).toEqual([
    ['instruction', [0, 0], 0],
    ['person', [-1.05, 0.05], 0],
    ['project', [1.05, 0.04], 0],
    ['meeting', [0, 0.88], 0],
    ['journal', [-0.2, -1.03], 0],
    ['note', [0.92, -0.88], 0],
  ])
  // Without documents the growth is log2(1) / 7 = 0, which leaves the smallest half-axes.
  expect(map.regions[1]).toMatchObject({ radius: [0.33, 0.3] })
})

test('an own collection puts all regions in a ring around the instructions', () => {
  const trips = { ...collections[5]!, id: 'trips', order: 1, matchKinds: [] }
  // Three regions share the ring, 120 degrees apart from -90: person at -90, trips at 30, note at
  // 150. For trips that gives 1.35 × cos 30° = 1.1691 and 1.08 × sin 30° = 0.54.
  const map = project([], [collections[0]!, collections[1]!, trips, collections[5]!])
  const places = Object.fromEntries(
    map.regions.map(({ id, center }) => [id, center.map((value) => Number(value.toFixed(4)))]),
  )
  expect(places).toEqual({
    instruction: [0, 0],
    person: [0, -1.08],
    trips: [1.1691, 0.54],
    note: [-1.1691, 0.54],
  })
})

test('many collections lie in the ring without meeting', () => {
  // With 200 documents log2(201) / 7 is above 1, so the growth is capped at 1 and the regions are
  // as large as the ring allows.
  const own = Array.from({ length: 14 }, (_, order) => ({ ...collections[5]!, id: `own-${order}` }))
  const documents = own.flatMap(({ id }) =>
    Array.from({ length: 200 }, (_, index) =>
      read(`${id}/${index}.md`, `---\ncollections: [${id}]\n---\n`),
    ),
  )
  const { regions } = project(documents, [collections[0]!, ...own])
  for (const [index, region] of regions.slice(1).entries()) {
    // Neighbours are taken from the projected regions, as equal orders are sorted by id as text.
    // The modulo makes the last one meet the first.
    const next = regions[1 + ((index + 1) % own.length)]!
    const distance = Math.hypot(...region.center.map((value, axis) => value - next.center[axis]!))
    // An ellipse fits in a circle of its longer half-axis, so this demands more than that the
    // shapes stay apart.
    expect(distance).toBeGreaterThan(Math.max(...region.radius) + Math.max(...next.radius))
  }
})

test('a document has its place by its id', () => {
  const [node] = project([{ ...read('Notes/a.md'), id: 'abc' }]).nodes
  // The hash of 'abc' is 440920331. Modulo 360 it gives 251 degrees; shifted by 8 bits and modulo
  // 1000 it gives 345, so the distance is 0.08 + 345 / 999 × 0.2154 = 0.1544 from the centre
  // [0.92, -0.88].
  expect(node!.x).toBeCloseTo(0.8697, 4)
  expect(node!.y).toBeCloseTo(-1.026, 4)
  expect(node).toMatchObject({ color: 'sage', size: 6, health: ['orphaned'] })
})

test('the protocol is the heart of the map, other instructions stand around it', () => {
  const { nodes } = project([read('Instructions/Tone.md'), read('Instructions/Protocol.md')])
  expect(nodes[1]).toMatchObject({ x: 0, y: 0, size: 17 })
  const distance = Math.hypot(nodes[0]!.x, nodes[0]!.y)
  expect(distance).toBeGreaterThanOrEqual(0.13)
  // The farthest step is 0.13 + 99 / 980, about 0.231.
  expect(distance).toBeLessThan(0.232)
})

test('two documents have one edge in each direction, and a relation outranks a link', () => {
  // Of these links only the first makes an edge: the others point to the document itself, repeat a
  // pair, or name something that is unknown or has two candidates.
  const ada = read('People/Ada.md', '[[Engine]] [[Ada]] [[Engine|again]] [[Nobody]] [[Budget]]')
  const engine = read('Projects/Engine.md', '---\npeople: Ada\n---\n[[Ada]] [[Budget]]')
  const map = project([ada, engine, read('Notes/Budget.md'), read('Journal/Budget.md')])
  expect(map.edges.map(({ id }) => id)).toEqual([
    'People/Ada.md:Projects/Engine.md:wikilink',
    'Projects/Engine.md:People/Ada.md:frontmatter',
  ])
  // Both directions between two regions add up to one flow.
  expect(regionFlows(map)).toEqual([
    { id: 'person:project', sourceRegionId: 'person', targetRegionId: 'project', count: 2 },
  ])
})

test.each([
  { region: 'all', query: ' ', found: ['People/Joanne.md', 'Notes/Plan.md', 'loose.md'] },
  { region: 'all', query: 'ANN', found: ['People/Joanne.md'] },
  { region: 'person', query: '', found: ['People/Joanne.md', 'Notes/Plan.md'] },
  { region: 'unclassified', query: '', found: ['loose.md'] },
  { region: 'note', query: 'ann', found: [] },
])('filter by $region and "$query"', ({ region, query, found }) => {
  const documents = [
    read('People/Joanne.md'),
    read('Notes/Plan.md', '---\ncollections: [note, person]\n---\n'),
    read('loose.md'),
  ]
  const map = project(documents)
  // This region exists only because of loose.md, which no collection claims.
  expect(regionIds(map)).toContain('unclassified')
  expect(filterMapDocuments(documents, map, region, query).map(({ id }) => id)).toEqual(found)
})
