/*
 * Checks which differences between copies prevent combining them, and that link texts keep
 * pointing to their path.
 */
import { expect, test } from 'vitest'
import { memoryDocument } from '../../../test/support/memoryDocument.ts'
import { duplicateCombineBlocker } from './duplicateCombineBlocker.ts'
import { memoryLinkText } from './memoryLinkText.ts'

const original = 'id: a\ncreatedAt: 2030-05-01\nowner: {x: 1, y: [1, 2]}'

// The order of keys in a map is ignored, but that of a list counts. The last row shares its ID as
// well, yet reports the bodies, which are compared first.
test.each([
  ['id: b\nimportedFrom: Old\nowner: {y: [1, 2], x: 1}', 'Body', undefined],
  ['id: b\nowner: {x: 1, y: [2, 1]}', 'Body', /^The bodies match, but memory fields differ/],
  ['id: a\nowner: {x: 1, y: [1, 2]}', 'Body', /duplicate IDs/],
  ['id: b\ntitle: Other\nowner: {x: 1, y: [1, 2]}', 'Body', /which title/],
  [original, '    Body', /^The bodies differ/],
])('combining with a copy that says %j', (frontmatter, body, blocker) => {
  const documents = [
    memoryDocument('Notes/A.md', `---\n${original}\n---\nBody\r\n`),
    memoryDocument('Old/A.md', `---\n${frontmatter}\n---\n${body}`),
  ]
  // No blocker becomes an empty text here, which the pattern for empty text then matches.
  expect(duplicateCombineBlocker(documents) ?? '').toMatch(blocker ?? /^$/)
  expect(duplicateCombineBlocker([documents[0]!])).toMatch(/no longer present/)
})

test('a link text always reads back as the path', () => {
  expect(memoryLinkText({ path: 'Notes/A.b.md', title: 'A|[b]' })).toBe('[[Notes/A.b|A  b]]')
  // A title of nothing but link signs leaves no alias to write.
  expect(memoryLinkText({ path: 'Notes/A.md', title: '|' })).toBe('[[Notes/A]]')
  expect(() => memoryLinkText({ path: 'Notes/C#.md', title: 'C#' })).toThrow(/unambiguous link/)
})
