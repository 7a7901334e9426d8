/*
 * Checks the recorder against a real routine store and a clock moved by hand. `openRecorder` puts
 * a thin layer before the store that collects saved samples and can be made to fail. The first
 * test covers availability intervals and lost samples, the second dispatch and freshness samples.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { processes } from '../../platform/system/processes.ts'
import type { OperatingMetricSample } from '../../shared/node/routineStore/operatingMetrics.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import { beginDispatchTurn } from '../../shared/routines/dispatchTurns.ts'
import { OperatingMetricsRecorder } from './OperatingMetricsRecorder.ts'
import { ProcessResourceSampler } from './ProcessResourceSampler.ts'

const second = 1000
const minute = 60 * second

async function openRecorder() {
  const { store } = await openRoutineStore()
  const saved: OperatingMetricSample[] = []
  const disk = { isFull: false }
  const clock = new TestClock()
  const recorder = new OperatingMetricsRecorder({
    workspaceId: 'workspace-1',
    clock,
    buildVersion: '1:a',
    sampler: new ProcessResourceSampler(processes),
    store: {
      // A sample reaches `saved` after the store has accepted it, so a failed write leaves no
      // trace there.
      async recordOperatingMetrics(samples) {
        if (disk.isFull) throw new Error('The disk is full.')
        await store.recordOperatingMetrics(samples)
        saved.push(...samples)
      },
    },
  })
  const observe = async (...runnable: RoutineId[]) => {
    await recorder.observe({ runnable, excludedOccurrences: [] })
    // `observe` doesn't wait for the write that it starts, so advancing by nothing gives that
    // write a turn before the test looks.
    await clock.advance(0)
  }
  return { recorder, clock, saved, disk, observe }
}

test('only time counts that was seen from both ends, and for what could run all the while', async () => {
  const { recorder, clock, saved, disk, observe } = await openRecorder()
  await observe('email-triage', 'calendar-refresh')
  await clock.advance(10 * second)
  // The same routines in another order after 10 seconds are no new observation. The interval
  // therefore still begins at 08:00:00 when the list changes at 30 seconds.
  await observe('calendar-refresh', 'email-triage')
  expect(saved).toEqual([])
  await clock.advance(20 * second)
  await observe('email-triage')
  expect(saved).toMatchObject([
    {
      kind: 'availability',
      from: '2030-05-01T08:00:00.000Z',
      at: '2030-05-01T08:00:30.000Z',
      runnable: ['email-triage'],
      residentBytes: expect.any(Number),
    },
  ])

  // Neither the interval with the sleep nor the one cut off by `reset` may yield a sample, so the
  // count stays at one.
  await clock.advance(20 * second)
  clock.sleep(minute)
  await observe('email-triage')
  await clock.advance(10 * second)
  recorder.reset()
  await observe()
  expect(saved).toHaveLength(1)

  // The first of these two samples fails to be saved; the next one that gets through reports it as
  // lost.
  disk.isFull = true
  await clock.advance(30 * second)
  await observe()
  disk.isFull = false
  await clock.advance(30 * second)
  await observe()
  expect(saved).toMatchObject([{}, { lostSamples: 1 }])
})

test('a turn tells how long its run has waited, and an account how old its data is', async () => {
  const { recorder, clock, saved } = await openRecorder()
  // Queued at 07:50 but scheduled for 07:55, the run is due at the later of the two.
  const run = makeOccurrence({ scheduledFor: '2030-05-01T07:55:00Z' })
  const queued = {
    ...run,
    dispatch: { queuedAt: '2030-05-01T07:50:00Z', startedAt: null, turn: 0 },
  }
  recorder.dispatch(beginDispatchTurn(queued, clock.now()))
  const inspection = { accounts: [{ key: 'a', observedAt: '2030-05-01T07:55:00.000Z' }] }
  const look = () =>
    recorder.noteFreshness('calendar-refresh', defaultRunProfile('anthropic'), inspection)
  // The second look at the same moment adds nothing. Six minutes later the pause of five minutes
  // is over, and the same date is recorded again.
  look()
  look()
  await clock.advance(6 * minute)
  look()
  await clock.advance(0)
  expect(saved).toMatchObject([
    { kind: 'dispatch', queuedAt: '2030-05-01T07:50:00.000Z', dueAt: '2030-05-01T07:55:00.000Z' },
    { kind: 'freshness', at: '2030-05-01T08:00:00.000Z' },
    { kind: 'freshness', at: '2030-05-01T08:06:00.000Z' },
  ])
})
