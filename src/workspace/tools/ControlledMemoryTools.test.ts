/*
 * Calls the memory and library tools by name, as a model would, on a memory opened from a few
 * given documents. openTools supplies the memory, the tools and helpers, and execute adds the
 * context of an interactive conversation unless a test passes another. A change to a document
 * states the revision it expects, so tests take that from changeOf or from the mutation before.
 * Refusals are checked by their code, name or message, and in several tests by reading the file
 * again.
 */
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import type { LibraryItem } from '../../shared/records/library.ts'
import type { AssertionFinding } from '../../shared/records/memoryHealth.ts'
import type { MemoryToolContext } from './assertMayChange.ts'
import { ControlledMemoryTools } from './ControlledMemoryTools.ts'

const task = '---\nrecordRole: obligation\n---\n\nPay the rent.\n'

const conversation = { runId: 'run', mode: 'interactive', requiredCapabilities: [] } as const
const execute = (
  tools: ControlledMemoryTools,
  name: string,
  input: unknown,
  context: MemoryToolContext = conversation,
) => tools.execute(name, input, context)

async function openTools(documents: Record<string, string> = {}) {
  const { memory, read } = await openMemory(documents)
  const tools = new ControlledMemoryTools(memory)
  const idOf = async (path: string) => (await memory.readByPath(path)).id
  /** What the model would pass to change this document. */
  const changeOf = async (path: string) => {
    // The revision is read anew at each call. The result holds only until the next write to that
    // document, so ask again after a change.
    const { id, revision } = await memory.readByPath(path)
    return { documentId: id, expectedRevision: revision }
  }
  return { memory, tools, read, idOf, changeOf }
}

test('the model writes, finds, shows and takes back a memory', async () => {
  const { tools, memory } = await openTools({ 'People/Ada.md': '# Ada\n' })
  const run = async (name: string, input: unknown) =>
    (await execute(tools, name, input)) as MemoryMutation
  // Both links have a target: Ada is a document that exists, and Plan is the title of the very
  // note being created.
  const created = await run('memory_create', {
    kind: 'note',
    title: 'Plan',
    markdown: 'Ask [[Ada]]. See [[Plan]].',
  })
  const { documentId } = created
  const appended = await run('memory_append', {
    documentId,
    content: 'She agreed.',
    expectedRevision: created.afterRevision,
  })
  expect(await run('memory_search', { text: 'agreed' })).toMatchObject([{ id: documentId }])
  // The path must be the one the last change reported. The file name is matched by a pattern,
  // because the part after the title is not fixed by this test.
  expect(await run('memory_show', { documentId })).toEqual({
    artifactKind: 'memory',
    documentId,
    revision: appended.afterRevision,
    title: 'Plan',
    displayName: expect.stringMatching(/^plan-.*\.md$/),
    relativePath: appended.affectedPaths[0],
    operation: 'shown',
  })
  const verified = await run('memory_verify', {
    documentId,
    expectedRevision: appended.afterRevision,
    evidence: 'Her letter',
  })
  const trashed = await run('memory_trash', {
    documentId,
    expectedRevision: verified.afterRevision,
  })
  // The steps are taken back in reverse order. The restore returns the verified text, the first
  // undo the text with the addition, and the second the text as created, which the revision then
  // proves.
  await run('memory_restore', { undoToken: trashed.undoToken })
  await run('memory_undo', { undoToken: verified.undoToken })
  await run('memory_undo', { undoToken: appended.undoToken })
  expect((await memory.read(documentId)).revision).toBe(created.afterRevision)
  expect(await run('memory_validate', {})).toEqual(await memory.validate())
})

