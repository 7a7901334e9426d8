/*
 * Draws the sign for a kind of memory around a given point. drawKindGlyph moves the origin there
 * and opens one path, the entry in glyphs adds its shapes in multiples of r around 0, 0, and a
 * single stroke shows them together. Entries therefore only extend the path and never begin or
 * stroke one.
 */
import type { MemoryKind } from '../../../../shared/memory/memoryDocument.ts'

type Context = CanvasRenderingContext2D

/** The sign of a document, as a chart has one for each kind of place. Colours are set before. */
const glyphs: Record<MemoryKind, (context: Context, r: number) => void> = {
  instruction(context, r) {
    circle(context, 0, 0, r)
    polygon(context, [0, -0.62 * r], [0.42 * r, 0.46 * r], [0, 0.2 * r], [-0.42 * r, 0.46 * r])
  },
  person(context, r) {
    circle(context, 0, 0, r)
    circle(context, 0, -0.24 * r, 0.3 * r)
    // Starts close to where the arc begins, since arc would otherwise draw a line from the head
    // down to the shoulders. The angles run from the left over the top to the right.
    context.moveTo(-0.52 * r, 0.56 * r)
    context.arc(0, 0.62 * r, 0.52 * r, Math.PI * 1.03, Math.PI * 1.97)
  },
  project(context, r) {
    polygon(context, [0, -1.1 * r], [1.1 * r, 0], [0, 1.1 * r], [-1.1 * r, 0])
    cross(context, 0.26 * r)
  },
  meeting(context, r) {
    circle(context, -0.34 * r, 0, 0.68 * r)
    circle(context, 0.34 * r, 0, 0.68 * r)
  },
  journal(context, r) {
    polygon(context, [0, -1.15 * r], [0.72 * r, 0], [0, 1.15 * r], [-0.72 * r, 0])
    context.moveTo(0, -0.5 * r)
    context.lineTo(0, 0.5 * r)
  },
  note(context, r) {
    circle(context, 0, 0, r)
    circle(context, 0, 0, 0.24 * r)
  },
}

export function drawKindGlyph(context: Context, kind: MemoryKind, x: number, y: number, r: number) {
  context.translate(x, y)
  context.beginPath()
  glyphs[kind](context, r)
  context.stroke()
  // Takes the shift back by hand, so that the next sign is measured from the caller's origin
  // again.
  context.translate(-x, -y)
}

function circle(context: Context, x: number, y: number, radius: number) {
  // Goes to the point at angle 0 first; without it, the two circles of a meeting would be joined
  // by a line.
  context.moveTo(x + radius, y)
  context.arc(x, y, radius, 0, 2 * Math.PI)
}

/**
 * Needs at least one corner. closePath draws the last side, so the first corner isn't repeated in
 * the call.
 */
function polygon(context: Context, ...[first, ...rest]: [number, number][]) {
  context.moveTo(...first!)
  for (const point of rest) context.lineTo(...point)
  context.closePath()
}

function cross(context: Context, arm: number) {
  context.moveTo(-arm, 0)
  context.lineTo(arm, 0)
  context.moveTo(0, -arm)
  context.lineTo(0, arm)
}
