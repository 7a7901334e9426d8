/*
 * Runs ChatGptExportSource on actual files in test folders: ZIP and JSON exports that are whole,
 * damaged, too large or wrongly named. The cases go through the source's own methods, so an
 * expected title or message has passed through file reading and parsing, and for extraction also
 * through the walk along a branch. The helpers at the end write an input, choose it and return
 * what the source makes of it.
 */
import { readFile, rm, symlink, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeConversations } from '../../../test/imports/makeConversations.ts'
import { chatGptFiles, chatGptRecord, writeZip } from '../../../test/imports/writeChatGptExport.ts'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { importCandidateQuerySchema } from '../../shared/records/conversationImports.ts'
import { ChatGptExportSource } from './ChatGptExportSource.ts'

const everything = importCandidateQuerySchema.parse({ sourceId: 'chatgpt-export', scope: 'all' })
const sample = makeConversations(250)
/**
 * A valid export with a single conversation, which the refused cases below rename, duplicate or
 * damage.
 */
const file = JSON.stringify(sample.slice(0, 1).map(chatGptRecord))

test('an export inside the export is left alone', async () => {
  const folder = await makeTestFolder()
  await writeZip(join(folder, 'old.zip'), chatGptFiles(sample.slice(5, 9), 'earlier'))
  // The older ZIP goes in as plain bytes under another name. If it were opened too, its four
  // conversations would add to the three expected titles.
  const attached = { 'files/old.zip': await readFile(join(folder, 'old.zip')) }
  const files = chatGptFiles(sample.slice(0, 3), 'earlier')
  await writeZip(join(folder, 'new.zip'), { ...attached, ...files })
  expect(await titlesIn(join(folder, 'new.zip'))).toEqual([
    'Conversation 0',
    'Conversation 1',
    'Conversation 2',
  ])
})

test('only each file by itself has a limit', async () => {
  // Trailing spaces are valid JSON and compress to almost nothing. Each padded file stays below
  // the limit of 128 MiB, while two of them already hold 140 MiB, so a limit on the sum would
  // refuse this export.
  const spaces = ' '.repeat(70 * 1024 ** 2)
  const files = chatGptFiles(sample, 'current')
  const large = Object.entries(files).map(([name, text]) => [name, text + spaces])
  const path = await zip(await makeTestFolder(), Object.fromEntries(large))
  expect(await titlesIn(path)).toHaveLength(50)
})

test('one of the numbered files can be chosen alone', async () => {
  // The upper-case ending is intended: the type of a chosen file is compared in lower case, and
  // the rest of its name isn't checked.
  const path = join(await makeTestFolder(), 'conversations-002.JSON')
  await writeFile(path, chatGptFiles(sample, 'current')['conversations-002.json']!)
  expect(await titlesIn(path)).toHaveLength(50)
})

// Each row pairs the whole expected message with a function that makes the offending file in the
// given folder and returns its path.
test.each<[string, (folder: string) => Promise<string>]>([
  [
    'Choose a ChatGPT export ZIP or JSON file.',
    async (folder) => write(join(folder, 'notes.txt'), file),
  ],
  [
    'Choose a ChatGPT export ZIP or JSON file.',
    async (folder) => {
      // The link points to a good export, but lstat describes the link itself, which is no regular
      // file.
      await symlink(await write(join(folder, 'real.json'), file), join(folder, 'link.json'))
      return join(folder, 'link.json')
    },
  ],
  [
    'This export is too large. Use an export up to 1 GiB with conversations.json up to 128 MiB.',
    async (folder) => {
      await write(join(folder, 'large.json'), '')
      // Extends the empty file to one byte over the limit without writing that much data. The size
      // alone gets it refused, before any reading.
      await truncate(join(folder, 'large.json'), 128 * 1024 ** 2 + 1)
      return join(folder, 'large.json')
    },
  ],
  [
    'This ZIP contains multiple conversation exports. Choose one conversations.json file instead.',
    (folder) => zip(folder, { 'a/conversations.json': file, 'b/conversations.json': file }),
  ],
  [
    'The conversations in this export exceed 128 MiB.',
    (folder) => zip(folder, { 'conversations.json': Buffer.alloc(128 * 1024 ** 2 + 1) }),
  ],
  [
    'This ZIP does not contain a complete conversations.json file.',
    (folder) => zip(folder, { 'Conversations.json': file }),
  ],
  [
    'This ZIP does not contain a complete conversations.json file.',
    async (folder) => {
      // A ZIP has its directory at the end, so cutting the file makes it impossible to open. That
      // gives the same message as a ZIP without a matching name.
      const path = await zip(folder, { 'conversations.json': file })
      await truncate(path, 300)
      return path
    },
  ],
  [
    'The ChatGPT export ZIP could not be decompressed.',
    async (folder) => {
      const path = await zip(folder, { 'conversations.json': file })
      const bytes = await readFile(path)
      // Overwrites bytes 100 to 109, which lie in the entry's data. The directory at the end stays
      // whole, so the ZIP opens and the failure comes only when the entry is read.
      bytes.fill(0xff, 100, 110)
      await writeFile(path, bytes)
      return path
    },
  ],
  [
    'Could not read this ChatGPT export. Choose the original export ZIP or conversations.json file.',
    async (folder) => write(join(folder, 'cut.json'), file.slice(0, -10)),
  ],
  [
    'Expected a ChatGPT conversations array with at most 50,000 conversations.',
    async (folder) => write(join(folder, 'map.json'), '{}'),
  ],
  [
    'No supported conversations were found. Choose ChatGPT’s original conversations.json or export ZIP.',
    async (folder) => write(join(folder, 'other.json'), '[{"id":"a","mapping":{}},7]'),
  ],
])('refused, and the last good export stays: %s', async (message, make) => {
  const folder = await makeTestFolder()
  const good = await write(join(folder, 'good.json'), file)
  const source = new ChatGptExportSource(good)
  // Makes the source read the good file now, since the constructor doesn't. Once the file is
  // removed, the answers after the refusal can only come from what was kept in memory.
  await source.listContainers()
  await rm(good)
  // Compares the whole message, whereas toThrow with a string would accept a part of it.
  await expect(source.selectFile(await make(folder))).rejects.toMatchObject({ message })
  const { items } = await source.list(everything)
  expect((await source.extract(items[0]!.externalConversationId)).messages).toHaveLength(4)
})

