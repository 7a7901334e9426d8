/*
 * Drives RoutineWorkRegistry against an opened routine store and reads the saved work back to see
 * what became of it. The usual path admits a run within an execution scope, uses its journal or
 * retry budget, then verifies the attempt and records it. Further cases cover runs whose end was
 * recorded in the store alone, and a queued run that can continue from a saved stage. The tests
 * share one clock and mostly one tidy run, and open a registry for themselves.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import { beginDispatchTurn, requeueDispatch } from '../../shared/routines/dispatchTurns.ts'
import { RoutineWorkRegistry } from './RoutineWorkRegistry.ts'
import type { ClaimVerdict } from './TurnContext.ts'

const clock = new TestClock()
const tidy = makeOccurrence({ routineIds: ['memory-tidy-daily'], state: 'running' })

/**
 * Without an argument the registry gets no verifier. An empty object is truthy, so `{}` does give
 * one, which answers verified; given fields override that answer because they are spread last.
 */
async function openRegistry(verdict?: Partial<ClaimVerdict>) {
  const { store } = await openRoutineStore()
  const verifier = verdict && {
    capture: async () => ({ seen: 'before' }),
    verify: async () => ({
      status: 'verified' as const,
      evidenceRevision: 'now',
      verifiedTargetIds: [],
      ...verdict,
    }),
  }
  const registry = new RoutineWorkRegistry({ store, clock, buildVersion: '1:a', verifier })
  // Takes the first work of the occurrence and asserts that it exists, so the run must have been
  // admitted before this is called.
  const workOf = async ({ workspaceId, occurrenceId }: RoutineOccurrence) =>
    (await store.workForOccurrence(workspaceId, occurrenceId))[0]!
  return { store, registry, workOf }
}

// `isWanted` stands for the outside decision that the dispatch is still current. It stays true
// through the first turn and the start of the second, so that the two ways in which a turn can end
// are tested apart.
test('each turn takes the work over, and what an earlier one left running saves nothing', async () => {
  const { registry, workOf } = await openRegistry({})
  const first = beginDispatchTurn(tidy, clock.now())
  let isWanted = true
  const late = await registry.withExecutionScope(
    async () => {
      await registry.admit(first)
      return { journal: registry.journal(first), retries: registry.retryBudget(first) }
    },
    () => isWanted,
  )
  const admitted = await workOf(first)
  expect(admitted).toMatchObject({
    providerId: 'workspace',
    effect: 'reversible-local',
    expectedRevisions: { memoryJournal: '1', runtimeAccount: '', build: '1:a', seen: 'before' },
    checkpoint: { dispatchTurn: 1, outputCaptured: true },
  })
  // `isWanted` is still true here, so the refusal comes from the first scope having closed: the
  // journal remembers the turn that made it, even when used outside of any scope.
  await expect(late.journal.assertCurrent()).rejects.toThrow('This routine execution has ended.')

  const second = beginDispatchTurn(first, clock.now())
  await registry.withExecutionScope(
    async () => {
      await registry.admit(second)
      const journal = registry.journal(second)
      await journal.assertCurrent()
      // The same id at revision 1 shows that the second turn changed the existing work instead of
      // adding another.
      expect(await workOf(second)).toMatchObject({ id: admitted.id, revision: 1 })
      // Now the scope is still open, and its currency check alone turns false. Both the journal
      // and the registry have to notice this in the middle of a turn.
      isWanted = false
      await expect(journal.assertCurrent()).rejects.toThrow('has ended')
      await expect(registry.recordAttempt(second)).rejects.toThrow('has ended')
    },
    () => isWanted,
  )
})

// The step claims targets a and b in all four rows, and the verdict decides what remains of that
// claim. With only a proved, b moves to the failed targets and may be retried; with uncertain
// effects both fail and may not. The expected settledAt is taken while the table is built, so the
// clock must not move before the run is settled.
test.each([
  {
    name: 'verified',
    verdict: {},
    receipt: { outcome: 'completed', completedTargetIds: ['a', 'b'] },
    work: { state: 'complete', settledAt: clock.now().toISOString(), generation: 0 },
  },
  {
    name: 'not proved for one target',
    verdict: { status: 'needs-recovery', verifiedTargetIds: ['a'] },
    receipt: {
      outcome: 'partial',
      completedTargetIds: ['a'],
      failedTargetIds: ['b'],
      retryable: true,
    },
    work: { state: 'waiting', stage: 'verification', generation: 0 },
  },
  {
    name: 'changed in an unknown way',
    verdict: { status: 'uncertain-effects' },
    receipt: { outcome: 'partial', failedTargetIds: ['a', 'b'], retryable: false },
    work: { state: 'reconcile', generation: 0 },
  },
  {
    name: 'overtaken by the user',
    verdict: { status: 'superseded' },
    receipt: { outcome: 'skipped', completedTargetIds: [], problem: null },
    work: { state: 'superseded', generation: 1 },
  },
] as const)('the results of a run are $name', async ({ verdict, receipt, work }) => {
  // The table is `as const`, which makes its arrays readonly, so the ids are copied into a mutable
  // one. Rows that name none get an empty list, and the verified row still keeps both completed
  // targets.
  const { registry, workOf } = await openRegistry({
    ...verdict,
    verifiedTargetIds: [...(verdict.verifiedTargetIds ?? [])],
  })
  const run = beginDispatchTurn(tidy, clock.now())
  await registry.withExecutionScope(async () => {
    await registry.admit(run)
    const verified = await registry.verifyAttempt({
      ...run,
      state: 'completed',
      stepReceipts: [makeStepReceipt('memory-tidy-daily', { completedTargetIds: ['a', 'b'] })],
    })
    expect(verified.stepReceipts).toMatchObject([receipt])
    // A skipped receipt leaves the run completed, as in the superseded row; of these outcomes just
    // partial makes the run partial too.
    expect(verified.state).toBe(receipt.outcome === 'partial' ? 'partial' : 'completed')
    await registry.recordAttempt(verified)
  })
  expect(await workOf(run)).toMatchObject(work)
})

