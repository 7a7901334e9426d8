/*
 * Pins the wording on either side of the unit borders, for a time slightly in the future, and for
 * text that is no date.
 */
import { expect, test } from 'vitest'
import { relativeTimeText } from './relativeTimeText.ts'

test.each([
  [-5, 'Just now'],
  [0.98, 'Just now'],
  [1, '1 minute ago'],
  [61, '1 hour ago'],
  [25 * 60, '1 day ago'],
  [3 * 24 * 60, '3 days ago'],
])('%s minutes ago', (minutes, text) => {
  const now = Date.parse('2030-05-01T08:00:00Z')
  expect(relativeTimeText(new Date(now - minutes * 60_000).toISOString(), now)).toBe(text)
  expect(relativeTimeText('soon', now)).toBe('Time unavailable')
})
