/*
 * Turns the first flows of the scene into quadratic curves in pixels, from region center to region
 * center. For each flow it builds candidates with growing bends to both sides and takes the first
 * that keeps clear of other regions and shows enough of itself between its own two. pointOnFlow
 * supplies the sample points for that choice and for anything placed along a curve later.
 */
import type { Pixel } from './cameraStates.ts'
import type { RegionFlow } from './mapFacts.ts'
import { bentMiddle, type MapFrame, type MapScene, toPixels } from './mapFrame.ts'
import type { MemoryMapRegion } from './projectMemoryGraph.ts'
import { isAtSea } from './regionShapes.ts'

/**
 * Holds pixels of one frame, so a curve must be computed anew when the camera moves. The control
 * point pulls the curve and does not lie on it.
 */
export interface FlowCurve {
  flow: RegionFlow
  source: MemoryMapRegion
  target: MemoryMapRegion
  from: Pixel
  control: Pixel
  to: Pixel
}

const drawnFlows = 8
const parts = [0.15, 0.2, 0.25, 0.3, 0.35, 0.4, 0.45, 0.5, 0.55, 0.6, 0.65, 0.7, 0.75, 0.8, 0.85]

/** The ways of the strongest flows: apart from each other, and around the regions between. */
export function flowCurves({ regions, flows }: MapScene, frame: MapFrame): FlowCurve[] {
  const regionOf = new Map(regions.map((region) => [region.id, region]))
  // Takes the flows in the order given, so they must come strongest first. A flow whose region is
  // not on the map is dropped, but still uses up one of the eight.
  return flows.slice(0, drawnFlows).flatMap((flow, index) => {
    const source = regionOf.get(flow.sourceRegionId)
    const target = regionOf.get(flow.targetRegionId)
    if (!source || !target) return []
    const from = toPixels(frame, source.center)
    const to = toPixels(frame, target.center)
    // Alternating sides and growing bends keep flows apart that run beside each other.
    const side = index % 2 === 0 ? 1 : -1
    // Gives 20 candidates, gentle ones first and the preferred side before the other. Index 0
    // tries 0.1, -0.1, 0.2, -0.2 up to ±1; index 3 starts with -0.124, 0.124.
    const curves = [0, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9]
      .flatMap((more) => [side, -side].map((way) => way * (0.1 + 0.008 * index + more)))
      .map((bend) => ({ flow, source, target, from, control: bentMiddle(from, to, bend), to }))
    const others = regions.filter((region) => region !== source && region !== target)
    // All 15 samples must avoid foreign regions, and at least 3 must be outside source and target
    // too, or the flow would hardly show.
    const isSeen = (curve: FlowCurve) => {
      const points = parts.map((part) => pointOnFlow(curve, part))
      return (
        points.every((point) => isAtSea(point, others, frame)) &&
        points.filter((point) => isAtSea(point, [source, target], frame)).length >= 3
      )
    }
    // With no fitting candidate, the gentlest bend is used even though it crosses a region.
    return curves.find(isSeen) ?? curves[0]!
  })
}

/** The point after this part of the way, from 0 to 1. */
export function pointOnFlow({ from, control, to }: FlowCurve, part: number): Pixel {
  // The weights of the three points add up to 1. With x values of 0, 40 and 100, half the way
  // gives 0 + 20 + 25 = 45.
  const rest = 1 - part
  const along = (axis: 'x' | 'y') =>
    rest * rest * from[axis] + 2 * rest * part * control[axis] + part * part * to[axis]
  return { x: along('x'), y: along('y') }
}
