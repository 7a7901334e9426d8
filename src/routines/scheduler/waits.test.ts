/*
 * Checks through a whole scheduler with a test clock what runs wait for, which reason the queue
 * shows and when they go on. The tests change the fake surroundings, places or recovery, advance
 * the clock and then read the queue or the turns that the execution has received.
 */
import { expect, test } from 'vitest'
import { openScheduler } from '../../../test/support/openScheduler.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { untilAborted } from '../../../test/support/untilAborted.ts'
import { type RoutineId, routineIdSchema } from '../../shared/records/routines.ts'

const minute = 60_000

type Opened = Awaited<ReturnType<typeof openScheduler>>

/**
 * Lists every other routine as missing from the execution, so that only the given one can run and
 * count in the results.
 */
async function openFor(routineId: RoutineId, clock = new TestClock()) {
  const opened = await openScheduler({ clock })
  opened.execution.missing = new Set(routineIdSchema.exclude([routineId]).options)
  await opened.scheduler.prepareSettings()
  return opened
}

// Each row brings about one obstacle and removes it again, while the test itself stays the same
// for all three.
test.each([
  {
    name: 'the network',
    message: 'Waiting for Internet connection.',
    waitingReason: 'network',
    begin: ({ surroundings }: Opened) => Object.assign(surroundings, { isOnline: false }),
    end: ({ surroundings }: Opened) => Object.assign(surroundings, { isOnline: true }),
  },
  {
    name: 'a place',
    message: 'Waiting for AI capacity.',
    waitingReason: 'capacity',
    begin: ({ places }: Opened) => Object.assign(places, { free: 0 }),
    end: ({ places }: Opened) => Object.assign(places, { free: 1 }),
  },
  {
    name: 'a provider that fails, and is checked though its own routine is paused',
    message: 'Waiting for connection recovery.',
    waitingReason: 'recovery',
    begin: ({ recovery }: Opened) => {
      recovery.beforeDispatch = async () => ({ incidentId: 'incident-1', reason: 'recovery' })
    },
    // The provider isn't simply well again: beforeDispatch goes on refusing until the scheduler
    // itself calls checkDependency. The row therefore fails if nobody checks while the run waits.
    end: ({ recovery }: Opened) => {
      recovery.checkDependency = async () => {
        recovery.beforeDispatch = async () => null
        return true
      }
    },
  },
])('a run waits for $name', async ({ message, waitingReason, begin, end }) => {
  const opened = await openFor('daily-briefing')
  const { scheduler, clock, execution } = opened
  begin(opened)
  scheduler.start()
  await scheduler.runNow('daily-briefing')
  await clock.advance(minute)
  expect(await scheduler.queue()).toMatchObject({
    queued: [{ occurrence: { message }, waitingReason }],
  })
  end(opened)
  await clock.advance(minute)
  // One turn in total also proves that none took place while the obstacle stood.
  expect(execution.turns).toHaveLength(1)
})

test.each([
  {
    missing: 'network',
    change: ({ surroundings }: Opened, isThere: boolean) => {
      surroundings.isOnline = isThere
    },
  },
  {
    missing: 'recovery',
    change: ({ recovery }: Opened, isThere: boolean) => {
      recovery.beforeDispatch = async () =>
        isThere ? null : { incidentId: 'incident-1', reason: 'recovery' }
    },
  },
])(
  'no run says that it waits for $missing after the end of that, though another is busy',
  async (given) => {
    const opened = await openScheduler()
    const { scheduler, clock, execution } = opened
    // A turn lasts until its signal aborts, so the first run to start keeps the place for the rest
    // of the test.
    execution.script = ({ signal }) => untilAborted(signal)
    given.change(opened, false)
    scheduler.start()
    const asked = ['email-triage', 'calendar-refresh', 'task-capture', 'daily-briefing'] as const
    for (const routineId of asked) await scheduler.runNow(routineId)
    await clock.advance(minute)
    const reasons = async () => (await scheduler.queue()).queued.map((run) => run.waitingReason)
    // Nothing can start yet, so all four runs are queued with the missing thing as their reason.
    expect(await reasons()).toEqual(asked.map(() => given.missing))
    given.change(opened, true)
    await clock.advance(minute)
    // One of the four now runs. The other three can't start beside it, but must have lost the old
    // reason all the same.
    expect(await reasons()).toEqual(['queued', 'queued', 'queued'])
  },
)

test('memory maintenance waits for an idle computer, or runs in slices half an hour apart', async () => {
  // The tidy is due at two in Berlin, which is midnight here.
  const clock = new TestClock('2030-05-01T23:59:00Z')
  const { scheduler, execution, surroundings } = await openFor('memory-tidy-daily', clock)
  surroundings.activity = 'active'
  // Every turn leaves the run queued with a higher batch, so there is always more to do and the
  // scheduler alone decides when the next slice begins. The changed batch also keeps the first
  // turns from looking alike in the run.
  execution.script = async ({ occurrence }) => {
    const { batch = 0 } = occurrence.continuation ?? {}
    return { state: 'queued', continuation: { targetIds: [], counts: {}, batch: batch + 1 } }
  }
  scheduler.start()
  // This ends at 00:29, half an hour after the start but only 29 minutes after the tidy was due,
  // so it must still be waiting.
  await clock.advance(30 * minute)
  expect(execution.turns).toEqual([])
  // Now it is 01:31: the slices of 00:30, 01:00 and 01:30 have begun, and a fourth would come at
  // 02:00 at the earliest.
  await clock.advance(62 * minute)
  expect(execution.turns.map(({ dispatch }) => dispatch)).toMatchObject([
    { turn: 1, maintenance: 'active', startedAt: '2030-05-02T00:30:00.000Z' },
    { turn: 2, maintenance: 'active', startedAt: '2030-05-02T01:00:00.000Z' },
    { turn: 3, maintenance: 'active', startedAt: '2030-05-02T01:30:00.000Z' },
  ])
})

test('work that runs by itself gives its place to the user, and goes on later', async () => {
  const { scheduler, clock, execution, places } = await openFor('calendar-refresh')
  execution.script = ({ signal }) => untilAborted(signal)
  scheduler.start()
  await clock.advance(5 * minute)
  // The place is taken first and the wish told afterwards, so the interrupted run finds none free
  // when it queues again.
  places.free--
  places.onWanted?.()
  // A single millisecond is enough, since the turn has to stop at once and not at the next regular
  // pass.
  await clock.advance(1)
  expect(await scheduler.queue()).toMatchObject({
    running: [],
    queued: [{ occurrence: { interruptionReason: 'foreground-requested' } }],
  })
  places.free++
  await clock.advance(minute)
  // The run starts again from the queue without being asked for, as soon as there is a place.
  expect(await scheduler.queue()).toMatchObject({ running: [{ state: 'running' }], queued: [] })
})
