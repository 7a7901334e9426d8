/*
 * Takes task-capture turns through the registry and a routine store, and checks which saved
 * publication a later turn may load or replace. Each turn admits its run before it uses the
 * journal, within one execution scope. The first test carries a single run from one batch to the
 * next. The second lets a new run take over the unplaced batch of a failed one, which it reaches
 * through a linked recovery work.
 */
import { expect, test } from 'vitest'
import { makePublication } from '../../../test/support/captures.ts'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { captureBatchTarget } from '../../shared/node/supervision/captureProofs.ts'
import type { CapturePublication } from '../../shared/node/supervision/capturePublication.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { beginDispatchTurn } from '../../shared/routines/dispatchTurns.ts'
import { problemForFailureCode } from '../../shared/routines/problemForFailureCode.ts'
import type { RoutineTurnJournal } from './RoutineTurnJournal.ts'
import { RoutineWorkRegistry } from './RoutineWorkRegistry.ts'

const clock = new TestClock()
/**
 * Indexes 0, 1 and 2 of one plan with a total of 3: `second` is the successor of `first`, while
 * `third` would skip a batch if it came straight after `first`.
 */
const [first, second, third] = [0, 1, 2].map((index) =>
  makePublication({ plan: 'a'.repeat(64), index, total: 3 }),
) as [CapturePublication, CapturePublication, CapturePublication]

async function openCapture() {
  const { store } = await openRoutineStore()
  const verifier = {
    capture: async () => ({}),
    verify: async () => ({
      status: 'verified' as const,
      evidenceRevision: '1',
      verifiedTargetIds: [],
    }),
  }
  const registry = new RoutineWorkRegistry({ store, clock, buildVersion: '1:a', verifier })
  // Admission has to come before the journal is used, because the journal writes to the work that
  // admission has set up for the same `running` record.
  const takeTurn = <T>(
    run: RoutineOccurrence,
    work: (running: RoutineOccurrence, journal: RoutineTurnJournal) => Promise<T>,
  ) => {
    const running = beginDispatchTurn({ ...run, state: 'running' }, clock.now())
    return registry.withExecutionScope(async () => {
      await registry.admit(running)
      return work(running, registry.journal(running))
    })
  }
  return { store, registry, takeTurn, run: makeOccurrence({ routineIds: ['task-capture'] }) }
}

test('a capture goes on after the last batch that is placed, and never skips one', async () => {
  const { registry, takeTurn, run } = await openCapture()
  const queued = await takeTurn(run, async (running, { publication }) => {
    await publication.save(first)
    expect(await publication.load('task-capture')).toEqual(first)
    // Even the right successor is refused here: index 1 follows index 0, but no batch checkpoint
    // says yet that `first` is placed.
    await expect(publication.save(second)).rejects.toThrow('cannot be replaced')
    const { receipt, from, through } = first
    const placed = makeStepReceipt('task-capture', {
      captureReceipt: receipt,
      completedTargetIds: [captureBatchTarget(receipt.batch!)],
    })
    const continuation = { targetIds: [from, through], counts: {}, batch: 1 }
    return registry.checkpointCaptureBatch(running, placed, continuation)
  })
  // One batch of three is placed, so the run goes back to the queue for another turn instead of
  // ending.
  expect(queued.state).toBe('queued')

  await takeTurn(queued, async (_, { publication }) => {
    // The checkpoint still holds `first`, but a placed batch is no longer offered; what remains of
    // it is the progress checked below.
    expect(await publication.load('task-capture')).toBeNull()
    const progress = { receipt: first.receipt, proof: { pages: 1 } }
    expect(await publication.batchProgress()).toMatchObject(progress)
    // From index 0 only index 1 may follow, so 2 is turned down and the next line passes.
    await expect(publication.save(third)).rejects.toThrow('cannot be replaced')
    await publication.save(second)
  })
})

test('a retry places what the failed run has found, and reads only where that has failed', async () => {
  const { store, takeTurn, run } = await openCapture()
  const scope = {
    resource: 'mail' as const,
    accounts: [],
    range: { from: first.from, through: first.through },
  }
  // This turn ends with `first` saved but without a batch proof, which is the state that the retry
  // has to pick up.
  await takeTurn(run, async (running, journal) => {
    expect(await journal.sourceTargets()).toBe('all')
    await journal.acquisitionScopes.capture('b'.repeat(64), scope)
    expect(await journal.sourceTargets()).toBe('admitted')
    await journal.publication.save(first)
    await store.recordOccurrence({ ...running, state: 'failed' })
  })

  const sourceAccess = {
    providerId: 'workspace',
    connectorId: 'gmail',
    resource: 'mail',
    accountId: 'ada',
    identityRevision: null,
  } as const
  // `sourceOccurrenceId` leads the retry to the failed run's capture, and `sourceAccess` names the
  // one account that has to be read again.
  const recovery = makeWork({
    id: 'recovery',
    providerId: 'workspace',
    generation: 0,
    stage: 'acquisition',
    state: 'waiting',
    effect: 'read-only',
    expectedRevisions: { runtimeAccount: '', runtimeConnection: '' },
    checkpoint: {
      recoveryTarget: null,
      sourceOccurrenceId: run.occurrenceId,
      recoveryProblem: { ...problemForFailureCode('task-capture', 'network'), sourceAccess },
    },
  })
  await store.commitSupervision({ work: recovery, expectedRevisions: { 'work:recovery': null } })
  await store.linkWork(run.workspaceId, run.occurrenceId, [recovery.id])
  const retry = makeOccurrence({
    occurrenceId: 'run-2',
    routineIds: ['task-capture'],
    retry: {
      sourceOccurrenceId: run.occurrenceId,
      stepId: 'task-capture',
      targetIds: [],
      discovery: true,
      supervision: { workIds: [recovery.id], strategy: 'resume' },
    },
  })
  await takeTurn(retry, async (_, journal) => {
    expect(await journal.sourceTargets()).toEqual([sourceAccess])
    // Loading comes before saving: it notes the failed run's work as a parent, and the save then
    // writes that parent into the new work.
    expect(await journal.publication.load('task-capture')).toEqual(first)
    await journal.publication.save(first)
  })
  const work = (await store.workForOccurrence(run.workspaceId, 'run-2')).find(
    ({ id }) => id !== 'recovery',
  )
  // Just the failed capture counts as a parent. The recovery work is relied on too, but not as a
  // source of the publication.
  expect(work?.checkpoint.publicationParents).toHaveLength(1)
})
