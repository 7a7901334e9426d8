import type { Pixel } from './cameraStates.ts'
import type { RegionFlow } from './mapFacts.ts'
import { bentMiddle, type MapFrame, type MapScene, toPixels } from './mapFrame.ts'
import type { MemoryMapRegion } from './projectMemoryGraph.ts'

export interface FlowCurve {
  flow: RegionFlow
  source: MemoryMapRegion
  target: MemoryMapRegion
  from: Pixel
  control: Pixel
  to: Pixel
}

const drawnFlows = 8
/** In map units, around the heart of the map. */
const clearance = 0.43

/** The ways of the strongest flows: apart from each other and around the heart of the map. */
export function flowCurves({ projection, flows }: MapScene, frame: MapFrame): FlowCurve[] {
  const regionOf = new Map(projection.regions.map((region) => [region.id, region]))
  const heart = projection.regions.find(({ semanticRole }) => semanticRole === 'instruction')
  return flows.slice(0, drawnFlows).flatMap((flow, index) => {
    const source = regionOf.get(flow.sourceRegionId)
    const target = regionOf.get(flow.targetRegionId)
    if (!source || !target) return []
    const from = toPixels(frame, source.center)
    const to = toPixels(frame, target.center)
    // Alternating sides and growing bends keep flows apart that run beside each other.
    const side = index % 2 === 0 ? 1 : -1
    let bend = side * (0.1 + 0.008 * index)
    if (heart && source !== heart && target !== heart)
      bend = bendAround(toPixels(frame, heart.center), clearance * frame.scale, from, to, bend)
    return [{ flow, source, target, from, control: bentMiddle(from, to, bend), to }]
  })
}

/** The point after this part of the way, from 0 to 1. */
export function pointOnFlow({ from, control, to }: FlowCurve, part: number): Pixel {
  const rest = 1 - part
  const along = (axis: 'x' | 'y') =>
    rest * rest * from[axis] + 2 * rest * part * control[axis] + part * part * to[axis]
  return { x: along('x'), y: along('y') }
}

/** Bends a way that leads through this circle so far that it passes by. */
function bendAround(center: Pixel, radius: number, from: Pixel, to: Pixel, bend: number) {
  const [dx, dy] = [to.x - from.x, to.y - from.y]
  const length = Math.hypot(dx, dy) || 1
  const [x, y] = [center.x - (from.x + to.x) / 2, center.y - (from.y + to.y) / 2]
  const along = (x * dx + y * dy) / length
  const aside = (x * dy - y * dx) / length
  const isInTheWay = Math.abs(along) < length / 4 && Math.abs((bend * length) / 2 - aside) < radius
  return isInTheWay ? (2 * (aside + Math.sign(bend) * radius)) / length : bend
}
