/*
 * Drives whole runs through the scheduler with a scripted handler and a clock that moves only when
 * a test advances it. The usual path is to open an executor, give the handler a script, start the
 * scheduler, ask for a run and advance the clock. What counts is then read from outside: the saved
 * occurrence, the requests the handler received and the progress events. The last test opens the
 * same store path again and again to see what survives a crash.
 */
import { setImmediate as eventLoopTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { openExecutor } from '../../../test/support/openExecutor.ts'
import {
  askForAi,
  block,
  complete,
  fail,
  failFor,
  hangOn,
  hangUntilStopped,
  reportFast,
  yieldTurns,
  yieldWithProblem,
} from '../../../test/support/ScriptedHandler.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineProgressEvent } from '../../shared/records/routineOverview.ts'

const second = 1000
const minute = 60 * second

test.each([
  {
    name: 'completes',
    script: complete,
    run: { state: 'completed', attention: 'none', message: 'Done.' },
    receipt: { stepId: 'email-triage', outcome: 'completed', problem: null, retryable: false },
  },
  {
    name: 'fails for one target',
    script: failFor('thread-1'),
    run: { state: 'partial', attention: 'partial' },
    receipt: { outcome: 'partial', failedTargetIds: ['thread-1'], retryable: true },
  },
  {
    name: 'is blocked',
    script: block,
    run: { state: 'blocked', attention: 'partial' },
    receipt: { outcome: 'blocked', issueCode: 'policy-blocked' },
  },
  {
    name: 'yields with a problem',
    script: yieldWithProblem,
    run: { state: 'failed', attention: 'failure' },
    receipt: { stepId: 'run', outcome: 'failed', problem: { code: 'invalid-output' } },
  },
  {
    name: 'throws',
    script: fail(new Error('Something broke.')),
    run: { state: 'failed', attention: 'failure' },
    receipt: { stepId: 'run', title: 'Routine interrupted', outcome: 'failed' },
  },
  {
    name: 'is cancelled by nobody',
    script: fail(new ProductError('cancelled', 'The AI runtime has stopped.')),
    run: { state: 'failed', interruptionReason: 'runtime-cancelled' },
    receipt: { outcome: 'partial', retryable: true, problem: { automaticRetry: true } },
  },
])('a run whose handler $name', async ({ script, run, receipt }) => {
  const { scheduler, clock, store, handler } = await openExecutor()
  handler.script = script
  scheduler.start()
  const { occurrenceId } = await scheduler.runNow('email-triage')
  await clock.advance(second)
  // Fields that a row leaves out are not compared, but the array of receipts must have exactly one
  // element, so a second receipt for the same run would fail here.
  expect(await store.occurrence(occurrenceId)).toMatchObject({ ...run, stepReceipts: [receipt] })
  expect(handler.requests).toHaveLength(1)
})

test('work that yields goes on where it stopped, with the same AI account', async () => {
  const { scheduler, clock, store, handler } = await openExecutor()
  // Two turns yield and the third completes, which is why the dispatch below stands at turn 3.
  handler.script = yieldTurns(2)
  scheduler.start()
  const { occurrenceId, workspaceId } = await scheduler.runNow('email-triage')
  await clock.advance(second)
  expect(await store.occurrence(occurrenceId)).toMatchObject({
    state: 'completed',
    message: 'Done after 2 turns.',
    dispatch: { turn: 3 },
    requestedProfile: { accountScope: 'account-1' },
  })
  // The first turn starts without a continuation; turns 2 and 3 get the batch that the turn before
  // them handed on.
  expect(handler.requests.map(({ continuation }) => continuation?.batch)).toEqual([undefined, 1, 2])
  expect(await store.workForOccurrence(workspaceId, occurrenceId)).toMatchObject([
    { state: 'waiting', checkpoint: { dispatchTurn: 3, lastAttemptState: 'completed' } },
  ])
})

test('without an AI account nothing is begun, and the failure says where it happened', async () => {
  const { scheduler, clock, store, handler, account } = await openExecutor()
  // Must be set before the scheduler starts, so that the run finds no account when its runtime is
  // prepared.
  account.accountScope = null
  scheduler.start()
  const { occurrenceId } = await scheduler.runNow('email-triage')
  await clock.advance(second)
  // The count is the name of the preparation that was under way when the failure was thrown; the
  // failure receipt copies it from there.
  expect(await store.occurrence(occurrenceId)).toMatchObject({
    state: 'failed',
    stepReceipts: [{ stepId: 'run', counts: { runtimePreparation: 1 } }],
  })
  expect(handler.requests).toEqual([])
})

test.each([
  { name: 'ends when it is stopped', script: hangUntilStopped },
  { name: 'answers late', script: hangOn },
])('a handler that hangs and $name changes nothing after the stop', async ({ script }) => {
  const { scheduler, clock, store, handler } = await openExecutor()
  const phases: string[] = []
  scheduler.notices.on('progress', ({ phase }) => phases.push(phase))
  handler.script = script
  scheduler.start()
  const { occurrenceId } = await scheduler.runNow('email-triage')
  await clock.advance(second)
  // The first run already hangs in its handler, so the new script serves only the run asked for
  // next.
  handler.script = complete
  const next = await scheduler.runNow('calendar-refresh')
  expect(await scheduler.cancel(occurrenceId)).toBe(true)
  await clock.advance(3 * second)
  expect(await store.occurrence(next.occurrenceId)).toMatchObject({ state: 'completed' })

  const cancelled = await store.occurrence(occurrenceId)
  expect(cancelled).toMatchObject({ state: 'cancelled', message: 'Routine cancelled by the user.' })
  // A copy is needed because the listener keeps pushing into the original array; comparing that
  // array with itself would prove nothing.
  const announced = [...phases]
  // The stopped handler now answers and also reports progress through its old callback. Neither
  // may reach the saved run or the listeners.
  handler.answer()
  handler.requests[0]!.onProgress({
    phase: 'generating',
    completed: 1,
    total: 1,
    currentStep: '',
    message: 'Too late',
    work: { unit: 'messages', completed: 1, total: 1, scopeRevision: '1' },
  })
  // Gives pending promise callbacks a real turn of the event loop, so that a late write would have
  // happened before the comparison.
  await eventLoopTurn()
  await clock.advance(minute)
  // Compares the whole record, so even a changed timestamp would be noticed.
  expect(await store.occurrence(occurrenceId)).toEqual(cancelled)
  expect(phases).toEqual(announced)
})

test('of many reports only the newest waits, and the last is always saved', async () => {
  let writes = 0
  const { scheduler, clock, store, handler } = await openExecutor({
    onRequest(name) {
      // Undefined lets the request go through to the store; the hook only counts here.
      if (name === 'recordOccurrence') writes++
      return undefined
    },
  })
  const events: RoutineProgressEvent[] = []
  scheduler.notices.on('progress', (event) => events.push(event))
  handler.script = async (request, scripted) => {
    // Forgets the writes made before the handler was called, so that only those caused by its
    // reports are counted.
    writes = 0
    await reportFast(500)(request, scripted)
    return hangUntilStopped(request, scripted)
  }
  scheduler.start()
  const { occurrenceId } = await scheduler.runNow('email-triage')
  await clock.advance(second)
  expect(writes).toBe(2)
  const { progress } = (await store.occurrence(occurrenceId))!
  expect(progress).toMatchObject({ completed: 500, work: { completed: 500 } })
  expect(progress!.message).toHaveLength(500)
  // The 0 is the report that runHandler sends before it calls the handler. Report 1 goes out at
  // once, 2 to 499 are overtaken while they wait, and 500 is the last.
  expect(events.map(({ completed }) => completed)).toEqual([0, 1, 500])
})

test.each([
  { trigger: 'by itself', state: 'queued', message: 'Paused.', stepReceipts: [] },
  {
    trigger: 'for the user',
    state: 'blocked',
    message: 'Routine blocked by the global pause.',
    stepReceipts: [{ title: 'Routine paused', issueCode: 'policy-blocked' }],
  },
])('a pause that comes as a run begins $trigger', async ({ trigger, ...run }) => {
  // The hook reads this constant while it is still being declared. That works because work is
  // admitted only after the executor has opened; an earlier call would throw.
  const opened = await openExecutor({
    onRequest(name) {
      // Admission comes before performTurn reads the policy, so the pause arrives after the run
      // was taken from the queue but is still seen by that turn.
      if (name === 'admitWork') opened.policy.globalPaused = true
      return undefined
    },
  })
  const { scheduler, clock, store, handler } = opened
  await scheduler.prepareSettings()
  scheduler.start()
  if (trigger === 'for the user') await scheduler.runNow('email-triage')
  else await clock.advance(6 * minute)
  await clock.advance(minute)
  // Exactly one run may exist. The automatic one must have no receipt, since it only goes back to
  // the queue.
  expect((await store.query({})).items).toMatchObject([run])
  expect(handler.requests).toEqual([])
})

test('a turn that can not finish from saved results asks for the AI in the next one', async () => {
  const hint = { kind: 'working-picture', token: 'a'.repeat(64) } as const
  const { scheduler, clock, store, handler } = await openExecutor({
    savedWork: {
      // Offers saved work until the run carries needsProvider, the flag that settleFailure sets
      // when a local turn turns out to need the AI.
      inspect: async ({ dispatch }) => (dispatch?.localContinuation?.needsProvider ? null : hint),
    },
  })
  handler.script = askForAi
  scheduler.start()
  const { occurrenceId } = await scheduler.runNow('working-picture')
  await clock.advance(minute)
  expect(handler.requests.map(({ execution }) => execution.localOnly)).toEqual([true, false])
  expect(await store.occurrence(occurrenceId)).toMatchObject({ state: 'completed' })
})

test('a crash in the middle of a turn does no turn twice that was saved', async () => {
  // This executor is never started; it supplies the path and a store through which the test looks
  // at the results.
  const { path, scheduler, store } = await openExecutor()
  await scheduler.prepareSettings()
  /** Opens the application on another day, when the calendar is due; the store dies in the first turn. */
  const open = async (day: number, seconds: number, lastRequest = Number.POSITIVE_INFINITY) => {
    const clock = new TestClock('2030-05-01T08:05:00Z')
    clock.sleep(day * 24 * 60 * minute + seconds * second)
    let requests = 0
    const opened = await openExecutor({
      path,
      clock,
      kinds: ['calendar-refresh'],
      onRequest(name) {
        // Counting starts with the first admission and then includes every request, whatever its
        // name.
        if (requests || name === 'admitWork') requests++
        // A promise that never settles stands for the dead store: the caller waits forever, as if
        // the process had ended there.
        return requests > lastRequest ? new Promise(() => {}) : undefined
      },
    })
    opened.handler.script = yieldTurns(1)
    opened.scheduler.start()
    await clock.advance(second)
    return { turns: opened.handler.requests, hasCrashed: requests > lastRequest }
  }
  // The store dies after 3 requests on day 1, after 6 on day 2 and so on, until a day's limit is
  // no longer reached and the loop ends.
  for (let day = 1; ; day++) {
    const { turns, hasCrashed } = await open(day, 0, 3 * day)
    if (!hasCrashed) break
    // Read between crash and restart: a continuation is present only if the end of the first turn
    // was saved.
    const [first] = (await store.activeOccurrences('workspace-1')).map((run) => run.continuation)
    // Opens again ten seconds later without a limit, and joins the requests of both openings.
    turns.push(...(await open(day, 10)).turns)
    const { items } = await store.history('workspace-1', { limit: 500 })
    // One run for each day so far: the restart must go on with the crashed run instead of adding
    // another.
    expect(items, `after request ${3 * day}`).toHaveLength(day)
    expect(items[0]).toMatchObject({ state: 'completed', message: 'Done after 1 turns.' })
    // Once the first turn's continuation was saved, only one request in both openings may lack
    // one. If the crash came earlier, repeating that turn is allowed.
    if (first) expect(turns.filter(({ continuation }) => !continuation)).toHaveLength(1)
  }
})
