/*
 * Tests dueRuns in two ways. The first test takes one fixed morning, changes a few circumstances
 * in each row and compares the runs that come out. The second lets a test clock pass through weeks
 * in steps of three minutes and plays the part of the caller: it stores each run that is named and
 * hands the latest result of each routine back to the next call. This shows that repeated calls
 * neither lose nor double a due time.
 */
import { expect, test } from 'vitest'
import { makeOccurrence, makePreference } from '../../../test/support/routineRuns.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { AwakeTime } from './AwakeTime.ts'
import { type Circumstances, dueRuns } from './dueRuns.ts'

const briefing = makePreference({
  routineId: 'daily-briefing',
  schedule: { frequency: 'daily', localTime: '06:00' },
})
const mail = makePreference({
  routineId: 'email-triage',
  schedule: { frequency: 'hourly', minute: 0 },
})
const briefingRun = (fields: Parameters<typeof makeOccurrence>[0] = {}) =>
  makeOccurrence({ routineIds: ['daily-briefing'], scheduledFor: '2030-05-08T06:00Z', ...fields })
const mailRun = (fields: Parameters<typeof makeOccurrence>[0] = {}) =>
  briefingRun({ routineIds: ['email-triage'], ...fields })
/**
 * Due and started on 8 May, such a run leaves 06:00 on 10 May open. A row that has it start at
 * 07:00 on 10 May settles that due time too, as a whole run makes up for all that was due before
 * it started.
 */
const finished = { state: 'completed', startedAt: '2030-05-08T06:00Z' } as const
const waiting = { queuedAt: '2030-05-08T06:00Z', startedAt: null, turn: 0 }

const both = new Set<RoutineId>(['daily-briefing', 'email-triage'])

/** Eight o'clock on the tenth of May, just after the start. */
const morning: Circumstances = {
  now: new Date('2030-05-10T08:00:10Z'),
  timeZone: 'UTC',
  preferences: [briefing],
  latestResults: [],
  activeRuns: [],
  awake: { since: new Date('2030-05-10T08:00Z'), began: 'startup' },
  available: both,
  ready: both,
  readyForFirstRun: new Set(),
  trackingResetAt: null,
}
/**
 * Awake before six, the application did not miss the due time but is only late with it, so the
 * catch-up preferences are not asked.
 */
const awakeSinceFive = { since: new Date('2030-05-10T05:00Z'), began: 'resume' } as const
/**
 * Found two hours late, this is a catch-up. The mail check due at 08:00 is only ten seconds late,
 * within the thirty that still count as scheduled.
 */
const six = ['2030-05-10T06:00:00Z', 'catch-up']
const notCaughtUp = 'Missed run skipped by catch-up preference.'

// Each expected run is its due time, its trigger and, if it is skipped, the reason. The first run
// has milliseconds in its time because it comes straight from toISOString, while the other due
// times pass through instantText, which drops them.
test.each<{ name: string; change: Partial<Circumstances>; due: unknown[] }>([
  { name: 'the last of many that were missed', change: {}, due: [six] },
  {
    name: 'a missed one that the user does not want later',
    change: { preferences: [{ ...briefing, catchUpOnStartup: false }] },
    due: [[...six, notCaughtUp]],
  },
  {
    name: 'a late one, although the application was awake',
    change: {
      preferences: [{ ...briefing, catchUpOnStartup: false, catchUpOnResume: false }],
      awake: awakeSinceFive,
    },
    due: [six],
  },
  {
    name: 'one that is switched off',
    change: { preferences: [{ ...briefing, enabled: false }] },
    due: [[...six, 'Scheduled execution is disabled.']],
  },
  { name: 'none that nobody can run', change: { available: new Set() }, due: [] },
  { name: 'none that lacks something', change: { ready: new Set() }, due: [] },
  {
    name: 'on time, beside one that is late',
    change: { preferences: [mail, briefing] },
    due: [six, ['2030-05-10T08:00:00Z', 'scheduled']],
  },
  {
    name: 'the first, without waiting for the schedule',
    change: { preferences: [mail], readyForFirstRun: both },
    due: [['2030-05-01T00:00:00.000Z', 'scheduled']],
  },
  {
    name: 'none while an earlier one waits',
    change: { activeRuns: [briefingRun({ dispatch: waiting })] },
    due: [],
  },
  {
    name: 'the next, behind one that has begun',
    change: {
      activeRuns: [briefingRun({ dispatch: { ...waiting, turn: 1 } })],
    },
    due: [six],
  },
  {
    name: 'no mail check behind another, even one of the user',
    change: { preferences: [mail], activeRuns: [mailRun({ trigger: 'manual', state: 'running' })] },
    due: [],
  },
  {
    name: 'none that a run which waited for days has made up for',
    change: { latestResults: [briefingRun({ ...finished, startedAt: '2030-05-10T07:00Z' })] },
    due: [],
  },
  {
    name: 'the whole, although a part was tried again later',
    change: {
      preferences: [mail],
      latestResults: [
        mailRun({ ...finished, targetIds: ['a'], startedAt: '2030-05-10T08:00:05Z' }),
      ],
    },
    due: [['2030-05-10T08:00:00Z', 'scheduled']],
  },
  {
    name: 'as ever, after a day on which the clock was two years ahead',
    change: {
      preferences: [{ ...briefing, initializedAt: '2032-05-09T00:00Z' }],
      latestResults: [briefingRun({ ...finished, scheduledFor: '2032-05-09T06:00Z' })],
    },
    due: [six],
  },
])('due: $name', ({ change, due }) => {
  const runs = dueRuns({ ...morning, ...change })
  const shown = runs.map(({ scheduledFor, trigger, skipped }) => [scheduledFor, trigger, skipped])
  // Padding with undefined and cutting to three lets a row without a reason match a run that has
  // none.
  expect(shown).toEqual(due.map((run) => [...(run as string[]), undefined].slice(0, 3)))
})

