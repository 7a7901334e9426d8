/*
 * Paints the background chart of the map onto a 2D context in layers, where later ones cover
 * earlier ones. Grid, spokes and flows come first, then the regions with an opaque ground, then
 * the rings of the instruction region, the emblems and the journal's scale. The helpers share the
 * one context and set the colour, alpha and width they need before stroking, but line caps and
 * joins are set once for all of them. Map units become pixels through frame, so the drawing
 * follows the camera.
 */
import { drawKindGlyph } from './drawKindGlyph.ts'
import type { FlowCurve } from './flowCurves.ts'
import { detailRatio } from './linkVisibility.ts'
import { bentMiddle, type MapFrame, type MapScene, strokeCurve, toPixels } from './mapFrame.ts'
import type { MapPoint } from './mapLayout.ts'
import type { MemoryMapRegion } from './projectMemoryGraph.ts'

type Context = CanvasRenderingContext2D

/** So many documents of one region are only dots from afar. */
const crowdedCount = 400

/** The chart under the documents: grid, regions, and what runs between them. */
export function drawGuidesLayer(
  context: Context,
  scene: MapScene,
  frame: MapFrame,
  curves: FlowCurve[],
) {
  const { regions } = scene
  // Spokes start from this region's centre, or from the map's origin when there is no such region.
  // It gets no spoke itself, as that would lead from a point to the same point.
  const heart = regions.find(({ semanticRole }) => semanticRole === 'instruction')
  context.lineCap = 'round'
  context.lineJoin = 'round'
  drawGrid(context, scene, frame)
  for (const region of regions)
    if (region !== heart) drawSpoke(context, scene, frame, heart?.center ?? [0, 0], region)
  drawRegionFlows(context, scene, curves)
  // Land covers what leads to it, so that all lines run from coast to coast.
  for (const region of regions) drawRegion(context, scene, frame, region)
  // Has to follow the regions: the opaque ground of the instruction region would hide it.
  if (heart) drawInstructionCore(context, scene, frame, heart)
  // The sign is for a view from afar; once the ratio is down to detailRatio it goes away.
  for (const region of regions)
    if (region.count >= crowdedCount && frame.ratio > detailRatio)
      drawEmblem(context, scene, frame, region)
  const journal = regions.find(({ semanticRole, count }) => semanticRole === 'journal' && count > 0)
  if (journal) drawJournalSpine(context, scene, frame, journal)
}

/** Fine crosses that move with the map, so that the eye feels where it goes. */
function drawGrid(context: Context, { palette }: MapScene, frame: MapFrame) {
  // The power of two makes up for the zoom, so that the crosses neither crowd nor scatter. A scale
  // of 300 at ratio 1 and one of 150 at ratio 2 both give a step of 150 pixels; a scale of 200 at
  // ratio 1.5 gives 200.
  const step = frame.scale * 0.5 * 2 ** Math.round(Math.log2(frame.ratio))
  context.strokeStyle = palette.ink
  context.globalAlpha = 0.1
  context.lineWidth = 1
  context.beginPath()
  // The remainder keeps the sign of the origin, so with a negative origin the first column starts
  // just left of the window and leaves no gap.
  for (let x = frame.origin.x % step; x < frame.width; x += step)
    for (let y = frame.origin.y % step; y < frame.height; y += step) {
      // On the half pixel, a line of width 1 fills one row of pixels instead of blurring over two.
      const [column, row] = [Math.round(x) + 0.5, Math.round(y) + 0.5]
      context.moveTo(column - 3, row)
      context.lineTo(column + 3, row)
      context.moveTo(column, row - 3)
      context.lineTo(column, row + 3)
    }
  context.stroke()
}

function drawSpoke(
  context: Context,
  { palette }: MapScene,
  frame: MapFrame,
  hub: MapPoint,
  region: MemoryMapRegion,
) {
  const from = toPixels(frame, hub)
  const to = toPixels(frame, region.center)
  const control = bentMiddle(from, to, 0.08)
  context.strokeStyle = palette.collections[region.color]
  context.globalAlpha = region.count > 0 ? 0.3 : 0.14
  context.lineWidth = region.count > 0 ? 1.1 : 0.8
  context.setLineDash([3, 7])
  strokeCurve(context, from, control, to)
  // The dash pattern stays on the context until it is reset; without this the flows drawn next
  // would be dashed as well.
  context.setLineDash([])
}

function drawRegion(
  context: Context,
  { palette }: MapScene,
  frame: MapFrame,
  region: MemoryMapRegion,
) {
  const isFilled = region.count > 0
  const color = palette.collections[region.color]
  context.strokeStyle = color
  // Three nested outlines, from the coast inwards, each with its own line strength; a region
  // without documents gets weaker ones.
  for (const [size, line] of [
    [1, isFilled ? 0.42 : 0.2],
    [0.74, isFilled ? 0.14 : 0.06],
    [0.46, isFilled ? 0.1 : 0.04],
  ] as const) {
    traceShore(context, frame, region, size)
    // Just the outermost shape lays the opaque ground that hides spokes and flows. Done for the
    // inner ones too, it would wipe out the tint already there. The fill colour must then go back
    // to the region's own, as the later rounds don't set it.
    if (size === 1) {
      context.globalAlpha = 1
      context.fillStyle = palette.canvas
      context.fill()
      context.fillStyle = color
    }
    // The tints add up where the shapes overlap: 0.045 three times makes about 0.13 in the middle
    // of a filled region.
    context.globalAlpha = isFilled ? 0.045 : 0.015
    context.fill()
    context.globalAlpha = line
    context.lineWidth = size === 1 ? 1.2 : 1
    if (!isFilled) context.setLineDash([2, 6])
    context.stroke()
    context.setLineDash([])
  }
}

