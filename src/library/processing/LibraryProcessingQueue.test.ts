/*
 * Runs the queue with an analysis function that each test supplies, which can wait, throw, or
 * change the files and the catalog halfway through. Adding files starts the work in the
 * background, so the tests poll until the queue is idle or a count is reached before they look at
 * statuses, notes and texts. What they check is how a document ends up when its analysis is held
 * up, overtaken by a change, or fails.
 */
import { rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openLibraryParts } from '../../../test/support/openLibraryParts.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'

/**
 * An answer without proposals, so that nothing is promoted and the document becomes ready.
 */
const nothingFound = { summary: '', topics: [], entities: [], relationships: [], proposals: [] }

test('two documents are analysed at a time, and none begins in a pause', async () => {
  // Holds the function that ends each analysis under way, so its length tells how many wait.
  const waiting: (() => void)[] = []
  const { add, queue, catalog } = await openLibraryParts(async () => {
    await new Promise<void>((resolve) => waiting.push(resolve))
    return nothingFound
  })
  const items = await add({ 'a.txt': 'A', 'b.txt': 'B', 'c.txt': 'C' })
  const ready = () =>
    items.filter(({ itemId }) => catalog.get(itemId)!.analysisStatus === 'ready').length
  // The third document stays pending, as both places are taken.
  await expect.poll(() => waiting.length).toBe(2)
  queue.pause()
  // Emptying the list lets a later length count just the analyses begun since.
  for (const end of waiting.splice(0)) end()
  await expect.poll(() => queue.isRunning()).toBe(false)
  // A pause lets the two running ones finish but doesn't hand their places to the third.
  expect([ready(), waiting.length]).toEqual([2, 0])
  queue.resume()
  await expect.poll(() => waiting.length).toBe(1)
  waiting[0]!()
  await expect.poll(ready).toBe(3)
})

test('a document that changes meanwhile is read again, and what it said before counts for nothing', async () => {
  const read: string[] = []
  const { add, root, catalog, queue } = await openLibraryParts(async ({ itemId }, { segments }) => {
    read.push(segments[0]!.text)
    // Only the first analysis changes the document; otherwise it would be read again without end.
    if (read.length === 1) {
      await writeFile(join(root, 'Library/a.txt'), 'New')
      const [contentHash, extractionStatus] = [sha256Hex('New'), 'queued' as const]
      const item = { ...catalog.get(itemId)!, contentHash, revision: contentHash, extractionStatus }
      // Nobody tells the queue of the change. It finds out by comparing revisions, drops the first
      // answer and enqueues the document again.
      catalog.upsert({ ...item, relativePath: 'a.txt' })
    }
    return { ...nothingFound, summary: segments[0]!.text }
  })
  const [item] = await add({ 'a.txt': 'Old' })
  await expect.poll(() => queue.isRunning()).toBe(false)
  expect(read).toEqual(['Old', 'New'])
  expect((await catalog.read(item!.itemId, 0, 1)).segments).toMatchObject([{ text: 'New' }])
})

test('a document that is renamed while it is read is no failure, and a retry reads it anew', async () => {
  const read: string[] = []
  const { add, root, catalog, queue } = await openLibraryParts(async ({ itemId }, { segments }) => {
    // The segment id shows whether the text was extracted anew or taken from the catalog.
    read.push(segments[0]!.segmentId)
    if (read.length > 1) return nothingFound
    // The file moves first and the catalog follows, then the analysis fails. As the old path is
    // gone, the queue starts over with the new one instead of recording a failure.
    await rename(join(root, 'Library/a.txt'), join(root, 'Library/b.txt'))
    catalog.upsert({ ...catalog.get(itemId)!, relativePath: 'b.txt' })
    throw new ProductError('validation-failed', 'No such file.')
  })
  const [{ itemId } = { itemId: '' }] = await add({ 'a.txt': 'A' })
  await expect.poll(() => queue.isRunning()).toBe(false)
  expect(catalog.get(itemId)).toMatchObject({ relativePath: 'b.txt', analysisStatus: 'ready' })
  await queue.retry(itemId)
  await expect.poll(() => queue.isRunning()).toBe(false)
  // Three analyses but two ids: the one after the rename used the text already saved, while the
  // retry extracted it again.
  expect([read.length, new Set(read).size]).toEqual([3, 2])
})

test('a document that is taken back meanwhile gets no note, and is analysed when it comes again', async () => {
  let isTakenBack = false
  const { add, catalog, memory, queue, noteOf } = await openLibraryParts(async ({ itemId }) => {
    if (!isTakenBack) {
      // The note is there before the analysis has ended, so it can be moved to the trash while the
      // document is in work.
      const { id, revision } = await noteOf(itemId)
      await memory.trash(id, revision)
      catalog.markMissing('a.txt', new Date().toISOString())
      isTakenBack = true
    }
    return { ...nothingFound, summary: 'A lease.' }
  })
  const bringIn = async () => {
    const [item] = await add({ 'a.txt': 'A' })
    await expect.poll(() => queue.isRunning()).toBe(false)
    return noteOf(item!.itemId)
  }
  // Had the queue written its findings after all, the note would exist again and this would not
  // reject.
  await expect(bringIn()).rejects.toMatchObject({ code: 'not-found' })
  expect((await bringIn()).markdown).toContain('A lease.')
})

test('an analysis that fails leaves the text, and one that the network stops is no failure', async () => {
  // The text of a document picks the error that its analysis throws.
  const failures: Record<string, Error> = {
    Bad: new ProductError('validation-failed', 'No answer.'),
    Late: new ProductError('runtime-unavailable', 'No network.'),
  }
  const { add, catalog, queue, noteOf } = await openLibraryParts(async (_, { segments }) => {
    throw failures[segments[0]!.text]!
  })
  const items = []
  // One at a time, because the third must come after the network failure of the second. Its text
  // would lead to "failed" if the AI were asked, so the waiting status proves that it wasn't.
  for (const text of ['Bad', 'Late', 'Bad']) {
    items.push(...(await add({ [`${items.length}.txt`]: text })))
    await expect.poll(() => queue.isRunning()).toBe(false)
  }
  const states = items.map(({ itemId }) => {
    const { extractionStatus, analysisStatus } = catalog.get(itemId)!
    const [exception] = catalog.processingExceptions(itemId)
    return [extractionStatus, analysisStatus, exception?.kind]
  })
  expect(states).toEqual([
    ['ready', 'failed', 'extraction-failed'],
    ['ready', 'awaiting-capability', 'provider-unavailable'],
    // Nobody asks an AI that can't be reached.
    ['ready', 'awaiting-capability', 'provider-unavailable'],
  ])
  // The failed analysis still leaves a note that tells of the extracted text.
  expect((await noteOf(items[0]!.itemId)).markdown).toContain('1 located segment')
})
