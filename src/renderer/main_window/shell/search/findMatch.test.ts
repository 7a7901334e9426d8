/*
 * Checks that the places found cut the right letters from the original text, even after a letter
 * that grows in lower case or an emoji.
 */
import { expect, test } from 'vitest'
import { findMatch } from './findMatch.ts'

test.each([
  { text: 'Board pack for the board', query: 'BOARD', marked: 'Board' },
  { text: 'İstanbul office', query: 'office', marked: 'office' },
  { text: 'Notes 🧭 compass', query: 'compass', marked: 'compass' },
  { text: 'Budget', query: 'budget 2027', marked: undefined },
])('"$query" in "$text"', ({ text, query, marked }) => {
  const match = findMatch(text, query)
  expect(match && text.slice(match.start, match.end)).toBe(marked)
})
