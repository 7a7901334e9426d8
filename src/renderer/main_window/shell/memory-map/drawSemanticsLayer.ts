/*
 * Draws the detailed layer of the map in a fixed order, where what comes later covers what came
 * before: active links, nodes, health markers, texts, and the card of the hovered document. The
 * texts share one TakenRoom, so region labels claim their places first, then flow counts, then
 * node labels. The helpers all change the same canvas context, so each step sets the alpha, dash
 * and font it needs or depends on the one before to restore them.
 */
import { HealthStateGlyphs, type MemoryHealthState } from '../memory/documentHealth.ts'
import type { Pixel } from './cameraStates.ts'
import { drawHealthCard } from './drawHealthCard.ts'
import { drawKindGlyph } from './drawKindGlyph.ts'
import { drawNodeLabels } from './drawNodeLabels.ts'
import { drawFlowCounts, drawRegionLabels } from './drawRegionTexts.ts'
import type { FlowCurve } from './flowCurves.ts'
import type { DrawnLink, DrawnNode } from './mapContents.ts'
import {
  bentMiddle,
  fadedOpacity,
  isFaded,
  type MapFrame,
  type MapScene,
  nodeRadius,
  type ShownDocuments,
  strokeCurve,
  toPixels,
} from './mapFrame.ts'
import type { TakenRoom } from './TakenRoom.ts'

type Context = CanvasRenderingContext2D

/** From here on only large nodes are more than a dot. */
const denseMapSize = 1500
/**
 * In a dense map, a node with a smaller radius than this gets no sign unless it is named.
 */
const glyphSize = 7
/** Closer than this, every sign of a document's health is shown. */
const markerRatio = 0.58

/** What makes dots into documents: signs of kind and health, active links and labels. */
export function drawSemanticsLayer(
  context: Context,
  scene: MapScene,
  frame: MapFrame,
  shown: ShownDocuments,
  curves: FlowCurve[],
  labelOpacity: number,
  room: TakenRoom,
) {
  const { palette } = scene
  const { nodes, hovered, selected, activeLinks, linked } = shown
  context.lineCap = 'round'
  context.lineJoin = 'round'
  // Links come before the nodes, whose opaque discs then cover the lines that start at their
  // centres.
  for (const link of activeLinks) drawActiveLink(context, scene, frame, link)

  const isDense = nodes.length > denseMapSize
  // Markers are collected and drawn after the loop, since a node drawn later would otherwise cover
  // the marker of its neighbour.
  const markers: { state: MemoryHealthState; x: number; y: number }[] = []
  for (const node of nodes) {
    const { x, y } = toPixels(frame, [node.x, node.y])
    const r = nodeRadius(node, frame)
    // Skips circles wholly outside the canvas. With r = 10, a node at x = -11 is skipped and one
    // at x = -9 is still drawn, as its edge reaches in.
    if (x < -r || y < -r || x > frame.width + r || y > frame.height + r) continue
    const isActive = node === hovered || node === selected
    const isInstruction = node.kind === 'instruction'
    // Named nodes keep their sign in a dense map however small they are.
    const isNamed = isActive || isInstruction || linked.has(node)
    if (isDense && r < glyphSize && !isNamed) continue
    const opacity = isFaded(node, shown) ? fadedOpacity : 1
    drawNode(context, scene, node, { x, y, r: isActive ? r * 1.2 : r, isActive, opacity })
    if (node === selected) drawSelectionRing(context, scene, node, x, y, r)
    // A document can have several states; the first one in its list is the one shown.
    const [state] = node.health
    // A smaller ratio is closer. Active nodes and instructions show their marker from any
    // distance. It sits to the upper right: r = 10 moves it 7.8 pixels each way, about 11 from the
    // centre and so just past the rim.
    if (state && (frame.ratio <= markerRatio || isActive || isInstruction))
      markers.push({ state, x: x + 0.78 * r, y: y - 0.78 * r })
  }
  for (const { state, x, y } of markers) drawHealthMarker(context, scene, state, x, y)

  // The order decides who gets the room: a text placed earlier blocks the ones after it.
  drawRegionLabels(context, scene, frame, room)
  drawFlowCounts(context, scene, frame, curves, room)
  context.globalAlpha = labelOpacity
  // Skipped at zero, so labels that can't be seen cost no work and take no room.
  if (labelOpacity > 0) drawNodeLabels(context, scene, frame, shown, room)
  context.globalAlpha = 1
  if (hovered) drawHealthCard(context, palette, hovered, frame)
}

