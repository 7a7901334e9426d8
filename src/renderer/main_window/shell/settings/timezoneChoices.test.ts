/*
 * Checks the order and uniqueness of the time zone choices, and the label of one.
 */
import { expect, test } from 'vitest'
import { timezoneChoices, timezoneOptionLabel } from './timezoneChoices.ts'

test('the likely time zones lead the list and are not repeated in it', () => {
  const zones = timezoneChoices('America/New_York', 'Europe/Paris')
  expect(zones.slice(0, 3)).toEqual(['Europe/Paris', 'America/New_York', 'UTC'])
  expect(zones).toContain('Asia/Tokyo')
  expect(new Set(zones).size).toBe(zones.length)
  // The word “system” is no zone and must not appear. UTC leads as the system's zone, so the
  // platform's own list follows at once.
  expect(timezoneChoices('system', 'UTC').slice(0, 2)).toEqual(['UTC', 'Africa/Abidjan'])
})

test('a time zone is shown with its name and without underscores', () => {
  expect(timezoneOptionLabel('America/Los_Angeles')).toBe('Pacific Time — America/Los Angeles')
})
