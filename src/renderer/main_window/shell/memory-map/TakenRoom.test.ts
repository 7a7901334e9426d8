/*
 * Checks, with boxes of 60 by 12 pixels, that TakenRoom refuses what is written on or beyond the
 * edge.
 */
import { expect, test } from 'vitest'
import { TakenRoom } from './TakenRoom.ts'

test('a text finds room beside others, and only within the map', () => {
  const at = (left: number, top: number) => ({ left, top, right: left + 60, bottom: top + 12 })
  // Most of a large map lies outside the window.
  const outside = [at(-900, 5), at(5, -900), at(900, 5), at(5, 900)]
  const room = new TakenRoom({ width: 600, height: 300 }, outside)
  expect(room.isFree(at(0, 0))).toBe(true)
  room.take(at(100, 100))
  // The taken box ends at 160, in column 26 of the grid; 150 falls in column 25, 170 in column 28.
  expect(room.isFree(at(150, 104))).toBe(false)
  expect(room.isFree(at(170, 104))).toBe(true)
  expect(room.isFree(at(-10, 50))).toBe(false)
})
