/*
 * Checks how paths become a section, a title and a memory flag, and how a collection's id is read
 * from a path.
 */
import { expect, test, vi } from 'vitest'
import { collectionIdFromPath } from '../state/AppRoutes.ts'
import { resolveRoutePage } from './resolveRoutePage.ts'

// The pages read their drafts as soon as they are loaded.
vi.hoisted(() => vi.stubGlobal('localStorage', {}))

const labels = new Map([['clients', 'Known clients']])

// `clients` has a label, which wins over its slug; `client-work` has none, so its title is made
// from the slug.
test.each([
  ['/settings', 'Application', 'Settings', false],
  ['/memory', 'Memory', 'Explorer', true],
  ['/memory/collection/client-work', 'Memory', 'Client Work', true],
  ['/memory/collection/clients', 'Memory', 'Known clients', true],
  ['/people', 'Memory', 'Person', true],
  ['/nowhere', 'Tavrin', 'Today', false],
])('the page of %s', (path, section, title, isMemory) => {
  expect(resolveRoutePage(path, labels)).toMatchObject({ section, title, isMemory })
})

// An id that can't be decoded comes back as it stands instead of throwing.
test.each([
  ['/memory/collection/', null],
  ['/memory/collection/a%2Fb/x', 'a/b'],
  ['/memory/collection/%E0%A4%A', '%E0%A4%A'],
])('the collection of %s', (path, id) => {
  expect(collectionIdFromPath(path)).toBe(id)
})
