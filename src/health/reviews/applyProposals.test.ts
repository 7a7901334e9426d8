/*
 * Tests applyProposals against a memory opened anew for each test from a few small documents. Each
 * test builds operations through propose, which adds the current revision, applies them and then
 * looks at the files or the error. Together they cover exact edits and their undoing, refusals,
 * the taking back of earlier changes after a later failure, and stale revisions.
 */
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import type { ProposedOperation } from '../../shared/records/maintenanceDecisions.ts'
import { applyProposals } from './applyProposals.ts'

/**
 * The texts are awkward on purpose for edits that must keep all else: a comment behind a value, a
 * number with a leading zero, and CRLF line ends without a final one. "Finalized" has a capital
 * because checkProposal compares the status in lower case.
 */
const documents = {
  'Notes/Harbor.md':
    '---\nid: harbor\nstatus: active # since May\nphone: 0301234567\n---\n\n# Harbor\n',
  'Notes/Quay.md': '---\r\nid: quay\r\n---\r\n\r\n# Quay',
  'Notes/Task.md': '---\nid: task\nrecordRole: obligation\n---\n\n# Task\n',
  'Notes/Plan.md': '---\nid: plan\nworkingPicture: true\nrecordRole: planning\n---\n\n# Plan\n',
  'Journal/Day.md': '---\nid: day\ntype: journal\n---\n\n# Day\n',
  'Meetings/Review.md': '---\nid: review\ntype: meeting\nstatus: Finalized\n---\n\n# Review\n',
}
/**
 * The files that the first test changes, in the order of its expected texts.
 */
const names = { harbor: 'Notes/Harbor.md', quay: 'Notes/Quay.md', day: 'Journal/Day.md' }

/**
 * Goes through the union one member at a time. A plain Omit on the union would keep only the
 * fields that all operations share, and lose such ones as destination.
 */
type Change = ProposedOperation extends infer One
  ? One extends ProposedOperation
    ? Omit<One, 'expectedRevision'>
    : never
  : never

async function openProposals() {
  const opened = await openMemory(documents)
  const { memory } = opened
  const propose = async (changes: Change[]) =>
    Promise.all(
      changes.map(async (change) => {
        // The revision is fixed when propose runs, so an edit made afterwards renders the
        // operation stale.
        const { revision: expectedRevision } = await memory.read(change.documentId)
        return { ...change, expectedRevision } as ProposedOperation
      }),
    )
  return { ...opened, propose }
}

test('a proposal writes only the places that it concerns, and can be undone', async () => {
  const { memory, read, propose } = await openProposals()
  const operations = await propose([
    { type: 'update-fields', documentId: 'harbor', fields: { status: 'closed' } },
    { type: 'append-addendum', documentId: 'quay', content: 'Signed.\nPaid.' },
    { type: 'append-addendum', documentId: 'day', content: 'Signed.' },
  ])
  // Three operations with a limit of three pass, since only more than the limit is refused.
  const mutations = await applyProposals(memory, operations, { mostChanges: 3 })
  const changed = await Promise.all(Object.values(names).map(read))
  // Quay.md lacks a final line end, so two are added before the heading; Day.md has one and gets
  // one more. Either way one blank line stands between, and the addendum takes on the line ends of
  // its file.
  expect(changed).toEqual([
    documents['Notes/Harbor.md'].replace('active', 'closed'),
    `${documents['Notes/Quay.md']}\r\n\r\n## Maintenance addendum\r\n\r\nSigned.\r\nPaid.\r\n`,
    `${documents['Journal/Day.md']}\n## Maintenance addendum\n\nSigned.\n`,
  ])
  // The last change is undone first.
  await memory.undoBatch(mutations.map(({ undoToken }) => undoToken!).reverse())
  for (const path of Object.values(names))
    expect(await read(path)).toBe(documents[path as 'Notes/Quay.md'])
})

const closed = { status: 'closed' }
const refused: { name: string; change: Change; says: string }[] = [
  {
    name: 'a task',
    change: { type: 'update-fields', documentId: 'task', fields: closed },
    says: 'cannot change task',
  },
  {
    name: 'the priorities',
    change: { type: 'append-addendum', documentId: 'plan', content: 'More.' },
    says: 'cannot change task',
  },
  {
    name: 'a journal',
    change: { type: 'update-fields', documentId: 'day', fields: closed },
    says: 'accepts maintenance addenda only',
  },
  {
    name: 'a finalized meeting',
    change: { type: 'update-fields', documentId: 'review', fields: closed },
    says: 'Finalized Meeting memory accepts maintenance addenda only',
  },
  {
    name: 'a place outside of the memory',
    change: { type: 'move', documentId: 'quay', destination: '.tav/policy.md' },
    says: 'outside controlled memory',
  },
  {
    name: 'the trash',
    change: { type: 'trash', documentId: 'quay' },
    says: 'requires a user decision',
  },
]

test.each(refused)('a proposal for $name changes nothing at all', async ({ change, says }) => {
  const { memory, read, propose } = await openProposals()
  // The first change is valid by itself, so an untouched Harbor.md shows that one refused
  // operation holds back the others. The limit of two keeps the budget from being the reason.
  const operations = await propose([
    { type: 'update-fields', documentId: 'harbor', fields: closed },
    change,
  ])
  await expect(applyProposals(memory, operations, { mostChanges: 2 })).rejects.toThrow(says)
  expect(await read('Notes/Harbor.md')).toBe(documents['Notes/Harbor.md'])
})

test('a change that fails takes back those before it', async () => {
  const { memory, read, propose } = await openProposals()
  const operations = await propose([
    { type: 'update-fields', documentId: 'harbor', fields: closed },
    { type: 'move', documentId: 'quay', destination: 'Journal/Day.md' },
  ])
  await expect(applyProposals(memory, operations, { mostChanges: 2 })).rejects.toThrow('exists')
  expect(await read('Notes/Harbor.md')).toBe(documents['Notes/Harbor.md'])
})

test('a proposal for documents that have changed since is stale', async () => {
  const { memory, write, propose } = await openProposals()
  const operations = await propose([
    { type: 'update-fields', documentId: 'harbor', fields: closed },
  ])
  await write('Notes/Harbor.md', '---\nid: harbor\n---\n\nEdited.')
  await memory.rebuildDerivedState()
  await expect(applyProposals(memory, operations, { mostChanges: 2 })).rejects.toThrow(
    'Supporting memory changed.',
  )
})
