/*
 * Starts the built program as a separate process and drives it from outside: `invoke` sends
 * requests, `order` acts on the window, and `ended` gives exit code, signal and error output. Each
 * test makes its own home, so what a second start knows can only come from the folders that the
 * first one left behind. Where the desktop matters, a private session bus is started first and its
 * address is handed to the application. Effects that come some time after a call has returned are
 * polled with `vi.waitFor`.
 */
import { execFileSync } from 'node:child_process'
import { readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { sessionBus } from '@jellybrick/dbus-next'
import { expect, onTestFinished, test, vi } from 'vitest'
import { builtApplication } from './support/builtApplication.ts'
import { identity, makeHome } from './support/makeHome.ts'
import { runApplication } from './support/runApplication.ts'
import { startKeyStore } from './support/startKeyStore.ts'
import { startSessionBus } from './support/startSessionBus.ts'
import { TrayWatcher } from './support/TrayWatcher.ts'

/**
 * Shared by the tests of this module; what keeps them apart is the data folder that each gives to
 * `runApplication`.
 */
const built = builtApplication()

const soon = { interval: 50 }

test('a workspace survives its folder’s troubles, a dead page and a restart', async () => {
  const home = await makeHome()
  // The settings lie beside the workspace and not in it, so locking or renaming the workspace
  // leaves them untouched.
  const [userData, path] = [join(home, 'data'), join(home, 'Work')]
  const first = runApplication(built.program, userData)
  await first.nextPage()
  expect(await first.invoke('workspace.current', {})).toMatchObject({ path: null, manifest: null })
  const manifest = await first.invoke('workspace.create', { path, personalization: identity })
  const create = (title: string) =>
    first.invoke('memory.create', { kind: 'note', title, markdown: '' })
  await create('First')

  // Takes the right to write from the owner too. Root is not held back by these bits, so the
  // rejection below needs an ordinary user.
  execFileSync('chmod', ['-R', 'a-w', path])
  // Registered before the first expectation, so that a failure in between still leaves a folder
  // that can be deleted.
  onTestFinished(() => void execFileSync('chmod', ['-R', 'u+w', path]))
  await expect(create('Locked')).rejects.toThrow('may not change the workspace folder')
  execFileSync('chmod', ['-R', 'u+w', path])
  await create('Unlocked')

  await rename(path, `${path} away`)
  await expect(create('Away')).rejects.toThrow('workspace folder is no longer at its place')
  await rename(`${path} away`, path)
  // A rejected `create` is tried again until one succeeds, which gives the application time to
  // notice that the folder has returned.
  await vi.waitFor(() => create('Back'), soon)

  // Asked for before the kill, so that the page that replaces the dead one cannot be missed.
  const nextPage = first.nextPage()
  first.kill('--type=renderer')
  await nextPage
  // Nobody opens the workspace again here: the new page must get the same path and manifest from a
  // process that outlived the renderer.
  expect(await first.invoke('workspace.current', {})).toEqual({ path, manifest })

  // Without a tray nothing could bring a hidden window back.
  await first.order('closeWindow')
  expect(await first.order('isVisible')).toBe(true)
  // Not awaited, because the process may be gone before an answer comes; `ended` tells how it
  // went.
  first.invoke('app.quit', {})
  expect(await first.ended).toEqual({ code: 0, signal: null, errors: '' })
  await vi.waitFor(() => expect(first.processes()).toEqual([]), soon)

  // Changed only after the first process has ended, as both runs use this file. All other fields
  // are kept, so the second start has to accept the older schema number without losing the
  // workspace or the appearance.
  const settingsFile = join(userData, 'settings.json')
  const settings = JSON.parse(await readFile(settingsFile, 'utf8'))
  await writeFile(
    settingsFile,
    JSON.stringify({ ...settings, schemaVersion: 1, appearance: 'dark' }),
  )
  const second = runApplication(built.program, userData)
  await second.nextPage()
  expect(await second.invoke('workspace.current', {})).toEqual({ path, manifest })
  expect(await second.invoke('settings.get', {})).toMatchObject({ appearance: 'dark' })
  const notes = await second.invoke('memory.list', { kind: 'note' })
  // The three notes may come in any order and beside others.
  expect(notes.map(({ title }) => title)).toEqual(
    expect.arrayContaining(['First', 'Unlocked', 'Back']),
  )
})

test('the key of the conversations lies in the key store of the computer', async () => {
  const busAddress = await startSessionBus()
  const keyStore = await startKeyStore(busAddress)
  const home = await makeHome()
  // Both starts share data folder and bus, so the second meets the key and the conversations of
  // the first.
  const start = async () => {
    const application = runApplication(built.program, join(home, 'data'), busAddress)
    await application.nextPage()
    return application
  }
  const first = await start()
  await first.invoke('workspace.create', { path: join(home, 'Work'), personalization: identity })
  expect(await first.invoke('runtime.conversations.list', {})).toMatchObject({ total: 0 })
  first.quit()
  await first.ended

  // The first application has ended by now, so it is the second that has to start with a locked
  // store.
  await keyStore.lock()
  const second = await start()
  // Answered as soon as the workspace is open.
  await second.invoke('workspace.current', {})
  // The test wrote no note itself, so this one came with the workspace. It stays readable while
  // the conversations are refused.
  expect(await second.invoke('memory.list', { kind: 'note' })).toHaveLength(1)
  await expect(second.invoke('runtime.conversations.list', {})).rejects.toThrow(
    /key store is locked/,
  )
})

test('the tray keeps the closed application within reach', async () => {
  const busAddress = await startSessionBus()
  const bus = sessionBus({ busAddress })
  onTestFinished(() => bus.disconnect())
  // Watching begins before the application starts, so that a tray is there when it looks for one.
  const tray = new TrayWatcher(bus)
  await tray.start()
  const userData = join(await makeHome(), 'data')
  const application = runApplication(built.program, userData, busAddress)
  await application.nextPage()
  const menu = async () => (await tray.readMenu()).map(({ text }) => text)
  // The entry is looked up by its text for each press, since the menu changes: after a pause the
  // same place reads "Resume routines".
  const press = async (entry: string) => {
    const found = (await tray.readMenu()).find(({ text }) => text === entry)
    await tray.press(found!.id)
  }
  const isVisible = () => application.order('isVisible')
  await vi.waitFor(async () => expect(await isVisible()).toBe(true), soon)

  await vi.waitFor(() => expect(tray.items).toHaveLength(1), soon)
  expect(await menu()).toEqual(['Open Tavrin', 'Pause routines', 'separator', 'Quit Tavrin'])
  await press('Pause routines')
  await vi.waitFor(async () => expect(await menu()).toContain('Resume routines'), soon)
  expect(await application.invoke('settings.background.get', {})).toMatchObject({
    routinesPaused: true,
  })

  // The second launch uses the same data folder. Waiting for its `ended` shows that it gives way,
  // while the window that reappears is that of the first process.
  const bringBack = {
    menu: () => press('Open Tavrin'),
    icon: () => tray.activate(),
    secondLaunch: () => runApplication(built.program, userData, busAddress).ended,
  }
  // One way after the other, each beginning with a window that was just hidden.
  for (const act of Object.values(bringBack)) {
    await application.order('closeWindow')
    expect(await isVisible()).toBe(false)
    await act()
    await vi.waitFor(async () => expect(await isVisible()).toBe(true), soon)
  }

  // The panel starts anew: meanwhile the window must stay.
  await tray.stop()
  const isReachable = async () =>
    (await application.invoke('settings.background.get', {})).residentReady
  // The application must have noticed the loss before the window is closed; until then it could
  // still count on the tray and hide it.
  await vi.waitFor(async () => expect(await isReachable()).toBe(false), soon)
  await application.order('closeWindow')
  expect(await isVisible()).toBe(true)
  // Emptied by hand, so that the single item awaited below is a new registration and not the old
  // one.
  tray.items = []
  await tray.start()
  await vi.waitFor(() => expect(tray.items).toHaveLength(1), soon)
  await vi.waitFor(async () => expect(await menu()).toContain('Resume routines'), soon)

  // Quitting has to work from the tray while no window is visible.
  await application.order('closeWindow')
  await press('Quit Tavrin')
  expect(await application.ended).toEqual({ code: 0, signal: null, errors: '' })
})
