import type { MapPoint } from './mapLayout.ts'
import type { MemoryMapRegion } from './projectMemoryGraph.ts'

type Shape = Pick<MemoryMapRegion, 'center' | 'radius'>

/** The region at this place, with a narrow strip of water around it. */
export function regionAt<Region extends Shape>(regions: Region[], [x, y]: MapPoint) {
  return regions.find(
    ({ center, radius }) =>
      ((x - center[0]) / radius[0]) ** 2 + ((y - center[1]) / radius[1]) ** 2 < 1.06 ** 2,
  )
}
