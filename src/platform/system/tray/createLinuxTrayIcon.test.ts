/*
 * Runs the Linux tray code on a message bus started for the test, where a `TrayWatcher` plays the
 * desktop's side. The helper connects that panel without starting it, so each test decides when it
 * appears. The tests cover an icon's life from creation to removal, the notices about panels that
 * come and go, and the cases that give no tray.
 */
import { sessionBus } from '@jellybrick/dbus-next'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startSessionBus } from '../../../../test/support/startSessionBus.ts'
import { startSilentBus } from '../../../../test/support/startSilentBus.ts'
import { TrayWatcher } from '../../../../test/support/TrayWatcher.ts'
import { createLinuxTrayIcon } from './createLinuxTrayIcon.ts'
import { watchLinuxTray } from './watchLinuxTray.ts'

const options = { icon: 'resources/icons/tavrin.png', tooltip: 'Tavrin', open: vi.fn() }

async function startPanel() {
  const busAddress = await startSessionBus()
  // The code under test is handed no address, so it has to find this bus through the environment.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', busAddress)
  onTestFinished(() => void vi.unstubAllEnvs())
  const bus = sessionBus({ busAddress })
  onTestFinished(() => bus.disconnect())
  return new TrayWatcher(bus)
}

test('the panel shows the icon and its menu, and presses reach the application', async () => {
  const panel = await startPanel()
  await panel.start()
  const tray = await createLinuxTrayIcon(options)
  const [pause, lost] = [vi.fn(), vi.fn()]
  tray!.onLost(lost)
  tray!.setMenu([
    { kind: 'action', text: 'Open Tavrin', action: options.open },
    { kind: 'separator' },
    { kind: 'action', text: 'Pause_all', action: pause },
  ])

  expect(await panel.readItem('Title')).toBe('Tavrin')
  const [[width, height, pixels]] = (await panel.readItem('IconPixmap')) as [
    [number, number, Buffer],
  ]
  expect([width, height]).toEqual([256, 256])
  // The dark ground left of the mark: opaque, then red, green, blue.
  expect([...pixels.subarray(4 * (128 * 256 + 40)).subarray(0, 4)]).toEqual([255, 0x11, 0x15, 0x10])
  const menu = await panel.readMenu()
  expect(menu.map(({ text }) => text)).toEqual(['Open Tavrin', 'separator', 'Pause__all'])

  // The separator takes a place of its own, so this third entry has id 3.
  await panel.press(menu[2]!.id)
  expect(pause).toHaveBeenCalledOnce()
  await panel.activate()
  expect(options.open).toHaveBeenCalledOnce()

  await panel.stop()
  // The loss arrives as a signal in its own time, hence the polling.
  await expect.poll(() => lost).toHaveBeenCalledOnce()
  tray!.remove()
  await expect.poll(() => panel.readItem('Title').catch(() => 'gone')).toBe('gone')
})

test('a panel that comes late is noticed, and again when it returns', async () => {
  const panel = await startPanel()
  const appeared = vi.fn()
  onTestFinished(watchLinuxTray(appeared))
  // This first call needs no panel: the watch calls its listener once as soon as it has
  // subscribed.
  await expect.poll(() => appeared).toHaveBeenCalledOnce()
  for (const times of [2, 3]) {
    await panel.start()
    // Each start adds one call and a stop adds none, since the name then has no new owner.
    await expect.poll(() => appeared).toHaveBeenCalledTimes(times)
    await panel.stop()
  }
})

test('there is no tray without a panel, an icon or a bus', async () => {
  const panel = await startPanel()
  expect(await createLinuxTrayIcon(options)).toBeNull()
  // Now the watcher is there but says that no panel shows its icons.
  panel.IsStatusNotifierHostRegistered = false
  await panel.start()
  expect(await createLinuxTrayIcon(options)).toBeNull()
  // Set back, so that the icon alone is to blame next: package.json can be read but is no PNG.
  panel.IsStatusNotifierHostRegistered = true
  expect(await createLinuxTrayIcon({ ...options, icon: 'package.json' })).toBeNull()
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere')
  expect(await createLinuxTrayIcon(options)).toBeNull()

  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', await startSilentBus())
  expect(await createLinuxTrayIcon(options)).toBeNull()
})