/**
 * Here r already includes the enlargement of an active node, unlike the r that the selection ring
 * receives.
 */
interface DrawnSign extends Pixel {
  r: number
  isActive: boolean
  opacity: number
}

function drawNode(
  context: Context,
  { palette }: MapScene,
  node: DrawnNode,
  { x, y, r, isActive, opacity }: DrawnSign,
) {
  const color = palette.collections[node.color]
  // Takes the place of the plain dot, which would hide a sign of the same colour.
  context.globalAlpha = 1
  // One path is filled twice: first opaque in the canvas colour, then with a thin tint of the
  // collection's colour. Without the opaque fill, links and dots beneath would shine through.
  context.beginPath()
  context.arc(x, y, r + 1.5, 0, 2 * Math.PI)
  context.fillStyle = palette.canvas
  context.fill()
  // The fading multiplies the tint, so a faded node keeps the same balance between tint and glyph.
  context.globalAlpha = (isActive ? 0.34 : 0.16) * opacity
  context.fillStyle = color
  context.fill()
  context.globalAlpha = opacity
  context.strokeStyle = color
  context.lineWidth = isActive ? 2 : 1.25
  drawKindGlyph(context, node.kind, x, y, r)
  context.globalAlpha = 1
}

function drawSelectionRing(
  context: Context,
  { palette }: MapScene,
  { color }: DrawnNode,
  x: number,
  y: number,
  r: number,
) {
  context.setLineDash([4, 4])
  context.strokeStyle = palette.collections[color]
  context.lineWidth = 1.5
  context.beginPath()
  // Repeats the factor 1.2 by which an active node is enlarged, so the ring stays 8 pixels outside
  // it: r = 10 gives 12 + 8 = 20. Change both factors together.
  context.arc(x, y, r * 1.2 + 8, 0, 2 * Math.PI)
  context.stroke()
  // The dash pattern stays on the context until it is cleared, and would break up the outlines
  // drawn next.
  context.setLineDash([])
}

function drawHealthMarker(
  context: Context,
  { palette }: MapScene,
  state: MemoryHealthState,
  x: number,
  y: number,
) {
  // On an empty path the first lineTo only sets the starting point, so no moveTo is needed. The
  // diamond reaches 8 pixels each way at every zoom.
  context.beginPath()
  for (const [dx, dy] of [
    [0, -8],
    [8, 0],
    [0, 8],
    [-8, 0],
  ] as const)
    context.lineTo(x + dx, y + dy)
  context.closePath()
  context.fillStyle = palette.canvas
  context.fill()
  context.strokeStyle = palette.health[state]
  context.lineWidth = 1.6
  context.stroke()
  context.fillStyle = palette.health[state]
  context.font = `800 10px ${palette.face}`
  context.textAlign = 'center'
  context.textBaseline = 'middle'
  context.fillText(HealthStateGlyphs[state], x, y + 0.5)
}

/** A bent arrow from rim to rim; there and back don't cover each other. */
function drawActiveLink(
  context: Context,
  { palette }: MapScene,
  frame: MapFrame,
  { source, target }: DrawnLink,
) {
  const from = toPixels(frame, [source.x, source.y])
  const to = toPixels(frame, [target.x, target.y])
  const control = bentMiddle(from, to, 0.09)
  // A quadratic curve arrives along the line from its control point to its end, so this is the
  // direction the arrowhead must have. The straight line between the nodes would give a wrong
  // angle.
  const arrival = Math.atan2(to.y - control.y, to.x - control.x)
  // For a target radius of 10 the line stops 14 pixels from the centre, and the head's point, 3
  // pixels further on, ends at 11, just short of the rim.
  const gap = nodeRadius(target, frame) + 4
  const tip = { x: to.x - Math.cos(arrival) * gap, y: to.y - Math.sin(arrival) * gap }
  context.globalAlpha = 0.8
  context.strokeStyle = palette.edgeActive
  context.fillStyle = palette.edgeActive
  context.lineWidth = 1.5
  strokeCurve(context, from, control, tip)
  context.beginPath()
  context.moveTo(tip.x + Math.cos(arrival) * 3, tip.y + Math.sin(arrival) * 3)
  // The two back corners lie 7 pixels behind the tip, turned 0.42 radians to either side of the
  // way back. Filling closes the triangle by itself.
  for (const side of [-1, 1]) {
    const angle = arrival + Math.PI + side * 0.42
    context.lineTo(tip.x + Math.cos(angle) * 7, tip.y + Math.sin(angle) * 7)
  }
  context.fill()
}
