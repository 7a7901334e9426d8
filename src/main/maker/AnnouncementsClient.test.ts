import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { refusal, StandInMaker } from '../../../test/support/StandInMaker.ts'
import type { Announcement } from '../../shared/records/announcements.ts'
import { AccountServiceClient } from './AccountServiceClient.ts'
import { AnnouncementCacheStore } from './AnnouncementCacheStore.ts'
import { type AnnouncementSession, AnnouncementsClient } from './AnnouncementsClient.ts'

const [news, update] = [
  '0b9e6b0c-58f0-4c7b-8a39-3b1f9a4f2a01',
  '0b9e6b0c-58f0-4c7b-8a39-3b1f9a4f2a02',
] as const
/**
 * The default period, May 2030, contains the faked time, so an announcement is listed unless a
 * test overrides its dates.
 */
const makeAnnouncement = (id: string, fields: Partial<Announcement> = {}): Announcement => ({
  id,
  title: 'News',
  body: '',
  importance: 'normal',
  startsAt: '2030-05-01T00:00:00Z',
  expiresAt: '2030-06-01T00:00:00Z',
  action: null,
  read: false,
  dismissed: false,
  ...fields,
})

let folder: string
let service: StandInMaker
let session: AnnouncementSession | null
let client: AnnouncementsClient

beforeEach(async () => {
  // Only Date is faked: the client decides by Date.now() what is due and current, while the
  // network and the file system need real timers.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2030-05-01T08:00:00Z') })
  folder = await mkdtemp(join(tmpdir(), 'announcements-'))
  service = await StandInMaker.start()
  service.announcements = [makeAnnouncement(news), makeAnnouncement(update)]
  session = {
    accountId: 'account-1',
    token: 'secret',
    installationId: '6f1f7a52-5a0f-4a52-9d54-0f6d1b1d7c11',
    appVersion: '1.2.0',
  }
  client = openClient()
})

afterEach(async () => {
  vi.useRealTimers()
  await service.close()
  await rm(folder, { recursive: true, force: true })
})

const openClient = () =>
  new AnnouncementsClient({
    client: new AccountServiceClient(service.address),
    store: new AnnouncementCacheStore(folder),
    // Reads the variable at each call, so a test can change the session under an open client.
    session: async () => session,
  })

const pass = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000)
const requests = () => service.takeRequests().map(({ path, body }) => body.action ?? path)

test('asks every quarter of an hour, sooner after a failure, at once when forced', async () => {
  expect(await client.current()).toMatchObject({ availability: 'checking', items: [] })
  expect(requests()).toEqual([])
  expect(await client.refresh()).toMatchObject({ availability: 'available' })
  // After 899 of the 900 seconds the second refresh is still answered from the cache.
  pass(899)
  await client.refresh()
  expect(requests()).toHaveLength(1)

  service.answer = () => refusal(503, 'service-unavailable')
  // The 900th second makes a request due. It fails, but the feed in the cache stays, hence two
  // items while offline.
  pass(1)
  expect(await client.refresh()).toMatchObject({ availability: 'offline', items: [{}, {}] })
  pass(59)
  await client.refresh()
  expect(requests()).toHaveLength(1)
  // A failure sets the next attempt 60 seconds later: nothing is sent after 59, one request after
  // 60, and the forced one does not wait.
  pass(1)
  await client.refresh()
  await client.refresh(true)
  expect(requests()).toHaveLength(2)
})

test('lists only what is current', async () => {
  service.announcements = [
    makeAnnouncement(news, { startsAt: '2030-05-01T09:00:00Z' }),
    makeAnnouncement(update, { expiresAt: '2030-05-01T09:00:00Z' }),
  ]
  expect((await client.refresh()).items).toMatchObject([{ id: update }])
  // At exactly 09:00 one starts and the other expires: the start belongs to the period, the end
  // does not.
  pass(3600)
  expect((await client.current()).items).toMatchObject([{ id: news }])
})

