import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { StandInMaker } from '../../../test/support/StandInMaker.ts'
import type { ChannelHandler, ChannelSender, DesktopWindow } from '../../platform/Desktop.ts'
import type {
  RequestChannel,
  RequestOf,
  ResponseOf,
} from '../../shared/contract/ChannelContract.ts'
import { makerHosts } from '../../shared/makerHosts.ts'
import type { Announcement } from '../../shared/records/announcements.ts'
import { MakerService } from '../maker/MakerService.ts'
import { readMakerSettings } from '../maker/readMakerSettings.ts'
import { ShellState } from '../ShellState.ts'
import { registerAnnouncementChannels } from './announcementChannels.ts'
import { registerFeedbackChannels } from './feedbackChannels.ts'
import { createRegisterChannel } from './registerChannel.ts'
import { registerReportingChannels } from './reportingChannels.ts'

/**
 * Only the id is filled in; the diagnostics test expects exactly this 7 to reach `exportBytes`.
 */
const window = { id: 7 } as DesktopWindow
const sender: ChannelSender = { window, frame: { url: 'file:///index.html', isMainFrame: true } }
const news = '0b9e6b0c-58f0-4c7b-8a39-3b1f9a4f2a01'
/**
 * Built from the program's own list of hosts, so the link stays on a listed host when that list
 * changes.
 */
const link = `https://${makerHosts[0]}/news`

let folder: string
let standIn: StandInMaker
let maker: MakerService
let chosen: string[] | null
const send = vi.fn(() => true)
const openLink = vi.fn(async () => {})
const exportBytes = vi.fn(async () => Buffer.from('zip'))
const handlers = new Map<string, ChannelHandler>()

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'maker-channels-'))
  standIn = await StandInMaker.start()
  const settings = { address: standIn.address, accountId: 'account-1', token: 'secret' }
  await writeFile(join(folder, 'service.json'), JSON.stringify(settings))
  await openService()
})

afterEach(async () => {
  // The mocks outlive a test, so their recorded calls are cleared; otherwise checks such as
  // `toHaveBeenCalledOnce` would count the calls of earlier tests.
  vi.clearAllMocks()
  // Whatever the last call has started in the background ends before its files go.
  await maker.runServiceTick()
  await standIn.close()
  await rm(folder, { recursive: true })
})

/**
 * Apart from `beforeEach` because one test changes the settings file and opens the service again.
 * Registering anew replaces the handlers in the map, so `ask` then reaches the new service.
 */
async function openService() {
  maker = new MakerService({
    folder,
    settings: await readMakerSettings(folder),
    application: { version: '1.2.0', isPackaged: false },
    send,
  })
  const shell = new ShellState()
  shell.mainWindow = window
  const register = createRegisterChannel({
    channels: { handle: (channel, handler) => handlers.set(channel, handler) },
    shell,
    // Runs the work without recording anything.
    trace: (_channel, work) => work(),
  })
  registerAnnouncementChannels(register, { maker, opener: { openLink } })
  registerFeedbackChannels(register, {
    maker,
    dialogs: { open: async () => chosen },
    diagnosticExports: { exportBytes },
  })
  registerReportingChannels(register, { maker })
}

const ask = async <C extends RequestChannel>(channel: C, request: RequestOf<C>) =>
  (await handlers.get(channel)!(sender, request)) as ResponseOf<C>

/**
 * Valid from 2020 to 2100, so it is current unless a test overrides a field.
 */
const makeAnnouncement = (fields: Partial<Announcement> = {}): Announcement => ({
  id: news,
  title: 'News',
  body: '',
  importance: 'normal',
  startsAt: '2020-01-01T00:00:00Z',
  expiresAt: '2100-01-01T00:00:00Z',
  action: { label: 'View details', url: link },
  read: false,
  dismissed: false,
  ...fields,
})

test('the window gets announcements at once and hears of new ones', async () => {
  standIn.announcements = [makeAnnouncement()]
  // The first answer does not wait for the service: it says `checking`, and the news is fetched in
  // the background. The message to the window then tells it to ask again.
  expect(await ask('announcements.get', {})).toMatchObject({ availability: 'checking' })
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith('announcements.changed', {}))
  expect(await ask('announcements.get', {})).toMatchObject({ items: [{ id: news }] })
  await maker.runServiceTick()
  // The tick found the same announcements, so no second message was sent.
  expect(send).toHaveBeenCalledOnce()

  const read = await ask('announcements.acknowledge', { id: news, action: 'read' })
  // The window sees the item as read at once, while the acknowledgement still counts as pending.
  // The request to the service follows in the background, hence the wait below.
  expect(read).toMatchObject({ items: [{ read: true }], pendingCount: 1 })
  await vi.waitFor(() => expect(standIn.takeRequests('announcements/acknowledge')).toHaveLength(1))
})

