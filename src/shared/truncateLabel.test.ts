/*
 * Checks labels of at most 8 UTF-16 units, the ellipsis included.
 */
import { expect, test } from 'vitest'
import { truncateLabel } from './truncateLabel.ts'

test.each([
  ['Lease', 'Lease'],
  ['Lease terms', 'Lease t…'],
  ['Ships 🚢🚢', 'Ships…'],
])('%s becomes %s', (text, label) => {
  expect(truncateLabel(text, 8)).toBe(label)
})
