/*
 * Sends requests from a page through the bridge to the main process, and events the other way, and
 * checks what arrives on either side. One page and one set of handlers serve the whole run: mocks
 * for three channels, the handlers of the application for the others. Traced calls leave their
 * channel and operation in a shared list. Before each test the mocks, that list, the main window
 * and the workspace are set back, while saved settings and subscriptions in the page stay.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import type { ApplicationServices } from '../src/main/ApplicationServices.ts'
import { registerAllChannels } from '../src/main/channels/registerAllChannels.ts'
import {
  createRegisterChannel,
  type TraceChannelOperation,
  validateChannelSender,
} from '../src/main/channels/registerChannel.ts'
import { createSendToWindow } from '../src/main/channels/sendToWindow.ts'
import { ShellState } from '../src/main/ShellState.ts'
import { SettingsStore } from '../src/main/settings/SettingsStore.ts'
import { WorkspaceOpening } from '../src/main/workspace/WorkspaceOpening.ts'
import type { ChannelHandler, DesktopWindow } from '../src/platform/Desktop.ts'
import type { RequestChannel } from '../src/shared/contract/ChannelContract.ts'
import { ProductError } from '../src/shared/errors/ProductError.ts'
import { ServiceError } from '../src/shared/errors/ServiceError.ts'
import { addDashboardPanel, defaultDashboard } from '../src/shared/records/dashboardLayout.ts'
import { currentPrivacyVersion, currentTermsVersion } from '../src/shared/records/legal.ts'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import type { WorkspaceManifest } from '../src/shared/records/workspaceManifest.ts'
import { TimezoneResolver } from '../src/shared/TimezoneResolver.ts'
import { startBridge } from './support/startBridge.ts'

let bridge: Awaited<ReturnType<typeof startBridge>>
let folder: string
let window: DesktopWindow
const shell = new ShellState()
const sendToWindow = createSendToWindow(shell)
const setTheme = vi.fn()
const writeText = vi.fn(async () => {})
const requestQuit = vi.fn()

/** The calls that reached the main process, by channel and operation. */
let traced: [channel: string, operationId: string][] = []
/** Answers in place of services that the application does not have yet. */
const answers = {
  'routines.occurrence': vi.fn(),
  'setup.acknowledge': vi.fn(),
  'conversation.context.register-clipboard-images': vi.fn(),
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tavrin-channels-'))
  bridge = await startBridge()
  // Notes the call before its work runs, so a call whose handler fails is in the list too, while
  // one refused earlier is not.
  const trace: TraceChannelOperation = (channel, work, carrier) => {
    traced.push([channel, (carrier as { operationId: string }).operationId])
    return work()
  }
  // The mocks are registered the same way as real handlers, so their requests and answers are
  // checked and traced as well.
  const register = createRegisterChannel({ channels: bridge.channels, shell, trace })
  for (const [channel, answer] of Object.entries(answers)) {
    register(channel as RequestChannel, answer)
  }
  // Passes on what registerAllChannels registers, except for the channels in answers. Those have
  // their mock already and must not get a second handler.
  const others = {
    handle(channel: string, handler: ChannelHandler) {
      if (!(channel in answers)) bridge.channels.handle(channel, handler)
    },
  }
  const folders = { documents: '/documents', home: '/home' }
  // Only the parts that these tests touch are filled in. The cast hides the rest from the type
  // check, so a test of another channel may need more here.
  registerAllChannels({
    desktop: {
      channels: others,
      application: { version: '1.2.3', isPackaged: false, folders },
      clipboard: { writeText },
      theme: { setSource: setTheme },
    },
    shell,
    settings: new SettingsStore(join(folder, 'settings.json')),
    maker: {},
    conversations: {},
    runtime: {},
    trace,
    requestQuit,
  } as unknown as ApplicationServices)
  window = await bridge.open()
})

afterAll(async () => {
  await bridge?.stop()
  await rm(folder, { recursive: true, force: true })
})