/** A region's ellipse with the slight unrest of a real coast, the same one every time. */
function traceShore(context: Context, frame: MapFrame, region: MemoryMapRegion, size: number) {
  const center = toPixels(frame, region.center)
  const [rx, ry] = region.radius.map((radius) => radius * frame.scale * size) as MapPoint
  // Taken from the centre and the size rather than from chance, so the coast holds still from
  // frame to frame while the three outlines of a region differ a little.
  const phase = region.center[0] * 5 + region.center[1] * 3 + size
  // A factor for the unrest: 0 leaves the instruction region a plain ellipse, to go with the
  // circles drawn on it.
  const calm = region.semanticRole === 'instruction' ? 0 : 1
  const points = 160
  context.beginPath()
  for (let point = 0; point < points; point++) {
    const angle = (point / points) * 2 * Math.PI
    // Whole numbers of waves, 3 and 5, make the end of the curve meet its beginning. Together they
    // add at most 0.036, so reach stays between 0.984 and 1.056.
    const unrest = Math.sin(3 * angle + phase) * 0.022 + Math.sin(5 * angle - 2 * phase) * 0.014
    const reach = 1.02 + calm * unrest
    // On an empty path the first lineTo only sets the starting point, so no moveTo is needed.
    context.lineTo(center.x + Math.cos(angle) * rx * reach, center.y + Math.sin(angle) * ry * reach)
  }
  context.closePath()
}

function drawRegionFlows(context: Context, { palette, flows }: MapScene, curves: FlowCurve[]) {
  // Counts on the flows being ordered with the highest count first; otherwise weights could exceed
  // 1.
  const strongest = flows[0]?.count ?? 1
  for (const { flow, source, target, from, control, to } of curves) {
    // The root keeps weak flows visible: a quarter of the strongest count still has weight 0.5,
    // which gives alpha 0.4 and a width of 2.45, against 0.55 and 4.05 for the strongest.
    const weight = Math.sqrt(flow.count / strongest)
    const blend = context.createLinearGradient(from.x, from.y, to.x, to.y)
    blend.addColorStop(0, palette.collections[source.color])
    blend.addColorStop(1, palette.collections[target.color])
    context.strokeStyle = blend
    context.globalAlpha = 0.25 + 0.3 * weight
    context.lineWidth = 0.85 + 3.2 * weight
    strokeCurve(context, from, control, to)
  }
}

function drawInstructionCore(
  context: Context,
  { palette }: MapScene,
  frame: MapFrame,
  { center, color, count }: MemoryMapRegion,
) {
  const { x, y } = toPixels(frame, center)
  // Depends on the scale alone, not on the region's radius.
  const reach = 0.18 * frame.scale
  const circle = (radius: number) => {
    context.beginPath()
    context.arc(x, y, radius, 0, 2 * Math.PI)
  }
  context.fillStyle = palette.collections[color]
  context.strokeStyle = palette.collections[color]
  context.globalAlpha = count > 0 ? 0.11 : 0.05
  // Slightly wider than the outermost ring at 1.3, so that the ring lies on the tint.
  circle(1.32 * reach)
  context.fill()
  for (const [radius, alpha, width] of [
    [0.72, 0.2, 0.8],
    [1, 0.45, 1.4],
    [1.3, 0.2, 0.8],
  ] as const) {
    context.globalAlpha = alpha
    context.lineWidth = width
    circle(radius * reach)
    context.stroke()
  }
  context.globalAlpha = 0.4
  context.lineWidth = 1
  context.beginPath()
  for (let tick = 0; tick < 32; tick++) {
    const angle = (tick / 32) * 2 * Math.PI
    // Each fourth tick is a long one that starts further in. Long and short ones end at 1.26, just
    // inside the outer ring.
    const inner = reach * (tick % 4 === 0 ? 1.06 : 1.19)
    context.moveTo(x + Math.cos(angle) * inner, y + Math.sin(angle) * inner)
    context.lineTo(x + Math.cos(angle) * reach * 1.26, y + Math.sin(angle) * reach * 1.26)
  }
  context.stroke()
}

/** The journal runs along time: a line with the marks of a scale. */
function drawJournalSpine(
  context: Context,
  { palette }: MapScene,
  frame: MapFrame,
  { center, radius, color }: MemoryMapRegion,
) {
  const { x, y } = toPixels(frame, center)
  // The second radius is the vertical one; the line takes up 72 percent of it in both directions.
  const reach = 0.72 * radius[1] * frame.scale
  context.strokeStyle = palette.collections[color]
  context.globalAlpha = 0.4
  context.lineWidth = 1
  context.beginPath()
  context.moveTo(x, y - reach)
  context.lineTo(x, y + reach)
  // Marks at both ends, the middle and the quarters. They are 10 pixels wide at any zoom, while
  // their distances grow with the map.
  for (const part of [-1, -0.5, 0, 0.5, 1]) {
    context.moveTo(x - 5, y + part * reach)
    context.lineTo(x + 5, y + part * reach)
  }
  context.stroke()
}

/** Says in the free middle of a region what its many dots are. */
function drawEmblem(
  context: Context,
  { palette }: MapScene,
  frame: MapFrame,
  { center, color, semanticRole }: MemoryMapRegion,
) {
  const { x, y } = toPixels(frame, center)
  context.strokeStyle = palette.collections[color]
  context.globalAlpha = 0.7
  context.lineWidth = 1.25
  // The glyph sets no style of its own, so the colour, alpha and width above decide how it looks.
  drawKindGlyph(context, semanticRole, x, y, 0.04 * frame.scale)
}
