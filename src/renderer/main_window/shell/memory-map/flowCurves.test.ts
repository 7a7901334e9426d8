/*
 * Checks flowCurves against the real region layout: whichever two regions a flow connects, some of
 * its middle stretch must lie outside all regions. The regions get their centers from
 * layoutRegions and fixed radii, and each pair is projected through one frame with the whole test
 * viewport.
 */
import { expect, test } from 'vitest'
import { projectCamera } from './cameraStates.ts'
import { flowCurves, pointOnFlow } from './flowCurves.ts'
import type { MapFrame, MapScene } from './mapFrame.ts'
import { layoutRegions } from './mapLayout.ts'
import type { MemoryMapRegion } from './projectMemoryGraph.ts'
import { isAtSea } from './regionShapes.ts'

const viewport = { width: 1200, height: 800 }
const frame = { ...viewport, ...projectCamera({ x: 0.5, y: 0.5, ratio: 1 }, viewport) } as MapFrame

test('every flow comes to light between its regions, also where these touch', () => {
  const ids = ['instruction', 'person', 'project', 'meeting', 'journal', 'note', 'unclassified']
  const centers = layoutRegions(ids).centers
  const regions = ids.map((id, index) => {
    const isHeart = id === 'instruction'
    // The region of instructions is the small one; the other six share one larger radius.
    const radius = isHeart ? [0.3, 0.3] : [0.55, 0.55]
    return { id, semanticRole: isHeart ? id : 'note', center: centers[index], radius }
  }) as MemoryMapRegion[]
  // Pairs each region with the ones after it, so 7 regions give 6 + 5 + 4 + 3 + 2 + 1 = 21 flows,
  // none of them twice.
  const flows = ids.flatMap((sourceRegionId, index) =>
    ids.slice(index + 1).map((targetRegionId) => {
      return { id: `${sourceRegionId}:${targetRegionId}`, sourceRegionId, targetRegionId, count: 1 }
    }),
  )
  const hidden = flows.filter((flow) => {
    // Each flow is passed alone. Together, those past the limit of drawn flows would be cut off
    // and never tested.
    const [curve] = flowCurves({ regions, flows: [flow] } as MapScene, frame)
    const points = [0.3, 0.35, 0.4, 0.45, 0.5, 0.55, 0.6, 0.65, 0.7]
    return !points.some((part) => isAtSea(pointOnFlow(curve!, part), regions, frame))
  })
  // Comparing ids instead of a count makes a failure name the flows that stay hidden.
  expect(hidden.map(({ id }) => id)).toEqual([])
})
