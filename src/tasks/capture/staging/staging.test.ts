/*
 * Tests the saving of source records from the serializer up to whole inventories, against an
 * in-memory stage store. Stores opened within one test share the map and the write counter, which
 * are reset before each test. A second store can therefore read what the first one wrote, and a
 * test can damage the saved text or count the writes directly.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { makeMailMessage, makeMailThread } from '../../../../test/support/mailThreads.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import { CaptureSourceRecords } from './CaptureSourceRecords.ts'
import { CooperativeSerializer } from './CooperativeSerializer.ts'
import { SourceRecordSnapshotStore } from './SourceRecordSnapshotStore.ts'
import { StagedJsonRecords } from './StagedJsonRecords.ts'
import type { CalendarCaptureProgress, MailCaptureProgress } from './sourceInventory.ts'

const key = sha256Hex('key')
const [from, through] = ['2030-04-01T00:00:00.000Z', '2030-05-01T00:00:00.000Z']
const access = {
  providerId: 'anthropic',
  accountId: 'gmail-1',
  identityRevision: null,
  connectorId: 'gmail' as const,
  resource: 'mail' as const,
}

let saved: Map<string, string>
let writes: number
beforeEach(() => {
  saved = new Map()
  writes = 0
})

function openStore() {
  return new SourceRecordSnapshotStore({
    stages: {
      read: async (name) => saved.get(name) ?? null,
      async write(name, value) {
        writes++
        saved.set(name, value)
      },
      remove: async (name) => saved.delete(name),
    },
    signal: new AbortController().signal,
    assertCurrent() {},
  })
}

/** Threads with mails of 2 kB. */
function makeInventory(threads: number): MailCaptureProgress {
  const listed = Array.from({ length: threads }, (_, index) =>
    makeMailThread(`thread-${index}`, [
      makeMailMessage(`${index}-1`, { text: `${index} `.repeat(500) }),
      makeMailMessage(`${index}-2`, { sentAt: '2030-05-01T09:00:00Z', incoming: false }),
    ]),
  )
  return {
    access,
    from,
    through,
    threads: listed,
    cursor: 'next',
    scanComplete: false,
    readMessageIds: listed.flatMap(({ messages }) => messages.map(({ messageId }) => messageId)),
    complete: false,
    observedAt: through,
    pending: [{ providerThreadId: 'other', messageIds: [] }],
  }
}

test('an inventory comes back as it was saved, also a long mail, and never as another kind', async () => {
  const inventory = makeInventory(40)
  // These are 60,000 characters but 120,000 bytes in UTF-8, so a size counted in characters
  // differs from one counted in bytes.
  inventory.threads[3]!.messages[0]!.text = 'é'.repeat(60_000)
  await new CaptureSourceRecords(openStore()).save(key, inventory)
  // A fresh store over the same map proves that the inventory comes from what was saved, not from
  // an object still in memory.
  const records = new CaptureSourceRecords(openStore())
  expect(await records.read(key, 'mail')).toEqual(inventory)
  await expect(records.read(key, 'calendar')).rejects.toThrow('could not be verified')
  expect(await records.read(sha256Hex('other'), 'mail')).toBeUndefined()

  const calendar: CalendarCaptureProgress = {
    access: { ...access, connectorId: 'google-calendar', resource: 'calendar' },
    from,
    through,
    nextDate: '2030-04-01',
    complete: false,
    observedAt: null,
    events: [],
    progress: {
      sourceIdentityKey: 'a',
      events: [],
      cursor: null,
      offset: 0,
      complete: false,
      cancelled: [{ providerEventId: 'event', calendarId: 'own', start: null }],
    },
  }
  await records.save(key, calendar)
  expect(await records.read(key, 'calendar')).toEqual(calendar)
})

