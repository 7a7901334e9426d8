/*
 * Runs the demand planner inside a real scheduler with a test clock and made-up evidence. The
 * tests change the mailbox, the meetings, the foreground or the free places, advance the clock so
 * that the scheduler makes its passes, and then look at the runs that were executed, still wait,
 * or were reported to recovery as late. The objects are shared and changeable, so a change made
 * between two advances is seen by the next pass.
 */
import { expect, test } from 'vitest'
import { openScheduler } from '../../../test/support/openScheduler.ts'
import { makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import type { DemandImpact } from '../DemandImpact.ts'
import { AdaptiveDemandPlanner } from './AdaptiveDemandPlanner.ts'
import type { SourceRefreshEvidence, UpcomingMeeting } from './Demand.ts'

const minute = 60_000
const account = 'inbox'

/** The scheduler at 08:10, between the times of its routines, and a mailbox checked so long ago. */
async function openDemand({ ageMinutes = 20, isForeground = true } = {}) {
  const clock = new TestClock('2030-05-01T08:10:00Z')
  const surroundings = { isForeground, meetings: [] as UpcomingMeeting[] }
  // Reads the clock at each call, so the same number of minutes gives a later time once the clock
  // has advanced.
  const minutesAgo = (minutes: number) =>
    new Date(clock.now().getTime() - minutes * minute).toISOString()
  const mailbox: SourceRefreshEvidence = {
    key: sha256Hex(account),
    identityRevision: 'identity-1',
    targetId: account,
    observedAt: minutesAgo(ageMinutes),
    recoveryTargetIds: [],
  }
  const demand = new AdaptiveDemandPlanner({
    clock,
    isForeground: () => surroundings.isForeground,
    evidence: {
      // Other routines have no evidence here; the planner skips a routine whose inspection is
      // undefined.
      inspect: async (routineId) =>
        routineId === 'email-triage' ? { accounts: [mailbox] } : undefined,
      meetings: async () => surroundings.meetings,
    },
  })
  const opened = await openScheduler({ clock, needs: { demand } })
  const { execution, store, recovery, scheduler } = opened
  const told: DemandImpact[][] = []
  // Takes the place of recovery's own handling, so that each list of late results can be looked at
  // afterwards.
  recovery.updateDemand = async (_, impacts) => void told.push(impacts)
  for (const id of ['task-capture', 'working-picture', 'calendar-refresh'] as const) {
    execution.missing.add(id)
  }
  const seen: RoutineOccurrence[] = []
  execution.script = async ({ occurrence }) => {
    seen.push(occurrence)
    // A mail run has to leave the mailbox fresh, or the evidence would go on asking for another
    // refresh after each run.
    if (occurrence.routineIds[0] === 'email-triage') mailbox.observedAt = minutesAgo(0)
    return undefined
  }
  scheduler.start()
  return {
    ...opened,
    surroundings,
    mailbox,
    told,
    seen,
    minutesAgo,
    /** The runs of a routine that nobody has planned. */
    demanded: (routineId: RoutineId) =>
      seen.filter(({ demand, routineIds }) => demand && routineIds[0] === routineId),
    waiting: () => store.activeOccurrences('workspace-1'),
  }
}

test('what the user looks at is refreshed once it is old', async () => {
  const { clock, demanded, surroundings } = await openDemand({ ageMinutes: 10 })
  // The mailbox was checked at 08:00. It is 14 minutes old now and 16 after the next advance, and
  // the refresh comes in between. The expected deadline lies an hour after that check.
  await clock.advance(4 * minute)
  expect(demanded('email-triage')).toEqual([])
  await clock.advance(2 * minute)
  expect(demanded('email-triage')).toMatchObject([
    {
      targetIds: [account],
      demand: {
        kind: 'freshness',
        deadlineAt: '2030-05-01T09:00:00.000Z',
        expiresAt: '2030-05-01T10:15:00.000Z',
      },
    },
  ])
  await clock.advance(20 * minute)
  // The first refresh made the mailbox fresh again, so 20 more minutes bring exactly one more.
  expect(demanded('email-triage')).toHaveLength(2)
  // In the background the mailbox grows old once more, but nobody looks at it and no meeting is
  // near, so no third run comes.
  surroundings.isForeground = false
  await clock.advance(10 * minute)
  expect(demanded('email-triage')).toHaveLength(2)
})

test('a meeting gets its briefing in the hour before it, and another when it has changed', async () => {
  const { clock, demanded, surroundings } = await openDemand({ isForeground: false })
  const meeting = { localDate: '2030-05-01', startsAt: '2030-05-01T09:30:00Z', revision: 'a' }
  surroundings.meetings = [meeting]
  // It is 08:25 and the meeting is 65 minutes away, too early for a briefing. The next advance
  // leads to 08:45, which is inside the hour. The expected deadline is ten minutes before the
  // start.
  await clock.advance(15 * minute)
  expect(demanded('daily-briefing')).toEqual([])
  await clock.advance(20 * minute)
  expect(demanded('daily-briefing')).toMatchObject([
    {
      targetIds: ['2030-05-01'],
      demand: { kind: 'deliverable', deadlineAt: '2030-05-01T09:20:00.000Z' },
    },
  ])
  // Day and start stay the same and only the revision differs, so the briefing that was made
  // already doesn't count for the changed meeting.
  surroundings.meetings = [{ ...meeting, revision: 'b' }]
  await clock.advance(minute)
  expect(demanded('daily-briefing')).toHaveLength(2)
})

test('a briefing that failed for an earlier day keeps no meeting from getting its own', async () => {
  const { clock, demanded, execution, scheduler, surroundings, minutesAgo } = await openDemand()
  const { script } = execution
  // Each run fails with this script, and the receipt names the earlier day as the failed target.
  execution.script = async () => {
    const completedAt = minutesAgo(0)
    const failedTargetIds = ['2030-04-30']
    const receipt = { outcome: 'failed', failedTargetIds, completedAt } as const
    const stepReceipts = [makeStepReceipt('daily-briefing', receipt)]
    return { state: 'failed', completedAt, stepReceipts }
  }
  await scheduler.runNow('daily-briefing', ['2030-04-30'])
  await clock.advance(minute)
  // The usual script has to be back before the meeting appears, or its own briefing would fail as
  // well. At 08:11 the meeting is 49 minutes away, so it is due at once.
  execution.script = script
  const startsAt = '2030-05-01T09:00:00Z'
  surroundings.meetings = [{ localDate: '2030-05-01', startsAt, revision: 'a' }]
  await clock.advance(minute)
  expect(demanded('daily-briefing')).toMatchObject([{ targetIds: ['2030-05-01'] }])
})

test.each([
  {
    name: 'has become fresh meanwhile',
    async happens({ mailbox, minutesAgo }: Opened) {
      mailbox.observedAt = minutesAgo(0)
    },
    ends: { state: 'skipped', message: 'This refresh is already current or no longer needed.' },
  },
  {
    name: 'is set in another way',
    async happens({ scheduler }: Opened) {
      const schedule = { frequency: 'hourly', minute: 30 } as const
      await scheduler.updatePreference('email-triage', { schedule })
    },
    ends: { state: 'cancelled', message: 'Stopped because routine settings changed.' },
  },
])('a refresh that waits for its turn ends when its routine $name', async ({ happens, ends }) => {
  const opened = await openDemand()
  const { clock, places, waiting, store } = opened
  // Without a free place the planned refresh can't begin and stays in the store, where the
  // following change can still reach it.
  places.free = 0
  await clock.advance(minute)
  const [run] = await waiting()
  expect(run).toMatchObject({ targetIds: [account], state: 'waiting-for-capacity' })
  // The change comes while the run waits. Fresh evidence makes the run needless, so it is skipped;
  // a new schedule cancels it instead.
  await happens(opened)
  await clock.advance(minute)
  expect(await store.occurrence(run!.occurrenceId)).toMatchObject(ends)
})

test('an account that recovery looks after is left to it', async () => {
  // The mailbox starts fresh, so that no demanded run comes before the one that is started by hand
  // below.
  const { clock, execution, scheduler, mailbox, demanded, minutesAgo } = await openDemand({
    ageMinutes: 0,
  })
  const problem = routineProblemForFailure('email-triage', 'authentication')
  execution.script = async ({ occurrence }) => ({
    state: 'failed',
    completedAt: clock.now().toISOString(),
    stepReceipts: [
      {
        stepId: 'email-triage',
        title: 'Email',
        outcome: 'failed',
        summary: 'No access',
        startedAt: occurrence.startedAt ?? minutesAgo(0),
        completedAt: minutesAgo(0),
        repairReceiptIds: [],
        actionReceiptIds: [],
        counts: {},
        completedTargetIds: [],
        failedTargetIds: [account],
        issueCode: null,
        retryable: true,
        problem,
      },
    ],
  })
  await scheduler.runNow('email-triage')
  await clock.advance(minute)
  // At 40 minutes it is far older than what brought a refresh in the first test. That none comes
  // is due to the failure, which names this account as its target.
  mailbox.observedAt = minutesAgo(40)
  await clock.advance(5 * minute)
  expect(demanded('email-triage')).toEqual([])
})

test('a wait is told once it costs the user something, but not for the time of a sleep', async () => {
  const { clock, places, told, waiting } = await openDemand({ ageMinutes: 50 })
  places.free = 0
  await clock.advance(58 * minute)
  expect(told.flat()).toEqual([])
  // The wait begins anew after the sleep: 55 minutes later nothing is told, 61 minutes later it
  // is. If the 58 minutes before it still counted, the second check would already find an impact.
  clock.sleep(10 * minute)
  await clock.advance(55 * minute)
  expect(told.flat()).toEqual([])
  await clock.advance(6 * minute)
  const [run] = await waiting()
  const { occurrenceId } = run!
  expect(told.at(-1)).toMatchObject([{ kind: 'freshness', occurrenceId, targetIds: [account] }])
})

type Opened = Awaited<ReturnType<typeof openDemand>>
