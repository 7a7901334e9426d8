/*
 * Pins down the edges of the usage texts: unknown figures, the thresholds of the signals, rounding
 * to minutes and units that are no currency.
 */
import { expect, test } from 'vitest'
import { formatTime } from '../../helpers/formatTime.ts'
import { extraUsageTexts, percentage, resetTime, usageSignal } from './usageTexts.ts'

test.each([
  [null, '—', 'neutral'],
  [79.5, '80%', 'neutral'],
  [80, '80%', 'attention'],
  [100, '100%', 'danger'],
])('a window used to %s', (utilization, text, signal) => {
  expect([percentage(utilization), usageSignal(utilization)]).toEqual([text, signal])
})

// 08:29:40 UTC rounds up to 08:30, which is 10:30 in Berlin in May. The dot in the pattern accepts
// whatever kind of space precedes AM.
test('a limit ends at the nearest minute, on the clock of the workspace', () => {
  const format = (text: string, form: Parameters<typeof formatTime>[1]) =>
    formatTime(text, form, 'Europe/Berlin')
  expect(resetTime('2030-05-01T08:29:40Z', format)).toMatch(/Wed 10:30.AM/)
})

// "CREDITS" is no three-letter currency code, so formatting it throws and the plain number with
// its unit is used.
test.each([
  ['eur', '€5.00 of €20.00', '€15.00 remaining this month · 25% used'],
  ['credits', '5 CREDITS of 20 CREDITS', '15 CREDITS remaining this month · 25% used'],
])('extra usage in %s', (currency, spent, details) => {
  const extraUsage = { enabled: true, currency, used: 5, limit: 20, utilization: 25 }
  expect(extraUsageTexts(extraUsage)).toEqual({ spent, details })
})
