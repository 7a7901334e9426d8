/*
 * Checks the wording of the health card and the spot it takes beside a node, without drawing
 * anything.
 */
import { expect, test } from 'vitest'
import { healthCardPlace, healthCardTexts } from './drawHealthCard.ts'

test('the card of a document explains one state and lists several', () => {
  expect(healthCardTexts({ health: ['stale'] })).toEqual({
    title: 'Stale memory',
    body: 'This memory is marked as out of date.',
  })
  expect(healthCardTexts({ health: ['conflicted', 'orphaned'] })).toEqual({
    title: '2 memory health signals',
    body: 'Conflict · Unlinked',
  })
})

// With radius 10 and width 300, the left edge is 100 + 10 + 7 = 117. At 780 the right side would
// overflow, so it is 780 - 10 - 300 - 7 = 463. The lowest top is 600 - 58 - 12 = 530.
test.each([
  { name: 'beside its node', node: { x: 100, y: 100 }, place: { left: 117, top: 114 } },
  {
    name: 'on the left at the right edge',
    node: { x: 780, y: 100 },
    place: { left: 463, top: 114 },
  },
  { name: 'above the lower edge', node: { x: 100, y: 590 }, place: { left: 117, top: 530 } },
])('the card is $name', ({ node, place }) => {
  expect(healthCardPlace(node, 10, 300, { width: 800, height: 600 })).toEqual(place)
})
