/*
 * Runs the scheduler through openScheduler with a test clock, a scripted execution and a store,
 * and checks what has run and what was saved. A test asks for runs or lets them fall due, then
 * advances the clock so that passes, delays and time limits come about without real waiting. What
 * a turn does is decided by `execution.script`: an answer of `undefined` completes the run,
 * `queued` asks for another turn, and a promise left open hangs. The turns begun are read from
 * `execution.turns`, the outcome from the store or from progress notices. Opening a second
 * scheduler on the same `path` stands for a restart.
 */
import { setImmediate as eventLoopTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { openScheduler } from '../../../test/support/openScheduler.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import type { Script } from '../../../test/support/ScriptedExecution.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { untilAborted } from '../../../test/support/untilAborted.ts'
import type { RoutineProgressEvent } from '../../shared/records/routineOverview.ts'
import { type RoutineId, routineIdSchema } from '../../shared/records/routines.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import { storageError } from '../store/storeError.ts'
import type { SchedulerNeeds } from './SchedulerNeeds.ts'

/**
 * Milliseconds, as the scheduler's own delays are: its regular pass comes every 30 seconds, so
 * advancing by a minute covers at least one.
 */
const second = 1000
const minute = 60 * second

test('nothing is due on a day that lies long before the first start', async () => {
  const clock = new TestClock('2001-01-01T00:00:00Z')
  const { scheduler, execution } = await openScheduler({ clock })
  scheduler.start()
  await clock.advance(minute)
  expect(execution.turns).toEqual([])
  // The same scheduler then has to run something at a later date. Otherwise the empty list above
  // could just as well come from a scheduler that never runs anything.
  clock.set('2030-05-01T08:00:00Z')
  await scheduler.runNow('email-triage')
  await clock.advance(minute)
  expect(execution.turns).not.toEqual([])
})

test.each([
  { name: 'cancelled by the user', stop: 'cancel', state: 'cancelled', phase: 'cancelled' },
  { name: 'out of time', stop: 'time-out', state: 'failed', phase: 'failed' },
])('work that hangs and is $name', async ({ stop, state, phase }) => {
  const { scheduler, clock, execution, store } = await openScheduler()
  const events: RoutineProgressEvent[] = []
  scheduler.notices.on('progress', (event) => events.push(event))
  let answer = () => {}
  // Only the briefing hangs, and it ignores its abort signal, so stopping it can't rely on the
  // work giving in. Any other routine completes at once.
  execution.script = async ({ occurrence }) => {
    if (occurrence.routineIds[0] !== 'daily-briefing') return undefined
    return new Promise((resolve) => {
      answer = () => resolve(undefined)
    })
  }
  scheduler.start()
  const hanging = await scheduler.runNow('daily-briefing')
  await clock.advance(second)
  const next = await scheduler.runNow('email-triage')
  await clock.advance(minute)
  // The second run has had a whole minute and still waits, so its completion further down shows
  // that the stopped run has given up its place.
  expect((await scheduler.queue()).running).toMatchObject([{ routineIds: ['daily-briefing'] }])

  if (stop === 'cancel') expect(await scheduler.cancel(hanging.occurrenceId)).toBe(true)
  else await clock.advance(30 * minute)
  await clock.advance(3 * second)
  expect(await store.occurrence(next.occurrenceId)).toMatchObject({ state: 'completed' })
  expect(events.at(-1)).toMatchObject({ occurrenceId: hanging.occurrenceId, phase })

  // The abandoned work now ends after all. Its late result must not replace the state that was
  // stored when it was stopped.
  answer()
  // Promise callbacks that are already due run before this resolves, so the late answer has been
  // dealt with before the next step.
  await eventLoopTurn()
  // The scheduler passes progress on only while the turn is still current. This event comes from a
  // stopped one, so the last notice must stay the one about its end.
  execution.report({ ...events.at(-1)!, phase: 'completed' })
  await clock.advance(minute)
  expect(await store.occurrence(hanging.occurrenceId)).toMatchObject({ state })
  expect(events.at(-1)).toMatchObject({ phase })
})

test('what the user asks for during a pause waits, and runs once after it', async () => {
  const { scheduler, clock, execution, policy } = await openScheduler()
  scheduler.start()
  await scheduler.pause()
  policy.globalPaused = true
  // The second request doesn't wait for the first to be answered, so admission has to recognise
  // the same work even when both come together.
  const [first, second] = await Promise.all([
    scheduler.runNow('memory-tidy-daily'),
    scheduler.runNow('memory-tidy-daily'),
  ])
  expect(second.occurrenceId).toBe(first.occurrenceId)
  await clock.advance(minute)
  expect(await scheduler.queue()).toMatchObject({
    running: [],
    queued: [{ occurrence: { occurrenceId: first.occurrenceId }, waitingReason: 'paused' }],
  })
  // There are two pauses to lift: `start()` ends the scheduler's own, but doesn't touch the
  // policy.
  policy.globalPaused = false
  scheduler.start()
  await clock.advance(minute)
  expect(execution.turns).toHaveLength(1)
})

test('a routine that is switched off ends its own run at once, and no other', async () => {
  const { scheduler, clock, execution, store } = await openScheduler({
    clock: new TestClock('2030-05-01T08:59:00Z'),
  })
  execution.script = ({ signal }) => untilAborted(signal)
  const ended: string[] = []
  scheduler.notices.on('progress', ({ routineIds, phase }) => ended.push(`${routineIds} ${phase}`))
  await scheduler.prepareSettings()
  scheduler.start()
  await clock.advance(7 * minute)
  // The first turn belongs to email triage, as the next steps show: switching off the calendar
  // leaves it running, and switching off email triage cancels it.
  const [run] = execution.turns
  await scheduler.updatePreference('calendar-refresh', { enabled: false })
  expect(await store.occurrence(run!.occurrenceId)).toMatchObject({ state: 'running' })
  await scheduler.updatePreference('email-triage', { enabled: false })
  await clock.advance(second)
  expect(await store.occurrence(run!.occurrenceId)).toMatchObject({
    state: 'cancelled',
    message: 'Stopped because routine settings changed.',
  })
  expect((await scheduler.queue()).running).toEqual([])
  // A run of several routines would show as a comma-separated list here. Two single names prove
  // two separate runs, each told of once, in the order in which their routines were switched off.
  expect(ended).toEqual(['calendar-refresh cancelled', 'email-triage cancelled'])
})

test('a refresh that nobody but the window asked for ends when the user wants none', async () => {
  const { scheduler, clock, execution, store } = await openScheduler()
  execution.script = ({ signal }) => untilAborted(signal)
  const at = clock.now().toISOString()
  const run = makeOccurrence({
    routineIds: ['email-triage'],
    scheduledFor: at,
    demand: {
      kind: 'freshness',
      requestedAt: at,
      deadlineAt: at,
      expiresAt: '2030-05-02T00:00:00Z',
      evidenceRevision: 'a'.repeat(64),
      scopeRevision: 'b'.repeat(64),
      preferenceRevision: at,
    },
  })
  // Stored directly and before the start, so the run is picked up by a pass and doesn't count as
  // something the user has asked for.
  await store.recordOccurrence(run)
  scheduler.start()
  await clock.advance(second)
  // Another preference is changed first. The run must outlast that, so that its later end can only
  // be due to `adaptiveRefresh`.
  await scheduler.updatePreference('email-triage', { catchUpOnResume: false })
  expect((await scheduler.queue()).running).toHaveLength(1)
  await scheduler.updatePreference('email-triage', { adaptiveRefresh: false })
  await clock.advance(second)
  expect(await store.occurrence(run.occurrenceId)).toMatchObject({ state: 'cancelled' })
})

test('what waited for an AI account that the user has left meanwhile is done once, by the new one', async () => {
  let accountScope = 'account-1'
  const { scheduler, clock, execution, store, surroundings } = await openScheduler({
    needs: { captureProfile: async () => ({ ...defaultRunProfile('anthropic'), accountScope }) },
  })
  // Offline, the run is admitted with the first account but can't begin, so the account can change
  // while it waits.
  surroundings.isOnline = false
  scheduler.start()
  const asked = await scheduler.runNow('daily-briefing', ['2030-05-01'])
  await clock.advance(minute)
  // `captureProfile` reads this variable at each call: the stored run keeps `account-1`, while
  // whatever is captured from now on gets `account-2`.
  accountScope = 'account-2'
  surroundings.isOnline = true
  await clock.advance(2 * minute)
  expect(await store.occurrence(asked.occurrenceId)).toMatchObject({ state: 'cancelled' })
  // The old run is cancelled without a turn, and its replacement keeps the day asked for and the
  // manual trigger. Other routines may have become due meanwhile, so they are left out.
  const turns = execution.turns.filter(({ routineIds }) => routineIds.includes('daily-briefing'))
  expect(turns).toMatchObject([
    { targetIds: ['2030-05-01'], trigger: 'manual', requestedProfile: { accountScope } },
  ])
})

test('a routine without its work is never due, and is refused before anything is stored', async () => {
  const { scheduler, clock, execution, store } = await openScheduler()
  execution.missing = new Set<RoutineId>(['email-triage', 'calendar-refresh'])
  await scheduler.prepareSettings()
  scheduler.start()
  await clock.advance(130 * minute)
  await expect(scheduler.runNow('email-triage')).rejects.toThrow(
    'Email triage is not available yet.',
  )
  // An empty history covers both ways in: the refused request has left nothing behind, and neither
  // have the times that passed during the 130 minutes.
  expect((await store.history('workspace-1', {})).items).toEqual([])

  // Empties the very set that the execution holds, so the next regular pass finds both routines
  // available and catches up once for each.
  execution.missing.clear()
  await clock.advance(minute)
  expect(execution.turns.map(({ routineIds, trigger }) => [routineIds[0], trigger])).toEqual([
    ['email-triage', 'catch-up'],
    ['calendar-refresh', 'catch-up'],
  ])
})

test('a crash at any moment loses no run and repeats none', async () => {
  const { path, scheduler, store } = await openScheduler()
  await scheduler.prepareSettings()
  /** Opens the application on another day, a few seconds after five past eight. */
  const open = async (day: number, seconds: number, lastRequest = Number.POSITIVE_INFINITY) => {
    // Each day has its own due time, so each round of the loop adds exactly one run to the shared
    // store.
    const time = Date.parse('2030-05-01T08:05:00Z') + day * 24 * 60 * minute + seconds * second
    const clock = new TestClock(new Date(time).toISOString())
    let hasCrashed = false
    const opened = await openScheduler({
      path,
      clock,
      onRequest(_, count) {
        // Once the limit is passed this stays true, and no later request gets an answer either, as
        // if the process were gone. With a limit of 3, requests 1 to 3 are answered and the fourth
        // and all after it hang.
        hasCrashed ||= count > lastRequest
        return hasCrashed ? new Promise(() => {}) : undefined
      },
    })
    // Everything but the calendar counts as missing, so the number of stored runs can be compared
    // with the number of days.
    opened.execution.missing = new Set(routineIdSchema.exclude(['calendar-refresh']).options)
    opened.execution.script = inThreeTurns
    opened.scheduler.start()
    await clock.advance(second)
    return hasCrashed
  }
  // Day 1 crashes after one request, day 2 after two, and so on. The loop ends on the first day
  // whose limit is never exceeded, when every request of a whole run has been the breaking point
  // once.
  for (let day = 1; await open(day, 0, day); day++) {
    // Ten seconds later the application opens again without a limit, and must finish the
    // interrupted run, not add another.
    await open(day, 10)
    const { items } = await store.history('workspace-1', { limit: 500 })
    expect(items, `after request ${day}`).toHaveLength(day)
    expect(items[0]).toMatchObject({ state: 'completed', continuation: { batch: 2 } })
  }
})

/** Each turn saves how far it has come. */
const inThreeTurns: Script = async ({ occurrence }) => {
  // The first turn finds no continuation and saves batch 1, the second saves batch 2, and the
  // third finds 2 and completes. A finished run therefore still shows batch 2, which tells that no
  // turn was lost.
  const { batch = 0 } = occurrence.continuation ?? {}
  if (batch === 2) return undefined
  return {
    state: 'queued',
    continuation: { targetIds: [], counts: { read: batch + 1 }, batch: batch + 1 },
  }
}

test('while the store is replaced nothing is taken, and then all goes on as before', async () => {
  const { scheduler, clock, execution } = await openScheduler()
  await scheduler.prepareSettings()
  scheduler.start()
  const goOn = await scheduler.hold()
  // Neither call may break the hold: a pause leaves the mode `held`, and a start takes effect only
  // from `paused`. The start is remembered, though, so `goOn()` begins work again; after the pause
  // alone it would not.
  await scheduler.pause()
  scheduler.start()
  await expect(scheduler.runNow('memory-tidy-daily')).rejects.toThrow(
    'Routine admission is waiting for the workspace change.',
  )
  await clock.advance(10 * minute)
  expect(execution.turns).toEqual([])
  goOn()
  await clock.advance(second)
  expect(execution.turns).toHaveLength(1)
})

test('a full disk stops everything only while it lasts, and one run at fault stops no other', async () => {
  let isFull = false
  const { scheduler, clock, execution, store, recovery } = await openScheduler({
    async onRequest() {
      if (isFull) throw storageError('storage-full')
    },
  })
  execution.missing = new Set(routineIdSchema.exclude(['daily-briefing', 'email-triage']).options)
  scheduler.start()
  const refused = await scheduler.runNow('email-triage', ['damaged'])
  // An ordinary error concerns this one run, which stays queued. A storage failure is different:
  // `Faults` throws it on, since nothing else could be saved either.
  recovery.beforeDispatch = async ({ targetIds }) => {
    if (targetIds.includes('damaged')) throw new Error('This record is damaged.')
    return null
  }
  execution.script = async () => {
    // The disk fills up during the turn, so the work is done but its end can't be saved. Once
    // there is room again, that run is settled as failed.
    isFull = true
    return undefined
  }
  const cutOff = await scheduler.runNow('daily-briefing')
  await clock.advance(10 * minute)

  isFull = false
  execution.script = async () => undefined
  const next = await scheduler.runNow('email-triage')
  await clock.advance(minute)
  const stateOf = async ({ occurrenceId }: typeof next) =>
    (await store.occurrence(occurrenceId))?.state
  expect(await Promise.all([refused, cutOff, next].map(stateOf))).toEqual([
    'queued',
    'failed',
    'completed',
  ])
})

test.each([
  { absence: 'closed', catchUpOnStartup: true, catchUpOnResume: false, runs: 1 },
  { absence: 'closed', catchUpOnStartup: false, catchUpOnResume: true, runs: 0 },
  { absence: 'asleep', catchUpOnStartup: false, catchUpOnResume: true, runs: 1 },
  { absence: 'asleep', catchUpOnStartup: true, catchUpOnResume: false, runs: 0 },
])(
  '$absence over six: $runs run at eight (after start $catchUpOnStartup, after sleep $catchUpOnResume)',
  async ({ absence, runs, ...catchUp }) => {
    const evening = await openScheduler({ clock: new TestClock('2030-05-01T20:00:00Z') })
    evening.execution.missing = new Set(routineIdSchema.exclude(['daily-briefing']).options)
    await evening.scheduler.prepareSettings()
    await evening.scheduler.updatePreference('daily-briefing', catchUp)
    evening.scheduler.start()
    await evening.clock.advance(minute)

    // Six and eight in Berlin.
    let morning = evening
    // A new scheduler on the same path knows the evening's preferences only from the store. In the
    // other case the same scheduler goes on, and its clock sleeps from 20:01 to 06:01 UTC, past
    // the due time at 04:00.
    if (absence === 'closed') {
      const clock = new TestClock('2030-05-02T06:00:00Z')
      morning = await openScheduler({ path: evening.path, clock })
      morning.execution.missing = evening.execution.missing
      morning.scheduler.start()
    } else evening.clock.sleep(10 * 60 * minute)
    await morning.clock.advance(minute)
    expect(morning.execution.turns).toHaveLength(runs)
    const { items } = await morning.store.history('workspace-1', {})
    // The missed time is stored once whether or not it is caught up, so the preferences decide
    // only about the turn.
    expect(items).toMatchObject([{ scheduledFor: '2030-05-02T04:00:00Z' }])
  },
)

test('a turn that has done nothing is not repeated at once, except after a sleep', async () => {
  let wakeUp = () => {}
  const activity: SchedulerNeeds['activity'] = {
    state: async () => 'idle',
    onResume(listener) {
      wakeUp = listener
      return () => {}
    },
  }
  const { scheduler, clock, execution } = await openScheduler({ needs: { activity } })
  // Queued again without a continuation means no progress, so the run rests. The regular pass at
  // 30 seconds clears that: one turn after 29 seconds, two after 31.
  execution.script = async () => ({ state: 'queued' })
  scheduler.start()
  await scheduler.runNow('daily-briefing')
  await clock.advance(29 * second)
  expect(execution.turns).toHaveLength(1)
  await clock.advance(2 * second)
  expect(execution.turns).toHaveLength(2)
  // Waking clears the rest and requests a pass at once, so the third turn doesn't wait for the
  // regular pass at 60 seconds.
  wakeUp()
  await clock.advance(second)
  expect(execution.turns).toHaveLength(3)
})

test('the setup reads mail and calendar side by side, and nothing else beside them', async () => {
  const { scheduler, clock, execution, places } = await openScheduler()
  // With more places than jobs, whatever waits does so because of the rules between set-up jobs
  // and not for want of room.
  places.free = 5
  execution.script = () => new Promise(() => {})
  scheduler.start()
  const enqueue = (routineId: RoutineId, jobKind: string, sequence: number) =>
    scheduler.enqueue({
      routineId,
      origin: 'setup',
      targetIds: [],
      rebuild: false,
      historyRange: null,
      setup: { journeyId: 'journey-1', phase: 'current', jobId: jobKind, jobKind, sequence },
    })
  const first = await enqueue('email-triage', 'email-current', 1)
  // The same job asked for again must be answered with the same run, or the set-up would do its
  // work twice.
  expect(await enqueue('email-triage', 'email-current', 1)).toEqual(first)
  await enqueue('email-triage', 'email-recent', 2)
  await enqueue('calendar-refresh', 'calendar-current', 3)
  await enqueue('working-picture', 'working-picture', 4)
  await clock.advance(minute)
  expect(execution.turns.map(({ setup }) => setup?.jobKind)).toEqual([
    'email-current',
    'calendar-current',
  ])
})

test('a run is stopped at any moment of its beginning', async () => {
  const { scheduler, clock, execution, store } = await openScheduler()
  execution.script = ({ signal }) => untilAborted(signal)
  scheduler.start()
  await clock.advance(1)
  for (let ticks = 0; ticks < 300; ticks += 7) {
    const { occurrenceId } = await scheduler.runNow('daily-briefing')
    // Each `await null` lets pending promise callbacks go one step further without moving the
    // clock. From 0 to 294 steps, in sevens, the cancellation meets the run while it waits, begins
    // or works.
    for (let tick = 0; tick < ticks; tick++) await null
    expect(await scheduler.cancel(occurrenceId)).toBe(true)
    await clock.advance(1)
    expect(await store.occurrence(occurrenceId)).toMatchObject({ state: 'cancelled' })
    expect((await scheduler.queue()).running).toEqual([])
  }
  // At least one cancellation has to come after a turn had begun, or the loop would have tested
  // waiting runs only.
  expect(execution.turns.length).toBeGreaterThan(0)
})

test('a run that has failed before the user could stop it stays failed', async () => {
  const { scheduler, clock, execution, store } = await openScheduler()
  execution.script = async () => ({ state: 'failed', completedAt: clock.now().toISOString() })
  scheduler.start()
  const { occurrenceId } = await scheduler.runNow('email-triage')
  await clock.advance(second)
  // False means that there was nothing left to stop, and the stored failure must not turn into a
  // cancellation.
  expect(await scheduler.cancel(occurrenceId)).toBe(false)
  expect(await store.occurrence(occurrenceId)).toMatchObject({ state: 'failed' })
})

test('what has come in starts its routine once', async () => {
  let revision = 'a'.repeat(64)
  const { scheduler, clock, execution } = await openScheduler({
    needs: { pendingEvidence: async (id) => (id === 'memory-tidy-daily' ? revision : null) },
  })
  scheduler.start()
  // Several passes see the same revision in these two minutes, yet only one turn may come of it.
  // The changed revision then starts exactly one more.
  await clock.advance(2 * minute)
  revision = 'b'.repeat(64)
  await clock.advance(2 * minute)
  expect(execution.turns).toMatchObject([
    { trigger: 'catch-up', sourceRevision: 'a'.repeat(64) },
    { trigger: 'catch-up', sourceRevision: 'b'.repeat(64) },
  ])
})
