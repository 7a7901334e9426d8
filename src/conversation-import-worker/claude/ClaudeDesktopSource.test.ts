/*
 * Runs ClaudeDesktopSource against a temporary folder in which a session is a metadata file,
 * local_1.json, with its log in local_1/audit.jsonl beside it. The tests cover which metadata
 * files are offered and how they are grouped, what happens when there is no folder, and how a log
 * becomes turns. The first test writes no logs, as listing works from the metadata alone.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { toLines } from '../../../test/imports/makeConversations.ts'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { importCandidateQuerySchema } from '../../shared/records/conversationImports.ts'
import { ClaudeDesktopSource } from './ClaudeDesktopSource.ts'

/**
 * No project is named: this source lists across projects, where ClaudeCodeSource would refuse such
 * a query.
 */
const everything = importCandidateQuerySchema.parse({ sourceId: 'claude-desktop', scope: 'all' })

test('only sessions in which the user talks are offered, by their project', async () => {
  const root = await makeTestFolder()
  const sessions: [string, object][] = [
    [
      'a/b/c/local_1',
      { title: ' Garden\nplan ', userSelectedFolders: [' ', '/x/garden', '/x/shed'] },
    ],
    ['a/b/c/local_2', { sessionType: 'COWORK', userSelectedFolders: ['/x/house/'] }],
    ['local_3', { createdAt: 'no date', isArchived: true }],
    // No conversations of the user's, or not a session's file.
    ['a/local_4', { scheduledTaskId: 'daily' }],
    ['a/local_5', { sessionType: 'agent' }],
    ['a/local_6', { title: ' ' }],
    ['a/local_7', { createdAt: null }],
    ['a/b/c/d/local_8', {}],
    ['a/local_files/local_9', {}],
    ['a/other_10', {}],
  ]
  for (const [path, metadata] of sessions) {
    await mkdir(join(root, path, '..'), { recursive: true })
    // The case's own metadata is spread last, so it can replace the valid defaults, as createdAt:
    // null does for local_7.
    const session = { sessionId: path.split('/').at(-1), createdAt: 1_700_000_000_000, ...metadata }
    await writeFile(join(root, `${path}.json`), JSON.stringify(session))
  }

  const source = new ClaudeDesktopSource(root)
  const { items, discoveredConversationCount } = await source.listContainers()
  // Of the ten files, local_1, local_2 and local_3 remain.
  expect(discoveredConversationCount).toBe(3)
  // local_1 and local_2 lie in the same folder a/b/c and so form one project, named after garden.
  // The label house of local_2 differs, which brings the second warning; the first comes from the
  // two folders that local_1 names besides the blank one.
  expect(items).toMatchObject([
    {
      name: 'garden',
      eligibleConversationCount: 2,
      parsingWarning:
        'Claude reported multiple selected folders; the first reliable project label is shown. Claude reported more than one project name for this metadata location.',
    },
    { name: 'Unassigned', eligibleConversationCount: 1, parsingWarning: null },
  ])
  // 1,700,000,000,000 milliseconds is 2023-11-14T22:13:20Z. An unreadable date falls back to 1970
  // and the session is kept, and a missing title gets a substitute, whereas the blank title of
  // local_6 rules that session out.
  expect((await source.list(everything)).items).toMatchObject([
    { title: 'Garden plan', lastActivityAt: '2023-11-14T22:13:20.000Z', archived: false },
    { title: 'Untitled conversation', sourceWorkspaceLabel: 'house' },
    { title: 'Untitled conversation', createdAt: '1970-01-01T00:00:00.000Z', archived: true },
  ])
})

test('without a folder or sessions, nothing is offered and the reason is told', async () => {
  // A null root means that the platform has no such folder; a path that does not exist means that
  // nothing was found there.
  for (const [root, status] of [
    [null, 'unsupported'],
    [join(await makeTestFolder(), 'missing'), 'unavailable'],
  ] as const) {
    const source = new ClaudeDesktopSource(root)
    expect((await source.inspect()).status).toBe(status)
    expect((await source.listContainers()).items).toEqual([])
    await expect(source.extract('local_1')).rejects.toMatchObject({ code: 'not-found' })
  }
})

test('a turn that was cut off while it worked has no answer', async () => {
  const root = await makeTestFolder()
  // Records with the same id are parts of one message. An undefined id is left out when the record
  // is written as JSON.
  const said = (role: string, id: string | undefined, ...content: object[]) => ({
    timestamp: '2030-05-01T08:00:00Z',
    message: { role, id, content },
  })
  const text = (text: string) => ({ type: 'text', text })
  const tool = { type: 'tool_use', id: 't', name: 'Read' }
  await mkdir(join(root, 'local_1'))
  const session = { sessionId: 'local_1', createdAt: 0 }
  await writeFile(join(root, 'local_1.json'), JSON.stringify(session))
  await writeFile(
    join(root, 'local_1', 'audit.jsonl'),
    toLines([
      said('user', undefined, text('Q')),
      said('assistant', 'a', text('Let me look')),
      said('assistant', 'a', tool),
      said('user', undefined, { type: 'tool_result' }),
      said('user', undefined, text(' ')),
      said('assistant', 'b', text('I looked')),
      said('assistant', 'b', tool),
      said('assistant', 'c', { type: 'thinking' }),
      said('assistant', 'c', text('A')),
    ]),
  )
  // Extracting works without listing first, because it reads the catalog itself.
  const { messages } = await new ClaudeDesktopSource(root).extract('local_1')
  expect(messages.map(({ text, progressText }) => [...progressText, text].join(' > '))).toEqual([
    'Q',
    'Continued the conversation.',
    'I looked > A',
  ])
})
