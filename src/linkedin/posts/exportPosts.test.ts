/*
 * Checks how single cells are quoted, and that an export without an account still has its header
 * of 19 columns.
 */
import { expect, test } from 'vitest'
import { csvCell, exportPosts } from './exportPosts.ts'

test('no cell becomes a formula, and none runs into the next', () => {
  const cells = [-12, '=1+1', '@a', 'He said "no"', null, false, '1.2K'].map(csvCell)
  expect(cells).toEqual([
    `"'-12"`,
    `"'=1+1"`,
    `"'@a"`,
    '"He said ""no"""',
    '""',
    '"false"',
    '"1.2K"',
  ])
  expect(exportPosts(undefined).split(',')).toHaveLength(19)
})
