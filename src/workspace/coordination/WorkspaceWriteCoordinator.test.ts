/*
 * Lets two coordinators compete for one workspace through a shared folder of claims, much as two
 * processes would. One test covers nested work, the other the ways in which a wait ends while the
 * turn is held elsewhere.
 */
import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { WorkspaceWriteCoordinator, type WriteTurnOptions } from './WorkspaceWriteCoordinator.ts'

/** Nobody waits so long here. */
const long = 120_000

let home: string
let work: string
let writes: WorkspaceWriteCoordinator

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'turns-'))
  work = join(home, 'Work')
  await mkdir(work)
  writes = new WorkspaceWriteCoordinator(long, join(home, 'turns'))
})
afterEach(() => rm(home, { recursive: true }))

/** Takes the turn and keeps it until told. */
async function holdTurn() {
  let letGo = () => {}
  const released = new Promise<void>((resolve) => {
    letGo = resolve
  })
  // Waits until the work has begun, so the turn is surely taken when this function returns.
  let ended: Promise<void> = Promise.resolve()
  await new Promise<void>((resolve) => {
    ended = writes.run(work, async () => {
      resolve()
      await released
    })
  })
  // Awaiting the returned promise also waits until the turn has been given back.
  return () => {
    letGo()
    return ended
  }
}

test('work in a turn may ask for it again, but not for that of another workspace', async () => {
  // The held turn is known to the chain of calls and not to one coordinator, so this one runs the
  // inner work at once instead of waiting for itself.
  const other = new WorkspaceWriteCoordinator(long, join(home, 'turns'))
  let late: Promise<boolean> = Promise.resolve(true)
  const result = await writes.run(work, async () => {
    expect(writes.isHeld(work)).toBe(true)
    await expect(writes.run(home, async () => {})).rejects.toMatchObject({ code: 'conflict' })
    // The timer inherits the turn of the work that started it, but fires after that turn was
    // marked inactive.
    late = new Promise((resolve) => setTimeout(() => resolve(writes.isHeld(work)), 50))
    return other.run(work, async () => 'inner')
  })
  expect(result).toBe('inner')
  expect(await late).toBe(false)
})

test.each<{ name: string; own: number; options: () => WriteTurnOptions; code: string }>([
  { name: 'its own limit', own: 400, options: () => ({ waitMs: long }), code: 'conflict' },
  {
    name: 'the caller’s shorter one',
    own: long,
    options: () => ({ waitMs: 50 }),
    code: 'conflict',
  },
  { name: 'none at all', own: long, options: () => ({ waitMs: -1 }), code: 'conflict' },
  {
    name: 'a cancellation',
    own: long,
    // Made inside the test, because a signal created with the table would start its 50 ms too
    // early.
    options: () => ({ signal: AbortSignal.timeout(50) }),
    code: 'cancelled',
  },
])('a wait ends with $name, and leaves nothing behind', async ({ own, options, code }) => {
  const letGo = await holdTurn()
  const other = new WorkspaceWriteCoordinator(own, join(home, 'turns'))
  const startedAt = performance.now()
  await expect(other.run(work, async () => {}, options())).rejects.toMatchObject({ code })
  // Shows that the limit of the case ended the wait, and not the 120 seconds.
  expect(performance.now() - startedAt).toBeLessThan(long / 2)
  await letGo()
  // Both coordinators derive the same claims folder from the workspace's path, so a single one is
  // expected.
  const [claims] = await readdir(join(home, 'turns'))
  expect(await readdir(join(home, 'turns', claims!))).toEqual([])
  expect(await writes.run(work, async () => 'free')).toBe('free')
})
