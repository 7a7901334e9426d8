/*
 * Checks that an acceptance made from the current versions passes, and that changing either
 * version or having no acceptance fails.
 */
import { expect, test } from 'vitest'
import { currentLegalAcceptance, isLegalAcceptanceCurrent } from './legal.ts'

test('only an acceptance of both current documents counts', () => {
  const acceptance = currentLegalAcceptance(new Date('2030-05-01T08:00:00Z'))
  // `toISOString` writes milliseconds, hence the added `.000`.
  expect(acceptance.acceptedAt).toBe('2030-05-01T08:00:00.000Z')
  expect(isLegalAcceptanceCurrent(acceptance)).toBe(true)
  expect(isLegalAcceptanceCurrent({ ...acceptance, termsVersion: 'older' })).toBe(false)
  expect(isLegalAcceptanceCurrent({ ...acceptance, privacyVersion: 'older' })).toBe(false)
  expect(isLegalAcceptanceCurrent(undefined)).toBe(false)
})
