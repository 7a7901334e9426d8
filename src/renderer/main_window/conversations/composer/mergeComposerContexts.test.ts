/*
 * Checks that merging replaces a known attachment in its place and cuts the list at ten.
 */
import { expect, test } from 'vitest'
import { mergeComposerContexts } from './mergeComposerContexts.ts'

const makeFiles = (first: number, last: number, detail = '') =>
  Array.from({ length: last - first + 1 }, (_, place) => {
    const id = `file ${first + place}`
    return { id, kind: 'file' as const, label: id, detail }
  })

test('a file stands in a message once, and what has no room is told', () => {
  const { contexts, leftOut } = mergeComposerContexts(makeFiles(1, 8), makeFiles(8, 12, 'newer'))
  // File 8 is in both lists: the newer one takes the eighth place, and of twelve files two are
  // left over.
  expect(contexts).toEqual([...makeFiles(1, 7), ...makeFiles(8, 10, 'newer')])
  expect(leftOut).toEqual(makeFiles(11, 12, 'newer'))
})
