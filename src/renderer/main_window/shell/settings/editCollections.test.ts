/*
 * Checks how collections are added, removed and given another role, and how typed folders and tags
 * are split. The collections come from makeCollection, where the id doubles as label and path, so
 * that a test states only what it cares about.
 */
import { expect, test } from 'vitest'
import type { MemoryCollection } from '../../../../shared/memory/memoryDocument.ts'
import {
  addCollection,
  changeRole,
  readFolderPaths,
  readTags,
  removeCollection,
} from './editCollections.ts'

const makeCollection = (id: string, order: number): MemoryCollection => ({
  id,
  label: id,
  color: 'gold',
  semanticRole: 'note',
  paths: [id],
  matchKinds: [],
  tags: [],
  order,
  system: false,
})

test('collections are added with a free id and removed without leaving a gap', () => {
  // The index that map passes on becomes `order`: 0, 1 and 2.
  const collections = ['clients', 'collection-3', 'collection-4'].map(makeCollection)
  // Three collections make the search begin at 4, which is taken, so 5 is the first free number.
  const more = addCollection(collections)
  expect(more.at(-1)).toMatchObject({ id: 'collection-5', order: 3, system: false })

  const fewer = removeCollection(more, 'collection-3')
  expect(fewer.map(({ id, order }) => [id, order])).toEqual([
    ['clients', 0],
    ['collection-4', 1],
    ['collection-5', 2],
  ])
})

test('a new role takes over whether every memory of the role belongs to the collection', () => {
  const collection = makeCollection('clients', 0)
  expect(changeRole(collection, 'person').matchKinds).toEqual([])
  expect(changeRole({ ...collection, matchKinds: ['note'] }, 'person')).toMatchObject({
    semanticRole: 'person',
    matchKinds: ['person'],
  })
})

test('folders and tags are read from lines and commas as they are typed', () => {
  expect(readFolderPaths('Relationships/Clients \n\n People,  Old friends')).toEqual([
    'Relationships/Clients',
    'People',
    'Old friends',
  ])
  // The lone # is empty without its sign and drops out.
  expect(readTags('#client, vip\n#')).toEqual(['client', 'vip'])
})
