/*
 * Writes the region names and the flow counts onto the map's canvas, each in a box that is claimed
 * in a shared TakenRoom so that later texts can keep clear of it. A region label tries six places
 * around its region and is drawn even if none fits, while a flow count is left out when no free
 * place at sea is found. Both work in pixels of the given frame, and both measure a text with the
 * font it will be drawn in before they choose its box.
 */
import { truncateLabel } from '../../../../shared/truncateLabel.ts'
import { type FlowCurve, pointOnFlow } from './flowCurves.ts'
import { type MapFrame, type MapScene, toPixels } from './mapFrame.ts'
import { textColor } from './mapPalette.ts'
import type { MemoryMapRegion } from './projectMemoryGraph.ts'
import { isAtSea, isOnRegion } from './regionShapes.ts'
import type { Box, TakenRoom } from './TakenRoom.ts'

type Context = CanvasRenderingContext2D

/** The names of the regions with their counts. */
export function drawRegionLabels(
  context: Context,
  scene: MapScene,
  frame: MapFrame,
  room: TakenRoom,
) {
  const { regions, palette } = scene
  context.textAlign = 'left'
  context.textBaseline = 'middle'
  context.font = `700 12px ${palette.face}`
  // Round joins keep the 5 pixel outline from growing spikes at the sharp corners of letters.
  context.lineJoin = 'round'
  context.lineWidth = 5
  context.strokeStyle = palette.canvas
  for (const region of regions) {
    const name = truncateLabel(region.label, 24).toUpperCase()
    const count = region.count.toLocaleString()
    // Spacing is part of what measureText returns, so the name is measured with the 1.2px it is
    // drawn with and the count without. Otherwise the count would not start 5 pixels after the
    // name.
    context.letterSpacing = '1.2px'
    const nameWidth = context.measureText(name).width
    context.letterSpacing = '0px'
    const width = nameWidth + 5 + context.measureText(count).width
    const box = placeRegionLabel(region, width, scene, frame, room)
    room.take(box, 12, 4)

    const middle = (box.top + box.bottom) / 2
    // The outline in the canvas colour goes first; drawn after the fill, it would cover the inner
    // half of the strokes.
    const write = (text: string, x: number, color: string) => {
      context.fillStyle = color
      context.strokeText(text, x, middle)
      context.fillText(text, x, middle)
    }
    context.letterSpacing = '1.2px'
    write(name, box.left, palette.inkSoft)
    // Also leaves the context unspaced for the texts that are measured and drawn after the labels.
    context.letterSpacing = '0px'
    write(count, box.left + nameWidth + 5, textColor(palette, palette.collections[region.color]))
  }
}

/** Above the region, or else around it where no other region and no other text is. */
function placeRegionLabel(
  region: MemoryMapRegion,
  width: number,
  { regions }: MapScene,
  frame: MapFrame,
  room: TakenRoom,
): Box {
  // The region itself is left out, because a label that hugs its own coast may overlap it.
  const others = regions.filter((other) => other !== region)
  const { center, radius, labelPosition } = region
  // Stays at its coast when the user comes close.
  const labelDistance = Math.min(22, (labelPosition[1] - center[1] - radius[1]) * frame.scale)
  // A positive dy is upwards here, while canvas y grows downwards, hence the minus. The box grows
  // away from the region: with x = 300 and a width of 100 it spans 250–350 straight above, 300–400
  // to the right and 200–300 to the left.
  const places = directions.map(([dx, dy]) => {
    const coast = toPixels(frame, [center[0] + dx * radius[0], center[1] + dy * radius[1]])
    const x = coast.x + dx * 14
    const y = coast.y - dy * labelDistance
    const left = dx === 0 ? x - width / 2 : dx > 0 ? x : x - width
    return { left, right: left + width, top: y - 8, bottom: y + 8 }
  })
  // The order of the directions is the order of preference. When all six fail, the place above is
  // used despite the overlap, so a region keeps its name.
  return places.find((box) => room.isFree(box) && !isOnRegion(box, others, frame)) ?? places[0]!
}

const slope = Math.SQRT1_2
const directions = [
  [0, 1],
  [slope, slope],
  [-slope, slope],
  [0, -1],
  [slope, -slope],
  [-slope, -slope],
] as const

/** How many references each flow stands for, where there is room at sea. */
export function drawFlowCounts(
  context: Context,
  { palette, regions }: MapScene,
  frame: MapFrame,
  curves: FlowCurve[],
  room: TakenRoom,
) {
  context.font = `700 11px ${palette.face}`
  context.textAlign = 'center'
  context.textBaseline = 'middle'
  context.lineWidth = 1
  for (const curve of curves) {
    const text = curve.flow.count.toLocaleString()
    const width = Math.max(24, context.measureText(text).width + 14)
    // Tries 0.5 first, then 0.55, 0.45, 0.6, 0.4 and so on out to 0.8 and 0.2, so the count lands
    // as near the middle as it can.
    const boxes = nearTheMiddle
      .map((part) => pointOnFlow(curve, part))
      .filter((point) => isAtSea(point, regions, frame))
      .map(({ x, y }) => {
        return { left: x - width / 2, right: x + width / 2, top: y - 9, bottom: y + 9 }
      })
    const free = boxes.filter((place) => room.isFree(place))
    // Prefers a box that touches no region. The second choice has its centre at sea but may reach
    // over a coast.
    const box = free.find((place) => !isOnRegion(place, regions, frame)) ?? free[0]
    if (!box) continue
    room.take(box)
    context.beginPath()
    // A corner radius of 9 is half the height of 18, which makes the ends full half circles.
    context.roundRect(box.left, box.top, width, 18, 9)
    context.globalAlpha = 0.94
    context.fillStyle = palette.canvas
    context.fill()
    context.globalAlpha = 0.6
    context.strokeStyle = palette.collections[curve.source.color]
    context.stroke()
    context.globalAlpha = 1
    context.fillStyle = palette.inkSoft
    context.fillText(text, box.left + width / 2, box.top + 9.5)
  }
}

/** Parts of a flow's way, from its middle to its ends. */
const nearTheMiddle = [0, 1, 2, 3, 4, 5, 6].flatMap((step) => [0.5 + step / 20, 0.5 - step / 20])
