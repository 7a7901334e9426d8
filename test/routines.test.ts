import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { buildApplication } from './support/buildApplication.ts'
import { runApplication } from './support/runApplication.ts'
import { identity, makeHome } from './support/startWorkspaceShell.ts'

let built: Awaited<ReturnType<typeof buildApplication>>
beforeAll(async () => {
  built = await buildApplication()
})
afterAll(() => built?.remove())

test('the settings of routines are there at once, and are kept', async () => {
  const home = await makeHome()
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
  expect((await overview()).nextOccurrences['daily-briefing']).toMatch(/T\d\d:30:00Z$/)
  await expect(
    first.invoke('routines.preference.update', { routineId: 'linkedin-messages', enabled: true }),
  ).rejects.toThrow('Enable LinkedIn Messages in Tools & Connectors first.')
  await expect(
    first.invoke('routines.runNow', { routineId: 'daily-briefing', targetIds: [] }),
  ).rejects.toThrow('Daily Briefing is not available yet.')
  expect(await first.invoke('routines.queue', {})).toMatchObject({ running: [], queued: [] })
  first.quit()
  expect(await first.ended).toEqual({ code: 0, signal: null, errors: '' })

  const second = await start()
  await vi.waitFor(async () => {
    const { preferences } = await second.invoke('routines.overview', {})
    const briefing = preferences.find(({ routineId }) => routineId === 'daily-briefing')
    expect(briefing).toMatchObject({ schedule })
  })
})
