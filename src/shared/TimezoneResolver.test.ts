/*
 * Checks when TimezoneResolver reports a change and which zone names count as valid. The resolver
 * reads the computer's zone through a function, so the first test moves the computer by assigning
 * a variable.
 */
import { expect, test } from 'vitest'
import { isValidTimeZone } from './records/timezones.ts'
import { TimezoneResolver } from './TimezoneResolver.ts'

test('tells once when the zone or the preference changes', () => {
  let computerZone = 'Europe/Berlin'
  const changes: unknown[] = []
  const resolver = new TimezoneResolver('system', { timezone: () => computerZone }, (...states) =>
    changes.push(states),
  )
  const inBerlin = {
    preference: 'system',
    systemTimezone: 'Europe/Berlin',
    effectiveTimezone: 'Europe/Berlin',
  }
  expect(resolver.current()).toBe('Europe/Berlin')
  // Neither building the resolver nor asking for an unchanged zone is a change.
  expect(changes).toEqual([])

  computerZone = 'America/New_York'
  const inNewYork = {
    preference: 'system',
    systemTimezone: 'America/New_York',
    effectiveTimezone: 'America/New_York',
  }
  // The first call notices the move and reports it; the second finds the same state and stays
  // silent.
  expect([resolver.current(), resolver.current()]).toEqual(['America/New_York', 'America/New_York'])
  expect(changes).toEqual([[inNewYork, inBerlin]])

  const chosen = { ...inNewYork, preference: 'America/New_York' }
  expect(resolver.update(' America/New_York ')).toEqual(chosen)
  // The refused preference throws before the state is replaced, so the refresh below still gives
  // the chosen zone.
  expect(() => resolver.update('Atlantis/Capital')).toThrow('Choose a valid time zone')
  expect(resolver.refresh()).toEqual(chosen)
  expect(changes).toEqual([
    [inNewYork, inBerlin],
    [chosen, inNewYork],
  ])
})

test.each([
  ['Asia/Tokyo', true],
  ['', false],
  [' Asia/Tokyo', false],
  ['A'.repeat(101), false],
])('time zone %j is valid: %s', (name, isValid) => {
  // Asked twice, because a repeated question must get the same answer as the first.
  expect([isValidTimeZone(name), isValidTimeZone(name)]).toEqual([isValid, isValid])
})
