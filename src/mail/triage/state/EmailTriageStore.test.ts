/*
 * Tests EmailTriageStore on real files in a test folder: joining copies of a thread, refusing a
 * change as a whole, taking over a state file that holds everything, and replacing damaged files.
 * Most tests write through add and read back through allOf, which looks up the account's thread
 * ids before it projects their records. A restart is played by closing one store and opening
 * another on the same folder.
 */
import { mkdir, open, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import {
  mailAccount,
  makeMailMessage,
  makeMailThread,
  makeReplyDraft,
  makeTriageRecord,
} from '../../../../test/support/mailThreads.ts'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { mailAccountIdentity } from '../../../shared/node/mail/mailThreadIdentity.ts'
import {
  defaultEmailTriageAccountState,
  defaultEmailTriageFile,
  type EmailTriageRecord,
} from '../../../shared/records/emailTriage.ts'
import { EmailTriageStore } from './EmailTriageStore.ts'

const account = mailAccountIdentity(mailAccount)
const checked = { ...defaultEmailTriageAccountState(), lastCompletedAt: '2030-05-01T08:00:00Z' }
const judged = {
  classification: { disposition: 'needs-attention', reason: 'Ben waits.', rank: 1 },
  classifiedAt: '2030-05-01T09:00:00Z',
  classifiedRevision: 'some',
} as const

function openStore(workspace: string) {
  const store = new EmailTriageStore(workspace)
  // Runs also for stores that a test has closed itself, so close has to bear a second call.
  onTestFinished(() => store.close())
  return store
}

const fileOf = (workspace: string, name = 'state.json') =>
  join(workspace, '.tav/email-triage/v1', name)

/**
 * Names no threads to load, although the records may belong to threads that are already stored.
 * Joining them is left to the store.
 */
function add(store: EmailTriageStore, ...records: EmailTriageRecord[]) {
  return store.update({ threadIds: [] }, (state) => {
    for (const record of records) state.records[record.thread.threadId] = record
  })
}

async function allOf(store: EmailTriageStore) {
  const threadIds = await store.threadsWithMail([account], {})
  return store.project({ threadIds }, ({ records }) => Object.values(records))
}

test('copies of a thread become one, with its draft, its judgment and all that was read', async () => {
  const workspace = await makeTestFolder()
  const store = openStore(workspace)
  const [first, second] = ['one', 'two'].map((id) => makeMailMessage(id))
  const drafted = makeTriageRecord(makeMailThread('a', [first!]), { draft: makeReplyDraft('Yes.') })
  const other = makeTriageRecord(makeMailThread('b', [second!]), judged)
  await add(store, drafted, other)
  // This copy shares one message with each of the two stored threads and so ties them together. It
  // comes with nothing read, which must not undo what the others had read.
  const joined = makeTriageRecord(makeMailThread('c', [first!, second!]), { readMessageIds: [] })
  await add(store, joined)

  const [record, ...others] = await allOf(store)
  expect(others).toEqual([])
  // The id and the draft come from the first thread, the judgment from the second, and the read
  // messages from both.
  expect(record).toMatchObject({
    ...judged,
    thread: { threadId: drafted.thread.threadId, messages: [{}, {}] },
    readMessageIds: ['one', 'two'],
    draft: { body: 'Yes.' },
  })
  // The ids of the copies that were merged away still have to lead to the record that was kept.
  for (const { thread } of [drafted, other, joined]) {
    expect((await store.record(thread.threadId))?.thread.threadId).toBe(drafted.thread.threadId)
  }

  // This one shares a message too but brings a different draft. Joining would lose one of the two
  // texts, so both records must remain.
  const strange = makeTriageRecord(makeMailThread('d', [second!]), {
    draft: makeReplyDraft('Another answer'),
  })
  await add(store, strange)
  expect((await allOf(store)).map(({ draft }) => draft?.body).sort()).toEqual([
    'Another answer',
    'Yes.',
  ])
})

test('a refused change leaves everything as it was', async () => {
  const workspace = await makeTestFolder()
  const store = openStore(workspace)
  await add(store, makeTriageRecord(makeMailThread('a')))
  // The revision is compared as well, so a refused change may not even count as one.
  const before = [await allOf(store), await store.revision()]
  const thread = makeMailThread('b')
  // Three points of failure: the change throws after adding its record, the record holds an empty
  // message id, or the change is good and only the final check refuses.
  const changes: [change: (record: EmailTriageRecord) => void, check?: () => void][] = [
    [() => expect.fail('refused')],
    [(record) => Object.assign(record, { readMessageIds: [''] })],
    [() => {}, () => expect.fail('refused')],
  ]
  for (const [change, check] of changes) {
    const changed = store.update(
      { threadIds: [] },
      ({ records }) => {
        records[thread.threadId] = makeTriageRecord(thread)
        change(records[thread.threadId]!)
      },
      check,
    )
    await expect(changed).rejects.toThrow()
  }
  expect([await allOf(store), await store.revision()]).toEqual(before)
})

test('an earlier file gives all its threads, judgments, dismissals and drafts', async () => {
  const workspace = await makeTestFolder()
  const records = [
    makeTriageRecord(makeMailThread('a'), judged),
    makeTriageRecord(makeMailThread('b'), { draft: makeReplyDraft('Yes.'), ...judged }),
    makeTriageRecord(makeMailThread('c'), { dismissedThrough: 'version' }),
  ]
  const [kept] = records
  const state = {
    ...defaultEmailTriageFile(),
    records: {
      ...Object.fromEntries(records.map((record) => [record.thread.threadId, record])),
      damaged: { thread: null },
    },
    accounts: { [account]: checked },
    aliases: { merged: kept!.thread.threadId },
  }
  // No store has been opened yet that could have made the folder.
  await mkdir(dirname(fileOf(workspace)), { recursive: true })
  await writeFile(fileOf(workspace), JSON.stringify(state))

  // The first pass reads the earlier file, the second what the first has left behind. Both must
  // give the same.
  for (const _ of ['take over', 'open again']) {
    const store = openStore(workspace)
    expect(await allOf(store)).toEqual(
      records.toSorted((a, b) => (a.thread.threadId < b.thread.threadId ? -1 : 1)),
    )
    expect(await store.record('merged')).toEqual(kept)
    expect((await store.overview()).accounts).toEqual({ [account]: checked })
    await store.close()
  }
  // The draft stays in state.json under its thread's id, apart from the thread's record.
  expect(JSON.parse(await readFile(fileOf(workspace), 'utf8'))).toMatchObject({
    records: {},
    aliases: {},
    drafts: { [records[1]!.thread.threadId]: { body: 'Yes.' } },
  })
})

test.each(['state.json', 'threads.sqlite'])(
  'a damaged %s is set aside, and mail is read anew',
  async (name) => {
    const workspace = await makeTestFolder()
    const store = openStore(workspace)
    const record = makeTriageRecord(makeMailThread('a'), { draft: makeReplyDraft('Yes.') })
    await add(store, record)
    await store.update({ threadIds: [] }, ({ accounts }) => {
      accounts[account] = checked
    })
    await store.close()
    await writeFile(fileOf(workspace, name), 'no longer what it was'.repeat(1000))

    const again = openStore(workspace)
    // Holds for either file: if only the threads are lost, the mailboxes must still no longer
    // count as checked, or their mail would not be read again.
    expect((await again.overview()).accounts).toEqual({})
    expect((await readdir(dirname(fileOf(workspace)))).join()).toContain(`${name}.corrupt-`)
    // The rest applies to a lost database only, where the draft survives in state.json.
    if (name === 'state.json') return
    // No mailbox would bring back what the user has written.
    await add(again, { ...record, draft: null })
    // The thread was added without a draft, yet the one written before the damage is back on it.
    expect(await again.record(record.thread.threadId)).toEqual(record)
  },
)

test('a mailbox in which no mail was found counts as read also after a restart', async () => {
  const workspace = await makeTestFolder()
  const store = openStore(workspace)
  await store.update({ threadIds: [] }, ({ accounts }) => {
    accounts[account] = checked
  })
  await store.close()
  // The counterpart to the damaged files: a database without threads is not by itself a sign of
  // loss, so the finished check must be kept.
  expect((await openStore(workspace).overview()).accounts).toEqual({ [account]: checked })
})

test('a database that turns out to be damaged while it is used is replaced at once', async () => {
  const workspace = await makeTestFolder()
  const store = openStore(workspace)
  // Forty texts of 9000 characters make about 360,000, so the file reaches well beyond the 8192
  // bytes that are spared below.
  const records = Array.from({ length: 40 }, (_, index) =>
    makeTriageRecord(
      makeMailThread(`t${index}`, [makeMailMessage(`m${index}`, { text: 'x'.repeat(9000) })]),
    ),
  )
  await add(store, ...records)
  await store.close()
  const file = await open(fileOf(workspace, 'threads.sqlite'), 'r+')
  const { size } = await file.stat()
  // The first page is whole: opening it shows nothing.
  await file.write(Buffer.alloc(size - 8192, 7), 0, size - 8192, 8192)
  await file.close()

  const again = openStore(workspace)
  // The first write has to succeed by itself, without the caller trying again. Afterwards only
  // this record is there, not the forty from before.
  await add(again, records[0]!)
  expect(await allOf(again)).toEqual([records[0]])
})
