/*
 * Admits a run, lets it fail and admits its supervised retry, each time in a store of its own. The
 * good case checks how the scopes of both runs are united; the others change one field of the
 * recovered work, so that the admission must be refused.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'
import { acquisitionScopeSchema } from '../../shared/node/supervision/acquisitionScope.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'

const key = 'a'.repeat(64)
/**
 * Both targets stay listed as unresolved whatever was found, so two scopes made here differ only
 * in their accounts.
 */
const makeScope = (found: string[]) =>
  acquisitionScopeSchema.parse({
    resource: 'mail',
    accounts: [],
    unresolvedTargets: ['ann', 'bob'],
    resolvedAccounts: found.map((accountId) => ({
      accountId,
      provider: 'gmail',
      identityKey: 'b'.repeat(64),
    })),
  })

const failed = makeOccurrence({ routineIds: ['task-capture'], state: 'running' })
const retry: RoutineOccurrence = {
  ...failed,
  occurrenceId: 'run-2',
  retry: {
    sourceOccurrenceId: 'run-1',
    stepId: 'task-capture',
    targetIds: ['ann'],
    automatic: true,
    supervision: { workIds: ['recovery'], strategy: 'resume' },
  },
}
const makeOwn = (id: string, checkpoint: WorkRecord['checkpoint']) =>
  makeWork({ id, generation: 0, checkpoint })

/** Admits the retry of a run that had found one of its two mailboxes. */
async function admitRetry(recovery: object, run = retry) {
  const { store } = await openRoutineStore()
  const root = makeOwn('work-1', {
    occurrenceId: 'run-1',
    acquisitionScopes: { [key]: makeScope(['ann']) },
  })
  // The given fields come last, so a case can replace the source run or the target.
  const recovered = makeOwn('recovery', {
    occurrenceId: 'run-1',
    sourceOccurrenceId: 'run-1',
    recoveryTarget: 'ann',
    ...recovery,
  })
  await store.admitWork(failed, [root, recovered])
  // The failure is saved before the retry is admitted, since inheriting asks whether the source
  // run is recoverable.
  await store.recordOccurrence({ ...failed, state: 'failed' })
  const next = makeOwn('work-2', {
    occurrenceId: 'run-2',
    recoveryGenerations: { recovery: 0 },
    acquisitionScopes: { [key]: makeScope(['bob']) },
  })
  await store.admitWork(run, [next, recovered])
  return store.readSupervision('work', next.id)
}

test('a retry reads what its failed run has found, and what it finds itself', async () => {
  const work = await admitRetry({})
  // The retry's own 'bob' comes first and the inherited 'ann' after it, and this comparison
  // depends on that order.
  expect(work?.checkpoint.acquisitionScopes).toEqual({ [key]: makeScope(['bob', 'ann']) })
})

// With 'run-0' the work belongs to the recovery of another run, which is a bookkeeping error. With
// 'bob' it belongs to the right run but lies outside the retry's only target, 'ann'.
test.each([
  ['of another run', { sourceOccurrenceId: 'run-0' }, 'must be reconciled before admission'],
  ['of another target', { recoveryTarget: 'bob' }, 'no longer matches this recovery'],
])('a retry is refused with the work %s', async (_, recovery, message) => {
  await expect(admitRetry(recovery)).rejects.toThrow(message)
})
