/*
 * Pins the rounding and wording of the value texts and the exact points of the sparkline.
 */
import { expect, test } from 'vitest'
import { formatMinutes, sparklinePoints, workingDaysText } from './valueTexts.ts'

test('minutes and days read as people say them', () => {
  expect([-3, 0.4, 59.6, 60.6, 480].map(formatMinutes)).toEqual(['0m', '0m', '1h', '1h 1m', '8h'])
  // 500 / 480 is about 1.04 and still counts as one day; 530 / 480 is about 1.10 and takes the
  // plural.
  expect([480, 500, 530, 960].map(workingDaysText)).toEqual([
    '1 working day',
    '1 working day',
    '1.1 working days',
    '2 working days',
  ])
})

test.each([
  { name: 'no weeks lie along the bottom', values: [], points: '0,31 120,31' },
  { name: 'a single week is a point', values: [5], points: '0.0,3.0' },
  { name: 'small values stay low', values: [0, 0.5, 1], points: '0.0,30.0 60.0,16.5 120.0,3.0' },
])('$name', ({ values, points }) => expect(sparklinePoints(values)).toBe(points))
