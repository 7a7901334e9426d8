/*
 * Runs the scheduler and its recovery against a test clock and a scripted handler, and checks what
 * is tried again, held back, told to the user and left in the store after a failure. Each test
 * opens a recovery of its own, so no state passes between them. A typical one scripts a failure,
 * starts the scheduler, asks for a run and moves the clock, then changes the script or the account
 * and moves the clock again. Scripts and accounts are swapped between clock moves, so the next
 * pass meets the new state. The handler's requests, the notices told and the pending work are then
 * compared with what should remain.
 */
import { randomUUID } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { listAccounts, makeAccount } from '../../../test/support/connectedAccounts.ts'
import { makeMaintenanceResult } from '../../../test/support/makeMaintenanceResult.ts'
import { openRecovery } from '../../../test/support/openRecovery.ts'
import {
  complete,
  fail,
  failFor,
  makeResult,
  yieldTurns,
} from '../../../test/support/ScriptedHandler.ts'
import type { TestClock } from '../../../test/support/TestClock.ts'
import type { MemoryMaintenance } from '../../routines/memory/MemoryMaintenance.ts'
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import type { SourceAccess } from '../../shared/records/sources.ts'
import { groupIssuesByIncident, issueNeedsUser } from '../../shared/routines/issueAttention.ts'
import { routineProblem, routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import { EffectLease } from '../effects/EffectLease.ts'
import { SourcePreparation } from '../turn/SourcePreparation.ts'

const minute = 60_000
const today = '2030-05-01'

/**
 * An hour is 59 minutes of sleep and one minute that is advanced and awaited, so three hours make
 * three such rounds. The awaited minute comes last, so that each hour ends with the work that has
 * fallen due in it.
 */
async function passHours(clock: TestClock, hours: number) {
  for (let hour = 0; hour < hours; hour++) {
    clock.sleep(59 * minute)
    await clock.advance(minute)
  }
}

// The first row has no `off`, so no preference is changed and all five routines are expected. In
// the second, the routine that was asked for while nobody was signed in is gone by the time the
// sign-in returns, and the other four must not hang on it.
test.each([
  {
    name: 'nothing',
    routines: [
      'calendar-refresh',
      'email-triage',
      'task-capture',
      'daily-briefing',
      'working-picture',
    ],
  },
  {
    name: 'the first of them',
    off: 'working-picture' as const,
    routines: ['calendar-refresh', 'email-triage', 'task-capture', 'daily-briefing'],
  },
])(
  'two days signed out, then $name switched off: one notice, and each routine runs once',
  async ({ off, routines }) => {
    const { scheduler, clock, store, handler, account, recovery, told, asked } =
      await openRecovery()
    handler.script = complete
    await scheduler.prepareSettings()
    // A null scope is how these tests sign the user out; a string signs somebody in again.
    account.accountScope = null
    scheduler.start()
    await scheduler.runNow('working-picture')
    await clock.advance(minute)
    for (let hours = 0; hours < 48; hours += 6) {
      clock.sleep(6 * 60 * minute)
      await clock.advance(minute)
    }
    // Eight rounds of six hours and a minute lie behind this. The handler has had no request, and
    // the AI was asked once and the user told once, not once in each round.
    expect(handler.requests).toEqual([])
    expect(told).toHaveLength(1)
    expect(asked.times).toBe(1)

    if (off) await scheduler.updatePreference(off, { enabled: false })
    account.accountScope = 'account-1'
    scheduler.authorizationChanged({ providerId: 'anthropic' })
    await clock.advance(10 * minute)
    // The whole list is compared in order, so a routine that ran twice or out of turn fails this
    // as much as one that is missing.
    expect(handler.requests.map(({ routineId }) => routineId)).toEqual(routines)
    const pending = await store.pendingWork('workspace-1')
    const issues = await recovery.project(await store.issues('workspace-1'), 'workspace-1')
    const left = [...pending, ...issues.filter(({ dismissed }) => !dismissed)]
    // What belongs to the routine switched off may stay behind. Where `off` is undefined the
    // filter drops nothing, so nothing at all may be left there.
    expect(left.filter(({ routineId }) => routineId !== off)).toEqual([])

    // The earlier notice must not stand in for a new loss: signing out again takes the notices
    // from 1 to 2.
    account.accountScope = null
    await scheduler.runNow('email-triage')
    await clock.advance(minute)
    expect(told).toHaveLength(2)
  },
)

/** A mail check finds nobody signed in, then a mailbox fails, and in its retry again the sign-in. */
async function loseSignInTwice() {
  const opened = await openRecovery()
  const { scheduler, clock, handler } = opened
  const refused = new RoutineStageError('authentication', 'Refused.')
  const problem = routineProblem('email-triage', refused, { retryable: true })
  // The three ways to fail differ on purpose in shape: a blocked result that carries a retryable
  // problem, a failure of one account, and the refusal itself.
  const turns = [
    async () => makeResult({ outcome: 'blocked', problem }),
    failFor('account-1'),
    fail(refused),
  ]
  const done = async () => makeResult({ completedTargetIds: ['account-1'] })
  // Each request takes the next turn off the list, whatever routine it is for. Once the three are
  // used up, `done` answers, which completes the account that had failed.
  handler.script = (...given) => (turns.shift() ?? done)(...given)
  scheduler.start()
  await scheduler.runNow('email-triage')
  await clock.advance(3 * minute)
  // Guards the tests built on this: had a retry not come within the three minutes, a failure would
  // still be waiting in the list and they would start from another state.
  expect(turns).toEqual([])
  return opened
}

// The account keeps its scope here, so the sign-in was refused by the script alone. With the mail
// check switched off, no further run of it can show that the sign-in works, and the run of another
// routine still has to get through within a minute.
test('a sign-in that is back holds up nobody, though the routine that missed it last is switched off', async () => {
  const { scheduler, clock, store } = await loseSignInTwice()
  await scheduler.updatePreference('email-triage', { enabled: false })
  await scheduler.runNow('working-picture')
  await clock.advance(minute)
  expect(await store.activeOccurrences('workspace-1')).toEqual([])
})

test('a sign-in that is still missing then is told again', async () => {
  const { scheduler, clock, account, told } = await loseSignInTwice()
  account.accountScope = null
  await scheduler.updatePreference('email-triage', { enabled: false })
  // The two losses have been told of already or not, so the count is taken relative to what is
  // there. Ten minutes may then add one notice, neither none nor several.
  const before = told.length
  await scheduler.runNow('working-picture')
  await clock.advance(10 * minute)
  expect(told).toHaveLength(before + 1)
})

test('nothing is left of what has failed in several ways once all of it is done', async () => {
  const { scheduler, clock, store } = await loseSignInTwice()
  scheduler.authorizationChanged({ providerId: 'anthropic' })
  // Both lists are read after these three hours, because a notice can be gone while work for it is
  // still pending, and such work would be tried again later.
  await passHours(clock, 3)
  expect(await store.issues('workspace-1')).toEqual([])
  expect(await store.pendingWork('workspace-1')).toEqual([])
})

test.each(['something has changed', 'the user asks for a run'])(
  'an AI that refuses who is signed in is asked again once %s',
  async (reason) => {
    const { scheduler, clock, store, handler, told } = await openRecovery()
    handler.script = fail(new RoutineStageError('authentication', 'Refused.'))
    scheduler.start()
    await scheduler.runNow('working-picture')
    await clock.advance(2 * minute)
    await passHours(clock, 24)
    // A day has passed in 24 hourly rounds, yet at most three requests may have reached the AI
    // that refuses. Retrying in each round would give about 24.
    expect(handler.requests.length).toBeLessThan(4)
    expect(told).toHaveLength(1)

    handler.script = complete
    // Both ways out start from the same state. The first reports a change without asking for any
    // run, the second asks for a run without reporting a change, and either has to clear the
    // issues.
    if (reason === 'something has changed') {
      scheduler.authorizationChanged({ providerId: 'anthropic' })
    } else await scheduler.runNow('working-picture')
    await clock.advance(10 * minute)
    expect(await store.issues('workspace-1')).toEqual([])
    expect(await store.activeOccurrences('workspace-1')).toEqual([])
  },
)

test('what a spent allowance has stopped is done by itself once there is a new one', async () => {
  const { scheduler, clock, store, handler } = await openRecovery()
  handler.script = async ({ routineId }) => {
    const failure = new RoutineStageError('usage-exhausted', 'Nothing is left.')
    // The other routines throw the failure, while the briefing returns it as a result. There the
    // day's own problem is retryable, but the problem of the run lists no target for an automatic
    // retry, so the two say different things about the same day.
    if (routineId !== 'daily-briefing') throw failure
    const problem = routineProblem(routineId, failure, { retryable: true })
    return makeResult({
      outcome: 'failed',
      completedTargetIds: [],
      failedTargetIds: [today],
      targetProblems: { [today]: problem },
      problem: { ...problem, automaticRetryTargetIds: [] },
    })
  }
  scheduler.start()
  await scheduler.runNow('daily-briefing')
  await passHours(clock, 5)
  const tries = handler.requests.filter(({ routineId }) => routineId === 'daily-briefing')
  // The first run counts as well, so five hours may bring six retries at most.
  expect(tries.length).toBeLessThan(8)

  // Nobody asks for a run or reports a change from here on. The clock alone has to bring the day
  // back, within five hours of the allowance being there again.
  handler.script = async () => makeResult({ completedTargetIds: [today] })
  await passHours(clock, 5)
  expect(await store.issues('workspace-1')).toEqual([])
})

test('a mailbox that fails anew is tried again, though its notice has stood for another since', async () => {
  const { scheduler, clock, store, handler, recovery } = await openRecovery()
  let failuresOfAnn = 0
  // Counts the retries that name Ann first. The runs that the user asks for name no target, so
  // they are not among them.
  const triesOfAnn = () => handler.requests.filter(({ targetIds }) => targetIds[0] === 'ann').length
  handler.script = async ({ routineId, targetIds }) => {
    if (routineId !== 'email-triage') return makeResult()
    const problems = {
      ann: routineProblem(routineId, new RoutineStageError('timeout', 'Slow.'), {
        retryable: true,
      }),
      bob: routineProblem(routineId, new RoutineStageError('permission', 'Refused.')),
    }
    // Without targets both mailboxes are asked. Bob stands first, so when both fail the run's own
    // problem is Bob's refusal, and Ann's timeout is found under her target alone.
    const asked = (['bob', 'ann'] as const).filter((id) => !targetIds[0] || targetIds.includes(id))
    // Bob is refused each time and does not touch the counter, because the left side already
    // decides for him. Ann's counter drops with each request that asks her: from 2 she fails at 2
    // and at 1, and succeeds at 0.
    const failed = asked.filter((id) => id === 'bob' || failuresOfAnn-- > 0)
    return makeResult({
      outcome: failed.length ? 'partial' : 'completed',
      completedTargetIds: asked.filter((id) => !failed.includes(id)),
      failedTargetIds: failed,
      targetProblems: Object.fromEntries(failed.map((id) => [id, problems[id]])),
      problem: failed[0] ? problems[failed[0]] : null,
    })
  }
  // Dismissed issues are left out, and the ids are sorted because the order of the issues is of no
  // concern. Repeated ids are kept, so two notices that show the same mailbox would fail the
  // comparison.
  const shownTargets = async () => {
    const issues = await recovery.project(await store.issues('workspace-1'), 'workspace-1')
    return issues.flatMap(({ dismissed, targetIds }) => (dismissed ? [] : targetIds)).sort()
  }
  scheduler.start()
  // In each pass the run that was asked for uses up Ann's first failure, the first retry her
  // second, and the second retry succeeds. That makes 2 retries after the first pass and 4 after
  // the second, which fails if her old notice keeps the second pass from retrying.
  for (const tries of [2, 4]) {
    failuresOfAnn = 2
    await scheduler.runNow('email-triage')
    await clock.advance(1000)
    expect(await shownTargets()).toEqual(['ann', 'bob'])
    for (let minutes = 0; minutes < 20; minutes++) await clock.advance(minute)
    expect(triesOfAnn()).toBe(tries)
    // Ann's notice goes with her success, while Bob's refusal stays shown and is the notice that
    // stands in between the two passes.
    expect(await shownTargets()).toEqual(['bob'])
  }
})

test('a mailbox that fails for another reason when it is tried again has failed twice, not anew in each pass', async () => {
  const { scheduler, clock, store, handler } = await openRecovery()
  const sourceAccess: SourceAccess = {
    providerId: 'anthropic',
    accountId: 'ada',
    identityRevision: 'a'.repeat(64),
    connectorId: 'gmail',
    resource: 'mail',
  }
  const failure = { stage: 'read', code: 'unavailable', count: 1 }
  handler.script = async ({ routineId, targetIds }) => {
    // A run without targets loses the connection and names the source, while a retry of the
    // mailbox times out and names none. The cause thus changes back and forth between the passes
    // for one and the same mailbox.
    const cause = !targetIds.length
      ? new ProductError('runtime-unavailable', 'Lost.', { failure, sourceAccess })
      : new RoutineStageError('timeout', 'Slow.')
    return makeResult({
      outcome: 'partial',
      failedTargetIds: ['ada'],
      problem: routineProblem(routineId, cause, { retryable: true }),
    })
  }
  await scheduler.prepareSettings()
  scheduler.start()
  await scheduler.runNow('task-capture')
  // Twenty steps of half a minute, ten minutes in all.
  for (let seconds = 0; seconds < 600; seconds += 30) await clock.advance(minute / 2)
  const ofCapture = ({ routineId }: { routineId: string }) => routineId === 'task-capture'
  const works = (await store.pendingWork('workspace-1')).filter(ofCapture)
  // The work for the mailbox must still be pending here, as nothing has succeeded yet. Its id
  // leads to the episode that counts the attempts.
  const { id } = works.find(({ checkpoint }) => checkpoint.recoveryTarget === 'ada')!
  const episode = await store.readSupervision('episode', `${id}:0`)
  const tries = handler.requests.filter(ofCapture).length
  expect(tries).toBeGreaterThan(2)
  // An attempt stands for a request that was made. If each change of cause were counted as a
  // failure anew, the attempts would outgrow the requests.
  expect(episode!.attempts).toBeLessThanOrEqual(tries)

  handler.script = async () => {
    // The good result also says that this very source was read, with the same access that the
    // failure named, so that it answers the failure of the source and not just that of the target.
    const observation = { access: sourceAccess, observedAt: clock.now().toISOString() }
    return makeResult({ completedTargetIds: ['ada'], sourceObservations: [observation] })
  }
  await passHours(clock, 2)
  expect(await store.issues('workspace-1')).toEqual([])
})

test('the notice of a lost sign-in goes with the next good run, however its retries have failed', async () => {
  const { scheduler, clock, store, handler, account, recovery } = await openRecovery({
    kinds: ['email-triage'],
  })
  // The same timeout is used in two shapes: first as the failure of a whole run, then in a result
  // that names the mailbox as failed.
  const slow = new RoutineStageError('timeout', 'Slow.')
  const problem = routineProblem('email-triage', slow, { retryable: true })
  const unread = makeResult({ outcome: 'failed', failedTargetIds: ['ada'], problem })
  account.accountScope = null
  scheduler.start()
  await scheduler.runNow('email-triage')
  await clock.advance(minute)
  account.accountScope = 'account-1'
  scheduler.authorizationChanged({ providerId: 'anthropic' })
  // The script is swapped before the clock moves, so the first retry after the sign-in already
  // meets the timeout and not a good answer.
  handler.script = fail(slow)
  await clock.advance(minute)
  handler.script = async () => unread
  await clock.advance(6 * minute)

  handler.script = async () => makeResult({ completedTargetIds: ['ada'] })
  await passHours(clock, 2)
  const issues = await recovery.project(await store.issues('workspace-1'), 'workspace-1')
  // Dismissed issues may remain in the list, but no work may, since pending work would go on being
  // tried for a notice that is gone.
  expect(issues.filter(({ dismissed }) => !dismissed)).toEqual([])
  expect(await store.pendingWork('workspace-1')).toEqual([])
})

test('a lost sign-in that several sources meet is one notice, which names the AI', async () => {
  const { scheduler, clock, store, handler, recovery, told } = await openRecovery()
  // The three routines share one account id. The calendar has another connector and resource than
  // the two that read mail, so the sources alone would not make this one matter.
  const accessOf = (routineId: RoutineId): SourceAccess => {
    const isOfCalendar = routineId === 'calendar-refresh'
    return {
      providerId: 'anthropic',
      accountId: 'ada',
      identityRevision: 'a'.repeat(64),
      connectorId: isOfCalendar ? 'google-calendar' : 'gmail',
      resource: isOfCalendar ? 'calendar' : 'mail',
    }
  }
  // The failure lies in the runtime and concerns the sign-in, although the error below also names
  // a source. That is why a single notice about the AI is expected and none about a mailbox or
  // calendar.
  const failure = { stage: 'runtime', code: 'authentication', count: 1 }
  handler.script = async ({ routineId }) => {
    const detail = { failure, sourceAccess: accessOf(routineId) }
    const error = new ProductError('runtime-unavailable', 'Refused.', detail)
    return makeResult({
      outcome: 'failed',
      failedTargetIds: ['ada'],
      completedTargetIds: [],
      problem: routineProblem(routineId, error),
    })
  }
  scheduler.start()
  for (const routineId of ['task-capture', 'email-triage', 'calendar-refresh'] as const) {
    await scheduler.runNow(routineId)
  }
  for (let minutes = 0; minutes < 60; minutes++) await clock.advance(minute)
  expect(told).toHaveLength(1)
  const issues = await recovery.project(await store.issues('workspace-1'), 'workspace-1')
  // There may be several issues, one for each routine, but they have to fall into one group. A
  // second group would mean that the user sees the same loss twice.
  const [matter, another] = groupIssuesByIncident(issues)
  expect(matter!.issues[0]!.problem).toMatchObject({ action: 'ai-settings' })
  expect(another).toBeUndefined()

  handler.script = async ({ routineId }) => {
    // Each routine reports the access that its own failure had named, so that all three are
    // answered by the good runs.
    const observation = { access: accessOf(routineId), observedAt: clock.now().toISOString() }
    return makeResult({ completedTargetIds: ['ada'], sourceObservations: [observation] })
  }
  scheduler.authorizationChanged({ providerId: 'anthropic' })
  await clock.advance(10 * minute)
  expect(await store.issues('workspace-1')).toEqual([])
})

test.each([
  { name: 'that another routine has read since', owner: 'a', isAsked: true },
  { name: 'that belongs to somebody else since', owner: 'b', isAsked: false },
])('a calendar $name is kept from nobody because one routine is refused', async (given) => {
  const accessOf = (owner: string): SourceAccess => ({
    providerId: 'anthropic',
    accountId: 'ada',
    identityRevision: owner.repeat(64),
    connectorId: 'google-calendar',
    resource: 'calendar',
  })
  // The catalog, the refusals and the observations read these two while they run, so a change
  // further down reaches them without opening anything anew.
  let owner = 'a'
  let isLost = false
  const { scheduler, clock, store, handler, recovery } = await openRecovery({
    catalog() {
      const identityRevisionHash = owner.repeat(64)
      const connectorId = 'google-calendar'
      return listAccounts([makeAccount('ada', { connectorId, identityRevisionHash })])
    },
  })
  const failure = { stage: 'read', code: 'permission', count: 1 }
  const refuse = (owner: string) =>
    new ProductError('policy-blocked', 'Refused.', { failure, sourceAccess: accessOf(owner) })
  const refreshes: string[] = []
  handler.script = async ({ routineId, execution }) => {
    if (routineId !== 'task-capture' && routineId !== 'calendar-refresh') return makeResult()
    const source = { resource: 'calendar' as const, accountId: 'ada' }
    // Asks whether the read is to be kept back. A problem that comes back here is returned as the
    // result of the run, in place of a read.
    const deferred = await execution.dependencies.beforeRead(source)
    if (routineId === 'calendar-refresh') refreshes.push(deferred ? 'kept' : 'read')
    // The task capture is refused in any case. The calendar refresh is refused only once the
    // calendar is lost, and only if it was let through to read.
    const isRefused = routineId === 'task-capture' || (isLost && !deferred)
    // Until the calendar is lost, the refusal goes on naming owner 'a', even after it has come to
    // belong to 'b'. It then speaks of an identity that the catalog no longer shows.
    const problem = isRefused ? routineProblem(routineId, refuse(isLost ? owner : 'a')) : deferred
    const observation = { access: accessOf(owner), observedAt: clock.now().toISOString() }
    return problem
      ? makeResult({ outcome: 'failed', failedTargetIds: ['ada'], completedTargetIds: [], problem })
      : makeResult({ completedTargetIds: ['ada'], sourceObservations: [observation] })
  }
  scheduler.start()
  await scheduler.runNow('task-capture')
  await passHours(clock, 4)
  // At first the refusal of one routine does keep the calendar from the other, which is the state
  // that both rows have to get out of.
  expect(refreshes.slice(-2)).toEqual(['kept', 'kept'])

  owner = given.owner
  // With the same owner, a run that the user asks for has to show that the calendar can be read.
  // With a new owner nobody asks, and the changed identity in the catalog has to be enough.
  if (given.isAsked) await scheduler.runNow('calendar-refresh')
  await passHours(clock, 2)
  // The two hours before may still hold a refresh that was kept back, so they are dropped. The
  // twelve hours after must hold reads alone, and at least one, as an empty list would not equal
  // the expected set.
  refreshes.length = 0
  await passHours(clock, 12)
  expect(new Set(refreshes)).toEqual(new Set(['read']))
  const issues = await recovery.project(await store.issues('workspace-1'), 'workspace-1')
  const told = issues.filter(({ dismissed }) => !dismissed)
  // For the same owner the refusal of the task capture is still true and stays told. For a new
  // owner it is about somebody else, and nothing is shown.
  expect(told.map(({ routineId }) => routineId)).toEqual(given.isAsked ? ['task-capture'] : [])

  // Whoever has put that notice away still learns that the calendar can't be read any more.
  await recovery.acknowledge(told.flatMap(({ problem }) => problem?.supervision?.incidentIds ?? []))
  // From here the calendar refresh is refused too, under the present owner. Having acknowledged
  // the earlier incident must not silence this one.
  isLost = true
  await passHours(clock, 8)
  const left = await recovery.project(await store.issues('workspace-1'), 'workspace-1')
  expect(left.filter(issueNeedsUser).map(({ routineId }) => routineId)).toContain(
    'calendar-refresh',
  )
})

test.each([
  { end: 'is read again by itself', isRefused: false },
  { end: 'is told of again when it is still refused', isRefused: true },
])('a mailbox that was refused, and then switched off for a while, $end', async (given) => {
  const sourceAccess: SourceAccess = {
    providerId: 'anthropic',
    accountId: 'ada',
    identityRevision: null,
    connectorId: 'gmail',
    resource: 'mail',
  }
  // The catalog and the script share these flags. `wasRead` keeps the outcome of the last mail
  // check that was made while the mailbox was switched on.
  let isOff = false
  let isRefused = true
  let wasRead = false
  let isKnown = true
  const { scheduler, clock, store, handler, recovery } = await openRecovery({
    catalog() {
      if (!isKnown) throw new ProductError('runtime-unavailable', 'No accounts.')
      const ada = makeAccount('ada', { connectorId: 'gmail' })
      // The account itself stays in the catalog. Switching off changes whether its resources may
      // be read, not whether it is known.
      const resources = ada.resources.map((one) => ({ ...one, readEnabled: !isOff }))
      return listAccounts([{ ...ada, resources }])
    },
  })
  const failure = { stage: 'read', code: 'permission', count: 1 }
  const refusal = new ProductError('policy-blocked', 'Refused.', { failure, sourceAccess })
  handler.script = async ({ routineId, execution }) => {
    if (routineId !== 'email-triage' || isOff) return makeResult()
    const source = { resource: 'mail' as const, accountId: 'ada' }
    const deferred = await execution.dependencies.beforeRead(source)
    // A read that is kept back counts as a problem even when the mailbox would answer by now.
    // `wasRead` thus becomes true only if the earlier refusal no longer holds the read back.
    const problem = deferred ?? (isRefused ? routineProblem(routineId, refusal) : null)
    wasRead = !problem
    return problem
      ? makeResult({ outcome: 'failed', failedTargetIds: ['ada'], completedTargetIds: [], problem })
      : makeResult({ completedTargetIds: ['ada'] })
  }
  const change = { providerId: 'anthropic', accountKey: 'ada' } as const
  const readNotices = async () => {
    const issues = await recovery.project(await store.issues('workspace-1'), 'workspace-1')
    return issues.filter(issueNeedsUser).length
  }
  scheduler.start()
  await passHours(clock, 3)
  expect(await readNotices()).toBe(1)
  isOff = true
  scheduler.authorizationChanged(change)
  await passHours(clock, 2)
  // A mailbox that the user has switched off needs nothing from them, so its notice goes while it
  // is off, before anything has been read again.
  expect(await readNotices()).toBe(0)
  isOff = false
  isRefused = given.isRefused
  scheduler.authorizationChanged(change)
  await passHours(clock, 3)
  // Where the mailbox is still refused this expects 1, otherwise 0. The notice that went while it
  // was off therefore has to come back by itself.
  expect(await readNotices()).toBe(Number(given.isRefused))
  expect(wasRead).toBe(!given.isRefused)
  isKnown = false
  // No time passes before this, and no run is made. The notice goes because the catalog now throws
  // while the issues are projected, so nothing vouches for the mailbox any more.
  expect(await readNotices()).toBe(0)
})

test.each(['asks for a run', 'signs in again'])(
  'who %s after an outage of the AI need not wait for the next look at it',
  async (deed) => {
    const { scheduler, clock, handler } = await openRecovery()
    handler.script = fail(new RoutineStageError('network', 'Nobody answers.'))
    scheduler.start()
    await scheduler.runNow('daily-briefing', [today])
    await clock.advance(150 * minute)
    handler.script = yieldTurns(1)
    handler.requests.length = 0
    await clock.advance(10 * minute)
    // The script would no longer fail, but nothing is begun in these ten minutes. That shows that
    // what is begun afterwards comes from the deed and not from a look that was due anyway.
    expect(handler.requests).toEqual([])
    // The routine asked for is another than the one that failed, so the request has to set free
    // the waiting work of the others as well.
    if (deed === 'asks for a run') await scheduler.runNow('working-picture')
    else scheduler.authorizationChanged({ providerId: 'anthropic' })
    await clock.advance(minute)
    const begun = handler.requests.map(({ routineId }) => routineId)
    expect(begun).toContain('calendar-refresh')
    expect(begun.filter((routineId) => routineId === 'daily-briefing')).toHaveLength(2)
  },
)

test.each([
  { answer: 'does not answer', isAnswered: false },
  { answer: 'answers, and then fails', isAnswered: true },
])(
  'who asks again and again while the AI $answer puts off no look at it',
  async ({ isAnswered }) => {
    const { scheduler, clock, handler, asked } = await openRecovery()
    handler.script = fail(new RoutineStageError('network', 'Nobody answers.'))
    // In one row the AI gives no sign of itself. In the other it answers when it is looked at,
    // while each run still ends in the network failure.
    asked.isAnswered = isAnswered
    scheduler.start()
    await scheduler.runNow('email-triage')
    await clock.advance(10 * minute)
    for (let times = 1; times <= 3; times++) {
      await scheduler.runNow('working-picture')
      await clock.advance(minute)
      // After the third request there have been at least 3 looks. If each request pushed the next
      // look further away, the count would fall behind the requests.
      expect(asked.times).toBeGreaterThanOrEqual(times)
    }
    asked.isAnswered = true
    handler.script = complete
    handler.requests.length = 0
    await clock.advance(15 * minute)
    // The last request was made before the AI recovered, and no new one follows. Its routine has
    // to be begun within the quarter of an hour all the same.
    expect(handler.requests.map(({ routineId }) => routineId)).toContain('working-picture')
  },
)

test('accounts that can not be found are looked for again once something has changed', async () => {
  const unknown = makeAccount('ada', { identityState: 'unverified', accountAddress: null })
  const accounts = { known: unknown, searches: 0 }
  const sources = new SourcePreparation({
    // Both ways hand out the account as it is at that moment, but only a discovery counts as a
    // search. Replacing `known` later therefore changes what both of them find.
    peek: async () => listAccounts([accounts.known]),
    async discover() {
      accounts.searches++
      return listAccounts([accounts.known])
    },
  })
  const { scheduler, clock, store, handler, told } = await openRecovery({
    sources,
    kinds: ['email-triage'],
  })
  handler.script = complete
  scheduler.start()
  await scheduler.runNow('email-triage')
  await clock.advance(2 * minute)
  await passHours(clock, 24)
  // At most three searches in a day of hourly rounds, and one notice. Looking again in each run
  // would search about 24 times.
  expect(accounts.searches).toBeLessThan(4)
  expect(told).toHaveLength(1)

  // The account can be found from now on, but that alone tells the scheduler nothing. The reported
  // change has to end the wait for the next search.
  accounts.known = makeAccount('ada')
  scheduler.authorizationChanged({ providerId: 'anthropic' })
  await clock.advance(10 * minute)
  expect(handler.requests.map(({ routineId }) => routineId)).toContain('email-triage')
  expect(await store.issues('workspace-1')).toEqual([])
})

test('what fails while the clock is two years ahead keeps nothing waiting for that day', async () => {
  const { scheduler, clock, store, handler } = await openRecovery()
  handler.script = fail(new RoutineStageError('network', 'The AI could not be reached.'))
  scheduler.start()
  await scheduler.runNow('email-triage')
  await clock.advance(minute)
  // Two years are 730 days. Waits that are set while the clock stands there would end far beyond
  // the day to which it is put back.
  clock.sleep(2 * 365 * 24 * 60 * minute)
  // No certificate is valid on that day, so nothing can be reached.
  await clock.advance(20 * minute)
  // The failures are now dated in the future. From 08:21 the fifty minutes below reach 09:11,
  // which takes in the next hourly calendar run after the one that was missed.
  clock.set('2030-05-01T08:21:00Z')
  handler.script = complete
  handler.requests.length = 0
  await clock.advance(50 * minute)
  // The calendar of 08:05 is still missing.
  const due = ['calendar-refresh', 'email-triage', 'calendar-refresh']
  expect(handler.requests.map(({ routineId }) => routineId)).toEqual(due)
  expect(await store.activeOccurrences('workspace-1')).toEqual([])
  expect(await store.issues('workspace-1')).toEqual([])

  clock.sleep(24 * 60 * minute)
  handler.requests.length = 0
  await clock.advance(2 * minute)
  // A day later the routines have to come due as on any other day. Something still waiting for the
  // day two years ahead would leave fewer than five requests.
  expect(handler.requests).toHaveLength(5)
})

test.each([
  { what: 'a failed run', routineId: 'email-triage' as const, targetIds: [] },
  { what: 'the briefing of one day', routineId: 'daily-briefing' as const, targetIds: [today] },
])(
  'after a sign-in elsewhere, the user has $what tried again',
  async ({ routineId, targetIds }) => {
    const { scheduler, clock, store, handler, account } = await openRecovery()
    handler.script = async ({ targetIds }) => makeResult({ completedTargetIds: targetIds })
    account.accountScope = null
    scheduler.start()
    const { occurrenceId } = await scheduler.runNow(routineId, targetIds)
    await clock.advance(minute)
    const refused = 'No safe unfinished work is available to retry. Refresh the run details.'
    // While nobody is signed in the retry is turned down, and it must leave the run fit to be
    // retried, as the same occurrence is used again below.
    await expect(scheduler.retry(occurrenceId)).rejects.toThrow(refused)

    // The sign-in returns without being reported through `authorizationChanged`, as it happened
    // elsewhere. The retry itself has to notice it.
    account.accountScope = 'account-1'
    const retry = await scheduler.retry(occurrenceId)
    await clock.advance(minute)
    expect(await store.occurrence(retry.occurrenceId)).toMatchObject({ state: 'completed' })
    // An array must match in length too, so this is one request in all: the run made while signed
    // out did not reach the handler, and the retry keeps the routine and targets of that run.
    expect(handler.requests).toMatchObject([{ routineId, targetIds }])
    expect(await store.issues('workspace-1')).toEqual([])
  },
)

test('a retry that ends well and settles nothing is repeated ever more rarely', async () => {
  const { scheduler, clock, handler } = await openRecovery()
  handler.script = failFor('a')
  scheduler.start()
  await scheduler.runNow('task-capture')
  await clock.advance(minute / 2)
  // The runs end well from here, but their result does not name 'a' as completed, so the failure
  // of 'a' stays open after each retry.
  handler.script = complete
  handler.requests.length = 0
  // The bound of 50 requests ends the loop early if retries follow one another without a pause.
  for (let minutes = 0; minutes < 60 && handler.requests.length < 50; minutes++) {
    await clock.advance(minute)
  }
  const retries = handler.requests.filter(({ targetIds }) => targetIds.includes('a'))
  expect(retries.length).toBeGreaterThan(3)
  // Between 4 and 9 retries may fall into the hour. One a minute would make about 60, so the
  // pauses have to grow.
  expect(retries.length).toBeLessThan(10)
})

test('what fails for two days leaves no more work behind each day, and nothing once it is done', async () => {
  const { scheduler, clock, store, handler } = await openRecovery({ kinds: ['email-triage'] })
  handler.script = failFor('inbox')
  scheduler.start()
  await scheduler.runNow('email-triage')
  // A quarter is 13 minutes of sleep and 2 that are advanced. Two days make 192 of them, after
  // which the number of works still pending is returned.
  const pass = async (hours: number) => {
    for (let quarters = 0; quarters < 4 * hours; quarters++) {
      clock.sleep(13 * minute)
      await clock.advance(2 * minute)
    }
    return (await store.pendingWork('workspace-1')).length
  }
  // At most seven works may be pending after 192 quarters of failure, so new failures have to join
  // the work that is there instead of adding their own.
  expect(await pass(48)).toBeLessThan(8)
  // A retry completes the targets it was given. A run without targets has to name 'inbox' itself,
  // or its result would say nothing of what had failed.
  handler.script = async ({ targetIds }) =>
    makeResult({ completedTargetIds: targetIds.length ? targetIds : ['inbox'] })
  expect(await pass(8)).toBe(0)
  expect(await store.issues('workspace-1')).toEqual([])
})

test('failed targets are not planned anew while nobody saves anything and no wait has ended', async () => {
  const { scheduler, clock, store, handler, requests } = await openRecovery()
  handler.script = failFor(...Array.from({ length: 30 }, (_, index) => `thread-${index}`))
  scheduler.start()
  await scheduler.runNow('email-triage')
  await clock.advance(3 * minute)
  const retries = (await store.query({})).items.filter(({ retry }) => retry)
  // Thirty threads have failed, but there are two retries in all: one that has ended with part of
  // it done, and one that waits. A retry for each thread would give far more.
  expect(retries).toMatchObject([{ state: 'queued' }, { state: 'partial' }])

  requests.length = 0
  await clock.advance(minute)
  // `requests` holds the names of what was asked of the store. It is emptied first, so a minute in
  // which nothing has happened must show no look at supervision, issues or work.
  expect(requests.filter((name) => /supervision|issues|work/i.test(name))).toEqual([])
})

test('a work that a kill has left with an older notice goes back to the newer one', async () => {
  const { scheduler, store, clock, handler } = await openRecovery({ kinds: ['email-triage'] })
  handler.script = failFor('a')
  scheduler.start()
  const first = await scheduler.runNow('email-triage', ['a'])
  await clock.advance(3 * minute)
  const readWork = async () => {
    const works = await store.pendingWork('workspace-1')
    return works.find(({ checkpoint }) => checkpoint.recoveryTarget === 'a')!
  }
  const { revision, checkpoint, ...work } = await readWork()
  const { sourceOccurrenceId } = checkpoint
  // The work has moved on from the first run to the retry that failed last. Without this check the
  // older id written below might be the one it already had, and the test would prove nothing.
  expect(sourceOccurrenceId).toMatch('supervised-retry')
  const older = { ...checkpoint, sourceOccurrenceId: first.occurrenceId }
  // Puts the work back to the first run as an ordinary next revision, say from 4 to 5. The
  // revision that was read is given as the expected one, so a change made in between would not be
  // overwritten.
  await store.commitSupervision({
    work: { ...work, revision: revision + 1, checkpoint: older },
    expectedRevisions: { [`work:${work.id}`]: revision },
  })

  // Before the next retry, which would not be admitted.
  await clock.advance(minute)
  expect((await readWork()).checkpoint).toMatchObject({ sourceOccurrenceId })
})

test('a failure about which the user decides is not counted as mended by itself', async () => {
  const { scheduler, clock, store, handler, recovery } = await openRecovery()
  handler.script = failFor('a', 'b')
  scheduler.start()
  await scheduler.runNow('email-triage')
  await clock.advance(minute / 2)
  await recovery.beforeChoice({ workspaceId: 'workspace-1', targetId: 'a' })

  const works = await store.pendingWork('workspace-1')
  // Called without a target, this finds the work whose checkpoint names no recovery target, which
  // is the one for the run as a whole.
  const checkpointOf = (target?: string) =>
    works.find(({ checkpoint }) => checkpoint.recoveryTarget === target)?.checkpoint
  // The choice about 'a' marks its own work and is noted in the work of the whole run, while 'b'
  // stays open to recovery by itself.
  expect(checkpointOf('a')).toMatchObject({ manualInterventionAll: true })
  expect(checkpointOf('b')).toMatchObject({ manualIntervention: false })
  expect(checkpointOf()).toMatchObject({ manualChoiceTargets: { a: expect.any(String) } })
})

test('a tidy that was killed after some changes is undone, and done again once', async () => {
  const tidied: string[] = []
  const maintenance: MemoryMaintenance = {
    async maintain() {
      // `memory` is declared further down, which works because this body runs only after the
      // scheduler has started.
      const { id, revision, markdown } = await memory.readByPath('Notes/a.md')
      tidied.push(markdown)
      const { mutationId } = await memory.append(id, 'Tidied.', revision)
      return makeMaintenanceResult({ repaired: 1, repairReceiptIds: [mutationId] })
    },
  }
  const documents = { 'Notes/a.md': 'One.', 'Notes/b.md': 'Two.' }
  const opened = await openRecovery({ documents, maintenance, kinds: [] })
  const { memory, store, scheduler, clock, tidy, read, told } = opened
  // Both documents are changed inside the run, but nothing here completes it. Its work therefore
  // stays pending with two changes to take back.
  await tidy.run(async () => {
    for (const path of Object.keys(documents)) {
      const { id, revision } = await memory.readByPath(path)
      await memory.append(id, 'Half tidied.', revision)
    }
  })
  scheduler.start()
  const isOver = async () => (await store.pendingWork('workspace-1')).length === 0
  // At most 100 steps of ten seconds, a little under 17 minutes. The loop ends early once nothing
  // is pending, and the check below fails if that is not reached.
  for (let tries = 0; tries < 100 && !(await isOver()); tries++) await clock.advance(10_000)
  expect(await store.pendingWork('workspace-1')).toEqual([])
  // One entry shows that the tidy was done once, and its text shows that 'Half tidied.' had been
  // taken back before it began.
  expect(tidied).toEqual(['One.'])
  // The tidy that is done again does not touch this document, so its text can be back only because
  // the change was undone.
  expect(await read('Notes/b.md')).toBe('Two.')
  expect(await store.issues('workspace-1')).toEqual([])
  expect(told).toEqual([])
})

test('a tidy that met a full disk is done once there is room, not only the next night', async () => {
  let isFull = true
  const maintain = vi.fn(async () => {
    // The code of the system error inside is what has to lead to the 'storage-full' problem
    // expected below.
    if (isFull) throw new WorkspaceSaveError(Object.assign(new Error(), { code: 'ENOSPC' }))
    return makeMaintenanceResult({})
  })
  const opened = await openRecovery({ documents: {}, maintenance: { maintain }, kinds: [] })
  const { scheduler, store, clock } = opened
  await scheduler.prepareSettings()
  scheduler.start()
  await scheduler.runNow('memory-tidy-daily')
  await clock.advance(30 * minute)
  expect(await store.issues('workspace-1')).toMatchObject([{ problem: { code: 'storage-full' } }])
  // How often it was tried while the disk was full is not fixed here. What counts is that exactly
  // one more call follows within six hours, since a second would repeat a tidy already done.
  const tries = maintain.mock.calls.length

  isFull = false
  await clock.advance(6 * 60 * minute)
  expect(maintain).toHaveBeenCalledTimes(tries + 1)
  expect(await store.issues('workspace-1')).toEqual([])
})

test('some days of a calendar that met a full disk are read once there is room', async () => {
  const days = `calendar-account:2030-05-14:2030-05-21:${'a'.repeat(64)}`
  const opened = await openRecovery({ kinds: ['calendar-refresh'] })
  const { scheduler, store, clock, handler } = opened
  const problem = routineProblemForFailure('calendar-refresh', 'storage-full')
  // The result fails whatever targets it was given, so the issue names these days and not a
  // calendar as a whole.
  handler.script = async ({ targetIds }) =>
    makeResult({ outcome: 'failed', failedTargetIds: targetIds, problem })
  scheduler.start()
  await scheduler.runNow('calendar-refresh', [days])
  await clock.advance(minute)
  expect(await store.issues('workspace-1')).toMatchObject([{ targetIds: [days] }])

  // Each hour reads other days as well, which says nothing of these.
  handler.script = async ({ targetIds }) => makeResult({ completedTargetIds: targetIds })
  // The script completes just the targets of each request. The issue can go only if these very
  // days are asked for again, since the hourly runs name others.
  await clock.advance(6 * 60 * minute)
  expect(await store.issues('workspace-1')).toEqual([])
})

test('a notice of half-done changes that have lost a record names the documents', async () => {
  const documents = { 'Notes/a.md': 'One.', 'Notes/b.md': 'Two.', 'Notes/c.md': 'Three.' }
  const maintenance = { maintain: async () => makeMaintenanceResult({}) }
  const opened = await openRecovery({ documents, maintenance, kinds: [] })
  const { database, memory, store, scheduler, clock, tidy, recovery } = opened
  await tidy.run(async () => {
    for (const path of Object.keys(documents)) {
      const { id, revision } = await memory.readByPath(path)
      await memory.append(id, 'Half tidied.', revision)
    }
  })
  // The documents were changed in the order of their keys, so the second record is that of
  // 'Notes/b.md'. With it gone, the notice can name the first and the third alone.
  database.sql.exec('DELETE FROM effect_intents WHERE sequence = 2')
  scheduler.start()
  for (let tries = 0; tries < 30; tries++) await clock.advance(10_000)
  const issues = await recovery.project(await store.issues('workspace-1'), 'workspace-1')
  expect(issues.map(({ problem }) => problem?.resolution)).toEqual([
    expect.stringContaining('Look at “Notes/a.md”, “Notes/c.md”.'),
  ])
})

test('a tidy that was cut off waits for the user while routines are paused, and says so', async () => {
  const opened = await openRecovery({ documents: { 'Notes/a.md': 'One.' }, kinds: [] })
  const { memory, store, tidy, policy, recovery, clock } = opened
  const run = await tidy.run(async () => {
    const { id, revision } = await memory.readByPath('Notes/a.md')
    await memory.append(id, 'Half tidied.', revision)
  })
  // Ends the turn as a stopped scheduler would. The generation and turn are taken from the run
  // itself, with 0 where it has none.
  await store.interruptDispatch({
    occurrenceId: run.occurrenceId,
    workspaceId: run.workspaceId,
    generation: run.generation ?? 0,
    turn: run.dispatch?.turn ?? 0,
    stoppedAt: clock.now().toISOString(),
    fenceToken: randomUUID(),
    reason: 'scheduler-stopped',
  })
  const summary = async () => {
    const [issue] = await recovery.project(await store.issues('workspace-1'), 'workspace-1')
    return issue?.summary
  }
  expect(await summary()).toContain('is being recovered')
  // The scheduler is not started and nothing is stored between the two summaries. The text has to
  // follow the pause at the moment the issues are projected.
  policy.globalPaused = true
  expect(await summary()).toContain('waits for you to resume')
})

test('what was being taken back when Tavrin was killed goes back, though the notice is of a later run', async () => {
  const opened = await openRecovery({ documents: { 'Notes/a.md': 'One.' }, kinds: [] })
  const { memory, store, scheduler, clock, tidy, read } = opened
  await tidy.run(async () => {
    const { id, revision } = await memory.readByPath('Notes/a.md')
    await memory.append(id, 'Half tidied.', revision)
  })
  const failed = await tidy.fail()
  // Takes the lease on the work's effects and does not give it back, which is the state that a
  // kill in the middle of taking back leaves behind.
  await EffectLease.take({ store, clock }, await tidy.workOf())
  clock.sleep(minute)
  const completedAt = clock.now().toISOString()
  // Records the same failure once more as another run, completed a minute later. The notice then
  // belongs to 'run-2', while the changes belong to the run before it.
  await store.recordOccurrence({ ...failed, occurrenceId: 'run-2', completedAt })

  scheduler.start()
  const isOver = async () => (await tidy.workOf()).state === 'superseded'
  for (let tries = 0; tries < 100 && !(await isOver()); tries++) await clock.advance(10_000)
  // The state alone would not do: `unsettled` at 0 says that no change is left open, and the text
  // of the document below shows that it was really taken back.
  expect(await tidy.workOf()).toMatchObject({
    state: 'superseded',
    effectSummary: { unsettled: 0 },
  })
  expect(await read('Notes/a.md')).toBe('One.')
})