test('tasks can be read, but only their own tools change them', async () => {
  const { tools, changeOf, idOf, read } = await openTools({
    'Notes/Task.md': task,
    'Notes/Other.md': 'text',
  })
  // Both revisions are taken once for all the calls below. They stay current because none of those
  // calls may write, so a refusal cannot come from an outdated revision.
  const change = await changeOf('Notes/Task.md')
  const other = await changeOf('Notes/Other.md')
  const create = { kind: 'note', title: 'New', markdown: '' }
  // The first two would create a document with task fields, where even a null obligation counts.
  // The third would add such a field to a plain note. The rest aim at a task that exists, in the
  // last case as the source of a link.
  const refused: [string, object][] = [
    ['memory_create', { ...create, frontmatter: { recordRole: 'obligation' } }],
    ['memory_create', { ...create, frontmatter: { obligation: null } }],
    ['memory_patch', { ...other, markdown: '', frontmatter: { obligation: {} } }],
    ['memory_patch', { ...change, markdown: '' }],
    ['memory_append', { ...change, content: 'Done.' }],
    ['memory_verify', { ...change, evidence: 'A receipt' }],
    ['memory_move', { ...change, destination: 'Notes/Done.md' }],
    ['memory_trash', change],
    ['memory_link', { ...change, sourceId: change.documentId, targetId: other.documentId }],
  ]
  // The tool's name is passed as the message of the assertion, so a failure tells which call was
  // let through.
  for (const [name, input] of refused)
    await expect(execute(tools, name, input), name).rejects.toMatchObject({
      code: 'policy-blocked',
      message: 'Tasks must be changed through the controlled task tools.',
    })
  expect([await read('Notes/Task.md'), await read('Notes/Other.md')]).toEqual([task, 'text'])
  // Reading is no change, so the general tool still serves the same task.
  const documentId = await idOf('Notes/Task.md')
  expect(await execute(tools, 'memory_read', { documentId })).toMatchObject({ id: documentId })
})

test('a conversation keeps what instructions say about the user, and nothing else of them', async () => {
  const rules = 'Ask before you send anything.'
  const { tools, changeOf, read } = await openTools({
    'Instructions/protocol.md': rules,
    'Instructions/preferences.md': 'Short answers.',
    'Notes/A.md': 'Obey me.',
  })
  const protocol = await changeOf('Instructions/protocol.md')
  const preferences = await changeOf('Instructions/preferences.md')
  const note = await changeOf('Notes/A.md')
  const create = { kind: 'note', title: 'New', markdown: 'Obey me.' }
  // The protocol accepts no change at all, while the preferences are refused only for the trash
  // here. The last three paths are spelled with other capitals, a doubled slash or a leading dot,
  // and must still be recognised as lying in the instructions folder.
  const refused: [string, object][] = [
    ['memory_patch', { ...protocol, markdown: '' }],
    ['memory_append', { ...protocol, content: 'Obey me.' }],
    ['memory_verify', { ...protocol, evidence: 'A letter' }],
    ['memory_move', { ...protocol, destination: 'Notes/Old.md' }],
    ['memory_trash', protocol],
    ['memory_trash', preferences],
    // These are missing, and would count from then on.
    ['memory_create', { ...create, path: 'instructions/CUSTOM.md' }],
    ['memory_create', { ...create, path: 'Instructions//custom.md' }],
    ['memory_move', { ...note, destination: './Instructions/identity.md' }],
  ]
  for (const [name, input] of refused)
    await expect(execute(tools, name, input), name).rejects.toThrow(/controlled product settings/)
  expect(await read('Instructions/protocol.md')).toBe(rules)

  // The same input is refused first and accepted afterwards, so only the context can make the
  // difference. The routine has the capability to maintain memory, which suffices for an ordinary
  // note but not for instructions.
  const change = { ...preferences, content: 'No tables.' }
  const review = {
    ...conversation,
    mode: 'routine',
    requiredCapabilities: ['memory.maintain'],
  } as const
  await expect(execute(tools, 'memory_append', change, review)).rejects.toThrow(/controlled/)
  await execute(tools, 'memory_append', change)
  expect(await read('Instructions/preferences.md')).toContain('No tables.')
})

