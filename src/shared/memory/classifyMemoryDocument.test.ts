import { expect, test } from 'vitest'
import {
  classifyMemoryDocument,
  collectionFolderForKind,
  defaultCollections,
  memoryKindForPath,
} from './classifyMemoryDocument.ts'
import type { MemoryCollection } from './memoryDocument.ts'
import { defaultFolderNames as folders } from './workspaceLayout.ts'

const clients: MemoryCollection = {
  id: 'clients',
  label: 'Key clients',
  color: 'rose',
  semanticRole: 'note',
  paths: ['People/Clients'],
  matchKinds: [],
  tags: ['client'],
  order: 9,
  system: false,
}
const collections = [clients, ...defaultCollections(folders)]

test.each([
  ['People/Ada.md', {}, 'person', ['person'], 'collection-path'],
  // The deeper folder decides.
  ['people\\clients\\Ada.md', {}, 'note', ['clients', 'person', 'note'], 'collection-path'],
  ['Notes/Ada.md', { type: 'person' }, 'person', ['note', 'person'], 'frontmatter'],
  ['Notes/Ada.md', { type: 'Person' }, 'note', ['note'], 'collection-path'],
  ['Ada.md', { tags: ['#Client'] }, 'note', ['clients', 'note'], 'frontmatter'],
  ['Ada.md', { collection: ' key Clients ' }, 'note', ['clients', 'note'], 'frontmatter'],
  ['./CLAUDE.md', {}, 'instruction', ['instruction'], 'legacy-path'],
  ['Daily/2030-05-01.md', {}, 'note', [], 'fallback'],
])('%s with %j is a %s', (path, frontmatter, kind, collectionIds, source) => {
  expect(classifyMemoryDocument({ path, frontmatter }, collections, folders)).toEqual({
    kind,
    collectionIds,
    primaryCollectionId: collectionIds[0] ?? 'unclassified',
    source,
  })
})

test.each([
  ['Daily/2030-05-01.md', {}, 'journal', 'journal'],
  ['Loose.md', { type: 'Day' }, 'journal', 'journal'],
  ['Archive/Ada.md', { type: 'person' }, 'person', 'note'],
  ['projects/Launch.md', {}, 'project', 'project'],
])('kind of %s with %j, with and without collections', (path, frontmatter, kind, legacy) => {
  expect(memoryKindForPath(path, frontmatter, collections, folders)).toBe(kind)
  expect(memoryKindForPath(path, frontmatter)).toBe(legacy)
})

test('new documents go to the first collection of their kind that has a folder', () => {
  const first = { ...clients, semanticRole: 'person' as const, order: 0 }
  expect(collectionFolderForKind({ collections: [first], folders }, 'person')).toBe(
    'People/Clients',
  )
  expect(collectionFolderForKind({ collections: [], folders }, 'note')).toBe('Notes')
})