// Two limits are at work. The same plan is granted twice and refused the third time, though the
// turn has a try left; a claim without a plan takes that one, and the next is refused because
// three are spent.
test('a turn tries again three times in all, and its end resolves what that has opened', async () => {
  const { store, registry, workOf } = await openRegistry({})
  const run = beginDispatchTurn(tidy, clock.now())
  await registry.withExecutionScope(async () => {
    await registry.admit(run)
    const retries = registry.retryBudget(run)
    const plan = { evidenceRevision: 'notes', implementationRevision: 'review-1' }
    await retries.claim(plan)
    await retries.claim(plan)
    const isSpent = 'Recovery will continue after its next cooldown.'
    await expect(retries.claim(plan)).rejects.toThrow(isSpent)
    await retries.claim()
    await expect(retries.claim()).rejects.toThrow(isSpent)

    const stepReceipts = [makeStepReceipt('memory-tidy-daily')]
    const ended = { ...run, state: 'completed' as const, stepReceipts }
    await registry.recordAttempt(await registry.verifyAttempt(ended))
  })
  const { id, state } = await workOf(run)
  expect(state).toBe('complete')
  const episode = await store.readSupervision('episode', `${id}:0`)
  // Five claims were made, but the two refused ones were not counted, which leaves three attempts.
  expect(episode).toMatchObject({ state: 'resolved', localAttempts: 3 })
})

test('runs that ended while nobody could record it are settled later, each for itself', async () => {
  const { store, registry, workOf } = await openRegistry({})
  const [first, second, third] = ['run-1', 'run-2', 'run-3'].map((occurrenceId) =>
    makeOccurrence({ ...tidy, occurrenceId }),
  ) as [RoutineOccurrence, RoutineOccurrence, RoutineOccurrence]
  // Admission works here without an execution scope, since work outside of any turn counts as
  // current.
  for (const run of [first, second, third]) await registry.admit(run)
  await store.recordOccurrence({ ...first, state: 'skipped' })
  await store.recordOccurrence({ ...second, state: 'completed' })
  // This reader fails for the first run alone. The error must not stop the pass, or the second
  // run, which can be read, would stay unsettled.
  await registry.reconcileCompletedRoots(first.workspaceId, {
    occurrence: async (id) => {
      if (id !== first.occurrenceId) return store.occurrence(id)
      throw new ProductError('uncertain-outcome', 'A routine state record needs recovery.')
    },
  })
  expect((await workOf(first)).state).toBe('active')
  // The run was recorded as completed without passing through verifyAttempt and recordAttempt, and
  // its work ends as superseded, not complete. The third run has not ended, so its work stays
  // active.
  expect((await workOf(second)).state).toBe('superseded')
  expect((await workOf(third)).state).toBe('active')
  // With the store itself as reader the first run can be read, and the repeated pass settles what
  // the earlier one had to leave.
  await registry.reconcileCompletedRoots(first.workspaceId, store)
  expect((await workOf(first)).state).toBe('superseded')
})

test('a run goes on without the AI from a saved value, unless that was tried in vain', async () => {
  const { store, registry } = await openRegistry()
  const requestedProfile = {
    ...defaultRunProfile('openai'),
    connectionId: 'c',
    accountScope: 'ada',
  }
  const run = beginDispatchTurn(
    makeOccurrence({ routineIds: ['working-picture'], state: 'running', requestedProfile }),
    clock.now(),
  )
  await registry.withExecutionScope(async () => {
    await registry.admit(run)
    // Nothing has been saved yet, so there is nothing to continue from.
    expect(await registry.inspectLocalContinuation(run)).toBeNull()
    const { stages } = registry.journal(run)
    // A limit may have cut a text within its last character.
    await stages.write('a'.repeat(64), 'priorities \u{1f642}'.slice(0, -1), 'working-picture')
    // The emoji takes two UTF-16 units, and the slice keeps the first. Such a lone surrogate
    // cannot be encoded as UTF-8, so it comes back as the single replacement character U+FFFD.
    expect(await stages.read('a'.repeat(64))).toBe('priorities \ufffd')
  })
  const queued = { ...requeueDispatch(run, clock.now()), state: 'queued' as const }
  await store.recordOccurrence(queued)
  const found = await registry.inspectLocalContinuation(queued)
  expect(found).toMatchObject({ kind: 'working-picture' })

  // Marks the continuation just found as one that needed the provider after all; offering it again
  // would repeat a try that led nowhere.
  const localContinuation = { ...found!, needsProvider: true }
  const tried = { ...queued, dispatch: { ...queued.dispatch!, localContinuation } }
  expect(await registry.inspectLocalContinuation(tried)).toBeNull()
  // The saved value is still there, but the run now asks for another account scope, and a result
  // made under ada is not offered to bob.
  const another = { ...queued, requestedProfile: { ...requestedProfile, accountScope: 'bob' } }
  expect(await registry.inspectLocalContinuation(another)).toBeNull()
})
