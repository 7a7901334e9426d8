/*
 * Checks which paths get a media type as deliverables, and that parsing an artifact list yields
 * every file or none.
 */
import { expect, test } from 'vitest'
import { deliverableMediaType, parseArtifactList } from './deliverables.ts'

// A name without a dot is looked up whole, because `lastIndexOf` gives -1 and the slice then
// starts at 0: `md` counts as Markdown. `constructor` finds nothing, as a Map has no inherited
// keys.
test.each([
  ['notes/plan.md', 'text/markdown'],
  ['C:\\Reports\\PLAN.MD', 'text/markdown'],
  ['md', 'text/markdown'],
  ['photo.final.JPG', 'image/jpeg'],
  ['notes/script.js', undefined],
  ['notes/constructor', undefined],
  ['notes/.cache/plan.md', undefined],
  ['../plan.md', undefined],
  ['Build/report.pdf', undefined],
  ['README.md', undefined],
  ['license', undefined],
])('%s counts as %s', (path, mediaType) => {
  expect(deliverableMediaType(path)).toBe(mediaType)
})

test('a list of files is taken whole or not at all', () => {
  const file = {
    artifactKind: 'file',
    artifactId: 'a'.repeat(64),
    revision: 'b'.repeat(64),
    displayName: 'plan.md',
    relativePath: 'notes/plan.md',
    mediaType: 'text/markdown',
    operation: 'created',
  }
  // The unknown key `more` is stripped, not refused.
  expect(parseArtifactList({ artifacts: [file, { ...file, more: 1 }] })).toEqual([file, file])
  expect(parseArtifactList({ artifacts: [file, { ...file, revision: undefined }] })).toEqual([])
  // One file over the limit of 50 empties the whole list.
  expect(parseArtifactList({ artifacts: Array(51).fill(file) })).toEqual([])
  expect(parseArtifactList(null)).toEqual([])
})
