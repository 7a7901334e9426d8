/*
 * Checks `compareLines` in a short notation: each line of the result gets a space, a minus or a
 * plus in front, for both texts, before or after.
 */
import { expect, test } from 'vitest'
import { compareLines } from './compareLines.ts'

const shown = (before: string, after: string) =>
  compareLines(before, after).map(
    ({ side, text }) => ({ both: ' ', before: '-', after: '+' })[side] + text,
  )

test.each([
  ['nothing changed', 'a\nb', 'a\r\nb', [' a', ' b']],
  ['a line changed', 'a\nb\nc', 'a\nx\nc', [' a', '-b', '+x', ' c']],
  ['a repeated line came', 'a\na', 'a\na\na', [' a', ' a', '+a']],
  ['both ends changed', '1\nb\nc\n2', '3\nb\nc\n4', ['-1', '+3', ' b', ' c', '-2', '+4']],
  ['lines moved', 'a\nb\nc', 'c\na\nb', ['+c', ' a', ' b', '-c']],
])('comparing texts when %s', (_, before, after, expected) => {
  expect(shown(before, after)).toEqual(expected)
})

// These are 25 million pairs, above the limit of 4 million, so no table is built and the old lines
// all come before the new.
test('long texts without anything in common are compared at once', () => {
  const long = (letter: string) => Array.from({ length: 5000 }, (_, i) => letter + i).join('\n')
  expect(compareLines(long('a'), long('b'))).toHaveLength(10_000)
})