test('a growing inventory writes what is new, and leaves nothing of the old behind', async () => {
  // Twenty saves, of 16 up to 320 threads. If each left a full copy behind, 3,360 threads would be
  // stored, 10.5 times the final 320, which the limit of 4 times below would catch.
  for (let threads = 16; threads <= 320; threads += 16)
    await new CaptureSourceRecords(openStore()).save(key, makeInventory(threads))
  const bytes = [...saved.values()].reduce((sum, text) => sum + text.length, 0)
  expect(bytes).toBeLessThan(4 * JSON.stringify(makeInventory(320).threads).length)
  const before = writes
  // Saving an equal inventory again must not write at all, not even a header.
  await new CaptureSourceRecords(openStore()).save(key, makeInventory(320))
  expect(writes).toBe(before)
})

test('whoever reads while it is replaced learns of it, and so does who reads damage', async () => {
  const store = openStore()
  const records = Array.from({ length: 70 }, (_, index) => ({
    id: sha256Hex(String(index)),
    value: `${index}`,
  }))
  const reference = await store.replace({ key, metadata: 'numbers', records })
  // Pages hold 32 records, so 70 make pages of 32, 32 and 6.
  expect(reference).toMatchObject({ pages: 3, records: 70 })
  const reading = store.records(reference)
  // Reading has to be under way before the snapshot is replaced, otherwise the test would not
  // cover a change between two pages.
  await reading.next()
  await store.replace({ key, metadata: 'numbers', records: records.slice(1) })
  const readAll = async () => {
    for await (const _ of reading);
  }
  await expect(readAll()).rejects.toThrow('The source record snapshot has changed.')

  const { reference: latest } = (await store.read(key))!
  // Without the first record, the value 40 is at index 39 of the list. The damage must show on
  // page 1 alone, while page 0 still reads in full. The 69 records fill pages 0 to 2, so page 3
  // doesn't exist.
  for (const [name, text] of saved) saved.set(name, text.replace('"40"', '"41"'))
  expect(await store.page(latest, 0)).toHaveLength(32)
  await expect(store.page(latest, 1)).rejects.toThrow('Saved source records could not be verified.')
  await expect(store.page(latest, 3)).rejects.toThrow('outside its snapshot')
})

test('whether thousands of records still count is asked a few times, and a refusal is heard', async () => {
  // The faked clock stands still during the loop, so the count of calls doesn't depend on how fast
  // the machine is.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const assertCurrent = vi.fn()
  const serializer = new CooperativeSerializer(assertCurrent)
  for (let record = 0; record < 1000; record++) await serializer.hash({ record })
  expect(assertCurrent).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(1000)
  // The refusal stays in force for later calls, but the second expectation also needs the
  // serializer to pass on a refusal without any more time going by.
  assertCurrent.mockRejectedValue(new Error('Superseded'))
  await expect(serializer.hash({})).rejects.toThrow('Superseded')
  await expect(serializer.stringify({})).rejects.toThrow('Superseded')
})

test('values of any size are kept, and what is no JSON is refused', async () => {
  const serializer = new CooperativeSerializer(() => {})
  const records = new StagedJsonRecords(openStore(), serializer)
  // The emoji text has 80,000 UTF-16 units and 160,000 bytes. The second value becomes exactly
  // 65,536 characters of JSON once its two quotes are added.
  const values = [{ b: 1, a: [undefined, '🙂'.repeat(40_000)] }, 'x'.repeat(65_534), null, []]
  await records.write(key, values)
  expect(await records.read(key)).toEqual(JSON.parse(JSON.stringify(values)))
  // Keys are sorted at each depth and undefined properties dropped, so objects that differ only in
  // these get the same hash.
  expect(await serializer.hash({ b: 1, a: { d: 2, c: undefined } })).toBe(
    sha256Hex('{"a":{"d":2},"b":1}'),
  )
  const cyclic: Record<string, unknown> = {}
  cyclic.own = cyclic
  // Apart from the cycle, JSON.stringify would accept these and quietly change them: the date to a
  // string, the getter to its result, the function to null. The serializer has to refuse them
  // itself.
  for (const odd of [
    cyclic,
    { at: new Date() },
    {
      get now() {
        return 1
      },
    },
    [() => 1],
  ])
    await expect(serializer.stringify(odd)).rejects.toThrow('Evidence is not bounded JSON data.')
})
