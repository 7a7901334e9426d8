/*
 * Draws a small card that tells about the health of one document. drawHealthCard gets the words
 * from healthCardTexts, measures them to find the width, asks healthCardPlace for the corner, and
 * then paints ground, outline and text in that order. The two helpers need no canvas and return
 * plain values. The height is fixed, which leaves room for one heading and one line of text.
 */
import { HealthStateGlyphs, MemoryHealthStates } from '../memory/documentHealth.ts'
import type { Pixel } from './cameraStates.ts'
import type { DrawnNode } from './mapContents.ts'
import { type MapFrame, nodeRadius, toPixels } from './mapFrame.ts'
import { type MemoryMapPalette, textColor } from './mapPalette.ts'

const height = 58
const margin = 12
const padding = 14

/** What needs attention in the document under the pointer. */
export function drawHealthCard(
  context: CanvasRenderingContext2D,
  palette: MemoryMapPalette,
  node: DrawnNode,
  frame: MapFrame,
) {
  // The first state gives the sign and the colour, also when the card lists several. Without a
  // state there is no card.
  const [first] = node.health
  if (!first) return
  const { title, body } = healthCardTexts(node)
  const heading = `${HealthStateGlyphs[first]}  ${title.toUpperCase()}`
  const fonts = { heading: `750 11px ${palette.face}`, body: `500 12px ${palette.face}` }
  const color = palette.health[first]
  // measureText uses the font that is set at the moment, so each text is measured in its own font
  // before the wider one decides the width.
  context.font = fonts.heading
  const headingWidth = context.measureText(heading).width
  context.font = fonts.body
  const width = 2 * padding + Math.max(headingWidth, context.measureText(body).width)
  const center = toPixels(frame, [node.x, node.y])
  const { left, top } = healthCardPlace(center, nodeRadius(node, frame), width, frame)

  context.save()
  context.shadowColor = 'rgba(0, 0, 0, 0.22)'
  context.shadowBlur = 18
  context.fillStyle = palette.canvas
  context.beginPath()
  context.roundRect(left, top, width, height, 10)
  context.fill()
  // Ends the shadow, so that outline and text cast none. The path is not part of the saved state,
  // which is why the stroke below still follows the same rounded box.
  context.restore()
  context.strokeStyle = color
  context.lineWidth = 1.25
  context.stroke()

  context.textAlign = 'left'
  context.textBaseline = 'top'
  context.font = fonts.heading
  context.fillStyle = textColor(palette, color)
  context.fillText(heading, left + padding, top + 12)
  context.font = fonts.body
  context.fillStyle = palette.inkSoft
  context.fillText(body, left + padding, top + 32)
}

export function healthCardTexts({ health }: Pick<DrawnNode, 'health'>) {
  const states = health.map((state) => MemoryHealthStates[state])
  // A single state has room for its description; several are given by their short labels.
  const [only] = states
  return states.length === 1 && only
    ? { title: only.label, body: only.description }
    : {
        title: `${states.length} memory health signals`,
        body: states.map(({ shortLabel }) => shortLabel).join(' · '),
      }
}

/** Under the node's label, on the side where there is room, and always wholly in sight. */
export function healthCardPlace(
  node: Pixel,
  radius: number,
  width: number,
  stage: { width: number; height: number },
) {
  const right = node.x + radius + 7
  const left = node.x - radius - width - 7
  // On a stage too low for the card and its margins, the upper margin wins.
  const lowest = Math.max(margin, stage.height - height - margin)
  // The right side is taken if the card ends at least 12 pixels before the edge. On the left it is
  // held at the margin, so on a narrow stage it may lie over the node.
  return {
    left: right + width <= stage.width - margin ? right : Math.max(margin, left),
    top: Math.min(Math.max(margin, node.y + 14), lowest),
  }
}
