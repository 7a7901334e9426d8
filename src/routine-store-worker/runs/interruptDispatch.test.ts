/*
 * Checks what becomes of a run and its linked work when the turn that carried them out is stopped.
 * The table goes through the outcomes: wait for another turn, fail with or without a retry,
 * complete, or be cancelled. A second table holds interruptions that don't fit the run and must
 * change nothing. The last test covers work that can no longer be read. The cases share one
 * running run in turn 3 and override only what they are about.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'
import type { DispatchInterruption } from '../../shared/node/routineStore/dispatchInterruption.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { problemForFailureCode } from '../../shared/routines/problemForFailureCode.ts'

const started = '2030-05-01T08:00:00.000Z'
const stoppedAt = '2030-05-01T08:05:00.000Z'
const run = makeOccurrence({
  routineIds: ['task-capture'],
  state: 'running',
  startedAt: started,
  dispatch: { queuedAt: started, startedAt: started, turn: 3 },
})
const { workspaceId, occurrenceId } = run
/**
 * Proof for the only routine of the run, so with this receipt nothing is left to do when the time
 * runs out.
 */
const verified = makeStepReceipt('task-capture', {
  verification: {
    workId: 'work-1',
    generation: 0,
    evidenceRevision: '1',
    checkedAt: started,
    status: 'verified',
  },
})

/**
 * By default this fits the shared run exactly: same workspace, generation 0 and turn 3.
 */
const stop = (
  reason: DispatchInterruption['reason'],
  fields: Partial<DispatchInterruption> = {},
): DispatchInterruption => ({
  occurrenceId,
  workspaceId,
  generation: 0,
  turn: 3,
  stoppedAt,
  fenceToken: '0b4a4b9c-0a0c-4a52-9f0a-6f1f4e0f7b11',
  reason,
  ...fields,
})

/**
 * Stores the run with one linked work. Its checkpoint names turn 3 and the token 'turn-3', so a
 * test can see both replaced.
 */
async function openWithRun(
  runFields: Partial<typeof run> = {},
  workFields: Partial<WorkRecord> = {},
) {
  const opened = await openRoutineStore()
  const checkpoint = { occurrenceId, dispatchTurn: 3, executionToken: 'turn-3' }
  const work = makeWork({ generation: 0, checkpoint, ...workFields })
  await opened.store.admitWork({ ...run, ...runFields }, [work])
  return opened
}

/**
 * This effect alone makes a work count as unsettled, even when its summary counts no open change.
 */
const unsettled = { effect: 'external-mutation' } as const
/**
 * The keys must be exactly the routines of the run, or the whole interruption is ignored.
 */
const failures = {
  'task-capture': problemForFailureCode('task-capture', 'policy-blocked', false),
}

// Each row has a name, the interruption, changes to the run, changes to its work, the expected run
// and the expected state of the work. Work becomes 'pending' when the run is queued again and
// 'waiting' when it is not, but unsettled effects turn either into 'reconcile'.
test.each<[string, DispatchInterruption, Partial<typeof run>, Partial<WorkRecord>, object, string]>(
  [
    [
      'paused, waits for its next turn',
      stop('scheduler-stopped'),
      {},
      {},
      { state: 'queued', message: 'Progress saved. Waiting to continue.', stepReceipts: [] },
      'pending',
    ],
    [
      'paused amid a change, leaves it to recovery',
      stop('scheduler-stopped'),
      {},
      unsettled,
      {
        state: 'failed',
        stepReceipts: [
          {
            stepId: 'task-capture',
            outcome: 'partial',
            counts: { unverifiedEffects: 1 },
            retryable: false,
            problem: {
              code: 'interrupted',
              summary: 'Task Capture was interrupted',
              supervision: { status: 'reconcile' },
            },
          },
        ],
      },
      'reconcile',
    ],
    [
      'timed out, is tried again',
      stop('timeout'),
      {},
      {},
      {
        state: 'failed',
        interruptionReason: 'runtime-cancelled',
        stepReceipts: [{ retryable: true, problem: { code: 'timeout', automaticRetry: true } }],
      },
      'waiting',
    ],
    [
      'timed out with all its work proven, is complete',
      stop('timeout'),
      { stepReceipts: [verified] },
      {},
      { state: 'completed', message: 'Saved results verified.', stepReceipts: [verified] },
      'waiting',
    ],
    [
      'failed for want of permission, waits for it',
      stop('dispatch-failed', { failures }),
      {},
      {},
      {
        state: 'failed',
        stepReceipts: [
          { issueCode: 'policy-blocked', retryable: false, problem: { automaticRetry: false } },
        ],
      },
      'waiting',
    ],
    [
      'cancelled by the user in an earlier turn, ends',
      stop('user-cancelled', { turn: 2 }),
      {},
      {},
      { state: 'cancelled', completedAt: stoppedAt },
      'cancelled',
    ],
  ],
)('a run, %s', async (_, interruption, runFields, workFields, expected, workState) => {
  const { store } = await openWithRun(runFields, workFields)
  const interrupted = await store.interruptDispatch(interruption)
  // The run leaves turn 3 for turn 4 in each case, even when the user's request named turn 2. That
  // is why the repeated call below finds another turn; the cancelled run refuses it because it is
  // over.
  expect(interrupted).toMatchObject({ ...expected, dispatch: { turn: 4 } })
  expect(await store.occurrence(occurrenceId)).toEqual(interrupted)
  const [work] = await store.workForOccurrence(workspaceId, occurrenceId)
  expect(work?.state).toBe(workState)
  // A cancelled run returns before its works are given a new turn and token, so there is nothing
  // of this to compare.
  if (workState !== 'cancelled') {
    const { fenceToken } = interruption
    expect(work?.checkpoint).toMatchObject({ dispatchTurn: 4, executionToken: fenceToken })
  }
  // Told twice, it changes nothing more.
  expect(await store.interruptDispatch(interruption)).toBe(null)
})

// Unlike a cancellation by the user, a timeout must name the current turn exactly. A wrong
// generation is refused even from the user, and two named failures don't fit a run with one
// routine.
test.each([
  ['another turn', stop('timeout', { turn: 2 })],
  ['another generation', stop('user-cancelled', { generation: 1 })],
  [
    'a routine that the run lacks',
    stop('dispatch-failed', {
      failures: { ...failures, 'email-triage': failures['task-capture'] },
    }),
  ],
])('what stopped %s leaves a run alone', async (_, interruption) => {
  const { store } = await openWithRun()
  const revision = await store.revision()
  // The mismatch is found before anything is saved, so the revision stays too.
  expect(await store.interruptDispatch(interruption)).toBe(null)
  expect(await store.revision()).toBe(revision)
})

test('a run whose work is damaged beyond repair can be stopped, and counts as amid a change', async () => {
  const { store, database } = await openWithRun()
  // Both the row and its committed copy are spoiled, so that no repair can bring the work back.
  database.sql.exec(
    `UPDATE supervision SET payload = 'x'; UPDATE supervision_committed SET payload = 'y'`,
  )
  // Work that can't be read may have changed anything, so all routines of the run count as
  // unsettled, which here is one.
  expect(await store.interruptDispatch(stop('setup-paused'))).toMatchObject({
    state: 'failed',
    stepReceipts: [{ counts: { unverifiedEffects: 1 } }],
  })
  // The first stop has moved the run to turn 4. The user may name this turn or an earlier one, but
  // not a later one.
  expect(await store.interruptDispatch(stop('user-cancelled', { turn: 4 }))).toMatchObject({
    state: 'cancelled',
  })
})
