/*
 * Runs ClaudeCodeSource against session files written into temporary folders, and checks project
 * names, the turns that come out of the records, file references and fingerprints. Tests of
 * content go through one chain: the records become lines, the lines become the one session of a
 * project, that project is listed, and its first candidate is extracted. Extraction thus gets an
 * id that listing has handed out. Expected messages are plain strings, with progress texts placed
 * before the answer and joined by ' > '.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { toLines } from '../../../test/imports/makeConversations.ts'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { importCandidateQuerySchema } from '../../shared/records/conversationImports.ts'
import { ClaudeCodeSource } from './ClaudeCodeSource.ts'

/**
 * The form of the name matters: in the first test a file called notes.jsonl with the same content
 * is not counted as a session.
 */
const sessionFile = '11111111-2222-4333-8444-555555555555.jsonl'
const user = (content: unknown, more?: object) => said('user', content, more)
/**
 * Content is a list of blocks here, while user passes on a plain string or a list, so both stored
 * forms of a message are read.
 */
const assistant = (...content: object[]) => said('assistant', content)
const text = (text: string) => ({ type: 'text', text })
const tool = (id: string, name: string) => ({ type: 'tool_use', id, name })

test('projects are named as their folders are, as far as that can be told', async () => {
  const root = await makeTestFolder()
  const names = {
    '-Users-ana-Code-my-app': 'my app',
    '-Users-ana-src': 'ana src',
    '-home-bob-thing': 'bob thing',
    '---': 'Unassigned',
    '-Users-ana-my-site': 'my.site',
    // No projects: what programs try out in temporary folders.
    '-private-var-folders-x1-T-tmp': undefined,
    '-tmp-run': undefined,
    'C--Users-bob-AppData-Local-Temp-proj': undefined,
  }
  // Each folder gets three files, of which one may count: a filled session, a filled file without
  // a session's name, and an empty file with one.
  for (const folder of Object.keys(names)) {
    await mkdir(join(root, folder))
    await writeFile(join(root, folder, sessionFile), toLines([user('Hello')]))
    await writeFile(join(root, folder, 'notes.jsonl'), toLines([user('Hello')]))
    // With a string pattern, replace changes the first 1 alone, giving 21111111-2222-…, so it is
    // the missing content and not the name that rules this file out.
    await writeFile(join(root, folder, sessionFile.replace('1', '2')), '')
  }
  const metadataPath = join(await makeTestFolder(), 'metadata.json')
  // The folder -Users-ana-my-site could mean several paths. The path listed here settles it and
  // gives back the dot in my.site, while /gone has no folder and must add no project.
  const projects = { '/Users/ana/my.site': {}, '/gone': {} }
  await writeFile(metadataPath, JSON.stringify({ projects }))

  const { items } = await new ClaudeCodeSource(root, metadataPath).listContainers()
  // Both sides are sorted because the order of projects is not under test. The undefined entries
  // are dropped, so a temporary folder that turned up as a project would fail the comparison.
  expect(items.map(({ name }) => name).sort()).toEqual(
    Object.values(names)
      .filter((name) => name !== undefined)
      .sort(),
  )
  expect(items.every((item) => item.eligibleConversationCount === 1)).toBe(true)
})

// In the first case A is progress because a later record also has text, and B and C, from one
// record, are joined by an empty line. The second call with id 1 takes the place of the first, so
// Read becomes Write but still stands before Edit.
test.each([
  {
    name: 'an answer carries the work behind it',
    records: [
      user('Q'),
      assistant({ type: 'thinking' }, text('A')),
      assistant(tool('1', 'Read'), tool('2', 'Edit')),
      user([{ type: 'tool_result', content: 'done' }]),
      assistant(text('B'), text('C'), tool('1', 'Write')),
    ],
    messages: ['Q', 'A > B\n\nC'],
    work: { thinkingStepCount: 1, tools: ['1 Write', '2 Edit'] },
  },
  {
    name: 'work without a word is no answer',
    records: [user('Q'), assistant(tool('1', 'Read')), user('R'), assistant(text('A'))],
    messages: ['Q', 'R', 'A'],
  },
  {
    name: 'what the program adds is not said by the user',
    records: [
      assistant(text('Before the first question')),
      user('Caveat: The messages below…', { isMeta: true }),
      user('Summary', { isCompactSummary: true }),
      user('Another agent', { isSidechain: true }),
      user('<command-name>/review</command-name><command-args>plan.md</command-args>'),
      user('<local-command-stdout>Done.</local-command-stdout>'),
      assistant(text('A')),
    ],
    messages: ['/review plan.md', 'A'],
    title: '/review plan.md',
  },
  {
    name: 'a record written again replaces the first in its place',
    records: [user('Q', { uuid: 'q' }), assistant(text('A')), user('Q, corrected', { uuid: 'q' })],
    messages: ['Q, corrected', 'A'],
    title: 'Q',
  },
  {
    name: 'the title is the last that the user gave, else his first words',
    records: [
      user('<command-name>/clear</command-name>'),
      user(' Plan\n the  week '),
      { type: 'custom-title', customTitle: 'Week' },
      { type: 'custom-title', customTitle: 'The week' },
      { type: 'custom-title', customTitle: ' ' },
    ],
    messages: ['/clear', 'Plan\n the  week'],
    title: 'The week',
  },
])('$name', async ({ records, messages, work, title = 'Q' }) => {
  // The title comes from the session's metadata and the messages from the full reading, so they
  // can differ: in the case with the repeated uuid the title stays Q while the message reads Q,
  // corrected.
  const { candidate, ...extraction } = await extractOnly(records)
  expect(candidate.title).toBe(title)
  expect(
    extraction.messages.map(({ text, progressText }) => [...progressText, text].join(' > ')),
  ).toEqual(messages)
  // Cases without expected work end here; the others compare the last message, which has to be the
  // answer.
  if (!work) return
  const { thinkingStepCount, tools } = extraction.messages.at(-1)!
  const called = tools.map(({ toolCallId, toolName }) => `${toolCallId} ${toolName}`)
  expect({ thinkingStepCount, tools: called }).toEqual(work)
})

