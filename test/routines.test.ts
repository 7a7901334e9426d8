/*
 * Drives the built application from outside, by requests through its page and, in the second test,
 * by its tray menu on a session bus of the test's own. The first test restarts on the same data to
 * see what was kept; the second follows one run from the paused queue to its completion. Changes
 * that take effect in the background are polled for with `waitFor`.
 */
import { join } from 'node:path'
import { sessionBus } from '@jellybrick/dbus-next'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startAgents } from './agents/startAgents.ts'
import { builtApplication } from './support/builtApplication.ts'
import { identity, makeHome } from './support/makeHome.ts'
import { runApplication } from './support/runApplication.ts'
import { startSessionBus } from './support/startSessionBus.ts'
import { TrayWatcher } from './support/TrayWatcher.ts'

const built = builtApplication()

test('the settings of routines are there at once, and are kept', async () => {
  const home = await makeHome()
  // Both starts use the same data folder, which is how the second finds what the first has saved.
  // The page must be there before anything can be invoked.
  const start = async () => {
    const application = runApplication(built.program, join(home, 'data'))
    await application.nextPage()
    return application
  }
  const first = await start()
  await first.invoke('workspace.create', { path: join(home, 'Work'), personalization: identity })
  const overview = () => first.invoke('routines.overview', {})
  await vi.waitFor(async () => expect((await overview()).preferences).toHaveLength(10))
  const schedule = { frequency: 'daily', localTime: '07:30' } as const
  await first.invoke('routines.preference.update', { routineId: 'daily-briefing', schedule })
  // The answer is in UTC, so the hour depends on the computer's time zone and only the minutes are
  // checked: 07:30 at two hours ahead of UTC is T05:30:00Z.
  expect((await overview()).nextOccurrences['daily-briefing']).toMatch(/T\d\d:30:00Z$/)
  // A routine that depends on a connector can't be enabled before the connector is, and the reason
  // reaches the caller as the error's text.
  await expect(
    first.invoke('routines.preference.update', { routineId: 'linkedin-messages', enabled: true }),
  ).rejects.toThrow('Enable LinkedIn Messages in Tools & Connectors first.')
  expect(await first.invoke('routines.queue', {})).toMatchObject({ running: [], queued: [] })
  first.quit()
  // Waiting for the end keeps the two applications from using the data folder at once, and also
  // checks that the first left no errors behind.
  expect(await first.ended).toEqual({ code: 0, signal: null, errors: '' })

  const second = await start()
  // No workspace is created or opened here: the application has to return to the last one by
  // itself, which may take a few tries.
  await vi.waitFor(async () => {
    const { preferences } = await second.invoke('routines.overview', {})
    const briefing = preferences.find(({ routineId }) => routineId === 'daily-briefing')
    expect(briefing).toMatchObject({ schedule })
  })
})

test('what is asked for during a pause from the tray runs once after it', async () => {
  const busAddress = await startSessionBus()
  const bus = sessionBus({ busAddress })
  onTestFinished(() => bus.disconnect())
  const tray = new TrayWatcher(bus)
  await tray.start()
  const home = await makeHome()
  const agents = await startAgents({})
  const application = runApplication(built.program, join(home, 'data'), busAddress, agents)
  await application.nextPage()
  const path = join(home, 'Work')
  await application.invoke('workspace.create', { path, personalization: identity })
  const press = async (entry: string) => {
    // The menu is read anew on each try, because the entry may not be there yet and its id is
    // needed for the press. A missing entry rejects with its own text, so a timeout names what was
    // sought.
    const found = await vi.waitFor(async () => {
      const menu = await tray.readMenu()
      return menu.find(({ text }) => text === entry) ?? Promise.reject(new Error(entry))
    })
    await tray.press(found.id)
  }

  await press('Pause routines')
  // The press returns before the pause is sure to hold. Asking for a run any earlier could start
  // it at once instead of queueing it.
  await vi.waitFor(async () => {
    expect(await application.invoke('routines.overview', {})).toMatchObject({
      globallyPaused: true,
    })
  })
  const runNow = () => application.invoke('routines.runNow', { routineId: 'memory-tidy-daily' })
  const { occurrenceId } = await runNow()
  // Asking again while the first run still waits gives back that same run, so the queue below
  // holds one entry and not two.
  expect(await runNow()).toMatchObject({ occurrenceId })
  expect(await application.invoke('routines.queue', {})).toMatchObject({
    running: [],
    queued: [{ occurrence: { occurrenceId }, waitingReason: 'paused' }],
  })

  // Changed while the run is waiting, to see that the schedules follow the new zone during a pause
  // and that the queued run survives it.
  await application.invoke('workspace.timezone.update', { preference: 'Asia/Tokyo' })
  await vi.waitFor(async () => {
    const { preferences } = await application.invoke('routines.overview', {})
    const zones = preferences.map(({ scheduleTimezone }) => scheduleTimezone)
    // A set with this one zone means that every preference has moved; one left behind would add a
    // second member, and an empty list would give an empty set.
    expect(new Set(zones)).toEqual(new Set(['Asia/Tokyo']))
  })

  await press('Resume routines')
  await vi.waitFor(async () => {
    const { items } = await application.invoke('routines.history', {})
    // The array has to match in length too, so a second run in the history would fail this.
    expect(items).toMatchObject([{ occurrenceId, state: 'completed', dispatch: { turn: 1 } }])
  })
})