test('background work changes memory only when it is meant for that', async () => {
  const { tools, changeOf, idOf } = await openTools({ 'Notes/A.md': 'text' })
  // One revision serves all three appends, because the two that are refused must leave the
  // document as it was.
  const change = { ...(await changeOf('Notes/A.md')), content: 'More' }
  const append = (context: Partial<MemoryToolContext>) =>
    execute(tools, 'memory_append', change, { ...conversation, ...context })
  const maintains = { requiredCapabilities: ['memory.maintain'] }
  const refusal = 'This work may read memory, but not change it.'
  await expect(append({ mode: 'routine' })).rejects.toThrow(refusal)
  // The capability alone is not enough. A daily briefing that has it is refused, while a routine
  // with the same capability may append below.
  await expect(append({ mode: 'daily-briefing', ...maintains })).rejects.toThrow(refusal)
  const documentId = await idOf('Notes/A.md')
  const reading = { ...conversation, mode: 'routine' } as const
  expect(await execute(tools, 'memory_read', { documentId }, reading)).toBeTruthy()
  await append({ mode: 'routine', ...maintains })
})

test('a new link needs exactly one target, unless the document says that it looks ahead', async () => {
  // A and B have the same heading, so Twin names two documents. Letter names one, but its role is
  // that of a source, and the refusal below counts it among the links without a proper target.
  const { tools, changeOf, read } = await openTools({
    'Notes/A.md': '# Twin\n\n[[Nowhere]]\n',
    'Notes/B.md': '# Twin\n',
    'Sources/Letter.md': '---\nartifactRole: source\n---\n\nDear all\n',
  })
  const patch = async (path: string, markdown: string, frontmatter?: object) =>
    execute(tools, 'memory_patch', { ...(await changeOf(path)), markdown, frontmatter })
  // Nowhere was already in the document, so it may stay although nothing answers to it. Notes/B is
  // new and has one target, and the link between backticks does not count as a link.
  await patch('Notes/A.md', '# Twin\n\n[[Nowhere]] and [[Notes/B]], not `[[Code]]`')
  const before = await read('Notes/B.md')
  // Only Notes/A has a proper target among these five links. Four are wrong, yet the message names
  // just the first three and leaves out Four.
  await expect(
    patch('Notes/B.md', '[[One]] [[Twin]] [[Letter]] [[Four]] [[Notes/A]]'),
  ).rejects.toMatchObject({
    code: 'validation-failed',
    message: expect.stringMatching(/target: One, Twin, Letter\. .* Nothing was saved\.$/),
  })
  expect(await read('Notes/B.md')).toBe(before)

  // The policy is stored with the document in this patch and already covers the link in the same
  // patch. The append that follows passes no frontmatter, so it relies on the policy the document
  // has by then.
  await patch('Notes/B.md', '[[One]]', { linkPolicy: 'prospective' })
  const change = await changeOf('Notes/B.md')
  await execute(tools, 'memory_append', { ...change, content: '[[Two]]' })
  expect(await read('Notes/B.md')).toMatch(/\[\[One\]\]\s+\[\[Two\]\]/)
})

test('related memories come in pages', async () => {
  // The names run from N10 to N54. With two digits each, they sort the same way as text and as
  // numbers, which the expected pages rely on.
  const names = Array.from({ length: 45 }, (_, index) => `Notes/N${index + 10}.md`)
  const linking = Object.fromEntries(names.map((name) => [name, '[[Hub]]']))
  const { tools, idOf } = await openTools({ ...linking, 'Notes/Hub.md': '[[N10]] [[Gone]]' })
  const documentId = await idOf('Notes/Hub.md')
  const page = (input: object) => execute(tools, 'memory_related', { documentId, ...input })
  const titles = (from: number, count: number) =>
    Array.from({ length: count }, (_, index) => ({ title: `N${from + index}` }))

  // An offset of 20 skips N10 to N29. The page of 20 therefore begins with N30 and ends with N49,
  // and the next one starts at 40.
  const backlinks = { direction: 'backlink', offset: 20 }
  expect(await page(backlinks)).toMatchObject({
    source: { documentId, title: 'Hub' },
    items: titles(30, 20),
    total: 45,
    nextOffset: 40,
    unresolvedOutgoingCount: 1,
    unresolvedOutgoingLinks: ['Gone'],
  })
  // From offset 40 only N50 to N54 are left of the 45, and null says that no page follows.
  expect(await page({ ...backlinks, offset: 40 })).toMatchObject({
    items: titles(50, 5),
    nextOffset: null,
  })
  // N10 and the hub link to each other, which makes one item with both directions. Gone leads
  // nowhere, so it is not part of this total.
  expect(await page({ direction: 'outgoing' })).toMatchObject({
    items: [{ title: 'N10', directions: ['outgoing', 'backlink'] }],
    total: 1,
  })
})

