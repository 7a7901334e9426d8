import { expect, test } from 'vitest'
import { memoryDocument } from '../../../test/support/memoryDocument.ts'
import { createLinkResolver } from './LinkResolver.ts'

const imported = (originalPath: string, batchId: string) =>
  `---\nimportProvenance:\n  originalPath: ${originalPath}\n  batchId: ${batchId}\n---\n`

const memory = [
  memoryDocument('People/Ada Lovelace.md', '---\naliases: [Ada, Countess]\n---\n'),
  memoryDocument('People/Bob.md', imported('Old/People/Robert.md', 'one')),
  memoryDocument('Projects/Launch.md'),
  memoryDocument('Projects/Roadmap.md'),
  memoryDocument('Archive/2029/Roadmap.md'),
  memoryDocument('Notes/Plan.md', imported('Old/Launch.md', 'one')),
  memoryDocument('Old/Launch.md', imported('Elsewhere/Thing.md', 'two')),
  memoryDocument('Top.md'),
  memoryDocument('Projects/Harbour.md', '---\nid: 3f2a6c1e\n---\n'),
  // Another document of this name must not take the link from the one that has the id.
  memoryDocument('3f2a6c1e.md'),
  memoryDocument('Notes/Cafe\u0301.md'),
]
const resolver = createLinkResolver(memory)

test.each([
  ['People/Ada Lovelace', 'People/Ada Lovelace.md'],
  ['[[.\\PEOPLE\\ada lovelace.md#Work|her]]', 'People/Ada Lovelace.md'],
  ['/people//bob.md', 'People/Bob.md'],
  ['countess', 'People/Ada Lovelace.md'],
  ['2029/Roadmap', 'Archive/2029/Roadmap.md'],
  ['Robert', 'People/Bob.md'],
  ['People/Robert', 'People/Bob.md'],
  // Some systems store an accent in a file's name as a sign of its own.
  ['Notes/Café', 'Notes/Cafe\u0301.md'],
  ['3f2a6c1e', 'Projects/Harbour.md'],
  ['Roadmap', undefined],
  ['Nobody', undefined],
  [' ', undefined],
])('%j means %s', (target, path) => {
  expect(resolver.resolve(target)?.path).toBe(path)
})

test.each([
  ['../Projects/Launch', 'People/Bob.md', 'Projects/Launch.md'],
  ['../../Projects/Launch.md', 'Top.md', 'Projects/Launch.md'],
  // A document of the same import means the path that its neighbour had there.
  ['Old/Launch', 'People/Bob.md', 'Notes/Plan.md'],
  ['../Launch', 'People/Bob.md', 'Notes/Plan.md'],
  ['Old/Launch', 'Top.md', 'Old/Launch.md'],
  ['Top', 'Top.md', 'Top.md'],
])('%j in %2$s', (target, from, path) => {
  const linkingDocument = memory.find((document) => document.path === from)
  expect(resolver.resolve(target, linkingDocument)?.path).toBe(path)
})
