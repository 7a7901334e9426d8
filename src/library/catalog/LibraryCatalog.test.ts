/*
 * Exercises the library catalog on real files, through the parts that openLibraryParts puts
 * together. The first test lets the queue finish, searches, rebuilds the search index and searches
 * again, then damages the database and adds a document anew. The second keeps the queue paused, so
 * that statuses change only through its own calls.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openLibraryParts } from '../../../test/support/openLibraryParts.ts'

test('documents are found by the words that begin in them, their names and their folders', async () => {
  const { add, find, catalog, queue, root, openAgain } = await openLibraryParts()
  const texts = {
    'Contracts/What now?.txt': 'Research & budget of the "Harbor" \n会議資料の件',
    'Contracts/Or not.txt': 'Nothing NEAR it',
    '議事録.txt': 'Protocol',
  }
  const items = await add(texts)
  await expect.poll(() => queue.isRunning()).toBe(false)
  const [what, or, protocol] = Object.keys(texts)
  // Results are expected in the order of their paths. "OR" counts as a word like the others: no
  // document has all three, so nothing is found. A blank search lists everything, but a lone "&"
  // finds nothing.
  const searches: [string, (string | undefined)[]][] = [
    ['research & budget', [what]],
    ['"harb', [what]],
    ['資料', [what]],
    ['会議資料の', [what]],
    ['contr', [or, what]],
    ['research OR nothing', []],
    ['議', [what, protocol]],
    ['&', []],
    [' ', [or, what, protocol]],
  ]
  const check = () => {
    for (const [text, found] of searches) expect([text, find(text)]).toEqual([text, found])
  }
  check()
  await catalog.rebuildDerivedSearch()
  expect(catalog.hasForeignSearch()).toBe(false)
  check()

  // Nothing is read again, even when the catalog is damaged, be it only in its middle.
  const known = await catalog.read(items[0]!.itemId, 0, 10)
  catalog.close()
  const file = join(root, '.tav/library/catalog.sqlite')
  // Bytes from 8192 on are overwritten; the SQLite header before them stays intact.
  await writeFile(file, (await readFile(file)).fill(7, 2 * 4096))
  const next = openAgain()
  // With the queue paused, "ready" can only come from the text kept for this revision, not from
  // reading the document again.
  next.queue.pause()
  const [same] = await next.add({ [what!]: texts[what as keyof typeof texts] })
  const { item, segments } = await next.catalog.read(same!.itemId, 0, 10)
  expect({ item, segments }).toMatchObject({
    item: { itemId: known.item.itemId, extractionStatus: 'ready' },
    segments: known.segments,
  })
})

test('of an item, only what somebody knows is changed', async () => {
  const { add, catalog, queue } = await openLibraryParts()
  queue.pause()
  const [item] = await add({ 'a.txt': 'One' })
  const { itemId, revision } = item!
  // The path differs from "a.txt" in case only, and still has to hit the item.
  catalog.markMissing('A.TXT', new Date().toISOString())
  const changed = catalog.setStatuses(itemId, revision, { analysisStatus: 'ready' })
  expect(changed).toMatchObject({ analysisStatus: 'ready', extractionStatus: 'queued' })
  expect(changed?.missingAt).not.toBeNull()
  expect(catalog.setStatuses(itemId, 'f'.repeat(64), { analysisStatus: 'failed' })).toBeNull()
  // Has to come before the removal, which would free the path.
  expect(() => catalog.upsert({ ...item!, itemId: 'other', relativePath: 'A.txt' })).toThrow(
    'UNIQUE',
  )
  catalog.remove(itemId)
  expect([catalog.get(itemId), catalog.getByPath('a.txt')]).toEqual([null, null])
})
