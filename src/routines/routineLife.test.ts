import { expect, test } from 'vitest'
import { makeMaintenanceResult } from '../../test/support/makeMaintenanceResult.ts'
import { openRecovery } from '../../test/support/openRecovery.ts'
import { makeStepReceipt } from '../../test/support/routineRuns.ts'
import { complete } from '../../test/support/ScriptedHandler.ts'
import type { MemoryMaintenance } from './memory/MemoryMaintenance.ts'
import type { MemoryReviews } from './memory/MemoryReviews.ts'

const minute = 60_000

test.each([
  { routineId: 'memory-tidy-daily', work: ['check'] },
  { routineId: 'memory-reconcile-weekly', work: ['check', 'memory-reconcile-weekly'] },
] as const)(
  '$routineId is done as a whole after a missing sign-in',
  async ({ routineId, work }) => {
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
    expect(await store.issues('workspace-1')).toMatchObject([{ routineId, stepId: 'run' }])

    account.accountScope = 'account-1'
    scheduler.authorizationChanged({ providerId: 'anthropic' })
    await clock.advance(10 * minute)
    expect(done).toEqual(work)
    expect(await store.issues('workspace-1')).toEqual([])
    expect(await store.pendingWork('workspace-1')).toEqual([])
  },
)

test.each([
  { name: 'the routine itself gets another AI', isDefault: false },
  { name: 'the default that it follows is another AI', isDefault: true },
])('what waits for a sign-in is done by the other AI when $name', async ({ isDefault }) => {
  const profile = (providerId: string) => ({ providerId, modelId: null, reasoningOptionId: null })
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
  await scheduler.runNow('daily-briefing', ['2030-05-02'])
  await clock.advance(minute)
  await scheduler.runNow('daily-briefing', ['2030-05-03'])
  await clock.advance(minute)
  const issues = async () => (await store.issues('workspace-1')).map(({ routineId }) => routineId)
  expect(await issues()).toEqual(['daily-briefing'])

  account.accountScope = 'account-2'
  if (isDefault) {
    byDefault = 'openai'
    await scheduler.followNewDefault('daily-briefing')
  } else await scheduler.setAiProfile('daily-briefing', profile('openai'))
  await clock.advance(2 * minute)
  expect(handler.requests).toMatchObject([
    { runProfile: { providerId: 'openai' }, targetIds: ['2030-05-03', '2030-05-02'] },
  ])
  expect(await issues()).toEqual([])
  expect(await store.activeOccurrences('workspace-1')).toEqual([])
})
