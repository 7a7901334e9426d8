/*
 * Runs the conversation store against real files and checks what a caller gets back, mostly
 * through a second store that is opened on the same folder. Such a store knows only what has
 * reached the disk, so it stands for a restart of the application. The tests cover paging,
 * streamed answers, failed writes, simultaneous callers, killed processes, interrupted
 * replacements, damaged files and a missing key. Several of them build the state of the disk by
 * hand, and so depend on the names that the store gives its files and folders.
 */
import { fork } from 'node:child_process'
import { randomBytes, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { cp, readdir, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { bundlePrograms } from '../../../test/support/bundlePrograms.ts'
import {
  makeConversation,
  makeConversationRecord,
  makeExchange,
  makeRun,
} from '../../../test/support/conversations.ts'
import { makeConversationStores } from '../../../test/support/makeConversationStores.ts'
import { stop } from '../../../test/support/runBundled.ts'
import { conversationStatistics } from '../../shared/conversations/conversationStatistics.ts'
import { isFinalAssistantEvent } from '../../shared/conversations/messageEvents.ts'
import { setFileReplacer } from '../../shared/node/storage/fileReplacer.ts'
import type { RunEvent } from '../../shared/records/runs.ts'

/**
 * `reopen` gives another store on the same data, without what the first one holds in memory.
 * `keyStore` lets a test take the key away or set one of its own.
 */
async function makeStore() {
  const { store, reopen, userData, keyStore } = await makeConversationStores()
  const folder = join(userData, 'conversations')
  return { store, reopen: () => reopen().store, folder, userData, keyStore }
}

/**
 * What the page requests share; each test adds the direction. Without a cursor, `newer` starts at
 * the first run and `latest` ends at the last.
 */
const page = { limit: 20, markRead: false, cursor: null }
/**
 * A set keeps the order of first appearance, so the ids come in the order of the runs, each once.
 */
const runIds = (events: RunEvent[]) => [...new Set(events.map(({ runId }) => runId))]

test('a long conversation comes back whole and page by page, also after a restart', async () => {
  const { store, reopen, folder } = await makeStore()
  const { metadata, events } = makeConversation(45)
  await store.create(metadata)
  // Each run has three events, so the first 20 are the runs 0 to 5 and two events of `run-6`. The
  // second append has to continue a run that is already stored.
  await store.appendEvents('home', 'talk', events.slice(0, 20))
  await store.appendEvents('home', 'talk', events.slice(20))

  const later = reopen()
  const loaded = (await later.load('home', 'talk'))!
  expect(loaded.events).toEqual(events)
  expect(loaded.metadata).toMatchObject({
    updatedAt: events.at(-1)!.occurredAt,
    lastAssistantEvent: { runId: 'run-44', sequence: 1 },
    readThroughEvent: { runId: 'run-43', sequence: 1 },
  })
  const [descriptor] = await later.listDescriptors('home')
  expect(descriptor!.statistics).toEqual(conversationStatistics(events, 'run-0'))
  expect(await readdir(join(folder, 'home/talk.conversation/chunks'))).toHaveLength(3)

  const latest = await later.readEventPage('home', 'talk', { ...page, direction: 'latest' })
  // `endRun` is exclusive: the last 20 of 45 runs are those from 25 to 44, and their events begin
  // at index 25 * 3 = 75.
  expect(latest).toMatchObject({ startRun: 25, endRun: 45, totalRuns: 45 })
  expect(latest.events).toEqual(events.slice(25 * 3))
  const around = await later.readEventPage('home', 'talk', {
    ...page,
    limit: 5,
    direction: 'around',
    target: { runId: 'run-20', sequence: 1 },
  })
  // With a limit of 5, the target has two runs on either side.
  expect(runIds(around.events)).toEqual(['run-18', 'run-19', 'run-20', 'run-21', 'run-22'])
  // The run exists but has no event with this sequence. The target must be found exactly, not just
  // its run.
  await expect(
    later.readEventPage('home', 'talk', {
      ...page,
      direction: 'around',
      target: { runId: 'run-20', sequence: 9 },
    }),
  ).rejects.toMatchObject({ code: 'not-found' })
  // The answer is the second event of its run, so that of run 41 lies at index 41 * 3 + 1 = 124.
  expect(await later.findTextEvent('home', 'talk', 'answer 41')).toEqual(events[41 * 3 + 1])
  expect(await later.findTextEvent('home', 'talk', 'answer 99')).toBeNull()
})

test('a page holds as many runs as the window can take at once', async () => {
  const { store } = await makeStore()
  await store.create(makeConversationRecord())
  const step = { type: 'tool', toolCallId: 'call', toolName: 'Read', phase: 'completed' } as const
  // The limit of 20 runs would let all five into one page. But two runs have 14,000 events and a
  // third would make 21,000, so the number of events must end the page first.
  for (let number = 0; number < 5; number++) {
    await store.appendEvents('home', 'talk', makeRun(`run-${number}`, Array(7000).fill(step)))
  }
  const target = { runId: 'run-2', sequence: 9 }
  // `latest` fills the page from the end and `newer` from the start. `around` takes `run-2` with
  // the target and has room for only one neighbour, the run before it.
  for (const [direction, startRun, endRun] of [
    ['latest', 3, 5],
    ['newer', 0, 2],
    ['around', 1, 3],
  ] as const) {
    const read = await store.readEventPage('home', 'talk', { ...page, direction, target })
    expect(read).toMatchObject({ startRun, endRun, totalRuns: 5 })
    expect(runIds(read.events)).toEqual([`run-${startRun}`, `run-${startRun + 1}`])
  }
})

test('a streamed answer is written now and then, and becomes one piece when it ends', async () => {
  const { store, reopen } = await makeStore()
  await store.createRecord(makeConversation(2))
  const fragment = (text: string) =>
    ({ type: 'assistant', text, partial: true, itemId: 'a' }) as const
  // The tool event parts the fragments into two groups, though all belong to the same item.
  const answer = makeRun('run-2', [
    { type: 'user', text: 'Tell me more' },
    fragment('Once '),
    fragment('upon '),
    { type: 'tool', toolCallId: 'call', toolName: 'Read', phase: 'started' },
    fragment('a '),
    fragment('time'),
    { type: 'assistant', text: 'Once upon a time', partial: false, itemId: 'a' },
    { type: 'completed', sessionId: 'session' },
  ])
  const before = answer.slice(0, 3)
  for (const event of before) await store.appendRunEvent('home', 'talk', event)
  // The second fragment was accepted but still waits in the memory of the first store, so a store
  // opened now can't know it.
  expect((await reopen().load('home', 'talk'))!.events).not.toContainEqual(before[2])
  // Whoever reads sees all that has come so far.
  const read = await store.readEventPage('home', 'talk', { ...page, direction: 'latest' })
  // Reading through the first store writes the waiting fragments before it takes the page. The
  // first six events belong to the two earlier runs.
  expect(read.events.slice(6)).toEqual(before)

  for (const event of answer.slice(3)) await store.appendRunEvent('home', 'talk', event)
  const stored = (await reopen().load('home', 'talk'))!
  const texts = stored.events.slice(6).map((event) => ('text' in event ? event.text : event.type))
  // Neighbouring fragments are joined, but not across the tool event: "Once " and "upon " become
  // one event, "a " and "time" another. The final text stays an event of its own, so eight events
  // become six.
  expect(texts).toEqual([
    'Tell me more',
    'Once upon ',
    'tool',
    'a time',
    'Once upon a time',
    'completed',
  ])
  const descriptor = await store.describe('home', 'talk')
  // Joining takes events away again, so the statistics must match what is stored now, not what was
  // once appended.
  expect(descriptor!.statistics).toEqual(conversationStatistics(stored.events, 'run-0'))
  expect(await store.readEventPage('home', 'talk', { ...page, direction: 'newer' })).toMatchObject({
    endRun: 3,
  })
})

test('an event that could not be stored is stored with the next one', async () => {
  const { store } = await makeStore()
  await store.create(makeConversationRecord())
  const events = makeExchange(0)
  // Registered before the replacer is changed, so that a failed expectation can't leave the later
  // tests with a disk that seems full.
  onTestFinished(() => setFileReplacer({ replace: rename }))
  setFileReplacer({ replace: () => Promise.reject(Object.assign(new Error(), { code: 'ENOSPC' })) })
  // The caller learns of the failure, yet the event stays in the buffer for the next write.
  await expect(store.appendRunEvent('home', 'talk', events[0]!)).rejects.toMatchObject({
    reason: 'storage-full',
  })
  // Events that come through `appendEvents` are not kept for another try. The waiting event fails
  // first, which is only recorded, and then the append itself fails.
  await expect(store.appendEvents('home', 'talk', makeExchange(1))).rejects.toThrow()
  setFileReplacer({ replace: rename })
  await store.appendRunEvent('home', 'talk', events[1]!)
  // Exactly the two events of the running answer: the first came along with the second, and
  // nothing of the refused exchange appeared later.
  expect((await store.load('home', 'talk'))!.events).toEqual(events.slice(0, 2))
})

test('what several callers do to one conversation at the same time all lasts', async () => {
  const { store, reopen } = await makeStore()
  await store.createRecord(makeConversation(1))
  // None of these calls waits for another. The two metadata updates change different fields, so
  // one that wrote back an old copy would lose the other's change.
  await Promise.all([
    ...Array.from({ length: 30 }, (_, i) =>
      store.appendEvents('home', 'talk', makeExchange(i + 1)),
    ),
    store.updateMetadata('home', 'talk', { title: 'Another title' }),
    ...makeExchange(31).map((event) => store.appendRunEvent('home', 'talk', event)),
    store.updateMetadata('home', 'talk', { pinnedAt: '2030-05-01T09:00:00Z' }),
  ])
  const { metadata, events } = (await reopen().load('home', 'talk'))!
  expect(metadata).toMatchObject({ title: 'Another title', pinnedAt: '2030-05-01T09:00:00Z' })
  // One run from the start, 30 appended whole and one appended event by event make 32, with three
  // events each.
  expect(runIds(events)).toHaveLength(32)
  expect(events).toHaveLength(32 * 3)
  await expect(store.updateMetadata('home', 'talk', { title: '' })).rejects.toThrow()
  await expect(store.createRecord(makeConversation())).rejects.toMatchObject({ code: 'conflict' })
  await store.deletePermanently('home', 'talk')
  expect(await store.describe('home', 'talk')).toBeNull()
  // The store still has a place for the deleted conversation, but appending must not bring it back
  // to life.
  await expect(store.appendEvents('home', 'talk', events)).rejects.toMatchObject({
    code: 'not-found',
  })
})

test('a process that is killed leaves every answer that it has stored', async () => {
  const { folder, userData, keyStore, reopen } = await makeStore()
  // The child process gets the key as an argument, so both sides have to use the same known one.
  keyStore.key = randomBytes(32)
  const key = keyStore.key.toString('hex')
  const programs = await bundlePrograms({ answer: 'test/programs/answerWithoutEnd.ts' })
  // The number of the last answer known to be stored; -1 means none, so the first child begins
  // with 0.
  let stored = -1
  for (let life = 0; life < 10; life++) {
    const options = [userData, key, String(stored + 1)]
    const child = fork(join(programs, 'answer.mjs'), options)
    onTestFinished(() => stop(child))
    child.on('message', (number) => {
      stored = Number(number)
    })
    // Waits for one report, so that each life adds at least one answer. The random pause then lets
    // the kill hit a different moment of the writing.
    await once(child, 'message')
    await wait(Math.random() * 50)
    await stop(child)

    const { events } = (await reopen().load('home', 'talk'))!
    const answers = events.filter(isFinalAssistantEvent).map(({ text }) => text)
    const expected = Array.from({ length: stored + 1 }, (_, number) => `Answer ${number}`)
    // What was reported must be there. With `stored` at 4, these are the five answers 0 to 4. More
    // may follow, because the child can be killed between storing an answer and reporting it.
    expect(answers.slice(0, stored + 1)).toEqual(expected)
    // Perhaps it was about to tell of one more.
    stored = answers.length - 1
    // The statistics lie in the manifest and the events in the chunks, so this shows that a kill
    // leaves the two in step.
    const { statistics } = (await reopen().describe('home', 'talk'))!
    expect(statistics).toEqual(conversationStatistics(events, 'run-0'))
    expect(await readdir(join(folder, 'home'))).toEqual(['talk.conversation'])
  }

  const place = join(folder, 'home/talk.conversation')
  // Stands for a write that was cut off before its file got its final name.
  await writeFile(join(place, `chunks/a.enc.tmp-${randomUUID()}`), 'Half an answer')
  const later = reopen()
  // What is being written meanwhile isn't taken for a leftover.
  const writing = later.appendEvents(
    'home',
    'talk',
    makeRun('last', [{ type: 'user', text: 'Last' }]),
  )
  // The append is already under way. The removal takes its turn on the same path, so it can't
  // delete a temporary file that the append still needs.
  await Promise.all([later.removeLeftovers('home'), writing])
  const files = await readdir(place, { recursive: true })
  expect(files.filter((name) => name.includes('.tmp-'))).toEqual([])
  expect((await reopen().load('home', 'talk'))!.events.at(-1)!.runId).toBe('last')
})

test('after a crash in the middle of a replacement, the conversation is back', async () => {
  const { store, reopen, folder } = await makeStore()
  await store.createRecord(makeConversation(1))
  await store.createRecord(makeConversation(1, { conversationId: 'other' }))
  const place = join(folder, 'home/talk.conversation')
  // Builds the moment between the two renames of `ConversationFolder.replace`: the new folder is
  // complete, the old one is moved to its backup, and nothing lies in the place itself.
  await cp(place, `${place}.replace-1`, { recursive: true })
  await rename(place, `${place}.backup-1`)
  // The later moment: the new folder is in its place, but the backup has not been removed yet.
  await cp(
    join(folder, 'home/other.conversation'),
    join(folder, 'home/other.conversation.backup-1'),
    {
      recursive: true,
    },
  )
  expect((await reopen().load('home', 'talk'))!.events).toHaveLength(3)
  // Opening the workspace also clears the folders that the replacements left, so just the two
  // conversations remain.
  expect(await readdir(join(folder, 'home'))).toEqual(['other.conversation', 'talk.conversation'])
})

test('what cannot be read is left out and kept, and its id can be used again', async () => {
  const { store, reopen, folder } = await makeStore()
  const ids = ['whole', 'without manifest', 'without events']
  for (const conversationId of ids)
    await store.createRecord(makeConversation(1, { conversationId }))
  const home = join(folder, 'home')
  // Spaces in an id become underscores in the folder name. This damage shows as soon as the
  // conversations are listed.
  await writeFile(join(home, 'without_manifest.conversation/manifest.enc'), 'damaged')
  const chunks = join(home, 'without_events.conversation/chunks')
  await writeFile(join(chunks, (await readdir(chunks))[0]!), 'damaged')

  const later = reopen()
  // The conversation with the damaged chunk is still listed, since a list reads only manifests.
  // Its damage shows when its events are loaded.
  expect(await later.listMetadata('home')).toHaveLength(2)
  for (const conversationId of ids.slice(1)) {
    expect(await later.load('home', conversationId)).toBeNull()
    // Creating succeeds although a folder has this name, because the unreadable one is put aside
    // first.
    await later.createRecord(makeConversation(1, { conversationId }))
  }
  const again = reopen()
  for (const id of ids) expect((await again.load('home', id))!.events).toHaveLength(3)
  const aside = (await readdir(home)).filter((name) => name.includes('.unreadable-'))
  // One folder for each damaged conversation: they were renamed, not deleted.
  expect(aside).toHaveLength(2)
})

test('without a key nothing is read or written, and with it all is there again', async () => {
  const { store, reopen, folder, keyStore } = await makeStore()
  await store.createRecord(makeConversation())
  const files = () => readdir(folder, { recursive: true })
  const [before, key] = [await files(), keyStore.key]

  const refusal = {
    code: 'runtime-unavailable',
    message: expect.stringContaining(
      'OS-backed encryption is not available for conversation persistence',
    ),
  }
  // One store goes through all the states, so a refusal must not stick to it after the key
  // returns.
  const locked = reopen()
  for (const state of ['unavailable', 'locked', 'open'] as const) {
    keyStore.state = state
    // An open key store without the key: it is lost.
    keyStore.key = null
    await expect(locked.listDescriptors('home')).rejects.toMatchObject(refusal)
    await expect(locked.load('home', 'talk')).rejects.toMatchObject(refusal)
    const another = makeConversation(1, { conversationId: 'another' })
    await expect(locked.createRecord(another)).rejects.toMatchObject(refusal)
  }
  // Also nothing of `another`: a refused creation leaves no file or folder behind.
  expect(await files()).toEqual(before)
  // The loop ended with the key store open, so only the key itself has to come back.
  keyStore.key = key
  expect(await locked.listMetadata('home')).toHaveLength(1)
})

test('a workspace cannot lead out of the folder by its id', async () => {
  const { store, folder } = await makeStore()
  await store.createRecord(makeConversation(1, { workspaceId: '..', conversationId: 'a/b: c' }))
  // The id ".." becomes "_", where joined as it is it would name the parent of the folder. In the
  // conversation's id the slash, the colon and the space each become an underscore.
  expect(await readdir(folder, { recursive: true })).toContain('_/a_b__c.conversation/manifest.enc')
})
