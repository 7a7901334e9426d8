/*
 * Follows source notes through their life, on parts set up by `openLibraryParts`. The first test
 * takes one note through analysis, an edit, a move and three updates, each starting from what the
 * last one left. The second marks evidence as stale and checks which documents change.
 */
import { expect, test } from 'vitest'
import { openLibraryParts } from '../../../test/support/openLibraryParts.ts'

const found = { topics: [], entities: ['Ann'], relationships: [], proposals: [] }

test('a note keeps what was found and what the user wrote, wherever it lies', async () => {
  const { add, catalog, notes, memory, noteOf, queue } = await openLibraryParts(async () => ({
    ...found,
    summary: 'A lease.',
  }))
  const [item] = await add({ 'a/CON?.txt': 'Text', 'a/node_modules/b.txt': 'Text' })
  await expect.poll(() => queue.isRunning()).toBe(false)
  const { itemId } = item!
  const note = await noteOf(itemId)
  expect(note.path).toBe('Sources/a/CON%3F.txt.source.md')
  await memory.append(note.id, 'My own words.', note.revision)
  // Read again because the append changed the note, and the move names the revision it expects.
  const { revision } = await noteOf(itemId)
  await memory.move(note.id, 'Notes/Lease.md', revision)

  // As after a new name: nobody brings findings.
  await notes.updateGenerated(catalog.get(itemId)!)
  const moved = await noteOf(itemId)
  // Nothing lies at the item's old note path any more, so the note was found by its
  // `libraryItemId` and updated in place.
  expect(moved.path).toBe('Notes/Lease.md')
  for (const text of ['A lease.', '- Ann', '1 located segment via', ': lines 1-1', 'My own words.'])
    expect(moved.markdown).toContain(text)

  // Of another revision nothing is known yet, or nothing was found.
  const other = { ...catalog.get(itemId)!, revision: 'f'.repeat(64) }
  // The note still carries the earlier `libraryRevision`, so its old block isn't handed on and the
  // summary goes.
  await notes.updateGenerated({ ...other, analysisStatus: 'queued' })
  expect((await noteOf(itemId)).markdown).toMatch(/Analysis is pending[\s\S]*My own words/)
  // By now the note has this revision too; only the analysis status differs from the call before.
  await notes.updateGenerated(other)
  expect((await noteOf(itemId)).markdown).toMatch(/No summary is available[\s\S]*My own words/)
})

test('what memory knows from an earlier revision is marked as stale', async () => {
  const { memory, notes } = await openLibraryParts()
  const cited = { itemId: 'a', sourceRevisionHash: 'f'.repeat(64) }
  const other = { ...cited, itemId: 'b' }
  const create = (title: string, evidence: object[], others = {}) =>
    memory.create({
      kind: 'note',
      title,
      markdown: 'Text',
      ...others,
      frontmatter: {
        status: 'finalized',
        evidence,
        libraryClaims: [{ key: 'k', citation: evidence[0] }],
      },
    })
  // Nobody may change it any more.
  await create('Board', [cited], { kind: 'meeting' })
  const { documentId } = await create('One', [cited, other])
  const untouched = await create('Two', [other])
  // This must resolve although the finished meeting refuses its patch as unsupported.
  await notes.markDerivedEvidenceStale('a', cited.sourceRevisionHash)
  const { frontmatter } = await memory.read(documentId)
  expect(frontmatter).toMatchObject({
    evidence: [{ ...cited, stale: true }, other],
    libraryClaims: [{ key: 'k', stale: true }],
  })
  // Its evidence cites only item b, so it was never patched.
  expect((await memory.read(untouched.documentId)).revision).toBe(untouched.afterRevision)
})
