import type { MemoryKind, MemorySummary } from '../../../../shared/memory/memoryDocument.ts'

/** In the map's own units; what lies within the framing box is seen when the map opens. */
export type MapPoint = [x: number, y: number]

export const framingBox = { x: [-1.9, 1.9], y: [-1.58, 1.58] } satisfies Record<string, MapPoint>

const standardCenters = new Map<string, MapPoint>([
  ['instruction', [0, 0]],
  ['person', [-1.05, 0.05]],
  ['project', [1.05, 0.04]],
  ['meeting', [0, 0.88]],
  ['journal', [-0.2, -1.03]],
  ['note', [0.92, -0.88]],
  ['unclassified', [-1.08, -0.92]],
])

/**
 * The known regions have their fixed places; with any other region, all stand in a ring. Where many
 * do, each gets only a part of its usual size.
 */
export function layoutRegions(ids: string[]): { centers: MapPoint[]; size: number } {
  if (ids.every((id) => standardCenters.has(id)))
    return { centers: ids.map((id) => standardCenters.get(id)!), size: 1 }
  const ring = ids.filter((id) => id !== 'instruction')
  const places = ring.map((_, place): MapPoint => {
    const angle = (place / ring.length) * 2 * Math.PI - Math.PI / 2
    return [1.35 * Math.cos(angle), 1.08 * Math.sin(angle)]
  })
  const distances = places.map(([x, y], place) => {
    const next = places[(place + 1) % places.length]!
    return Math.hypot(next[0] - x, next[1] - y) || Number.POSITIVE_INFINITY
  })
  return {
    centers: ids.map((id) => places[ring.indexOf(id)] ?? [0, 0]),
    size: Math.min(1, (0.94 * Math.min(...distances)) / (2 * largestRadius)),
  }
}

const largestRadius = 0.55

/** A region grows with its documents, ever more slowly, so that it never meets its neighbours. */
export function regionRadius(role: MemoryKind, count: number, size: number): MapPoint {
  if (role === 'instruction') return [0.3, 0.3]
  const growth = Math.min(1, Math.log2(count + 1) / 7)
  return [(0.33 + 0.22 * growth) * size, (0.3 + 0.25 * growth) * size]
}

export function placeInRegion(
  { id, kind }: Pick<MemorySummary, 'id' | 'kind'>,
  region: { center: MapPoint; radius: MapPoint } | undefined,
  isAnchor: boolean,
) {
  const { center, radius } = region ?? { center: [0, 0], radius: [0.4, 0.4] }
  const hash = hashNodeId(id)
  const angle = ((hash % 360) * Math.PI) / 180
  const distance = isAnchor ? 0 : nodeDistance(hash >>> 8, kind, radius)
  return {
    x: center[0] + Math.cos(angle) * distance,
    y: center[1] + Math.sin(angle) * distance,
  }
}

function nodeDistance(spread: number, kind: MemoryKind, radius: MapPoint) {
  if (kind === 'instruction') return 0.13 + (spread % 100) / 980
  const limit = 0.88 * Math.min(...radius)
  const start = Math.min(0.08, limit / 3)
  return start + ((spread % 1000) / 999) * (limit - start)
}

/** FNV-1a over the characters. */
function hashNodeId(id: string) {
  let hash = 2_166_136_261
  for (let index = 0; index < id.length; index++)
    hash = Math.imul(hash ^ id.charCodeAt(index), 16_777_619)
  return hash >>> 0
}
