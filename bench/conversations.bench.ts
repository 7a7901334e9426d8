/*
 * Measures the conversation store and the lists above it, at the sizes of a long-used application:
 * storing a streamed answer, keeping four answers during searches, and listing and searching 8,000
 * conversations. The measurements share one store and folder but use different workspaces. Where
 * waiting would blur the result, processor time is taken instead of the clock. It needs Linux,
 * since ownTime reads from /proc.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { open, readFile, rename } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ConversationOperations } from '../src/conversations/ConversationOperations.ts'
import { ConversationLists } from '../src/conversations/lists/ConversationLists.ts'
import { ActiveConversationRuns } from '../src/conversations/runs/ActiveConversationRuns.ts'
import { RunEventSink } from '../src/conversations/runs/RunEventSink.ts'
import { openConversationStores } from '../src/conversations/store/openConversationStores.ts'
import { eachInParallel } from '../src/shared/eachInParallel.ts'
import { conversationListRequestSchema } from '../src/shared/records/conversations.ts'
import { makeActiveRun, makeConversationRecord, makeRun } from '../test/support/conversations.ts'
import { makeStandInEncryption } from '../test/support/makeStandInEncryption.ts'
import { makeTalk, makeText } from './makeTalk.ts'
import { medianTimes, middle, report, timeOf } from './report.ts'

const conversationCount = 8000

const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
process.on('exit', () => rmSync(folder, { recursive: true }))
const { encryption } = makeStandInEncryption(folder)
const openStores = () => openConversationStores(encryption, (name) => join(folder, name))
const { store } = openStores()

await measureAnswer()
await measureTalks()
await measureLists()

/** The last answer of a full chunk, as it comes from the AI. */
async function measureAnswer() {
  // The 300 fragments of 12 add up to the size of the complete text of 3,600 that follows them
  // under the same itemId.
  const fragments = Array.from({ length: 300 }, () => ({
    type: 'assistant' as const,
    text: makeText(12),
    partial: true,
    itemId: 'answer',
  }))
  const answer = (number: number) =>
    makeRun(`run-${number}`, [
      { type: 'user', text: makeText(200) },
      ...fragments,
      { type: 'assistant', text: makeText(3600), partial: false, itemId: 'answer' },
      { type: 'completed', sessionId: 'session' },
    ])
  const times: number[] = []
  for (let round = 0; round < 5; round++) {
    const conversationId = `answers-${round}`
    await store.create(makeConversationRecord({ workspaceId: 'answers', conversationId }))
    const add = async (number: number) => {
      // The events are handed over in order without waiting for each one, as they would come from
      // a stream. Waiting for all of them at the end makes the measured work include their
      // storage.
      const stored: Promise<void>[] = []
      for (const event of answer(number)) {
        stored.push(store.appendRunEvent('answers', conversationId, event))
      }
      await Promise.all(stored)
    }
    // Nineteen answers go in unmeasured, so the twentieth meets a conversation that is already
    // long. A new conversation in each round gives the same conditions again.
    for (let number = 0; number < 19; number++) await add(number)
    times.push(await processorTimeOf(() => add(19)))
  }

  const cipher = await encryption.unlock(async () => false)
  const { events } = (await store.load('answers', 'answers-0'))!
  const plainTimes: number[] = []
  for (let round = 0; round < 5; round++) {
    plainTimes.push(
      await processorTimeOf(async () => {
        const file = await open(join(folder, 'plain'), 'w')
        await file.writeFile(cipher.encrypt(JSON.stringify(events)))
        // The content is forced to the disk before the file gets its final name, so that this name
        // cannot stand for half a file.
        await file.sync()
        await file.close()
        await rename(join(folder, 'plain'), join(folder, 'plain.enc'))
      }),
    )
  }
  report(
    'Storing an answer of 300 fragments, the 20th, against writing its chunk once',
    middle(times),
    middle(plainTimes),
    3,
  )
}