// Tests put other windows or null in mainWindow and set answers on the mocks, which would
// otherwise last into the next test.
beforeEach(() => {
  vi.resetAllMocks()
  traced = []
  shell.mainWindow = window
  Object.assign(shell.workspace, { isOpen: false, opening: null })
})

/**
 * Puts an opened workspace into the shell without touching the disk. Each call counts the
 * generation up and makes a new opening, even for the same id, so calling it twice stands for
 * opening the workspace again.
 */
const openWorkspace = (id = 'w1') => {
  shell.workspace.generation++
  const timezones = new TimezoneResolver('Europe/Zurich', { timezone: () => 'UTC' }, () => {})
  const application = {} as ApplicationServices
  const opening = new WorkspaceOpening({ folder: `/${id}`, created: false, application })
  // Memory is the only service given here. The tests for parts that are not ready rely on the
  // others being absent.
  opening.services.memory = { manifest: { workspaceId: id } as WorkspaceManifest, timezones }
  Object.assign(shell.workspace, { isOpen: true, opening })
}
const run = (code: string) => bridge.run(window, code)
/**
 * Channel and payload are written into the script as JSON, so the call starts in the page and
 * takes the whole way over the bridge.
 */
const invoke = (channel: string, payload: object = {}) =>
  run(`tav.invoke(${JSON.stringify(channel)}, ${JSON.stringify(payload)})`)
/**
 * Gives the message of a failed call. Both handlers belong to the same then, so the error of
 * expect.fail is not caught by the second one, and a call that is answered fails the test.
 */
const failureOf = (call: Promise<unknown>) =>
  call.then(
    (value) => expect.fail(`answered ${JSON.stringify(value)}`),
    (error: Error) => error.message,
  )

describe('a request', () => {
  test('carries nothing that its records do not allow, either way', async () => {
    // Every plain object inherits "constructor", so a careless lookup of the name in a table of
    // requests would find something. The last two name real channels, but their payloads are
    // refused.
    const refused = [
      invoke('runtime.event'),
      invoke('constructor'),
      invoke('routines.occurrence'),
      invoke('external.open', { target: 'https://example.com' }),
    ]
    expect(await Promise.all(refused.map(failureOf))).toEqual([
      'There is no request "runtime.event".',
      'There is no request "constructor".',
      expect.stringContaining('occurrenceId'),
      expect.stringContaining('target'),
    ])
    // None of the four got as far as the traced work.
    expect(traced).toEqual([])

    openWorkspace()
    // The answer lacks its workspaceId, so the page gets a failure instead of half a record. The
    // request did reach the handler, but without the field "other", which its record does not
    // know.
    const occurrence = answers['routines.occurrence'].mockReturnValue({ occurrenceId: 'made up' })
    const call = invoke('routines.occurrence', { occurrenceId: 'a', other: 1 })
    expect(await failureOf(call)).toContain('workspaceId')
    expect(occurrence.mock.calls[0]![0]).toEqual({ occurrenceId: 'a' })
  })

  // An error reaches the page as one string, so a code and a time to wait travel inside it as
  // JSON, while other errors keep their plain text. The first case also shows that the placeholder
  // {changed} stays unfilled and the path is dropped.
  test.each([
    {
      name: 'a product failure without its detail',
      failure: new ProductError('conflict', 'It {changed}.', { path: '/secret' }),
      message: '{"code":"conflict","message":"It {changed}."}',
    },
    {
      name: 'a failure of the online service',
      failure: new ServiceError('throttled', 30),
      message: '{"code":"throttled","retryAfter":30}',
    },
    {
      name: 'one without a time to wait for',
      failure: new ServiceError('not-found'),
      message: '{"code":"not-found"}',
    },
    {
      name: 'a full disk in words of its own',
      failure: Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' }),
      message: JSON.stringify({ message: 'The disk is full. Free some space, then try again.' }),
    },
    { name: 'any other as it is', failure: new Error('Broken'), message: 'Broken' },
  ])('tells the page of $name', async ({ failure, message }) => {
    answers['setup.acknowledge'].mockRejectedValue(failure)
    expect(await failureOf(invoke('setup.acknowledge', { token: 't' }))).toBe(message)
  })

  // The second window loads the same bridge but is not shell.mainWindow, which is enough to refuse
  // it.
  test('comes only from the page of the main window', async () => {
    const other = await bridge.open()
    const call = bridge.run(other, 'tav.invoke("settings.get", {})')
    expect(await failureOf(call)).toBe('Invalid IPC sender')
    other.destroy()
    expect(traced).toEqual([])

    // Calls the check directly to vary the frame alone. The window is the right one each time, so
    // a refusal comes from a frame that isn't the main one or from its address.
    const check = (url: string, isMainFrame: boolean) => () =>
      validateChannelSender(shell, { window, frame: { url, isMainFrame } })
    expect(check('file:///a', true)).not.toThrow()
    expect(check('file:///a', false)).toThrow('IPC is restricted to the main frame')
    expect(check('https://example.com', true)).toThrow('IPC sender URL is not trusted')
  })

  const notReady = 'This part of the workspace is not ready. Open the workspace again to use it.'
  // The last two columns are the messages without a workspace and with one that lacks the service.
  // Where the last is undefined, the call has to succeed as soon as a workspace is open, as
  // dashboard.get does.
  test.each([
    ['dashboard.get', {}, 'Open a workspace first', undefined],
    ['obligations.today', {}, 'Open a workspace first', notReady],
    ['routines.overview', {}, 'Open a workspace first', 'Local routines are not ready'],
    ['email.triage.get', {}, 'Open a workspace first', 'Email triage is not ready.'],
  ])('%s needs an open workspace and its service', async (channel, payload, closed, open) => {
    const expected = (message: string) => JSON.stringify({ code: 'runtime-unavailable', message })
    expect(await failureOf(invoke(channel, payload))).toBe(expected(closed))
    openWorkspace()
    if (open) expect(await failureOf(invoke(channel, payload))).toBe(expected(open))
    else await invoke(channel, payload)
  })
})

