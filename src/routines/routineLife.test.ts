/*
 * Plays whole stretches of a routine's life, from minutes to days, against the scheduler that
 * openRecovery sets up. Scripted handlers and memory services stand at the far end, and each test
 * takes away or changes something on the way: the sign-in, the AI, a mailbox, or progress itself.
 * What counts is how often work was done, and which issues and active runs remain.
 */
import { expect, test } from 'vitest'
import { makeMaintenanceResult } from '../../test/support/makeMaintenanceResult.ts'
import { openRecovery } from '../../test/support/openRecovery.ts'
import { makeStepReceipt } from '../../test/support/routineRuns.ts'
import { complete, makeResult } from '../../test/support/ScriptedHandler.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import type { RoutineProblem } from '../shared/records/routineProgress.ts'
import type { RoutineId } from '../shared/records/routines.ts'
import type { SourceAccess } from '../shared/records/sources.ts'
import { routineProblem } from '../shared/routines/routineProblem.ts'
import type { MemoryMaintenance } from './memory/MemoryMaintenance.ts'
import type { MemoryReviews } from './memory/MemoryReviews.ts'

const minute = 60_000

test.each([
  { routineId: 'memory-tidy-daily', work: ['check'] },
  { routineId: 'memory-reconcile-weekly', work: ['check', 'memory-reconcile-weekly'] },
] as const)(
  '$routineId is done as a whole after a missing sign-in',
  async ({ routineId, work }) => {
    // Never cleared during the test, so the comparison at the end also fails if a part is done
    // twice.
    const done: string[] = []
    const maintenance: MemoryMaintenance = {
      async maintain() {
        done.push('check')
        return makeMaintenanceResult({})
      },
    }
    const reviews: MemoryReviews = {
      async review(ongoing, { id }) {
        done.push(id)
        const completedAt = ongoing.now().toISOString()
        ongoing.change({ targetIds: ['note'] })
        ongoing.add(makeStepReceipt(id, { completedTargetIds: ['note'], completedAt }))
        return undefined
      },
    }
    const opened = await openRecovery({ kinds: [], maintenance, reviews })
    const { scheduler, clock, store, account } = opened
    account.accountScope = null
    scheduler.start()
    await scheduler.runNow(routineId)
    await clock.advance(minute)
    // The run could not begin without an account, so the issue is about the step "run" and not
    // about a step of the routine.
    expect(await store.issues('workspace-1')).toMatchObject([{ routineId, stepId: 'run' }])

    account.accountScope = 'account-1'
    scheduler.authorizationChanged({ providerId: 'anthropic' })
    await clock.advance(10 * minute)
    expect(done).toEqual(work)
    expect(await store.issues('workspace-1')).toEqual([])
    expect(await store.pendingWork('workspace-1')).toEqual([])
  },
)

/**
 * calendar(2) gives a range from 2030-05-02 to 2030-05-03 followed by 64 times the letter a. The
 * day is a single digit, so 8 is the highest that gives a proper end date.
 */
const calendar = (day: number) =>
  `calendar-account:2030-05-0${day}:2030-05-0${day + 1}:${'a'.repeat(64)}`

test.each<{ routineId: RoutineId; change: string; first?: string; left?: string[] }>([
  { routineId: 'daily-briefing', change: 'the routine itself' },
  // It could have changed the memory.
  { routineId: 'working-picture', change: 'the default' },
  // The new AI knows the same calendars by other names.
  { routineId: 'daily-briefing', change: 'the default', first: calendar(2) },
  { routineId: 'calendar-refresh', change: 'the default', first: calendar(2), left: [] },
])(
  '$routineId no longer waits for a sign-in when $change gets another AI',
  async ({ routineId, change, first = '2030-05-02', left = ['2030-05-03', '2030-05-02'] }) => {
    const profile = (providerId: string) => ({ providerId, modelId: null, reasoningOptionId: null })
    // Read whenever a profile is captured without a chosen one, so assigning to it later changes
    // what following runs get. A chosen profile takes precedence.
    let byDefault = 'anthropic'
    const { scheduler, clock, store, account, handler } = await openRecovery({
      async captureProfile(chosen) {
        const selected = chosen ?? profile(byDefault)
        return { ...selected, connectionId: selected.providerId === 'openai' ? 'codex' : 'claude' }
      },
    })
    handler.script = complete
    account.accountScope = null
    scheduler.start()
    await scheduler.runNow(routineId, [first])
    await clock.advance(minute)
    await scheduler.runNow(routineId, ['2030-05-03'])
    await clock.advance(minute)
    const issues = async () => (await store.issues('workspace-1')).map(({ routineId }) => routineId)
    // Two runs with different targets have been stopped by now, yet they share one issue.
    expect(await issues()).toEqual([routineId])

    account.accountScope = 'account-2'
    if (change === 'the default') {
      byDefault = 'openai'
      await scheduler.followNewDefault(routineId)
    } else await scheduler.setAiProfile(routineId, profile('openai'))
    await clock.advance(2 * minute)
    // The arrays must have the same length, so this also proves that the handler was reached once:
    // neither run got to it while the sign-in was missing. The one request carries the targets of
    // both, the later day first. Where the first target was a calendar key, the briefing gets the
    // plain date 2030-05-02 instead, and the calendar refresh gets no targets.
    expect(handler.requests).toMatchObject([
      { runProfile: { providerId: 'openai' }, targetIds: left },
    ])
    expect(await issues()).toEqual([])
    expect(await store.activeOccurrences('workspace-1')).toEqual([])
  },
)