test('tells the service what was read, however long that takes', async () => {
  await client.refresh()
  await client.acknowledge(news, 'dismiss')
  await client.acknowledge(update, 'read')
  // Reading does not take back a dismissal, so this stays a 'dismiss'. It replaces the earlier
  // entry and moves behind the one for the update.
  const state = await client.acknowledge(news, 'read')
  expect(state).toMatchObject({
    items: [{ read: true, dismissed: true }, { read: true }],
    pendingCount: 2,
  })

  requests()
  client = openClient()
  // A feed loaded from the file counts as offline until the service has answered this client.
  expect(await client.current()).toEqual({ ...state, availability: 'offline' })
  service.answer = (request) =>
    request.body.action === 'read' ? refusal(404, 'not-found') : refusal(429, 'throttled')
  // The 404 settles the 'read', since the service no longer knows that announcement. The 429 ends
  // the exchange before the query, and the 'dismiss' stays pending.
  expect(await client.refresh()).toMatchObject({ availability: 'offline', pendingCount: 1 })
  service.answer = (request) => service.accept(request)
  // Forced, because the failure has put off the next attempt by a minute.
  expect(await client.refresh(true)).toMatchObject({ availability: 'available', pendingCount: 0 })
  expect(requests()).toEqual(['read', 'dismiss', 'dismiss', 'announcements/query'])

  const unknown = client.acknowledge('0b9e6b0c-58f0-4c7b-8a39-3b1f9a4f2a03', 'read')
  await expect(unknown).rejects.toMatchObject({ code: 'not-found' })
})

test('an acknowledgement that cannot be kept has not happened', async () => {
  const before = await client.refresh()
  // A file in place of the folder makes the save fail. The client takes over the changed cache
  // only after saving, so its state remains as before.
  await rm(folder, { recursive: true })
  await writeFile(folder, 'in the way')
  const call = client.acknowledge(news, 'read')
  await expect(call).rejects.toMatchObject({ code: 'service-unavailable' })
  expect(await client.current()).toEqual(before)
})

test('an updated application asks for its own announcements', async () => {
  await client.refresh()
  await client.acknowledge(news, 'read')
  session = { ...session!, appVersion: '1.3.0' }
  // A new version discards the feed but keeps the acknowledgements that still have to be
  // delivered.
  expect(await client.current()).toMatchObject({ items: [], pendingCount: 1 })
  service.takeRequests()
  await client.refresh()
  session = { ...session, appVersion: '1.4.0' }
  await client.refresh()
  const versions = service.takeRequests().map(({ body }) => body.appVersion)
  // The first refresh sends the acknowledgement and the query, the second only a query, due at
  // once because the version changed again.
  expect(versions).toEqual(['1.3.0', '1.3.0', '1.4.0'])
})

test('each account has its own announcements', async () => {
  const first = session
  await client.refresh()
  session = null
  expect(await client.refresh(true)).toMatchObject({ availability: 'signed-out', items: [] })
  await expect(client.acknowledge(news, 'read')).rejects.toMatchObject({ code: 'not-found' })
  expect(requests()).toHaveLength(1)

  session = first
  // The account changes while the request is under way. The feed is saved for the account that
  // asked, and the new one starts with an empty cache.
  service.answer = (request) => {
    session = { ...first!, accountId: 'account-2' }
    return service.accept(request)
  }
  expect(await client.refresh(true)).toMatchObject({ availability: 'checking', items: [] })
  session = first
  expect(await client.current()).toMatchObject({ availability: 'offline', items: [{}, {}] })
})

test('a link to anywhere else makes the answer worthless', async () => {
  const action = { label: 'View details', url: 'https://elsewhere.example/' } as const
  service.announcements = [makeAnnouncement(news, { action })]
  // There is no earlier feed to fall back on, so the state is unavailable and not offline.
  expect(await client.refresh()).toMatchObject({ availability: 'unavailable', items: [] })
})
