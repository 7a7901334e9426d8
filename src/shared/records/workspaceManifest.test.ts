/*
 * Checks the rules that keep a workspace's folders and collections apart and inside it. One valid
 * manifest and one list of default collections serve as the base, and each case changes a small
 * part of them, so a refusal can be traced to that change.
 */
import { expect, test } from 'vitest'
import { defaultCollections } from '../memory/classifyMemoryDocument.ts'
import { validateCollections } from '../memory/validateCollections.ts'
import { defaultFolderNames } from '../memory/workspaceLayout.ts'
import { memoryFolderPathSchema, workspaceManifestSchema } from './workspaceManifest.ts'

const collections = defaultCollections(defaultFolderNames)
const manifest = {
  schemaVersion: 1,
  organizationVersion: 2,
  workspaceId: 'workspace',
  displayName: 'Tavrin',
  tavrinName: 'Tavrin',
  timezone: 'system',
  protocolVersion: '2.0.0',
  storageClassification: 'local',
  memoryRoot: 'vault',
  libraryRoot: 'Library',
  sourceMemoryFolder: 'Sources',
  folders: defaultFolderNames,
  collections,
  createdAt: '2030-05-01T09:00:00.000Z',
  updatedAt: '2030-05-01T09:00:00.000Z',
}

// Each row gives the folders to replace and the overlaps expected, as the earlier folder's key,
// then the later one's. In the last row 'notes' equals 'Notes' and contains 'Notes/Own', so three
// folders give three pairs.
test.each([
  [{}, []],
  [{ notes: 'SOURCES' }, ['notes: sourceMemoryFolder']],
  [{ people: 'People', projects: 'people\\team' }, ['people: projects']],
  [{ people: 'Peoples' }, []],
  [
    { journal: 'Notes', notes: 'Notes/Own', people: 'notes' },
    ['people: journal', 'people: notes', 'journal: notes'],
  ],
])('folders %j overlap at %j', (folders, overlaps) => {
  const changed = { ...manifest, folders: { ...defaultFolderNames, ...folders } }
  // A valid manifest has no error, which becomes an empty list.
  const issues = workspaceManifestSchema.safeParse(changed).error?.issues ?? []
  const found = issues.map(({ path, message }) => {
    // An issue of any other kind does not match and ends in 'undefined', so it fails the
    // comparison instead of going unnoticed.
    const later = /^Memory folders cannot overlap (\w+)\.$/.exec(message)?.[1]
    return `${String(path[1])}: ${later}`
  })
  expect(found).toEqual(overlaps)
})

test('folder paths are safe on every platform', () => {
  expect(memoryFolderPathSchema.parse(' Notes ')).toBe('Notes')
  const unsafe = [
    'Notes/./x',
    'Notes//x',
    'C:notes',
    'Notes/x.',
    'a?b',
    '/x',
    '\\x',
    '../x',
    'a/..',
  ]
  // Comparing the accepted paths with an empty list makes a failure name the paths that slipped
  // through.
  const accepted = unsafe.filter((path) => memoryFolderPathSchema.safeParse(path).success)
  expect(accepted).toEqual([])
})

test.each([
  [{ paths: ['Projects/../x'] }, "Collection path 'Projects/../x' must stay inside the workspace."],
  [{ paths: ['Projects', '/x'] }, "Collection path '/x' must stay inside the workspace."],
  [{ paths: ['.tav/state'] }, "Collection path '.tav/state' must stay inside the workspace."],
  [{ paths: ['Notes/con.txt'] }, "Collection path 'Notes/con.txt' must stay inside the workspace."],
  [{ id: 'unclassified' }, 'Unclassified is reserved for memories that match no collection.'],
  [{ id: 'person' }, "Collection ID 'person' is duplicated."],
  [{ paths: [] }, "The 'journal' behavioral collection must retain a storage path."],
  [{ system: false }, "The 'journal' behavioral collection must retain a storage path."],
])('a journal collection with %j is refused', (change, message) => {
  const changed = collections.map((each) => (each.id === 'journal' ? { ...each, ...change } : each))
  expect(() => validateCollections(changed)).toThrow(message)
  // The unchanged collections must pass, or the refusal above would prove nothing about the
  // change.
  expect(() => validateCollections(collections)).not.toThrow()
})
