/*
 * Checks how the program ends: by itself when its settings cannot be read, and on request at
 * awkward moments. The second test runs four scenarios at once, each with its own home, and each
 * returns the application whose processes must have vanished at the end. A scenario first waits
 * for a sign that the awkward moment has come, then calls `quit` and compares `ended` with the
 * `orderly` result. One of them expects a kill instead.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, readdir, readFile, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { SettingsStore } from '../src/main/settings/SettingsStore.ts'
import { builtApplication } from './support/builtApplication.ts'
import { identity, makeHome } from './support/makeHome.ts'
import { runApplication } from './support/runApplication.ts'
import { startSilentBus } from './support/startSilentBus.ts'

const built = builtApplication()

test('damaged settings end the start with advice, and stay as they are', async () => {
  const userData = await makeHome()
  const file = join(userData, 'settings.json')
  // Cut off in the middle of a string, so it is no valid JSON. The same text is compared at the
  // end, which shows that the start did not replace it with defaults.
  await writeFile(file, '{ "schemaVersion": 4, "appearance": "da')
  // No page is awaited, as the process has to end without one.
  const { code, errors } = await runApplication(built.program, userData).ended
  expect(code).toBe(1)
  expect(errors).toBe(
    `Tavrin could not start: ${file} is damaged. Repair this file, or move it away to start without it.\n`,
  )
  expect(await readFile(file, 'utf8')).toBe('{ "schemaVersion": 4, "appearance": "da')
})

const orderly = { code: 0, signal: null, errors: '' }

// Side by side, for the longest waits 15 seconds for a workspace that never opens.
test('a quit leaves nothing behind, whatever is under way', async () => {
  const start = async () => {
    const home = await makeHome()
    return { home, application: runApplication(built.program, join(home, 'data')) }
  }
  const quitWhileStarting = async () => {
    const { home, application } = await start()
    // The new `diagnostics` entry shows that the start is under way. Until the data folder exists
    // `readdir` rejects, which counts as one more failed try, and trying each millisecond lets the
    // quit come early.
    const started = async () => expect(await readdir(join(home, 'data'))).toContain('diagnostics')
    await vi.waitFor(started, { interval: 1 })
    application.quit()
    expect(await application.ended).toEqual(orderly)
    expect((await readdir(join(home, 'data'))).filter((name) => /tmp/.test(name))).toEqual([])
    return application
  }

  const quitDuringBackup = async () => {
    const { home, application } = await start()
    const [path, backups] = [join(home, 'Work'), join(home, 'Backups')]
    await mkdir(backups)
    await application.nextPage()
    await application.invoke('workspace.create', { path, personalization: identity })
    await writeFile(join(path, 'Library/Film.mov'), '')
    // Stretches the empty film to 1 GiB without writing its content, which is quick to make but
    // gives the backup enough to do for the quit to fall into it.
    await truncate(join(path, 'Library/Film.mov'), 2 ** 30)
    const request = { operationId: 'backup', destination: join(backups, 'Today') }
    // A quit may break this request off. Without the empty `catch` its rejection would go
    // unhandled and fail the test run.
    application.invoke('backup.create', request).catch(() => {})
    // The first entry in the folder shows that the backup has begun; after the quit that entry
    // must be gone again.
    await vi.waitFor(async () => expect(await readdir(backups)).toHaveLength(1))
    application.quit()
    expect(await application.ended).toEqual(orderly)
    expect(await readdir(backups)).toEqual([])
    return application
  }

  const quitWhenNothingAnswers = async () => {
    const home = await makeHome()
    const [path, userData] = [join(home, 'Lost'), join(home, 'data')]
    await mkdir(join(path, '.tav'), { recursive: true })
    await mkdir(join(path, 'vault'))
    // Opening a pipe waits until somebody writes to it, as a lost network drive does.
    execFileSync('mkfifo', [join(path, '.tav/manifest.json')])
    // Stored before the start, so that the application tries to open this workspace by itself and
    // gets stuck on the pipe.
    await new SettingsStore(join(userData, 'settings.json')).setActiveWorkspace(path, true)
    const application = runApplication(built.program, userData)
    await application.nextPage()
    application.quit()
    // A process that a signal has ended has no exit code, hence `null` beside `SIGKILL`.
    expect(await application.ended).toEqual({ ...orderly, code: null, signal: 'SIGKILL' })
    return application
  }

  const quitBesideHangingDesktop = async () => {
    const userData = join(await makeHome(), 'data')
    const bus = await startSilentBus()
    const early = runApplication(built.program, userData, bus)
    const browser = () => early.processes('--remote-debugging-pipe')
    // The quit must come when the browser is already running but before any page has been awaited.
    await vi.waitFor(() => expect(browser()).not.toEqual([]))
    early.quit()
    expect(await early.ended).toEqual(orderly)
    // The next start uses the same data folder, so the first browser has to be gone before it.
    await vi.waitFor(() => expect(browser()).toEqual([]))
    // The browser waits for such a desktop, but the user gets a window.
    const application = runApplication(built.program, userData, bus)
    await application.nextPage()
    application.quit()
    expect(await application.ended).toEqual(orderly)
    return application
  }

  // Run together, the scenarios take as long as the slowest and not as long as their sum.
  const ended = await Promise.all([
    quitWhileStarting(),
    quitDuringBackup(),
    quitWhenNothingAnswers(),
    quitBesideHangingDesktop(),
  ])
  // Called without a filter, `processes` has to come back empty, so leftover helpers count as well
  // as the main process.
  for (const { processes } of ended) {
    await vi.waitFor(() => expect(processes()).toEqual([]))
  }
})