test('through nights asleep, both clock changes and a wrong clock, each due time runs once', async () => {
  const timeZone = 'America/New_York'
  const clock = new TestClock('2030-02-20T12:00Z')
  const awakeTime = new AwakeTime(clock)
  const initializedAt = clock.now().toISOString()
  // Starting at the present moment leaves nothing due from before. With catchUpOnResume off, what
  // falls into a sleep is skipped and not made up for.
  const preferences = [briefing, mail].map((preference) => ({
    ...preference,
    initializedAt,
    catchUpOnResume: false,
  }))
  const results = new Map<RoutineId, RoutineOccurrence>()
  const stored = new Set<string>()
  const ran: string[] = []

  const pass = () => {
    const now = clock.now()
    const runs = dueRuns({
      ...morning,
      now,
      timeZone,
      preferences,
      latestResults: [...results.values()],
      awake: awakeTime.look(),
    })
    for (const { preference, scheduledFor, skipped } of runs) {
      const { routineId } = preference
      const id = `${routineId} ${scheduledFor}`
      // A run is named again as long as no result settles it. This happens after the wrong clock:
      // the result from 2032 stays the latest here, dueRuns ignores it as too far ahead, and so
      // the same due time of 2030 comes back at each pass.
      if (stored.has(id)) continue
      stored.add(id)
      const run = makeOccurrence({
        routineIds: [routineId],
        scheduledFor,
        state: skipped ? 'skipped' : 'completed',
        startedAt: skipped ? null : now.toISOString(),
        completedAt: now.toISOString(),
      })
      const latest = results.get(routineId)
      // Keeps the result that was due last, which is what latestResults has to hold, even if
      // another one is stored after it.
      if (!latest || Date.parse(latest.scheduledFor) < Date.parse(scheduledFor)) {
        results.set(routineId, run)
      }
      if (!skipped) ran.push(id)
    }
  }
  const live = async (hours: number) => {
    // Twenty steps of three minutes make an hour, and each step ends with a pass.
    for (let i = 0; i < hours * 20; i++) {
      await clock.advance(180_000)
      pass()
    }
  }
  const hour = 3_600_000
  // The sleep comes first and the waking hours fill up the rest, so each call moves the clock on
  // by 24 hours. Skipped runs are not in the result.
  const runsOfNextDay = async (asleep: number) => {
    const before = ran.length
    clock.sleep(asleep * hour)
    await live(24 - asleep)
    return ran.slice(before)
  }

  // From noon to noon in UTC: the briefing is due at 11:00, or at 10:00 after the change in March.
  for (let day = 0; day < 30; day++) {
    const runs = await runsOfNextDay(0)
    expect(runs.filter((id) => id.startsWith('daily'))).toHaveLength(1)
    expect(runs.filter((id) => id.startsWith('email'))).toHaveLength(24)
  }
  // Asleep from noon until 11:30, the application misses the briefing at 10:00 and the mail checks
  // up to 11:00. Only the check at noon falls into the half hour awake.
  for (let day = 0; day < 3; day++) {
    const runs = await runsOfNextDay(23.5)
    expect(runs).toEqual([expect.stringMatching(/^email-triage .*T12:00:00Z$/)])
  }

  const right = clock.now().getTime()
  clock.set('2032-01-01T00:00Z')
  await live(1)
  // Back from 2032, the clock stands half an hour after the moment it left. From 12:30 to 12:30
  // there are 24 mail checks and one briefing, which makes 25.
  clock.set(new Date(right + hour / 2).toISOString())
  expect(await runsOfNextDay(0)).toHaveLength(25)
  clock.set('2030-11-02T12:30Z')
  // This hour takes up what the jump to November left behind, so that it does not add to the count
  // of the next day. That day has 25 runs again: the local hour that comes twice has two mail
  // checks, told apart by their UTC times.
  await live(1)
  expect(await runsOfNextDay(0)).toHaveLength(25)
  expect(new Set(ran).size).toBe(ran.length)
})
