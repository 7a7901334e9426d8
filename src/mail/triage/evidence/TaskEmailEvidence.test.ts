/*
 * Runs `TaskEmailEvidence` against a real store in a test folder, with a made-up mail source and a
 * clock that the test moves. The first test follows capture through pages, revisions and a
 * withdrawn account; the second takes a search hit into the store and lets it expire. Both get
 * their setup from one helper, which hands out the parts they change in the middle of a test.
 */
import { expect, onTestFinished, test } from 'vitest'
import {
  mailAccount,
  makeMailMessage,
  makeMailThread,
  makeTriageRecord,
} from '../../../../test/support/mailThreads.ts'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { TestClock } from '../../../../test/support/TestClock.ts'
import { defaultRunProfile } from '../../../shared/records/runProfiles.ts'
import type { MailScanResult } from '../../MailSource.ts'
import { EmailTriageStore } from '../state/EmailTriageStore.ts'
import { TaskEmailEvidence } from './TaskEmailEvidence.ts'

const may = { from: '2030-05-01T00:00:00Z', through: '2030-06-01T00:00:00Z' }

/**
 * Fields given in `found` replace those of an empty, complete scan.
 */
async function openEvidence(found: Partial<MailScanResult> = {}) {
  const store = new EmailTriageStore(await makeTestFolder())
  onTestFinished(() => store.close())
  const clock = new TestClock()
  // The source hands out this very array, so a test that removes an account from it withdraws
  // access at once.
  const accounts = [mailAccount]
  const source = {
    access: async () => ({ accounts, state: 'ready' as const }),
    scan: async (): Promise<MailScanResult> => ({
      threads: [],
      readMessageIds: [],
      retiredTargets: [],
      unfinishedReads: [],
      cursor: null,
      scanComplete: true,
      complete: true,
      ...found,
    }),
  }
  const evidence = new TaskEmailEvidence({ store, source, clock })
  // Writes records straight into the store, past search and keeping. A record with the same thread
  // id is replaced.
  const add = (...threads: ReturnType<typeof makeMailThread>[]) =>
    store.update({ threadIds: [] }, ({ records }) => {
      for (const thread of threads) records[thread.threadId] = makeTriageRecord(thread)
    })
  return { store, clock, accounts, evidence, add }
}

test('task capture gets every thread of its time page by page, whole and with its senders', async () => {
  const { evidence, add, accounts } = await openEvidence()
  expect(await evidence.taskEvidenceRevision(may)).toBeNull()
  const threads = Array.from({ length: 5 }, (_, index) =>
    makeMailThread(`t${index}`, [
      makeMailMessage(`early-${index}`, { sentAt: '2030-04-01T08:00:00Z' }),
      makeMailMessage(`late-${index}`, { sentAt: '2030-05-02T08:00:00Z', incoming: false }),
    ]),
  )
  // Has mail only from before May and must not turn up in any page.
  const old = makeMailThread('old', [makeMailMessage('o', { sentAt: '2030-04-01T08:00:00Z' })])
  await add(...threads, old)

  const found = []
  let cursor: string | null = null
  // Five threads with a limit of 2 come as 2, 2 and 1; the last page has no cursor and ends the
  // loop.
  do {
    const page = await evidence.taskEvidence({ ...may, cursor, limit: 2 })
    found.push(...page.items)
    cursor = page.nextCursor
  } while (cursor)
  // Pages go by thread id, not by the order of adding, hence the sorting.
  expect(found.map(({ evidence }) => evidence.sourceId)).toEqual(
    threads.map(({ threadId }) => threadId).sort(),
  )
  // The April mail is shown although the window begins in May: one mail inside it brings the whole
  // thread.
  expect(found[0]!.content).toMatch(
    /^Thread coverage: complete\.\n2030-04-01T08:00:00Z ben@ortiz-architects\.example \(incoming\): Text of early-\d\n\n.*\(sent by user\): Text/,
  )
  expect(found[0]!.segments!.map(({ context }) => context)).toEqual([
    expect.stringMatching(/^2030-04-01T08:00:00Z ben@.* \(incoming\); message early-\d$/),
    expect.stringMatching(/\(sent by user\); message late-\d$/),
  ])

  // The same state must give the same revision, or capture would start again for nothing.
  const revision = await evidence.taskEvidenceRevision(may)
  expect(await evidence.taskEvidenceRevision(may)).toBe(revision)
  await add(makeMailThread('new'))
  expect(await evidence.taskEvidenceRevision(may)).not.toBe(revision)
  // The threads are still stored; without their account neither pages nor single reads may show
  // them.
  accounts.pop()
  expect(await evidence.taskEvidence(may)).toEqual({ items: [], nextCursor: null })
  expect(await evidence.read(old.threadId)).toBeNull()
})

test('a found mail can be kept for a quarter of an hour, and joins what is known', async () => {
  const [first, second] = ['first', 'second'].map((id) => makeMailMessage(id))
  // Only the second message is in the scan, and only the first is stored below. The other scanned
  // thread has no read message and must not become a hit.
  const searched = makeMailThread('t', [second!])
  const { evidence, add, clock, store } = await openEvidence({
    threads: [searched, makeMailThread('unread')],
    readMessageIds: ['second'],
  })
  await add(makeMailThread('t', [first!]))
  const options = {
    signal: new AbortController().signal,
    runProfile: defaultRunProfile('anthropic'),
  }
  const { items, limited } = await evidence.search(mailAccount.accountId, 'plan', options)
  expect([items.map(({ sender }) => sender), limited]).toEqual([['Ben Ortiz'], false])

  // Keeping twice must neither fail nor add a message a second time.
  for (const _ of ['once', 'again']) {
    const kept = await evidence.retain(items[0]!.id)
    expect(kept.text).toContain('Text of first')
    expect(kept.text).toContain('Text of second')
  }
  expect((await store.record(searched.threadId))!.readMessageIds).toEqual(['first', 'second'])
  // Exactly the lifetime of a hit, which already counts as expired.
  clock.sleep(15 * 60_000)
  await expect(evidence.retain(items[0]!.id)).rejects.toThrow('This search has expired.')
})
