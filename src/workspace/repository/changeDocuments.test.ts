/*
 * Runs changes of documents against a memory made of a few files, and checks both the stored text
 * and what the memory then answers. Each change names the revision it was based on, so the tests
 * read a document, or take the revision that the last change returned, before they go on. A null
 * `undoToken` stands for a change that wrote nothing. Refusals are told apart by their code, and
 * after a refused batch the tests also look for anything left behind.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'

test('journals only grow, and finalized meetings only get addenda', async () => {
  const { memory, read } = await openMemory({
    'Journal/2027/01/2027-01-01.md': '---\nid: day\n---\n\n- Woke up\n',
  })
  const day = await memory.read('day')
  // Without `addendum` this asks to replace the whole body, which both a journal and a finalized
  // meeting must refuse.
  const rewrite = (documentId: string, expectedRevision: string) =>
    memory.patch({ documentId, expectedRevision, markdown: 'Nothing happened' })
  await expect(rewrite('day', day.revision)).rejects.toMatchObject({ code: 'unsupported' })
  await memory.append('day', '- Had tea', day.revision)
  expect(await read(day.path)).toMatch(/- Woke up\n\n- Had tea\n$/)

  const title = 'Plans [draft]'
  const finalized = { status: 'finalized' }
  const meeting = { kind: 'meeting', title, markdown: 'We met.', frontmatter: finalized } as const
  // The meeting is finalized from its creation on, so the revision returned here is already one
  // that accepts addenda only.
  const { documentId, afterRevision } = await memory.create(meeting)
  await expect(rewrite(documentId, afterRevision!)).rejects.toMatchObject({ code: 'unsupported' })
  const addendum = {
    documentId,
    expectedRevision: afterRevision!,
    markdown: 'Late',
    addendum: true,
  }
  await memory.patch(addendum)
  const { title: storedTitle, markdown } = await memory.read(documentId)
  // The brackets in the title must survive being stored and read again.
  expect(storedTitle).toBe(title)
  expect(markdown).toMatch(/We met\.\n\n## Addendum — 20\d\d-.*Z\n\nLate\n$/)

  // The meeting also stands in the journal of the day, once.
  const journal = (await memory.readWhole(memory.snapshot())).find(({ markdown }) =>
    markdown.includes(documentId),
  )!
  expect(journal.kind).toBe('journal')
  const { items } = await memory.listRelationships(journal.id)
  expect(items.map(({ document }) => document.id)).toEqual([documentId])
  // The journal names the meeting already, so there is nothing to repair and nothing to undo.
  expect(await memory.repairMeetingBreadcrumb(documentId)).toMatchObject({ undoToken: null })
  const { undoToken } = await memory.trash(journal.id, journal.revision)
  // With the journal in the trash, the repair has to make a new one: there is no revision before
  // it. That is why undoing the removal then ends in a conflict.
  expect(await memory.repairMeetingBreadcrumb(documentId)).toMatchObject({ beforeRevision: null })
  await expect(memory.undo(undoToken!)).rejects.toMatchObject({ code: 'conflict' })
})

test('a change keeps the fields it does not name, and fixes id and kind', async () => {
  const { memory, read } = await openMemory({ 'People/Ada.md': '---\nphone: "0123"\n---\n\nOld' })
  const { id, revision } = await memory.readByPath('People/Ada.md')
  // `type` and `id` are there to be overruled; only `city` may get through.
  const frontmatter = { city: 'London', type: 'note', id: 'stolen' }
  await memory.patch({ documentId: id, expectedRevision: revision, markdown: 'New', frontmatter })
  const text = await read('People/Ada.md')
  // The file had neither `type` nor `id`, so they stand where the request put them, after `city`,
  // but with the values of the document. The quotes show that the phone number is still text and
  // keeps its leading zero.
  expect(text).toMatch(/^---\nphone: "0123"\ncity: London\ntype: person\nid: derived-/)
  expect((await memory.read(id)).markdown.trim()).toBe('New')
})

test('a link is added once, and a meeting joins the project it links to', async () => {
  const { memory } = await openMemory({
    'Projects/Bridge.md': '---\nid: bridge\n---\n\nA bridge',
    'Meetings/Start.md': '---\nid: start\n---\n\nWe start.',
  })
  const { revision } = await memory.read('start')
  const { afterRevision } = await memory.link('start', 'bridge', revision)
  const { frontmatter, links } = await memory.read('start')
  // The link in the body names the project by its path, the entry in `projects` by its id, and
  // both count as links.
  expect({ links, projects: frontmatter.projects }).toEqual({
    links: ['Projects/Bridge', 'bridge'],
    projects: ['bridge'],
  })
  // Both links lead to the same document, so the second call finds one of them and writes nothing.
  expect(await memory.link('start', 'bridge', afterRevision!)).toMatchObject({ undoToken: null })
})

test('trust only grows', async () => {
  const { memory } = await openMemory({ 'Fact.md': '---\nid: fact\n---\n\nTrue.' })
  const verify = async (method: 'user-review' | 'agent-source-check', evidence?: string) => {
    // Read anew each time, since a verification that is written makes the earlier revision
    // outdated.
    const { revision } = await memory.read('fact')
    const request = { documentId: 'fact', expectedRevision: revision, method, evidence }
    return (await memory.verify(request)).undoToken !== null
  }
  // Evidence of nothing but spaces counts as none.
  await expect(verify('agent-source-check', ' ')).rejects.toMatchObject({
    code: 'validation-failed',
  })
  expect(await verify('user-review')).toBe(true)
  expect(await verify('user-review')).toBe(false)
  expect(await verify('agent-source-check', 'The register')).toBe(true)
  // A review by the user ranks below a check against a source, so it must not replace what the
  // check noted.
  expect(await verify('user-review')).toBe(false)
  expect((await memory.read('fact')).frontmatter).toMatchObject({
    verified: true,
    memoryTrust: { status: 'corroborated', evidence: 'The register' },
  })
})

test('notes about sources are made together or not at all, and no search gives them', async () => {
  const { memory, root } = await openMemory({ 'Sources/Taken.md': 'Taken' })
  const notes = (names: string[]) =>
    names.map((name) => ({
      kind: 'note' as const,
      title: name,
      markdown: `The bridge, chapter ${name}`,
      path: `Sources/${name}.md`,
      frontmatter: { artifactRole: 'source' },
    }))
  // The first round meets a name that a file already has, the second a name that differs only by
  // case from another in the same batch.
  for (const taken of ['Taken', 'TWO']) {
    const creation = memory.createGeneratedSources(notes(['One', 'Two', taken]))
    await expect(creation).rejects.toMatchObject({ code: 'conflict' })
  }
  // One and Two come before the name that fails, so they would show up here if the batch were
  // written piece by piece.
  expect(
    (await readdir(join(root, 'vault/Sources'))).filter((name) => /One|Two/.test(name)),
  ).toEqual([])
  await memory.createGeneratedSources(notes(['One', 'Two']))
  expect((await memory.listSources()).map(({ title }) => title)).toEqual(['One', 'Taken', 'Two'])
  // Both notes contain the word, so only their being sources keeps them out.
  expect(await memory.search({ text: 'chapter' })).toEqual([])
})

test('a batch is done whole or not at all', async () => {
  const { memory, read } = await openMemory({
    'a.md': '---\nid: a\n---\n\nA',
    'b.md': '---\nid: b\n---\n\nB',
  })
  const before = [await read('a.md'), await read('b.md')]
  const items = await Promise.all(
    ['a', 'b'].map(async (documentId) => ({
      documentId,
      expectedRevision: (await memory.read(documentId)).revision,
      markdown: 'Repaired',
    })),
  )
  const failure = new Error('Still wrong')
  // Runs when the files are already written: even the second one has its new text. Throwing here
  // must bring both back.
  const check = async () => {
    expect(await read('b.md')).toContain('Repaired')
    throw failure
  }
  // The caller gets the very error that the check threw, not one wrapped around it.
  await expect(memory.patchBatch(items, check)).rejects.toBe(failure)
  expect([await read('a.md'), await read('b.md')]).toEqual(before)
  expect((await memory.search({ text: 'Repaired' })).length).toBe(0)
  // The same items work now, although their revisions were read before the failed attempt, because
  // the files were restored exactly.
  const [first] = await memory.patchBatch(items)
  expect(await memory.verifyMutation(first!)).toBe('verified')

  const note = { kind: 'note', title: 'New', markdown: 'New' } as const
  // The third takes the id of the first, while the second leaves its id open. Without the third,
  // the batch is fine, even with two notes of the same title.
  const creations = [{ ...note, documentId: 'c' }, { ...note }, { ...note, documentId: 'c' }]
  const count = memory.snapshot().length
  await expect(memory.createBatch(creations)).rejects.toMatchObject({ code: 'conflict' })
  expect(memory.snapshot()).toHaveLength(count)
  // These differ in case only, which is enough to count as one name.
  const oneName = [
    { ...note, path: 'Plan.md' },
    { ...note, path: 'plan.md' },
  ]
  await expect(memory.createBatch(oneName)).rejects.toMatchObject({ code: 'conflict' })
  expect(memory.snapshot()).toHaveLength(count)
  expect(await memory.createBatch(creations.slice(0, 2))).toHaveLength(2)
  expect(memory.snapshot()).toHaveLength(count + 2)
})
