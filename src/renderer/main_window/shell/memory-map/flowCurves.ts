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
/** In map units: the way that a flow keeps from a region that it passes. */
const clearance = 0.1

/** The ways of the strongest flows: apart from each other, and to be seen between the regions. */
export function flowCurves({ regions, flows }: MapScene, frame: MapFrame): FlowCurve[] {
  const regionOf = new Map(regions.map((region) => [region.id, region]))
  const heart = regions.find(({ semanticRole }) => semanticRole === 'instruction')
  return flows.slice(0, drawnFlows).flatMap((flow, index) => {
    const source = regionOf.get(flow.sourceRegionId)
    const target = regionOf.get(flow.targetRegionId)
    if (!source || !target) return []
    const from = toPixels(frame, source.center)
    const to = toPixels(frame, target.center)
    // Alternating sides and growing bends keep flows apart that run beside each other.
    let bend = (index % 2 === 0 ? 1 : -1) * (0.1 + 0.008 * index)
    const reach = (region: MemoryMapRegion) =>
      (Math.max(...region.radius) + clearance) * frame.scale
    const leastBend = bendOutOf(Math.max(reach(source), reach(target)), from, to)
    if (heart && source !== heart && target !== heart) {
      const center = toPixels(frame, heart.center)
      if (leastBend > 0) bend = Math.abs(bend) * sideAwayFrom(center, from, to)
      bend = bendAround(center, reach(heart), from, to, bend)
    }
    if (Math.abs(bend) < leastBend) bend = Math.sign(bend) * leastBend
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

/** The least bend with which the middle of the way leaves circles that touch. */
function bendOutOf(radius: number, from: Pixel, to: Pixel) {
  const length = Math.hypot(to.x - from.x, to.y - from.y) || 1
  return Math.sqrt(Math.max(0, ((2 * radius) / length) ** 2 - 1))
}

/** The sign of the bend that leads away from this point. */
function sideAwayFrom(point: Pixel, from: Pixel, to: Pixel) {
  const [x, y] = [(from.x + to.x) / 2 - point.x, (from.y + to.y) / 2 - point.y]
  return x * (to.y - from.y) - y * (to.x - from.x) < 0 ? -1 : 1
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
