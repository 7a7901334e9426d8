/*
 * Checks which day is written for a moment, a bare date and a text that is no time.
 */
import { expect, test } from 'vitest'
import { formatTime } from './formatTime.ts'

/**
 * Tokyo, nine hours ahead, already has 07:30 on March 6.
 */
const evening = '2026-03-05T22:30:00Z'

test.each([
  { text: evening, zone: 'America/New_York', day: 'Mar 5' },
  { text: evening, zone: 'Asia/Tokyo', day: 'Mar 6' },
  { text: '2026-03-05', zone: 'America/New_York', day: 'Mar 5' },
  { text: 'last spring', zone: 'Asia/Tokyo', day: 'last spring' },
])('the day of $text in $zone', ({ text, zone, day }) => {
  expect(formatTime(text, 'day', zone)).toBe(day)
})
