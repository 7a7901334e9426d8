import type { Pixel } from './cameraStates.ts'
import { type MapFrame, toMapPoint } from './mapFrame.ts'
import type { MemoryMapRegion } from './projectMemoryGraph.ts'
import type { Box } from './TakenRoom.ts'

/** Whether this is open sea, with a narrow strip of water kept to the regions. */
export function isAtSea(pixel: Pixel, regions: MemoryMapRegion[], frame: MapFrame) {
  const [x, y] = toMapPoint(frame, pixel)
  return regions.every(
    ({ center, radius }) =>
      ((x - center[0]) / radius[0]) ** 2 + ((y - center[1]) / radius[1]) ** 2 > 1.06 ** 2,
  )
}

/** Whether a text there would seem to belong to one of these regions. */
export function isOnRegion(
  { left, right, top, bottom }: Box,
  regions: MemoryMapRegion[],
  frame: MapFrame,
) {
  const isLand = (x: number) => [top, bottom].some((y) => !isAtSea({ x, y }, regions, frame))
  return [left, (left + right) / 2, right].some(isLand)
}
