/*
 * Fills a triage store with a month of threads and times the work done on it: saving one step,
 * listing the views, choosing memories for threads, and finding what may need a judgment. Most
 * measures run beside a bare floor that does the least such work could cost, so the printed ratio
 * says more than the milliseconds. The order matters: the views and the selector's keywords come
 * from the records saved at the start, and the store, the floor database and the folder go last.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import Database from 'better-sqlite3'
import { EmailContextSelector } from '../src/mail/triage/judging/EmailContextSelector.ts'
import { EmailTriageStore } from '../src/mail/triage/state/EmailTriageStore.ts'
import { TriageViews } from '../src/mail/triage/views/TriageViews.ts'
import { sha256Hex } from '../src/shared/node/sha256Hex.ts'
import type { EmailTriageRecord } from '../src/shared/records/emailTriage.ts'
import {
  mailAccount,
  makeMailMessage,
  makeMailThread,
  makeTriageRecord,
} from '../test/support/mailThreads.ts'
import { medianTimes, report } from './report.ts'

const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
const store = new EmailTriageStore(folder)
const delays = monitorEventLoopDelay({ resolution: 1 })
const text = 'We should decide on the oak for the hall in Odense before Friday. '.repeat(100)

/** A month of 300 mails a day. */
const records = Array.from({ length: 3000 }, (_, thread) => {
  // 3,000 threads of 3 messages make 9,000 mails, which over 30 days is 300 a day. Thread 31 falls
  // on day 1 + 31 % 30 = 2 of May, its messages an hour apart.
  const messages = Array.from({ length: 3 }, (_, index) =>
    makeMailMessage(`${thread}-${index}`, {
      text,
      markdown: text,
      subject: `Delivery ${thread} for Odense`,
      from: { address: `person${thread % 200}@customer.example`, name: `Person ${thread % 200}` },
      sentAt: new Date(Date.UTC(2030, 4, 1 + (thread % 30), index)).toISOString(),
    }),
  )
  const found = makeMailThread(`t${thread}`, messages)
  return makeTriageRecord(found, {
    classification: {
      disposition: thread % 3 ? 'not-surfaced' : 'worth-knowing',
      reason: 'Somebody writes about a delivery.',
      rank: thread % 15,
    },
    classifiedRevision: found.sourceRevision,
    classifiedAt: found.latestAt,
  })
})
/**
 * The thread ids given to the update are those of the very records the callback puts into the
 * state, so the two must stay in step.
 */
const save = (changed: EmailTriageRecord[]) =>
  store.update({ threadIds: changed.map(({ thread }) => thread.threadId) }, (state) => {
    for (const record of changed) state.records[record.thread.threadId] = record
  })
for (let start = 0; start < records.length; start += 100)
  await save(records.slice(start, start + 100))

// Enabled only now, so that filling the store does not count as a pause.
delays.enable()
let count = 0
/**
 * Each save gives the eight records a context revision not used before, so a round never stores
 * what is already there.
 */
const step = records.slice(0, 8)
const floor = new Database(join(folder, 'floor.sqlite'))
floor.pragma('journal_mode = WAL')
// In WAL mode only FULL syncs the log at each commit. With NORMAL the floor would be a row that a
// power cut can still take away.
floor.pragma('synchronous = FULL')
floor.exec('CREATE TABLE rows (text TEXT)')
const [saving, row] = await medianTimes(
  30,
  () =>
    save(step.map((record) => ({ ...record, contextRevision: String(++count) }))).then(() => {}),
  () => void floor.prepare('INSERT INTO rows VALUES (?)').run(JSON.stringify(step)),
)
report('Saving a step of a check after a month, against one durable row', saving, row, 4)

const views = new TriageViews({
  store,
  changed() {},
  findDraftSave: () => null,
  source: { access: async () => ({ accounts: [mailAccount], state: 'ready' }) } as never,
  taskLinks: async () => ({}),
})
/**
 * Taken once before the timing, so the floor parses and writes exactly the list that the view
 * gives, without any reading from the store.
 */
const shown = JSON.stringify((await views.view()).items)
const [viewing, plain] = await medianTimes(
  30,
  () =>
    views
      .view()
      .then(JSON.stringify)
      .then(() => {}),
  () => void JSON.stringify(JSON.parse(shown)),
)
report(`The list of ${JSON.parse(shown).length} threads, against its JSON`, viewing, plain, 2)

const documents = Array.from({ length: 10_000 }, (_, index) => ({
  id: `d${index}`,
  revision: sha256Hex(`${index}`),
  title: `Note ${index}`,
  frontmatter: {},
  path: `Projects/Note ${index}.md`,
  markdown: `Person ${index % 500} and delivery ${index}. ${'Oak prices rise again in spring, says the market. '.repeat(60)}`,
}))
const byId = new Map(documents.map((document) => [document.id, document]))
const memory = {
  list: async () => documents,
  readWhole: async (wanted: { id: string }[]) => wanted.map(({ id }) => byId.get(id)),
  async *readByBatch(wanted: { id: string }[]) {
    yield wanted.map(({ id }) => byId.get(id))
  },
}
const selector = new EmailContextSelector({
  memory: memory as never,
  tasks: async () => ({ items: [], nextCursor: null }),
})
/**
 * The first preparation is timed alone, because the rounds below prepare the same selector again
 * when it has already met these documents.
 */
let begin = performance.now()
await selector.prepare()
console.log(`Getting to know 10,000 documents: ${(performance.now() - begin).toFixed(0)} ms`)
/**
 * Lowercased beforehand, so the floor is the pass alone. Its phrase is in the documents 17, 517,
 * 1017 and so on, 20 in all.
 */
const texts = documents.map(({ markdown }) => markdown.toLowerCase())
const heads = await store.heads(records.slice(0, 450).map(({ thread }) => thread.threadId))
const keywords = [...heads.values()].map((head) => head.keywords)
/**
 * Each round takes the next 15 threads, so 30 rounds use up the 450 heads and no thread comes
 * twice.
 */
let next = 0
const [choosing, pass] = await medianTimes(
  30,
  async () => {
    const candidates = await selector.prepare()
    for (const words of keywords.slice(next, next + 15)) selector.select(words, candidates)
    next += 15
  },
  () => void texts.filter((each) => each.includes('person 17 and delivery')),
)
report('Memories for 15 threads among 10,000, against one pass', choosing, pass, 2)
begin = performance.now()
await store.reviewable(records[0]!.thread.accountIdentity)
console.log(`Finding what may need a judgment: ${(performance.now() - begin).toFixed(0)} ms`)
// The delays are in nanoseconds, and the maximum covers everything on this thread since they were
// enabled, the floors included.
console.log(`Longest pause for others meanwhile: ${(delays.max / 1e6).toFixed(0)} ms`)

await store.close()
floor.close()
rmSync(folder, { recursive: true })