test('reads of routines at the same moment share one, as long as nothing differs', async () => {
  openWorkspace()
  // Holds the reads open until the test ends them. A read that was already answered could not be
  // shared with the next one.
  const waiting: (() => void)[] = []
  answers['routines.occurrence'].mockImplementation(
    () => new Promise((resolve) => waiting.push(() => resolve(null))),
  )
  const read = (occurrenceId: string) => invoke('routines.occurrence', { occurrenceId })
  const reads = [read('a'), read('a'), read('b')]
  // Three reads, but two calls: both for "a" share one, "b" has its own. Waiting here makes sure
  // that these calls have arrived before the workspace is opened again.
  await vi.waitFor(() => expect(waiting).toHaveLength(2))
  openWorkspace()
  // The first read of "a" is still running, but belongs to the earlier opening, so this one makes
  // a third call.
  reads.push(read('a'))
  await vi.waitFor(() => expect(waiting).toHaveLength(3))
  for (const end of waiting) end()
  expect(await Promise.all(reads)).toEqual([null, null, null, null])
  // Four reads were answered by three calls.
  expect(traced).toHaveLength(3)
})

test('detailed logging times the calls of the page', async () => {
  const log = vi.fn()
  // Registered on the bridge itself, past the trace, so the records of the log don't show up in
  // traced.
  bridge.channels.handle('diagnostics.record', (_, call) =>
    log((call as { records: unknown[] }).records[0]),
  )
  const announce = (debugUntil: string | null) =>
    sendToWindow('diagnostics.changed', { debugUntil })

  // Logging is on until the given time, here a minute ahead, and null ends it.
  announce(new Date(Date.now() + 60_000).toISOString())
  // Fails for want of a workspace and is logged all the same: a completed call is one that has
  // ended, well or not.
  await failureOf(invoke('obligations.today'))
  await vi.waitFor(() => expect(log).toHaveBeenCalledOnce())
  // The same operationId in the trace and in the record is what ties the two sides of a call
  // together.
  const [[, operationId]] = traced as [[string, string]]
  expect(log.mock.calls[0]![0]).toMatchObject({
    event: 'ipc.completed',
    origin: 'renderer',
    context: { operationId },
    fields: { durationMs: expect.any(Number) },
  })
  announce(null)
  await failureOf(invoke('obligations.today'))
  await invoke('settings.get')
  // Still the one record from before: neither the failed nor the answered call after the end of
  // logging has added to it.
  expect(log).toHaveBeenCalledOnce()
})

