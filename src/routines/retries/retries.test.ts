/*
 * Follows the retry of a failed email-triage run from queueing to its end, on a clock that the
 * tests advance by hand. openAfterFailure scripts both the execution and the recovery plan, lets
 * the first run fail, and hands each test a scheduler whose retry is already waiting. Tests then
 * change the shared plan, the settings or the authorization and read the outcome from the history.
 */
import { expect, test } from 'vitest'
import { openScheduler } from '../../../test/support/openScheduler.ts'
import { makeStepReceipt } from '../../../test/support/routineRuns.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { routineIdSchema } from '../../shared/records/routines.ts'
import type { SupervisedRetryPlan } from '../RoutineRecovery.ts'

const minute = 60_000

/** Two accounts have failed, and recovery wants to try them again after five minutes. */
async function openAfterFailure() {
  const opened = await openScheduler()
  const { scheduler, clock, execution, recovery } = opened
  // Spread last into the plan each time recovery is asked, so a test that assigns to it later
  // changes the plans made from then on.
  const planned: Partial<SupervisedRetryPlan> = {}
  recovery.plan = async ({ lastSeenAt, occurrenceId, targetIds }) => [
    {
      sourceOccurrenceId: occurrenceId,
      workIds: ['work-1'],
      targetIds,
      scheduledFor: new Date(Date.parse(lastSeenAt) + 5 * minute).toISOString(),
      strategy: 'resume',
      identity: 'first',
      ...planned,
    },
  ]
  execution.missing = new Set(routineIdSchema.exclude(['email-triage']).options)
  // A run without a retry part fails for a and b; a retry completes just the targets it was given.
  execution.script = async ({ occurrence: { retry } }) => {
    const at = clock.now().toISOString()
    const targets = retry?.targetIds ?? ['a', 'b']
    const receipt = makeStepReceipt('email-triage', {
      startedAt: at,
      completedAt: at,
      ...(retry
        ? { completedTargetIds: targets }
        : { outcome: 'failed', failedTargetIds: targets, retryable: true }),
    })
    return { state: retry ? 'completed' : 'failed', completedAt: at, stepReceipts: [receipt] }
  }
  await scheduler.prepareSettings()
  scheduler.start()
  const source = await scheduler.runNow('email-triage')
  await clock.advance(minute)
  const retries = async (): Promise<RoutineOccurrence[]> =>
    (await opened.store.history('workspace-1', { limit: 100 })).items.filter(({ retry }) => retry)
  return { ...opened, source, planned, retries }
}

test('what failed is tried again at its time, once', async () => {
  const { clock, scheduler, source, store, retries } = await openAfterFailure()
  expect(await retries()).toMatchObject([
    {
      state: 'queued',
      message: 'Retrying automatically.',
      retry: { sourceOccurrenceId: source.occurrenceId, targetIds: ['a', 'b'], automatic: true },
    },
  ])
  await clock.advance(3 * minute)
  expect(await retries()).toMatchObject([{ state: 'queued' }])
  // The set-up took one minute. After four in total the retry still waits; after six its time,
  // five minutes after the failure, has passed.
  await clock.advance(2 * minute)
  expect(await retries()).toMatchObject([{ state: 'completed' }])
  // With the issue gone, a retry by the user finds nothing that failed and is refused as a
  // conflict.
  expect(await store.issues('workspace-1')).toEqual([])
  await expect(scheduler.retry(source.occurrenceId)).rejects.toThrow(
    'This work has already recovered. Refresh the issue list.',
  )
})

test('the user has a waiting retry brought forward, and what it lacks queued beside it', async () => {
  const { scheduler, source, planned, retries, recovery } = await openAfterFailure()
  const [waiting] = await retries()
  const retry = () => scheduler.retry(source.occurrenceId)
  const { occurrenceId } = waiting!
  // The plan still asks for a and b, which the waiting retry has, so the same run comes back with
  // a new message.
  expect(await retry()).toMatchObject({ occurrenceId, message: 'Retry requested.' })

  // b is with the first retry already, so c is left for a new run. The new identity gives that run
  // an id of its own.
  Object.assign(planned, { targetIds: ['b', 'c'], identity: 'second' })
  expect(await retry()).toMatchObject({ targetIds: ['c'], trigger: 'manual' })

  recovery.plan = async () => []
  await expect(retry()).rejects.toThrow(
    'No safe unfinished work is available to retry. Refresh the run details.',
  )
})

test.each([
  {
    name: 'its routine is switched off',
    change: { enabled: false },
    end: { state: 'cancelled', message: 'Stopped because routine settings changed.' },
  },
  {
    name: 'recovery wants it no more',
    authorize: null,
    end: {
      state: 'skipped',
      message: 'Recovery is waiting for its next eligible turn or is no longer needed.',
    },
  },
])('a retry ends when $name', async ({ change, authorize, end }) => {
  const { scheduler, clock, retries, recovery } = await openAfterFailure()
  if (change) await scheduler.updatePreference('email-triage', change)
  // Compared with null, since the other case leaves authorize undefined and must keep recovery as
  // it is.
  if (authorize === null) recovery.authorize = async () => null
  await clock.advance(5 * minute)
  expect(await retries()).toMatchObject([end])
})
