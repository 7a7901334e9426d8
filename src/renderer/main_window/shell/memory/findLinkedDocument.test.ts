/*
 * Checks which document a link from a note leads to. A name must match whole, so `alice` doesn't
 * find Malice; a bare name that two share takes the first of the list, and a folder in the target
 * decides between them.
 */
import { expect, test } from 'vitest'
import { memoryDocument } from '../../../../../test/support/memoryDocument.ts'
import { toMemorySummary } from '../../../../shared/memory/documentText.ts'
import { findLinkedDocument } from './findLinkedDocument.ts'

test.each([
  ['alice', ['People/Malice.md'], undefined],
  ['alice', ['People/Malice.md', 'People/Alice.md'], 'People/Alice.md'],
  ['Alice', ['Archive/Alice.md', 'People/Alice.md'], 'Archive/Alice.md'],
  ['People/Alice', ['Archive/Alice.md', 'People/Alice.md'], 'People/Alice.md'],
])('a link to %s among %j leads to %s', (target, paths, expected) => {
  const documents = paths.map((path) => toMemorySummary(memoryDocument(path)))
  const found = findLinkedDocument(documents, target, memoryDocument('Notes/Plan.md'))
  expect(found?.path).toBe(expected)
})
