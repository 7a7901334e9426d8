import { once } from 'node:events'
import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeRecord } from '../../../test/support/diagnostics.ts'
import { makeStandInDesktop } from '../../../test/support/makeStandInDesktop.ts'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { runBundled } from '../../../test/support/runBundled.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { DiagnosticPreview } from '../../shared/records/diagnostics.ts'
import { FinalExitWatchdog } from '../start/FinalExitWatchdog.ts'
import { exportFileName } from './registerDiagnosticsChannels.ts'
import { startDiagnostics } from './startDiagnostics.ts'

/**
 * What the window is told when a failure isn't a `ProductError`. The sentence below comes from
 * one, and so reaches the window unchanged.
 */
const unavailable = 'Diagnostics are temporarily unavailable.'
const expired = 'This diagnostic preview expired. Prepare a new preview.'

test('the crash of the main process is in its log', async () => {
  const folder = await makeTestFolder()
  // The crash needs a process of its own, as an uncaught exception here would end the test run.
  // Exit code 1 without a signal shows that recording the failure didn't keep the process alive.
  const main = await runBundled('test/programs/crashingMain.ts', [folder], { stdio: 'ignore' })
  expect(await once(main, 'exit')).toEqual([1, null])

  const { diagnostics } = await start(folder)
  const { records } = await diagnostics.logger.read()
  // The failure is in the log although the process died at once, because the exception monitor
  // writes out what is waiting before it returns. The last entry belongs to the start just made in
  // this process.
  expect(records.map(({ event, error }) => [event, error?.kind])).toEqual([
    ['app.started', undefined],
    ['worker.ready', undefined],
    ['app.failed', 'RangeError'],
    ['app.unclean-exit', undefined],
    ['app.started', undefined],
  ])
})

test('the first attempt to quit waits until everything is written', async () => {
  const folder = await makeTestFolder()
  const { application, user } = await start(folder)
  // It would end the process of this test.
  const arm = vi.spyOn(FinalExitWatchdog.prototype, 'arm').mockResolvedValue()
  // On a busy computer, writing may take longer than a quit has patience.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => {
    arm.mockRestore()
    vi.useRealTimers()
  })
  const refuse = vi.fn()
  application.emit('willQuit', { refuse })
  await expect.poll(() => user.quits).toBe(1)
  // This second attempt must pass: `closing` is already set, so the handler returns without
  // refusing, and the count below stays at one.
  application.emit('willQuit', { refuse })
  expect(refuse).toHaveBeenCalledTimes(1)
  expect(arm).toHaveBeenCalledOnce()

  const { diagnostics } = await start(folder)
  const { records } = await diagnostics.logger.read()
  // The stop was recorded before the log closed. Unlike after the crash above, no
  // `app.unclean-exit` stands between the two starts.
  expect(records.map(({ event }) => event)).toEqual(['app.started', 'app.stopping', 'app.started'])
})

test('the window looks through an export and saves it', async () => {
  const { ask, user, openWindow, folder } = await start()
  const window = openWindow()
  const { id } = (await ask(window, 'diagnostics.prepare', { hours: 1 })) as DiagnosticPreview
  expect(await ask(window, 'diagnostics.page', { id, offset: 0 })).toMatchObject({
    records: [{ event: 'app.started' }],
  })
  // No path has been chosen yet, which counts as a dismissed dialog. The export stays available
  // for the next attempt.
  expect(await ask(window, 'diagnostics.save', { id })).toEqual({ saved: false })
  // The folder `new` doesn't exist, so saving has to create it.
  user.chosenPath = join(folder, 'new', 'export.zip')
  expect(await ask(window, 'diagnostics.save', { id })).toEqual({ saved: true })
  // ZIP archives begin with these two letters. The mode is checked only where the platform keeps
  // such permissions; there, nobody but the owner may read the file.
  expect((await readFile(user.chosenPath)).subarray(0, 2).toString()).toBe('PK')
  if (process.platform !== 'win32') expect((await stat(user.chosenPath)).mode & 0o777).toBe(0o600)

  // Moving within the page keeps the export, and the call after it would throw if it didn't.
  // Loading the main frame anew cancels it, since the page that prepared it is gone.
  window.emit('navigating', {
    url: 'file:///index.html#/today',
    isMainFrame: true,
    isSamePage: true,
  })
  await ask(window, 'diagnostics.page', { id, offset: 0 })
  window.emit('navigating', { url: 'file:///index.html', isMainFrame: true, isSamePage: false })
  await expect(ask(window, 'diagnostics.save', { id })).rejects.toThrow(expired)
  // Three saves but two dialogs: the last one failed before the user was asked for a place.
  expect(user.dialogs).toHaveLength(2)
  // The seconds are cut off, not rounded: 09:05:59 becomes 0905.
  expect(exportFileName(new Date('2027-02-03T09:05:59Z'))).toBe(
    'Tavrin-diagnostics-20270203-0905.zip',
  )
})

