/*
 * Follows workspaces as they open and end in a started shell, with two subsystems replaced. The
 * one for metrics writes to a shared list when it begins and when it ends, and its end takes a
 * second, so the order of the list shows who waited for whom. Health comes later than metrics in
 * the opening, so a call to it shows that the opening went on.
 */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { identity, makeHome } from '../../../test/support/makeHome.ts'
import { startWorkspaceShell } from '../../../test/support/startWorkspaceShell.ts'
import { openHealth } from './openings/openHealth.ts'
import { openMetrics } from './openings/openMetrics.ts'
import type { WorkspaceOpening } from './WorkspaceOpening.ts'

vi.mock('./openings/openMetrics.ts')
vi.mock('./openings/openHealth.ts')

let home: string
let application: Awaited<ReturnType<typeof startWorkspaceShell>>
/** What became of a service in the middle of the opening, whose end takes a second. */
let steps: string[]
/**
 * How the opening of metrics goes on once its end is registered: a test may hold it back or let it
 * fail.
 */
let make: () => Promise<unknown>

beforeEach(async () => {
  steps = []
  make = async () => ({})
  vi.mocked(openHealth)
    .mockReset()
    .mockResolvedValue({} as never)
  const openSlowly = async (opening?: WorkspaceOpening) => {
    // The folders are named by one letter, so the last character tells them apart.
    const name = opening!.folder.slice(-1)
    // Registered before make runs, so that an opening that fails or hangs has something to end.
    opening!.onEnd(async () => {
      steps.push(`ending ${name}`)
      await wait(1000)
      steps.push(`${name} ended`)
    })
    steps.push(`${name} began`)
    return (await make()) as never
  }
  vi.mocked(openMetrics).mockReset().mockImplementation(openSlowly)
  home = await makeHome()
  application = await startWorkspaceShell(home)
})

const create = (name: string) =>
  application.request('workspace.create', { path: join(home, name), personalization: identity })
const began = (name: string) => vi.waitFor(() => expect(steps).toContain(`${name} began`))

test('a quit in the middle of an opening ends what was made, and nothing begins any more', async () => {
  let goOn = () => {}
  make = () =>
    new Promise<void>((resolve) => {
      goOn = resolve
    })
  const opened = expect(create('A')).rejects.toThrow(/has closed/)
  // Waits behind A for its turn, and is refused because the application quits.
  const waiting = expect(create('B')).rejects.toThrow(/Tavrin is closing/)
  await began('A')
  const ended = application.quit()
  // It may still make something, so its end waits for it.
  await wait(50)
  expect(steps).toEqual(['A began'])
  goOn()
  await ended
  expect(steps).toEqual(['A began', 'ending A', 'A ended'])
  await Promise.all([opened, waiting])
  expect(openHealth).not.toHaveBeenCalled()
  // B has added nothing, and A hasn't ended twice.
  expect(steps).toHaveLength(3)
})

test('a subsystem that fails is ended at once, and the workspace opens without it', async () => {
  make = () => Promise.reject(new Error('Damaged'))
  const { workspaceId } = await create('A')
  expect(steps).toEqual(['A began', 'ending A', 'A ended'])
  expect(await application.request('workspace.current', {})).toMatchObject({
    manifest: { workspaceId },
  })
  expect(() => application.shell.workspace.require('metrics')).toThrow(/is not ready/)
  await application.quit()
  // The end ran when the subsystem failed, so the quit must not run it again.
  expect(steps).toHaveLength(3)
})

test('another workspace opens only when the services of the one before have ended', async () => {
  const first = create('A')
  await began('A')
  await Promise.all([first, create('B')])
  expect(steps).toEqual(['A began', 'ending A', 'A ended', 'B began'])
  await application.quit()
  expect(steps.slice(4)).toEqual(['ending B', 'B ended'])
})

test('work that has the turn is told so when it asks for it again', async () => {
  const { workspace } = application.shell
  let later: Promise<string> | undefined
  const nested = workspace.inTurn(async () => {
    // Starts inside the turn but asks when that is over, so it must get a turn of its own. The
    // call below asks at once and would otherwise wait for itself.
    later = wait(20).then(() => workspace.inTurn(async () => 'had a turn'))
    await workspace.inTurn(async () => {})
  })
  await expect(nested).rejects.toThrow(/has the turn already/)
  expect(await later).toBe('had a turn')
})
