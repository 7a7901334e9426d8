/*
 * Tests CodexSessionSource through its public methods, with session files written to temporary
 * folders. One table lists records and the messages and omissions that must come of them, and a
 * second lists records that must be refused. The last test is about the search: which files count
 * as sessions, which are skipped, and how the rest are grouped and titled. The helpers build the
 * two kinds of records that a session mixes, event_msg and response_item.
 */
import { cp, mkdir, utimes, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { makeConversations, toLines } from '../../../test/imports/makeConversations.ts'
import { writeCodexSessions } from '../../../test/imports/writeCodexSessions.ts'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { importCandidateQuerySchema } from '../../shared/records/conversationImports.ts'
import { CodexSessionSource } from './CodexSessionSource.ts'

const user = (message: string) => seen({ type: 'user_message', message })
const agent = (message: string, phase?: string) => seen({ type: 'agent_message', message, phase })
const rollback = (count: unknown) => seen({ type: 'thread_rolled_back', num_turns: count })
/**
 * Further fields are spread last into the payload, so a case can add a recipient or a channel to
 * an otherwise ordinary message.
 */
const sent = (role: string, text: string, more?: object) => ({
  type: 'response_item',
  payload: { type: 'message', role, content: [{ type: 'output_text', text }], ...more },
})

// An expected message is its progress texts and its answer joined by " > ", so "1 > 2 > A" is the
// answer A after two steps. In the first case two of the model's three copies of A match the two
// events, and only the third is added. A rollback of 1 removes the question "2" with its answers
// and leaves "1" and "a".
test.each([
  {
    name: 'an answer given twice is there twice, and what only the model has is added',
    records: [
      user('Q'),
      agent('A'),
      agent('A'),
      ...'AAA'.split('').map((a) => sent('assistant', a)),
    ],
    messages: ['Q', 'A', 'A', 'A'],
  },
  {
    name: 'questions come from the model when nothing else has them',
    records: [sent('user', 'Q'), sent('assistant', 'A')],
    messages: ['Q', 'A'],
  },
  {
    name: 'notes to tools and thoughts are no messages',
    records: [
      user('Q'),
      sent('assistant', 'to a tool', { recipient: 'python' }),
      sent('assistant', 'thought', { channel: 'analysis' }),
      sent('assistant', 'A', { channel: 'final', recipient: 'all' }),
    ],
    messages: ['Q', 'A'],
  },
  {
    name: 'turns that were taken back are gone',
    records: [
      user('1'),
      agent('a'),
      user('2'),
      agent('b'),
      sent('assistant', 'b'),
      rollback(1),
      user('3'),
    ],
    messages: ['1', 'a', '3'],
  },
  {
    name: 'more turns taken back than there are leave nothing before',
    records: [user('1'), agent('a'), rollback(5), user('2')],
    messages: ['2'],
  },
  {
    name: 'a rollback that nobody understands is told',
    records: [user('1'), agent('a'), rollback(-1)],
    messages: ['1', 'a'],
    omissions: ['source-limit'],
  },
  {
    name: 'what was said on the way belongs to the answer',
    records: [user('Q'), agent('1', 'commentary'), agent('2', 'commentary'), agent('A')],
    messages: ['Q', '1 > 2 > A'],
  },
  {
    name: 'a question cuts the way short',
    records: [user('Q'), agent('1', 'commentary'), user('R'), agent('2', 'commentary')],
    messages: ['Q', '1 > ', 'R', '2 > '],
  },
  {
    name: 'pictures are told, not read',
    records: [
      seen({ type: 'user_message', message: ' ', images: ['data:'] }),
      seen({
        type: 'item_completed',
        item: {
          type: 'UserMessage',
          content: [{ type: 'local_image' }, { type: 'text', text: 'Q' }],
        },
      }),
    ],
    messages: ['Q'],
    omissions: ['attachments'],
  },
  {
    name: 'a session that goes on from another one says so',
    about: { history_base: {} },
    records: [user('Q'), rollback('x')],
    messages: ['Q'],
    omissions: ['linked-history'],
  },
])('$name', async ({ records, messages, omissions = [], about }) => {
  // The optional fields go into the session's header, which is how one case marks a session that
  // continues another.
  const extraction = await extractOnly(records, about)
  // A turn that was cut short has progress but an empty text, so its expected form ends with the
  // separator, as in "1 > ".
  expect(
    extraction.messages.map(({ text, progressText }) => [...progressText, text].join(' > ')),
  ).toEqual(messages)
  // Any omission makes an extraction partial, so the status is derived here and not repeated in
  // each case. The case with history_base also holds a rollback that can't be understood, yet
  // expects only "linked-history".
  expect(extraction).toMatchObject({
    omissions,
    extractionStatus: omissions.length > 0 ? 'partial' : 'complete',
  })
})

// The cases go just past each limit: 10,001 messages where 10,000 are allowed, and a text of
// 5,000,001 characters. The first has an answer but no question.
test.each([
  { records: [agent('A')], message: 'This session has no visible user messages to import.' },
  {
    records: Array.from({ length: 10_001 }, (_, number) => user(String(number))),
    message: 'This conversation exceeds the 10,000-message import limit.',
  },
  {
    records: [user('Q'.repeat(5_000_001))],
    message: 'This conversation contains a message too large to import.',
  },
])('refused: $message', async ({ records, message }) => {
  // A string given to toThrow only has to be contained in the error's message.
  await expect(extractOnly(records)).rejects.toThrow(message)
})

test('only sessions of the user are found, each once, and files that cannot be used are counted', async () => {
  const root = await makeTestFolder()
  const [first = '', second = ''] = await writeCodexSessions(root, makeConversations(2), 'current')
  const archive = join(root, 'archived_sessions')
  await mkdir(archive)
  // Just archived, and still in both places.
  await cp(first, join(archive, 'rollout-copy.jsonl'), { preserveTimestamps: true })
  // The extra files go beside a real session, so that the search comes across them.
  const folder = dirname(second)
  const about = (payload: object) => toLines([{ type: 'session_meta', payload }])
  // These two belong to other sessions, one through its parent and one as a subagent, and are left
  // out without being counted. The nameless and the compressed file below make up the 2 in the
  // expected warning.
  await writeFile(join(folder, 'rollout-child.jsonl'), about({ id: 'x', parent_thread_id: 'y' }))
  await writeFile(join(folder, 'rollout-agent.jsonl'), about({ id: 'x', source: { subagent: {} } }))
  await writeFile(join(folder, 'rollout-nameless.jsonl'), about({ id: ' ' }))
  await writeFile(join(folder, 'rollout-old.jsonl.zst'), 'compressed')
  const free = join(folder, 'rollout-free.jsonl')
  // This session has a header and no messages, so nothing in it can serve as a title and the
  // expected one is made from a date.
  await writeFile(free, about({ id: 'free', timestamp: '2025-03-04T05:06:07Z' }))
  // The file's modification time is set a day after the header's timestamp. The expected title has
  // 2025-03-04, which shows that the date comes from the header.
  await utimes(free, 0, new Date('2025-03-05T00:00:00Z'))

  const source = new CodexSessionSource(root)
  const { items } = await source.listContainers()
  // The number of skipped files belongs to the whole search, so each container is expected to
  // carry the same warning.
  expect(items.map(({ name, parsingWarning }) => ({ name, parsingWarning }))).toEqual(
    ['garden', 'kitchen', 'Chats without a project'].map((name) => ({
      name,
      parsingWarning: '2 unreadable or unsupported session files were skipped.',
    })),
  )
  const query = importCandidateQuerySchema.parse({ sourceId: 'codex', scope: 'all' })
  // Conversation 0 lies in both folders but may appear only once, and then as archived.
  expect((await source.list(query)).items.map(({ title, archived }) => [title, archived])).toEqual([
    ['Conversation 0', true],
    ['Conversation 1', false],
    ['Codex conversation · 2025-03-04', false],
  ])
})

/**
 * As a function declaration this is ready before the module's code runs, which the tables above
 * need because they build their records on loading.
 */
function seen(payload: object) {
  return { type: 'event_msg', payload }
}

/** Reads a session that holds just these records. */
async function extractOnly(records: object[], about?: object) {
  const root = await makeTestFolder()
  // The source counts as available only if a folder with this name or "archived_sessions" exists.
  await mkdir(join(root, 'sessions'))
  const header = { type: 'session_meta', payload: { id: 'session', ...about } }
  await writeFile(join(root, 'sessions', 'rollout-1.jsonl'), toLines([header, ...records]))
  const source = new CodexSessionSource(root)
  const query = importCandidateQuerySchema.parse({ sourceId: 'codex' })
  // The folder holds a single session, so the first candidate is the one just written. Its id is
  // taken from the list, as extract expects one that the catalog knows.
  const [candidate] = (await source.list(query)).items
  return source.extract(candidate!.externalConversationId)
}