test('while one mailbox refuses, the others are checked each hour, and it is tried less and less', async () => {
  const { scheduler, clock, store, handler } = await openRecovery({ kinds: ['email-triage'] })
  const reads = { ada: 0, ben: 0 }
  let refuses = true
  handler.script = async ({ routineId, targetIds, execution }) => {
    // A run without targets is about both mailboxes; a retry names those it wants.
    const accounts = targetIds.length ? targetIds : ['ada', 'ben']
    const targetProblems: Record<string, RoutineProblem> = {}
    for (const accountId of accounts as (keyof typeof reads)[]) {
      // A problem returned here means that the mailbox may not be read now. It is passed on as the
      // target's problem and not counted as a read, so the counts below show real attempts.
      const blocked = await execution.dependencies.beforeRead({ resource: 'mail', accountId })
      if (!blocked) reads[accountId]++
      const failure = refuses && accountId === 'ben' && refusal(accountId)
      const problem = blocked ?? (failure && routineProblem(routineId, failure))
      if (problem) targetProblems[accountId] = problem
    }
    const failedTargetIds = Object.keys(targetProblems)
    const completedTargetIds = accounts.filter((id) => !failedTargetIds.includes(id))
    return makeResult({
      outcome: failedTargetIds.length ? 'partial' : 'completed',
      problem: Object.values(targetProblems)[0] ?? null,
      completedTargetIds,
      failedTargetIds,
      targetProblems,
      sourceObservations: completedTargetIds.map((accountId) => ({
        access: accessTo(accountId),
        observedAt: clock.now().toISOString(),
      })),
    })
  }
  scheduler.start()
  await clock.advance(5 * 60 * minute)
  // Five hours give ada one read an hour. ben gets retries on top of that, hence more than five,
  // but the growing waits between them keep the number below 15.
  expect(reads.ada).toBe(5)
  expect(reads.ben).toBeGreaterThan(5)
  expect(reads.ben).toBeLessThan(15)
  expect(await store.issues('workspace-1')).toMatchObject([{ targetIds: ['ben'] }])

  refuses = false
  // By now the next try may be far off. The long sleep lets its time pass, and one hour awake is
  // then enough to read ben and clear the issue.
  clock.sleep(24 * 60 * minute)
  await clock.advance(60 * minute)
  expect(await store.issues('workspace-1')).toEqual([])
})

const accessTo = (accountId: string): SourceAccess => ({
  providerId: 'anthropic',
  connectorId: 'gmail',
  resource: 'mail',
  accountId,
  identityRevision: null,
})

/**
 * Names its access through the same helper as the successful observations, so failure and recovery
 * of a mailbox refer to the same account.
 */
const refusal = (accountId: string) =>
  new ProductError('runtime-unavailable', 'The mailbox refuses.', {
    failure: { stage: 'read', code: 'unavailable', count: 1 },
    sourceAccess: accessTo(accountId),
  })

test('a turn that yields without having done anything is not followed by the next at once', async () => {
  const { scheduler, clock, handler } = await openRecovery({ kinds: ['daily-briefing'] })
  handler.script = async ({ continuation }) => {
    // The batch number rises with each turn while targets and counts stay empty: the turn asks to
    // be continued but shows no progress.
    const batch = (continuation?.batch ?? 0) + 1
    return makeResult({ outcome: 'yielded', continuation: { targetIds: [], counts: {}, batch } })
  }
  scheduler.start()
  await scheduler.runNow('daily-briefing')
  await clock.advance(5 * minute)
  // Turns that followed each other at once would go far beyond this within five minutes; the limit
  // allows fewer than three a minute.
  expect(handler.requests.length).toBeLessThan(15)
})
