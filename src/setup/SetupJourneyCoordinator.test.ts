/*
 * Runs the coordinator with a real store in a temporary workspace, so that the tests can look at
 * the file itself as well as at the answers. Each announced journey is collected in a list that
 * starts empty for each test. The needs that these tests should not reach throw when they are
 * called.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { SetupJourney } from '../shared/records/setupJourney.ts'
import { SetupJourneyCoordinator } from './SetupJourneyCoordinator.ts'
import { SetupStateStore } from './SetupStateStore.ts'

let workspace: string
let store: SetupStateStore
let changes: SetupJourney[]
let setup: SetupJourneyCoordinator

const folder = () => join(workspace, '.tav/setup/v2')
const file = () => join(folder(), 'state.json')

beforeEach(async () => {
  workspace = await mkdtemp(join(tmpdir(), 'setup-'))
  await mkdir(join(workspace, '.tav'))
  await writeFile(join(workspace, '.tav/manifest.json'), '{}')
  store = new SetupStateStore(workspace)
  changes = []
  // Stands in for whole services, so a test fails as soon as a step reaches for sources, scheduler
  // or resources.
  const none = () => {
    throw new Error('Nothing of this test needs it.')
  }
  setup = new SetupJourneyCoordinator({
    workspaceId: 'workspace-1',
    store,
    clock: { now: () => new Date() },
    timezone: () => 'UTC',
    // The coordinator reaches both of these with optional chaining, so undefined is a valid
    // answer.
    routines: () => undefined,
    picture: () => undefined,
    sources: { pause: none, resume: none, isBringingIn: none, isRunning: none },
    scheduler: none,
    prepareLearning: none,
    resources: none,
    taskResults: none,
    hasPendingTasks: none,
    hasEvidence: none,
    sourceRevision: none,
    changed: (journey) => changes.push(journey),
  })
})
afterEach(() => rm(workspace, { recursive: true }))

test('the user leaves setup, takes it up again, and each step is kept and announced', async () => {
  const first = await setup.state()
  expect(first).toMatchObject({ lifecycle: 'not-started', dismissedAt: null })

  // The second call finds the journey already active and gets the same one back.
  const [begun, again] = await Promise.all([setup.begin(), setup.begin()])
  expect(again).toEqual(begun)
  const dismissed = await setup.dismiss()
  const resumed = await setup.resume()
  expect(
    [begun, dismissed, resumed].map((journey) => [journey.lifecycle, !!journey.dismissedAt]),
  ).toEqual([
    ['active', false],
    ['active', true],
    ['active', false],
  ])
  // Three entries for four changes asked: the second begin and the first reading announce nothing.
  expect(changes).toEqual([begun, dismissed, resumed])
  expect(await new SetupStateStore(workspace).read()).toEqual(resumed)
})

test('before the start, how much history to read is noted at once: finding the accounts takes long', async () => {
  await setup.begin()
  // Asking for resources would throw here, so the call has to return as soon as the 90 days are
  // stored.
  expect(await setup.changeHistoryWindow(90)).toMatchObject({ historyWindowDays: 90, jobs: [] })
})

test('what changes nothing is neither written nor announced', async () => {
  await setup.begin()
  const before = await stat(file())
  await setup.begin()
  // A write that puts a new file in place would change the inode, even if the content were the
  // same.
  expect((await stat(file())).ino).toBe(before.ino)
  expect(changes).toHaveLength(1)
})

// The first text is no longer JSON. The second still parses, but has a field that the record
// doesn't know.
test.each([
  { damage: 'half a record', text: (stored: string) => stored.slice(0, 100) },
  { damage: 'an unknown field', text: (stored: string) => stored.replace('{', '{"odd": 1,') },
])('a record with $damage is set aside and setup starts anew', async ({ text }) => {
  const { journeyId } = await setup.begin()
  const damaged = text(await readFile(file(), 'utf8'))
  await writeFile(file(), damaged)

  const { journeyId: newId, lifecycle } = await setup.state()
  expect(newId).not.toBe(journeyId)
  expect(lifecycle).toBe('not-started')
  // The damaged text is kept unchanged under another name, beside the new record.
  const [kept] = (await readdir(folder())).filter((name) => name.startsWith('state.corrupt-'))
  expect(await readFile(join(folder(), kept!), 'utf8')).toBe(damaged)
})

test('a closed store keeps what was asked before, and refuses the rest', async () => {
  await setup.state()
  // Not awaited here, so that its answer is checked only after the close.
  const last = setup.begin()
  await store.read()
  await setup.close()
  expect((await last).lifecycle).toBe('active')
  // After the close, reading gives null while a change is refused with an error.
  expect(await store.read()).toBeNull()
  await expect(setup.dismiss()).rejects.toMatchObject({ code: 'runtime-unavailable' })
  // Only a new store on the same folder can show that the last change reached the disk.
  expect(await new SetupStateStore(workspace).read()).toMatchObject({ lifecycle: 'active' })
})