describe('events', () => {
  // The page lives on from test to test, so the list it collects events in has to be emptied.
  beforeEach(() => run('window.got = []'))

  test('reach subscribers when they are valid, until the subscription ends', async () => {
    // Subscribing gives back the function that ends the subscription. It is kept in the page as
    // window.end, and typeof leaves the test a plain string as the result.
    await run('typeof (window.end = tav.onLegalOpen((document) => got.push(document)))')
    sendToWindow('legal.open', { document: 'terms' })
    // The cast gets an unknown document past the type check. It is dropped before the subscriber,
    // and the valid event after it still arrives.
    sendToWindow('legal.open', { document: 'gossip' } as never)
    sendToWindow('legal.open', { document: 'privacy' })
    expect(await run('got')).toEqual(['terms', 'privacy'])
    await run('end()')
    sendToWindow('legal.open', { document: 'terms' })
    expect(await run('got.length')).toBe(2)
  })

  test('tell of the foreground at once and then of each change', async () => {
    await run('typeof tav.onWindowForegroundChanged((value) => got.push(value))')
    // The second true changes nothing and is not passed on, so four events become three calls.
    for (const foreground of [false, true, true, false]) {
      sendToWindow('app.windowForeground.changed', { foreground })
    }
    expect(await run('got')).toEqual([false, true, false])
  })

  test('ask for the latest view that nobody has shown yet', async () => {
    const about = { applicationName: 'Tavrin', applicationVersion: '1', copyright: '' }
    const ask = (view: 'about' | 'release-notes') =>
      sendToWindow('app.information.open', { view, isPackaged: false, about })
    // Both are sent before the page has a subscriber. Only the later one is kept, so "about" is
    // lost.
    ask('about')
    ask('release-notes')
    const subscribe = (name: string) =>
      run(`typeof tav.onApplicationInformationOpen(({ view }) => got.push(['${name}', view]))`)
    await subscribe('first')
    await subscribe('second')
    // The first subscriber has taken the kept view, so the second gets nothing for it. Views sent
    // from then on go to both.
    expect(await run('got')).toEqual([['first', 'release-notes']])
    ask('about')
    expect(await run('got.slice(1)')).toEqual([
      ['first', 'about'],
      ['second', 'about'],
    ])
  })

  test('go nowhere once the window is gone', async () => {
    const other = await bridge.open()
    shell.mainWindow = other
    // The result tells whether there was a window to send to. A destroyed window counts as none,
    // even while the shell still holds it.
    expect(sendToWindow('setup.open', {})).toBe(true)
    other.destroy()
    expect(sendToWindow('setup.open', {})).toBe(false)
    shell.mainWindow = null
    expect(sendToWindow('setup.open', {})).toBe(false)
  })
})

test('a pasted image comes from the clipboard, and what has no file is left out', async () => {
  const register = (...types: string[]) =>
    run(
      `tav.registerConversationFiles(${JSON.stringify(types)}
        .map((type) => new File(['x'], 'name', { type })))`,
    )
  // Without an image the clipboard isn't asked at all, as the single call counted at the end
  // confirms.
  expect(await register('application/pdf')).toEqual([])
  const image = { id: 'i', kind: 'file', label: 'Image', detail: 'Clipboard' }
  const fromClipboard = answers['conversation.context.register-clipboard-images']
  fromClipboard.mockReturnValue([image])
  // Two of the three types are images, upper case included, so the clipboard is asked once for at
  // most 2. The result is what it hands over, here a single image, whatever the number of files.
  expect(await register('image/png', 'application/pdf', 'IMAGE/JPEG')).toEqual([image])
  expect(fromClipboard.mock.calls.map(([request]) => request)).toEqual([{ maximumItems: 2 }])
})