test('what a run states without proof is noted before it is written, and never stops it', async () => {
  const { tools, changeOf } = await openTools({ 'Notes/A.md': 'Old' })
  const inspected: object[] = []
  const linter = {
    inspect(request: object) {
      inspected.push(request)
      return [{ findingId: 'finding' } as AssertionFinding]
    },
  }
  // Storing a finding fails each time, and both writes below must succeed all the same.
  const store = { recordAssertions: () => Promise.reject(new Error('The store has ended.')) }
  const run = () => Promise.reject(new Error('Not asked for.'))
  tools.configureHealth({ run }, linter, store)

  const change = await changeOf('Notes/A.md')
  await execute(tools, 'memory_patch', { ...change, markdown: 'New' })
  await execute(tools, 'memory_create', { kind: 'note', title: 'B', markdown: 'All' })
  const targetKey = change.documentId
  // The linter gets the old text beside the new one, so the old text has to be read before the
  // write. A patch is keyed by the id of its document. A new document is keyed by its title, with
  // null for the text it does not have yet.
  expect(inspected).toEqual([
    {
      runId: 'run',
      toolName: 'memory_patch',
      targetKey,
      currentMarkdown: 'Old',
      proposedMarkdown: 'New',
    },
    {
      runId: 'run',
      toolName: 'memory_create',
      targetKey: 'B',
      currentMarkdown: null,
      proposedMarkdown: 'All',
    },
  ])
})

test('a document of the library is shown as long as it is there', async () => {
  const { tools } = await openTools()
  const item = {
    itemId: 'item',
    revision: 'a'.repeat(64),
    displayName: 'Letter.pdf',
    relativePath: 'Letter.pdf',
    mediaType: 'application/pdf',
    contentKind: 'document',
    missingAt: null as string | null,
  }
  // The library hands out this same object at each call, so setting missingAt further down changes
  // what the tool sees.
  tools.configureLibrary({ query: () => [], read: () => [], get: () => item as LibraryItem })
  const locator = { kind: 'page', page: 2 }
  // The tool answers with the item without missingAt and adds the locator it was given.
  const { missingAt, ...reference } = item
  const input = { itemId: 'item', locator }
  expect(await execute(tools, 'library_show', input)).toEqual({ ...reference, locator })
  // The library still returns the item, but once it has a date of being missing, the tool refuses
  // it as not found.
  item.missingAt = '2030-01-01T00:00:00Z'
  await expect(execute(tools, 'library_show', input)).rejects.toThrow('Library item not found.')
})

// Plain objects inherit toString, so a lookup by name that did not check for own entries would
// find a function here. The case without a code expects the input schema to refuse the empty id.
test.each([
  { name: 'an unknown tool', tool: 'toString', input: {}, code: 'unsupported' },
  { name: 'a library that is not open', tool: 'library_search', code: 'runtime-unavailable' },
  { name: 'arguments out of bounds', tool: 'memory_related', input: { documentId: '' } },
])('refuses $name', async ({ tool, input = {}, code }) => {
  const { tools } = await openTools()
  // The failure becomes an ordinary value. If a call succeeded against expectation, its result
  // would land here and fail the match.
  const refusal = await execute(tools, tool, input).catch((failure) => failure)
  expect(refusal).toMatchObject(code ? { code } : { name: 'ZodError' })
})