test('files are kept as references', async () => {
  const upload = '<uploaded_files>\n<file_path>/a/b/report.PDF</file_path></uploaded_files>'
  // Four records give three messages, as the third has just a blank text and a tool result. A path
  // outside the upload marks, as in the second, yields a reference but also stays in the text.
  const { messages, attachmentReferencesLimited } = await extractOnly([
    user(upload),
    user([
      text('See <file_path>C:\\x\\plan.xlsx</file_path>'),
      { type: 'image' },
      { type: 'document' },
    ]),
    user([text(' '), { type: 'tool_result' }]),
    // Would take hours if each of them were followed to the end.
    user('<file_path>'.repeat(400_000)),
  ])
  // The limit is reported for the whole extraction, next to the messages. The text of 400,000
  // unclosed marks, 4,400,000 characters long, is still expected in full.
  expect(attachmentReferencesLimited).toBe(true)
  expect(
    messages.map(({ text, contexts }) => [
      text,
      ...contexts.map(({ label, presentation }) => `${label}: ${presentation}`),
    ]),
  ).toEqual([
    ['Shared an attachment.', 'report.PDF: pdf'],
    [
      'See <file_path>C:\\x\\plan.xlsx</file_path>',
      'plan.xlsx: spreadsheet',
      'Imported image 1: text',
      'Imported document 1: text',
    ],
    ['<file_path>'.repeat(400_000)],
  ])
  // One reference in the first message and three in the second make four; a set of that size shows
  // that no id is repeated, even across messages.
  const ids = messages.flatMap(({ contexts }) => contexts.map(({ id }) => id))
  expect(new Set(ids).size).toBe(4)
})

test('a copy with other line breaks is the same conversation, one with another word is not', async () => {
  const fingerprintOf = async (content: string) => (await extractText(content)).sourceFingerprint
  const content = toLines([user('Q'), assistant(text('A'))])
  const fingerprint = await fingerprintOf(content)
  expect(await fingerprintOf(content.replaceAll('\n', '\r\n'))).toBe(fingerprint)
  // The first capital A in the content is the assistant's word, so exactly one letter of the
  // conversation changes.
  expect(await fingerprintOf(content.replace('A', 'B'))).not.toBe(fingerprint)
})

test('a session in which nobody spoke is no conversation', async () => {
  const content = toLines([{ type: 'summary', summary: 'Q' }, assistant(text('A'))])
  const { source, project } = await openOnly(content)
  // The project counts session files without judging their content, so it says 1 although the list
  // below is empty.
  expect(project.eligibleConversationCount).toBe(1)
  expect(await source.list(importCandidateQuerySchema.parse({ ...project, scope: 'all' }))).toEqual(
    {
      items: [],
      total: 0,
      nextCursor: null,
    },
  )
})

/**
 * What is in more is spread last and lands on the record itself, beside message, which is where
 * flags such as isMeta and the uuid are read.
 */
function said(role: string, content: unknown, more?: object) {
  return { type: role, timestamp: '2030-05-01T08:00:00Z', message: { role, content }, ...more }
}

function extractOnly(records: object[]) {
  return extractText(toLines(records))
}

async function extractText(content: string) {
  const { source, project } = await openOnly(content)
  const { items } = await source.list(
    importCandidateQuerySchema.parse({ ...project, scope: 'all' }),
  )
  // The list holds at most the one session. If it were not taken for a conversation, items would
  // be empty and this line would throw.
  return source.extract(items[0]!.externalConversationId)
}

/** Opens a project that has just this session. */
async function openOnly(content: string) {
  const root = await makeTestFolder()
  await mkdir(join(root, '-work'))
  await writeFile(join(root, '-work', sessionFile), content)
  // Without a metadata path the project is named from its folder alone.
  const source = new ClaudeCodeSource(root, null)
  const [project] = (await source.listContainers()).items
  return { source, project: project! }
}
