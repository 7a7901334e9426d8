/*
 * Runs the built application on conversations written in the formats of several sources, and
 * compares the counts in the import receipts with what the library holds. One test kills the
 * application during an import and carries on in a new process with the same data. The other takes
 * every sample source through import, update, undo and a second import. The helpers at the end
 * undo receipts, count the library and take a digest of the source files.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { importAll } from './imports/importAll.ts'
import { makeConversations } from './imports/makeConversations.ts'
import { sampleSources } from './imports/sampleSources.ts'
import { builtApplication } from './support/builtApplication.ts'
import { identity, makeHome } from './support/makeHome.ts'
import { runApplication } from './support/runApplication.ts'
import { startKeyStore } from './support/startKeyStore.ts'
import { startSessionBus } from './support/startSessionBus.ts'

const count = 5

const built = builtApplication()

test('what is brought in is counted as it is seen, also after the application was killed', async () => {
  const userData = await makeHome()
  const bus = await startSessionBus()
  await startKeyStore(bus)
  const samples = sampleSources.filter(({ generation }) => generation === 'current')
  const conversations = makeConversations(60)
  const written = []
  for (const { write } of samples) written.push(...(await write(userData, conversations)).paths)
  // Compared again at the very end, to show that importing, the kill and undoing leave the files
  // of the sources as they were.
  const before = await digestOf(written)

  // Starts on the same userData each time, so the second process finds what the killed one left.
  const start = async () => {
    const application = runApplication(built.program, userData, bus)
    await application.nextPage()
    return application
  }
  const first = await start()
  await first.invoke('workspace.create', {
    path: join(userData, 'Work'),
    personalization: identity,
  })
  expect(await first.invoke('runtime.conversationImports.chooseExport', {})).toMatchObject({
    items: [{ eligibleConversationCount: 60 }],
  })
  const statuses = async () =>
    (await first.invoke('runtime.conversationImports.sources', {})).map(({ status }) => status)
  expect(await statuses()).toEqual(['unavailable', ...samples.map(() => 'available'), 'available'])
  for (const { sourceId } of samples.slice(0, 2)) {
    expect((await importAll(first, sourceId)).count('imported')).toBe(60)
  }
  // Not awaited, because the kill below cuts it off.
  void importAll(first, samples[2]!.sourceId)
  const soon = { interval: 10 }
  // Two whole imports make 120, so more than 130 means that the third is under way. The short
  // interval is there to catch it before it reaches 180.
  await vi.waitFor(async () => expect(await libraryOf(first)).toBeGreaterThan(130), soon)
  first.kill()
  await first.ended

  const second = await start()
  // The page can ask before the workspace is open.
  const activity = await vi.waitFor(() => second.invoke('runtime.conversationImports.activity', {}))
  expect(activity.length).toBeGreaterThanOrEqual(6)
  // After the restart no earlier batch can be undone, neither the whole ones nor the one that was
  // cut off.
  expect(activity.some(({ undoAvailable }) => undoAvailable)).toBe(false)
  // Depends on the moment of the kill, so the counts that follow are worked out from it.
  const kept = await libraryOf(second)
  expect(kept).toBeGreaterThan(130)
  const third = await importAll(second, samples[2]!.sourceId)
  // Conversations that came in before the kill count as current, only the rest as imported. With
  // 135 kept, that is 15 and 45.
  expect([third.count('current'), third.count('imported')]).toEqual([kept - 120, 180 - kept])
  expect(await libraryOf(second)).toBe(180)

  await undo(second, third)
  // Undoing the third import takes away only what it added itself. What the killed process had
  // brought in stays.
  expect(await libraryOf(second)).toBe(kept)
  expect(await digestOf(written)).toBe(before)
})

test('each source in both generations: import, going on, update, undo, and import again', async () => {
  const userData = await makeHome()
  const bus = await startSessionBus()
  await startKeyStore(bus)
  const application = runApplication(built.program, userData, bus)
  await application.nextPage()
  const { invoke } = application
  await invoke('workspace.create', { path: join(userData, 'Work'), personalization: identity })

  // Moves on by count for each source, so the first gets conversations 0 to 4, the next 5 to 9.
  // Without it, sources would bring the same titles and the check for duplicates at the end would
  // fail.
  let from = 0
  for (const { sourceId, write } of sampleSources) {
    const whole = makeConversations(count, { exchanges: 3, from })
    // Writes the same conversations with only their first exchanges, so that a later call with
    // more looks as if they had gone on. An export has to be chosen again to be read, the other
    // sources are refreshed.
    const reread = async (exchanges: number) => {
      const known = whole.map((one) => ({ ...one, exchanges: one.exchanges.slice(0, exchanges) }))
      await write(userData, known)
      if (sourceId === 'chatgpt-export')
        await invoke('runtime.conversationImports.chooseExport', {})
      else await invoke('runtime.conversationImports.refresh', { sourceId })
    }
    const before = await libraryOf(application)
    await reread(2)
    const first = await importAll(application, sourceId)
    expect(first.count('imported')).toBe(count)
    expect(await libraryOf(application)).toBe(before + count)

    await reread(3)
    const second = await importAll(application, sourceId)
    expect(second.count('updated')).toBe(count)
    // The later import is undone first, then the one it built on.
    await undo(application, second)
    await undo(application, first)
    expect(await libraryOf(application)).toBe(before)
    const third = await importAll(application, sourceId)
    // The library no longer shows these conversations, yet they count as updated and not as
    // imported: an undo doesn't make the application forget them.
    expect(third.count('updated')).toBe(count)
    expect(await libraryOf(application)).toBe(before + count)
    from += count
  }
  const { items } = await invoke('runtime.conversations.list', { limit: 100 })
  expect(new Set(items.map(({ title }) => title)).size).toBe(items.length)
  // Three exchanges, each a question and an answer, make at least 6 messages. Fewer would mean
  // that the last import brought back a shorter state.
  expect(items.every(({ messageCount }) => messageCount >= 6)).toBe(true)
})

type Application = Pick<ReturnType<typeof runApplication>, 'invoke'>

async function undo({ invoke }: Application, { receipts }: Awaited<ReturnType<typeof importAll>>) {
  for (const { batchId, undoAvailable } of receipts) {
    // Receipts that can't be undone are passed over, so the caller has to check the library to see
    // what was really taken away.
    if (undoAvailable) await invoke('runtime.conversationImports.undoBatch', { batchId })
  }
}

/** How many conversations the user sees. */
async function libraryOf({ invoke }: Application) {
  // One item is enough, since only the total is used. Archived conversations are a scope of their
  // own and are added.
  const active = await invoke('runtime.conversations.list', { limit: 1 })
  const archived = await invoke('runtime.conversations.list', { limit: 1, scope: 'archived' })
  return active.total + archived.total
}

async function digestOf(paths: string[]) {
  const hash = createHash('sha256')
  // Path and content both go in, in the order given, so digests compare only for the same list. A
  // file that has gone makes the read fail.
  for (const path of paths) hash.update(path).update(await readFile(path))
  return hash.digest('hex')
}