test('the application answers for itself', async () => {
  expect(await invoke('app.info')).toMatchObject({ version: '1.2.3', isPackaged: false })
  await invoke('conversation.copyResponse', { text: 'Copied' })
  expect(writeText).toHaveBeenCalledWith('Copied')
  expect(await invoke('app.quit')).toEqual({ accepted: true })
  expect(requestQuit).toHaveBeenCalledOnce()

  const versions = { termsVersion: currentTermsVersion, privacyVersion: currentPrivacyVersion }
  // An acceptance of other terms than the current ones fails and leaves nothing behind. The null
  // checked next also needs that no earlier test has accepted, since the settings are not set
  // back.
  await failureOf(invoke('legal.accept', { ...versions, termsVersion: '2020-01-01.1' }))
  expect(await invoke('settings.get')).toMatchObject({ legalAcceptance: null })
  const accepted = await invoke('legal.accept', versions)
  expect(accepted).toMatchObject(versions)
  expect(await invoke('settings.get')).toMatchObject({ legalAcceptance: accepted })
})

describe('settings', () => {
  // Differs from the default in its model alone, so finding it again proves that the change was
  // saved.
  const profile = { ...defaultRunProfile('openai'), modelId: 'large' }

  test('of the AI hold for new work, and in a workspace only there', async () => {
    // Choosing the provider also moves the default profiles for conversations and background work
    // to it.
    await invoke('settings.update', { selectedRuntimeProviderId: 'openai', appearance: 'dark' })
    expect(setTheme).toHaveBeenCalledWith('dark')
    expect(await invoke('settings.get')).toMatchObject({
      appearance: 'dark',
      selectedRuntimeProviderId: 'openai',
      conversationDefaultProfile: defaultRunProfile('openai'),
      backgroundDefaultProfile: defaultRunProfile('openai'),
    })
    // A change is taken whole or not at all. Without a workspace the profile is refused, and the
    // appearance sent along with it stays dark.
    const change = { conversationDefaultProfile: profile, appearance: 'light' }
    expect(await failureOf(invoke('settings.update', change))).toContain('Open a workspace before')
    expect(await invoke('settings.get')).toMatchObject({ appearance: 'dark' })

    openWorkspace()
    await invoke('settings.update', change)
    expect(await invoke('settings.get')).toMatchObject({ conversationDefaultProfile: profile })
  })

  test('keep the dashboard of each workspace', async () => {
    openWorkspace()
    const changed = {
      ...defaultDashboard(),
      panels: [],
      layouts: { wide: [], compact: [], stacked: [] },
    }
    await invoke('dashboard.save', { dashboard: changed })
    expect(await invoke('dashboard.get')).toEqual(changed)
    // The second workspace gets the default, not the emptied dashboard that was saved for the
    // first.
    openWorkspace('w2')
    expect(await invoke('dashboard.get')).toEqual(defaultDashboard())
    expect(await invoke('dashboard.context.get')).toMatchObject({ weekEnd: expect.any(String) })
  })

  test('leave out what is switched off, but nothing for settings that can’t be read', async () => {
    openWorkspace('w3')
    // Two ways of not being on: messages can't tell because their settings are damaged, posts
    // clearly say no. Both panels are saved, and only the one for posts is missing when the
    // dashboard is read.
    const messages = { isEnabled: () => Promise.reject(new Error('damaged')) }
    const posts = { isEnabled: async () => false }
    Object.assign(shell.workspace.opening!.services, { linkedIn: { messages, posts } })
    const expected = addDashboardPanel(defaultDashboard(), 'linkedin-messages')
    const dashboard = addDashboardPanel(expected, 'linkedin-content-pulse')
    await invoke('dashboard.save', { dashboard })
    expect(await invoke('dashboard.get')).toMatchObject({ panels: expected.panels })
  })
})
