import { expect, test } from 'vitest'
import { makeMaintenanceResult } from '../../test/support/makeMaintenanceResult.ts'
import { openRecovery } from '../../test/support/openRecovery.ts'
import { makeStepReceipt } from '../../test/support/routineRuns.ts'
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