test('a window’s records come in whole calls, a hundred a second at most', async () => {
  const { ask, openWindow, diagnostics } = await start()
  // This second lasts until the end of the test.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const window = openWindow()
  const send = (count: number, changes = {}) =>
    ask(window, 'diagnostics.record', {
      records: Array.from({ length: count }, () => makeRecord(changes)),
    })
  // Refused as a whole, and these 20 must not count towards the limit. If they did, the second
  // would reach 100 after four more calls, and both calls of 15 would be dropped instead of one.
  await expect(send(20, { fields: { path: '/home/ada' } })).rejects.toThrow(unavailable)
  // Four calls of 20 and one of 15 make 95. The next 15 would make 110, over the limit of 100, so
  // the entire call is dropped, though five of its records would have fitted.
  for (const count of [20, 20, 20, 20, 15, 15]) await send(count)
  const { records, dropped } = await diagnostics.logger.read()
  expect(records.filter(({ origin }) => origin === 'renderer')).toHaveLength(95)
  expect(dropped).toBe(15)
})

test('windows learn when detailed logging begins and ends', async () => {
  const { ask, openWindow } = await start()
  const window = openWindow()
  const status = await ask(window, 'diagnostics.debug', { enabled: true })
  const { debugUntil } = status as { debugUntil: string }
  expect(Date.parse(debugUntil)).toBeGreaterThan(Date.now())
  // A page loaded later has missed the change and must be told the state again, which makes the
  // second of the two equal messages below.
  window.emit('loaded')
  await ask(window, 'diagnostics.debug', { enabled: false })
  const told = window.sent.filter(([channel]) => channel === 'diagnostics.changed')
  expect(told.slice(0, 2)).toEqual(Array(2).fill(['diagnostics.changed', { debugUntil }]))
  expect(told.at(-1)).toEqual(['diagnostics.changed', { debugUntil: null }])
})

test('calls of the window are timed and recorded as operations', async () => {
  const { diagnostics } = await start()
  const { trace, logger } = diagnostics
  const operationId = '7d444840-9dc0-41d1-b245-5ffdce74fad2'
  const failure = new ProductError('not-found', 'This workspace no longer exists.')
  const fail = () => Promise.reject(failure)
  // The caller gets the very same error object back; tracing records a failure but doesn't wrap
  // it.
  await expect(trace('workspace.open', fail, { operationId })).rejects.toBe(failure)
  expect(await trace('settings.get', async () => 'answer', undefined)).toBe('answer')
  await trace('runtime.setup.signOut', async () => {}, undefined)

  const { records } = await logger.read()
  const durationMs = expect.any(Number)
  expect(
    records.slice(1).map(({ event, operation, fields }) => [event, operation, fields]),
  ).toEqual([
    ['workspace.open', 'workspace.open', { outcome: 'started' }],
    ['ipc.failed', 'workspace.open', { durationMs }],
    ['runtime.authentication', 'runtime.setup.signOut', { outcome: 'started' }],
    ['runtime.authentication', 'runtime.setup.signOut', { outcome: 'completed', durationMs }],
  ])
  expect(records[2]).toMatchObject({ context: { operationId }, error: { code: 'not-found' } })
})

async function start(folder?: string) {
  folder ??= await makeTestFolder()
  const standIn = makeStandInDesktop(folder)
  const diagnostics = startDiagnostics(standIn.desktop, () => {})
  await diagnostics.started
  onTestFinished(() => diagnostics.logger.close())
  const openWindow = () => {
    const window = standIn.openWindow()
    // Has to be done here for each window, or loading and navigating would have no effect on
    // messages and exports.
    diagnostics.watchWindow(window)
    return window
  }
  return { ...standIn, openWindow, diagnostics, folder }
}