/** Four answers at once, while the user searches. Without waiting for a processor that others use. */
async function measureTalks() {
  const operations = new ConversationOperations()
  const activeRuns = new ActiveConversationRuns()
  // The sink and the lists share the store, operations and activeRuns, so the searches below see
  // runs that are still going on.
  const sink = new RunEventSink({ store, operations, activeRuns, sendToWindow() {} })
  const lists = new ConversationLists({ store, operations, activeRuns })
  const request = conversationListRequestSchema.parse({ text: 'zebra' })
  const workspaceId = 'talks'
  for (const conversationId of ['a', 'b', 'c', 'd']) {
    const record = makeTalk(0, 19)
    const metadata = { ...record.metadata, workspaceId, conversationId }
    await store.createRecord({ ...record, metadata })
    // The events below carry just a run's id. The run must be registered here first to tie that id
    // to its conversation, which has the same one.
    activeRuns.begin(makeActiveRun({ workspaceId, conversationId, runId: conversationId }), '')
  }

  let longest = 0
  let before = ownTime()
  // A tick comes only when the thread is free, so the processor time since the last tick shows how
  // long it was held. Readings of 40, 43 and 155 ms make the longest pause 112.
  const watch = setInterval(() => {
    const now = ownTime()
    longest = Math.max(longest, now - before)
    before = now
  })
  for (let sequence = 0; sequence < 1000; sequence++) {
    for (const runId of ['a', 'b', 'c', 'd']) {
      const fragment = { type: 'assistant', text: makeText(12), partial: true } as const
      // Each run made here has a single event, so the sequence is set by hand to keep rising from
      // round to round.
      sink.handleRunEvent({ ...makeRun(runId, [fragment])[0]!, sequence })
    }
    // The pause lets the timer tick and storing go on between the fragments.
    await wait(5)
    // This searches in rounds 0, 100 and so on up to 900, ten times in all.
    if (sequence % 100 === 0) {
      await lists.listConversations(workspaceId, request, new AbortController().signal)
    }
  }
  clearInterval(watch)
  report('The longest pause while four answers are kept, against 100 ms', longest, 100, 1)
}

async function measureLists() {
  const numbers = Array.from({ length: conversationCount }, (_, number) => number)
  await eachInParallel(numbers, (number) => store.createRecord(makeTalk(number)), 32)
  const home = join(folder, 'conversations/home')
  const cipher = await encryption.unlock(async () => false)
  // The floor for the lists: it finds the wanted files, then reads, decrypts and parses them, 16
  // at a time.
  const readPlainly = async (isWanted: (path: string) => boolean) => {
    const paths = readdirSync(home, { recursive: true, encoding: 'utf8' }).filter(isWanted)
    let length = 0
    await eachInParallel(
      paths,
      async (path) => {
        length += JSON.parse(cipher.decrypt(await readFile(join(home, path)))).length
      },
      16,
    )
    return length
  }

  const [firstList, plainList] = await medianTimes(
    3,
    () => openStores().store.listDescriptors('home'),
    async () => void (await readPlainly((path) => path.endsWith('manifest.enc'))),
  )
  report(
    'The first list of 8,000 conversations, against reading their files',
    firstList,
    plainList,
    1.5,
  )

  // New lists have no searches behind them. The store below them stays the same.
  const newLists = () => {
    const operations = new ConversationOperations()
    const activeRuns = new ActiveConversationRuns()
    return new ConversationLists({ store, operations, activeRuns })
  }
  const search = async (lists: ConversationLists, text: string) => {
    const request = conversationListRequestSchema.parse({ text })
    await lists.listConversations('home', request, new AbortController().signal)
  }
  const [firstSearch, plainSearch] = await medianTimes(
    3,
    () => search(newLists(), 'zebra 77'),
    async () => void (await readPlainly((path) => path.includes('chunks/'))),
  )
  report(
    'The first search, against reading and decrypting all texts',
    firstSearch,
    plainSearch,
    1.5,
  )

  const lists = newLists()
  // One search goes ahead unmeasured, so that the next ones find whatever the lists keep from it.
  await search(lists, 'zebra')
  const texts = (await Promise.all(numbers.map((number) => makeTalk(number)))).map(({ events }) =>
    events.map((event) => ('text' in event ? event.text : '')).join('\0'),
  )
  const [nextSearch, plainNext] = await medianTimes(
    9,
    () => search(lists, `nowhere ${Math.random()}`),
    () => void texts.filter((text) => text.includes(`nowhere ${Math.random()}`)),
  )
  report('Each further search, against looking through the texts', nextSearch, plainNext)
  const list = await timeOf(() => search(lists, ''))
  console.log(`A list without a search takes ${list.toFixed(0)} ms.`)
}

/** What this thread has had of a processor, in milliseconds. */
function ownTime() {
  // The first field of schedstat is the time spent running, in nanoseconds, and leaves out waiting
  // for a processor. For /proc/self it is that of the main thread: 2500000 gives 2.5 ms.
  return Number(readFileSync('/proc/self/schedstat', 'latin1').split(' ')[0]) / 1e6
}

async function processorTimeOf(work: () => Promise<unknown>) {
  // Unlike ownTime, this counts the whole process with its other threads, where file work and
  // encryption may run. The values are microseconds: 3000 for user and 500 for system give 3.5 ms.
  const before = process.cpuUsage()
  await work()
  const { user, system } = process.cpuUsage(before)
  return (user + system) / 1000
}
