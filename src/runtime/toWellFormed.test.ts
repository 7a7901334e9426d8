/*
 * Checks that a lone surrogate becomes U+FFFD even inside a list, while a whole pair and a date
 * stay.
 */
import { expect, test } from 'vitest'
import { toWellFormed } from './toWellFormed.ts'

test('half characters are replaced wherever they are, and nothing else', () => {
  const when = new Date()
  const half = 'Done \ud83d'
  expect(toWellFormed({ list: [half, 5, null], whole: '👍', when, missing: undefined })).toEqual({
    list: ['Done \ufffd', 5, null],
    whole: '👍',
    when,
    missing: undefined,
  })
})