test('after a restart a file that has gone is told', async () => {
  // A path from an earlier run counts as chosen even when nothing is there, which selects the
  // message about an unreadable export.
  const source = new ChatGptExportSource('/missing/export.zip')
  expect(await source.inspect()).toMatchObject({
    status: 'unavailable',
    message: 'The selected export is no longer readable. Choose the ChatGPT export again.',
  })
  expect((await source.listContainers()).items).toEqual([])
})

/**
 * The extra fields are spread last, so a case can replace the content as well as add metadata, a
 * channel or a recipient.
 */
const said = (role: string, parts: unknown[], more?: object) => ({
  author: { role },
  content: { content_type: 'text', parts },
  ...more,
})

// In the first case 3 of 11 nodes become messages, so 8 count as ignored. In the second all three
// are kept, but each has something other than text, which makes the extraction partial.
test.each([
  {
    name: 'only what the user saw as a message is one',
    messages: [
      undefined,
      said('system', ['rules']),
      said('user', ['about me'], { metadata: { is_visually_hidden_from_conversation: true } }),
      said('user', ['Q', 'R']),
      said('assistant', ['search'], { recipient: 'web' }),
      said('tool', ['found']),
      said('assistant', ['thinking'], { channel: 'analysis' }),
      said('assistant', [], { content: { content_type: 'thoughts' } }),
      said('assistant', ['On it'], { metadata: { channel: 'commentary' } }),
      said('assistant', [' ']),
      said('assistant', ['A'], { recipient: 'all', channel: 'final' }),
    ],
    texts: ['Q\nR', 'On it', 'A'],
    status: 'complete',
  },
  {
    name: 'what is no text is told',
    messages: [
      said('user', [{ image: 1 }, 'Look'], {
        content: { content_type: 'multimodal_text', parts: [{}, 'Look'] },
      }),
      said('user', ['Read'], { metadata: { attachments: [{}] } }),
      said('assistant', [], { content: { content_type: 'code', text: 'x' } }),
    ],
    texts: ['Look', 'Read', '[Non-text content not included in this import]'],
    status: 'partial',
  },
])('$name', async ({ messages, texts, status }) => {
  // Links the messages into a chain in which each node names the one before as its parent. The
  // children stay empty, so every node looks like a leaf and the current node has to be given.
  const nodes = messages.map((message, index) => [
    `n${index}`,
    { message, parent: index > 0 ? `n${index - 1}` : null, children: [] },
  ])
  const mapping = Object.fromEntries(nodes)
  const extraction = await extractOnly({ mapping, current_node: `n${nodes.length - 1}` })
  expect(extraction.messages.map(({ text }) => text)).toEqual(texts)
  expect(extraction).toMatchObject({
    extractionStatus: status,
    omissions: status === 'partial' ? ['unsupported-content'] : [],
    sourceRecordCount: messages.length,
    ignoredRecordCount: messages.length - texts.length,
  })
})

// In turn: two nodes without children and no current node to decide between them, parents that
// form a loop, a parent that isn't in the mapping, and a branch that is found but holds no user
// message.
test.each([
  {
    branch: { mapping: { a: { message: said('user', ['Q']) }, b: { parent: 'a' } } },
    message: 'This export does not identify the selected conversation branch.',
  },
  {
    branch: { mapping: { a: { parent: 'b' }, b: { parent: 'a' } }, current_node: 'a' },
    message: 'This conversation has an incomplete or invalid branch.',
  },
  {
    branch: { mapping: { a: { parent: 'gone' } }, current_node: 'a' },
    message: 'This conversation has an incomplete or invalid branch.',
  },
  {
    branch: { mapping: { a: { message: said('assistant', ['A']) } } },
    message: 'This conversation has no visible user messages to import.',
  },
])('refused: $message', async ({ branch, message }) => {
  // The expected text may be just the beginning, as two of these messages go on with advice to
  // export again.
  await expect(extractOnly(branch)).rejects.toThrow(message)
})

async function titlesIn(path: string) {
  const source = new ChatGptExportSource(null)
  // Chooses the file explicitly, because an error of reading is thrown here but swallowed when a
  // path from the constructor is loaded.
  await source.selectFile(path)
  return (await source.list(everything)).items.map(({ title }) => title)
}

async function extractOnly(branch: object) {
  const path = join(await makeTestFolder(), 'conversations.json')
  await write(path, JSON.stringify([{ id: 'c', ...branch }]))
  const source = new ChatGptExportSource(path)
  const { items } = await source.list(everything)
  // The id comes from the list, since candidates carry a hash of the export's id and not the plain
  // 'c'.
  return source.extract(items[0]!.externalConversationId)
}

async function write(path: string, content: string) {
  await writeFile(path, content)
  return path
}

async function zip(folder: string, files: Record<string, string | Buffer>) {
  // The name is fixed, so a second ZIP in the same folder would replace the first.
  await writeZip(join(folder, 'export.zip'), files)
  return join(folder, 'export.zip')
}
