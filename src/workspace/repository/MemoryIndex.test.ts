/*
 * Runs a memory repository against real folders on disk and checks that its index agrees with the
 * files after other programs move, replace, hide or break them. Most tests change the vault
 * directly, then pass in notices by hand, so the order, lateness or absence of a notice is part of
 * the case. Where a second repository is opened over the same folder, it shows what outlives the
 * first one's memory. Disk changes must be awaited before the notice or reopening that is meant to
 * discover them.
 */
import { mkdir, rename, rm, symlink, truncate, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { WorkspaceWriteCoordinator } from '../coordination/WorkspaceWriteCoordinator.ts'
import { MemoryRepository } from './MemoryRepository.ts'

const idsByPath = (memory: MemoryRepository) =>
  Object.fromEntries(memory.snapshot().map(({ path, id }) => [path, id]))

test('documents that name no id keep the one they were given, and never share it', async () => {
  const { memory, openAgain, root, write } = await openMemory({
    'Untitled.md': 'A plan',
    'Empty 1.md': '',
    'Empty 2.md': '',
  })
  // Both empty files have the same text and so the same revision; the ids must differ all the
  // same. Comparing with the snapshot's length holds for whatever else the workspace contains.
  const before = idsByPath(memory)
  expect(new Set(Object.values(before)).size).toBe(memory.snapshot().length)

  await rename(join(root, 'vault/Untitled.md'), join(root, 'vault/Plan.md'))
  // The notice of the new name comes before that of the old one.
  await memory.refreshFilesystemChanges([{ type: 'added', relativePath: 'Plan.md' }])
  // The id has already moved to Plan.md: its former holder was still indexed, but that file no
  // longer existed, so the id counted as free. This late notice must not take it away again.
  await memory.refreshFilesystemChanges([{ type: 'deleted', relativePath: 'Untitled.md' }])
  // The old path now holds a different document. Its former id belongs to Plan.md, which exists,
  // so another one is needed.
  await write('Untitled.md', 'Something else')
  await memory.refreshFilesystemChanges([{ type: 'added', relativePath: 'Untitled.md' }])

  const after = idsByPath(memory)
  expect(after['Plan.md']).toBe(before['Untitled.md'])
  expect(after['Untitled.md']).not.toBe(before['Untitled.md'])
  // None of these texts names an id, so a fresh repository can agree only if the ids were kept
  // outside the documents.
  expect(idsByPath(await openAgain())).toEqual(after)
})

test('a new document that was taken for the one whose place it has gives the id back', async () => {
  const { memory, root, write } = await openMemory({ 'Inbox.md': '---\nid: inbox\n---\n\nOld' })
  await mkdir(join(root, 'vault/Archive'))
  await rename(join(root, 'vault/Inbox.md'), join(root, 'vault/Archive/Inbox.md'))
  await write('Inbox.md', 'New')
  // With this notice first, the text "New" names no id and stands where "inbox" was, so it is
  // given that id for now.
  await memory.refreshFilesystemChanges([{ type: 'changed', relativePath: 'Inbox.md' }])
  // This text names "inbox" itself. A named id outranks a given one, so Inbox.md is renamed in the
  // same publish.
  await memory.refreshFilesystemChanges([{ type: 'added', relativePath: 'Archive/Inbox.md' }])
  expect((await memory.read('inbox')).path).toBe('Archive/Inbox.md')
  const { id } = await memory.readByPath('Inbox.md')
  expect(await memory.read(id)).toMatchObject({ markdown: 'New' })
})

test('a copy that gets the text of another document leaves that one its id', async () => {
  const tea = '---\nid: tea\n---\n\nTea'
  const documents = { 'Copy.md': tea, 'Tea.md': tea, 'Untitled.md': 'A plan' }
  const { memory, openAgain, write } = await openMemory(documents)
  // Copy.md now names no id, and its own former one is still claimed by Tea.md. It must not take
  // the id of Untitled.md on the strength of equal text: documents that stayed in place are named
  // first.
  await write('Copy.md', 'A plan')
  // The first repository gets no notice of the write, so its snapshot still gives the id from
  // before.
  expect(idsByPath(await openAgain())['Untitled.md']).toBe(idsByPath(memory)['Untitled.md'])
})

test('the index follows what other programs do, in whatever order it hears of it', async () => {
  const { memory, root, write } = await openMemory({
    'a.md': 'One',
    'b.md': 'Two',
    'c.md': 'Three',
  })
  const [a, b] = await Promise.all(['a.md', 'b.md'].map((path) => memory.readByPath(path)))
  const revision = memory.indexRevision()
  // One file has the text already indexed and the other is no memory document, so nothing is
  // published and the revision stays.
  const unchanged = [
    { type: 'changed', relativePath: 'c.md' },
    { type: 'added', relativePath: 'picture.png' },
  ] as const
  expect(await memory.refreshFilesystemChanges([...unchanged])).toEqual({
    upserted: [],
    deletedDocumentIds: [],
  })
  expect(memory.indexRevision()).toBe(revision)

  await rename(join(root, 'vault/a.md'), join(root, 'vault/A.md'))
  await rm(join(root, 'vault/b.md'))
  await write('What now?.md', 'A name that some systems refuse')
  // A.md and a.md share one key and are looked up together. The result is one changed document,
  // not a deletion and an addition, although one notice says "deleted".
  const result = await memory.refreshFilesystemChanges([
    { type: 'added', relativePath: 'A.md' },
    { type: 'deleted', relativePath: 'a.md' },
    { type: 'deleted', relativePath: 'b.md' },
    { type: 'added', relativePath: 'What now?.md' },
  ])
  // Only b is gone; a keeps its id under the new spelling.
  expect(result.deletedDocumentIds).toEqual([b!.id])
  expect(result.upserted.map(({ path }) => path).sort()).toEqual(['A.md', 'What now?.md'])
  expect((await memory.read(a!.id)).path).toBe('A.md')
  const [found] = await memory.search({ text: 'refuse' })
  expect(await memory.read(found!.id)).toMatchObject({ path: 'What now?.md' })
  expect(await memory.search({ text: 'Two' })).toEqual([])
})

test('whatever stands in the place of a document, the others stay up to date', async () => {
  const { memory, root, write } = await openMemory({
    'Plan.md': '---\nid: plan\n---\n\nA plan',
    'Gone.md': 'One',
    'Notes/Tea.md': 'Two',
  })
  const place = (path: string) => join(root, 'vault', path)
  await writeFile(join(root, 'Outside.md'), 'Outside')
  // Links are no documents, whether they lead out of the vault, to another document or to nothing.
  await symlink(join(root, 'Outside.md'), place('Outside.md'))
  await symlink(place('Plan.md'), place('Double.md'))
  await symlink(place('Nothing.md'), place('Nowhere.md'))
  await rm(place('Gone.md'))
  await mkdir(place('Gone.md'))
  await rm(place('Notes'), { recursive: true })
  // A file now stands where the parent folder of Notes/Tea.md was, so that path cannot even be
  // looked up.
  await write('Notes', 'A file')
  await write('New.md', 'New')
  const paths = ['Outside', 'Double', 'Nowhere', 'Gone', 'Notes/Tea', '../Outside', 'New']
  // Each notice says "changed", even for what is gone: the index takes only the path and lets the
  // file decide.
  const { upserted } = await memory.refreshFilesystemChanges(
    paths.map((path) => ({ type: 'changed', relativePath: `${path}.md` })),
  )
  expect(upserted.map(({ path }) => path)).toEqual(['New.md'])
  // Double.md leads to the same text and id, yet the document stays at its real path.
  expect((await memory.read('plan')).path).toBe('Plan.md')
  expect(memory.snapshot().map(({ path }) => path)).not.toContain('Gone.md')
})

test('whole documents are as their files are now, and searches come to texts that were away', async () => {
  const { memory, root, write } = await openMemory({
    'Old.md': '---\nid: old\n---\nSame',
    'New.md': 'Before',
    'Gone.md': 'Gone',
  })
  // Taken before the files change, so these entries are out of date when they are read whole.
  const documents = memory.snapshot().filter(({ path }) => /^(Old|New|Gone)/.test(path))
  const text = '---\nid: new\n---\nAfter'
  await write('New.md', text)
  await rm(join(root, 'vault/Gone.md'))
  const whole = await memory.readWhole(documents)
  // The revision is the hash of the full text, front matter included, while the markdown is only
  // the body. Gone.md is left out rather than failing the batch.
  expect(whole.map(({ id, markdown, revision }) => [id, markdown, revision]).sort()).toEqual([
    ['new', 'After', sha256Hex(text)],
    ['old', 'Same', documents.find(({ id }) => id === 'old')!.revision],
  ])

  // 100 times 18 characters puts "zebra" after the first 1800, far from the start of the text.
  const long = `${'Giraffe and lion. '.repeat(100)} zebra`
  await write('Long.md', long)
  await memory.refreshFilesystemChanges([{ type: 'added', relativePath: 'Long.md' }])
  await rename(join(root, 'vault/Long.md'), join(root, 'Long.md'))
  const find = async (text: string) => (await memory.search({ text })).map(({ path }) => path)
  // With the file away, the index alone still finds the early word, but the late one needs the
  // file.
  expect([await find('giraffe'), await find('zebra')]).toEqual([['Long.md'], []])
  await rename(join(root, 'Long.md'), join(root, 'vault/Long.md'))
  // No refresh came in between, so the earlier miss must not have been remembered as "does not
  // contain zebra".
  expect(await find('zebra')).toEqual(['Long.md'])
})

test('a workspace that cannot be read leaves the present one open', async () => {
  const { memory, root } = await openMemory({ 'Plan.md': 'A plan' })
  await rename(join(root, 'vault'), join(root, 'away'))
  const notices = [{ type: 'deleted', relativePath: 'Plan.md' }] as const
  // A missing vault must not pass for the deletion of its documents, so the refresh fails and the
  // index stays as it was.
  await expect(memory.refreshFilesystemChanges([...notices])).rejects.toThrow('ENOENT')
  await expect(memory.readByPath('Plan.md')).rejects.toThrow('ENOENT')
  expect(await memory.search({ text: 'plan' })).not.toEqual([])
  await rename(join(root, 'away'), join(root, 'vault'))

  await expect(memory.open('/nowhere')).rejects.toMatchObject({ code: 'ENOENT' })
  expect((await memory.readByPath('Plan.md')).markdown).toBe('A plan')
})

test('memory is also read where no turn can be had, as on a full disk', async () => {
  const { root, turns, write } = await openMemory({ 'Plan.md': 'A plan' })
  await rm(turns, { recursive: true })
  // A plain file in place of the folder keeps anything from being created inside it.
  await writeFile(turns, 'No folder')
  const memory = new MemoryRepository({ writes: new WorkspaceWriteCoordinator(1000, turns) })
  await memory.open(root)
  await write('New.md', 'New')
  await memory.refreshFilesystemChanges([{ type: 'added', relativePath: 'New.md' }])
  expect(idsByPath(memory)).toMatchObject({
    'Plan.md': expect.any(String),
    'New.md': expect.any(String),
  })
})

test('of two names that differ in letter case alone, the known one stays and both are told', async () => {
  const { memory, openAgain, root, write } = await openMemory({
    'Plan.md': 'First',
    'Tea.md': 'Tea',
  })
  // Needs a file system that tells letter case apart; elsewhere these writes would replace
  // Plan.md.
  await write('PLAN.md', 'Second')
  await write('plan.md', 'Third')
  const notice = { type: 'added', relativePath: 'PLAN.md' } as const
  await memory.refreshFilesystemChanges([notice, { ...notice, relativePath: 'plan.md' }])
  for (const reader of [memory, await openAgain()]) {
    // The known spelling comes first, then the others in sorted order, where capitals precede
    // small letters.
    expect(reader.problems().nameClashes).toEqual([['Plan.md', 'PLAN.md', 'plan.md']])
    expect(
      Object.keys(idsByPath(reader))
        .filter((path) => /plan|tea/i.test(path))
        .sort(),
    ).toEqual(['Plan.md', 'Tea.md'])
  }

  await rename(join(root, 'vault/Plan.md'), join(root, 'vault/Other.md'))
  await rm(join(root, 'vault/plan.md'))
  // The notice names only Plan.md, but every spelling in the clash is read again. Just PLAN.md is
  // found, so it becomes the document and the clash ends.
  await memory.refreshFilesystemChanges([{ type: 'deleted', relativePath: 'Plan.md' }])
  expect((await memory.readByPath('PLAN.md')).markdown).toBe('Second')
  expect(memory.problems().nameClashes).toEqual([])
})

test('a file that cannot be read keeps no other one away, and is tried again', async () => {
  const { memory, openAgain, root, write } = await openMemory({ 'Plan.md': 'A plan' })
  // More than any program can take for a text; nothing is written for it.
  await truncate(join(root, 'vault/Plan.md'), 2 ** 32)
  await write('New.md', 'New')
  const paths = ['Plan.md', 'New.md']
  const changes = paths.map((relativePath) => ({ type: 'changed', relativePath }) as const)
  const { upserted } = await memory.refreshFilesystemChanges(changes)
  // Plan.md stays indexed as it last was, which is no change to report.
  expect(upserted.map(({ path }) => path)).toEqual(['New.md'])
  expect(await memory.search({ text: 'a plan' })).not.toEqual([])

  const other = await openAgain()
  for (const reader of [memory, other]) {
    expect(reader.problems().unreadable).toEqual(['Plan.md'])
    expect((await reader.readByPath('New.md')).markdown).toBe('New')
  }
  await write('Plan.md', 'Another plan')
  // Even an empty refresh tries again what could not be read before.
  await other.refreshFilesystemChanges([])
  expect(other.snapshot().map(({ path }) => path)).toContain('Plan.md')
  expect(other.problems().unreadable).toEqual([])
})

test('relationships, suggestions and problems come from all documents but sources', async () => {
  const { openAgain, root } = await openMemory({
    'Projects/Bridge.md':
      '---\nid: bridge\nstatus: active\n---\n\nBuilt by [[Ada]]. See [[Nobody]].',
    'People/Ada.md':
      '---\nid: ada\ncreatedAt: 2020-01-01T00:00:00Z\n---\n\nWorks on [[Bridge]], likes [[Bridge#Plans|plans]].',
    'Notes/Old.md':
      '---\nid: old\nstatus: archived\nupdatedAt: 2020-01-01T00:00:00+01:00\ncreatedAt: 2027-01-01T00:00:00Z\n---\n\nAbout the [[Bridge]].',
    'Sources/Bridge.source.md': '---\nid: source\n---\n\nThe bridge, in full.',
  })
  // Only the files tell what other programs have written last.
  const years = { 'Projects/Bridge.md': 2018, 'Notes/Old.md': 2019 }
  // The later of the text's updatedAt and the file's time counts, so the times must be set before
  // the workspace is opened again.
  for (const [path, year] of Object.entries(years)) {
    const time = new Date(`${year}-05-01`)
    await utimes(join(root, 'vault', path), time, time)
  }
  const memory = await openAgain()
  const { items, unresolvedOutgoingLinks } = await memory.listRelationships('bridge')
  // Ada links to the bridge twice but gives one backlink, listed together with the link that leads
  // to her.
  expect(items.map(({ document, directions }) => [document.id, ...directions])).toEqual([
    ['ada', 'outgoing', 'backlink'],
    ['old', 'backlink'],
  ])
  expect(unresolvedOutgoingLinks).toEqual(['Nobody'])

  const ids = async (query: Parameters<typeof memory.search>[0]) =>
    (await memory.search(query)).map(({ id }) => id)
  // Only the first hit is checked, since a misspelt word may match others too.
  expect((await ids({ text: 'brdige' }))[0]).toBe('bridge')
  expect(await ids({ text: 'bridge', kinds: ['person'] })).toEqual(['ada'])
  // Ada was written just now, Old.md says 2020-01-01 at +01:00, which is later than its file's
  // 2019, and the bridge has only its file's 2018. The createdAt of 2027 lifts nothing.
  expect(await ids({ text: 'bridge', sort: 'recent' })).toEqual(['ada', 'old', 'bridge'])
  expect(await ids({ sort: 'suggested', limit: 2 })).toEqual(['ada', 'bridge'])
  // An archived document can still be suggested when the context speaks of it.
  expect(await ids({ sort: 'suggested', contextText: 'archived bridge' })).toContain('old')
  const broken = (await memory.validate()).filter(({ code }) => code === 'broken-link')
  // Exactly one: the link to Bridge#Plans counts as resolved.
  expect(broken).toMatchObject([{ id: 'broken:bridge:Nobody', severity: 'certain' }])
})