test('only the link of a current announcement opens', async () => {
  standIn.announcements = [makeAnnouncement()]
  await ask('announcements.refresh', {})
  expect(await ask('announcements.action', { id: news })).toEqual({ opened: true })
  expect(openLink.mock.calls).toEqual([[link]])

  // Two ways to lose the link under the same id: the announcement has no action any more, or it
  // expired in 2021. Each needs a refresh, so that the service's new version replaces the one
  // held.
  for (const fields of [{ action: null }, { expiresAt: '2021-01-01T00:00:00Z' }]) {
    standIn.announcements = [makeAnnouncement(fields)]
    await ask('announcements.refresh', {})
    await expect(ask('announcements.action', { id: news })).rejects.toThrow('{"code":"not-found"}')
  }
  // Still the one call from the valid announcement; the two refused ones opened nothing.
  expect(openLink).toHaveBeenCalledOnce()
})

test('attaches the chosen files, all or none', async () => {
  const file = async (name: string, bytes = 1) => {
    await writeFile(join(folder, name), Buffer.alloc(bytes, name))
    return join(folder, name)
  }
  const small = await file('1.png')
  await mkdir(join(folder, 'folder.txt'))
  // One case for each reason to refuse: too large, a type that is not accepted, a folder with an
  // accepted extension, and a path that does not exist. The good file is in each choice, to show
  // that it is not kept alone.
  for (const refused of [
    await file('large.pdf', 6_000_000),
    await file('archive.zip'),
    join(folder, 'folder.txt'),
    join(folder, 'missing.txt'),
  ]) {
    chosen = [small, refused]
    const call = ask('feedback.attachments.choose', {})
    await expect(call).rejects.toThrow('{"code":"invalid-request"}')
  }
  // The file is acceptable by itself, as the last step shows; six at once are refused.
  chosen = Array(6).fill(small)
  await expect(ask('feedback.attachments.choose', {})).rejects.toThrow('invalid-request')
  chosen = null
  // The list is still empty after all the refusals, which proves the "none" of the test's name.
  expect(await ask('feedback.attachments.choose', {})).toMatchObject({ attachments: [] })
  chosen = [small]
  expect(await ask('feedback.attachments.choose', {})).toMatchObject({
    attachments: [{ name: '1.png', mediaType: 'image/png', bytes: 1 }],
  })
})

test('attaches the diagnostics that the asking window has prepared', async () => {
  const attached = await ask('feedback.attach', { previewId: 'preview' })
  // The three bytes are those of the text `zip` that the mock returns.
  expect(attached).toMatchObject({ hasDiagnostic: true, diagnosticBytes: 3 })
  expect(exportBytes.mock.calls).toEqual([[7, 'preview']])
  expect(await ask('feedback.attach', { previewId: null })).toMatchObject({ hasDiagnostic: false })
})

// The file is gone, its JSON breaks off, or the address uses plain `http`. All three have to end
// in the same state, without a single request.
test.each([
  { name: 'missing', settings: null },
  { name: 'damaged', settings: '{"address":' },
  {
    name: 'unsafe',
    settings: '{"address":"http://service.example","accountId":"a","token":"secret"}',
  },
])('with $name settings nothing is sent', async ({ settings }) => {
  const path = join(folder, 'service.json')
  await (settings === null ? rm(path) : writeFile(path, settings))
  // Settings are read when the service is opened, so the changed file takes effect only now.
  await openService()
  // Reporting is still accepted, so the window notices nothing; submitting feedback, where the
  // user waits for a result, has to fail.
  expect(await ask('reporting.interaction', {})).toEqual({ accepted: true })
  await ask('feedback.draft', { category: 'problem', description: 'Anybody there?' })
  await expect(ask('feedback.submit', {})).rejects.toThrow('{"code":"service-unavailable"}')
  expect(await ask('announcements.refresh', {})).toMatchObject({ availability: 'signed-out' })
  // Gives any work left over a chance to go out before the requests are checked.
  await maker.resumeServiceWork()
  expect(standIn.requests).toEqual([])
})

test('what the window reports reaches the service with the next tick', async () => {
  await ask('reporting.interaction', {})
  await ask('reporting.interaction', {})
  await ask('reporting.milestone', { name: 'setup.started', feature: 'setup' })
  await maker.runServiceTick()
  const [request] = standIn.takeRequests('events')
  // The arrays have to be equally long, so the two interactions arrive as one event. `development`
  // comes from `isPackaged: false`.
  expect(request?.body.events).toMatchObject([
    { name: 'interaction', build: 'development', appVersion: '1.2.0' },
    { name: 'setup.started', feature: 'setup' },
  ])
})
