import { flowCurves, pointOnFlow } from './flowCurves.ts'
import { type MapFrame, type MapScene, toPixels } from './mapFrame.ts'
import { type Box, TakenRoom } from './TakenRoom.ts'

type Context = CanvasRenderingContext2D

/** The names of the regions with their counts. Says where they stand. */
export function drawRegionLabels(context: Context, scene: MapScene, frame: MapFrame): Box[] {
  const { projection, palette } = scene
  context.textAlign = 'left'
  context.textBaseline = 'middle'
  context.font = `700 12px ${palette.face}`
  context.lineJoin = 'round'
  context.lineWidth = 5
  context.strokeStyle = palette.canvas
  const write = (text: string, x: number, y: number, spacing: string, color: string) => {
    context.letterSpacing = spacing
    context.fillStyle = color
    context.strokeText(text, x, y)
    context.fillText(text, x, y)
    const { width } = context.measureText(text)
    context.letterSpacing = '0px'
    return x + width
  }
  return projection.regions.map(({ label, count, color, labelPosition }) => {
    const { x, y } = toPixels(frame, labelPosition)
    const name = label.toUpperCase()
    const number = count.toLocaleString()
    const left = x - (context.measureText(`${name} ${number}`).width + name.length * 1.2) / 2
    context.globalAlpha = count > 0 ? 1 : 0.7
    const end = write(name, left, y, '1.2px', palette.inkSoft)
    const right = write(number, end + 5, y, '0px', palette.collections[color])
    return { left, right, top: y - 8, bottom: y + 8 }
  })
}

/** How many references each flow stands for, where no other text is. Says where they stand. */
export function drawFlowCounts(
  context: Context,
  scene: MapScene,
  frame: MapFrame,
  others: Box[],
): Box[] {
  const { palette } = scene
  const room = new TakenRoom(frame)
  for (const box of others) room.take(box)
  context.font = `700 11px ${palette.face}`
  context.textAlign = 'center'
  context.textBaseline = 'middle'
  context.lineWidth = 1
  return flowCurves(scene, frame).map((curve) => {
    const text = curve.flow.count.toLocaleString()
    const width = Math.max(24, context.measureText(text).width + 14)
    const places = [0.5, 0.42, 0.58, 0.35, 0.65].map((part) => {
      const { x, y } = pointOnFlow(curve, part)
      return { left: x - width / 2, right: x + width / 2, top: y - 9, bottom: y + 9 }
    })
    const box = places.find((place) => room.isFree(place)) ?? places[0]!
    room.take(box)
    context.beginPath()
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
    return box
  })
}
