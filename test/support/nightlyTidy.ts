import { ProductError } from '../../src/shared/errors/ProductError.ts'
import type { MemoryMutation } from '../../src/shared/memory/memoryDocument.ts'
import type { RoutineStore } from '../../src/shared/node/routineStore/RoutineStoreOperations.ts'
import type { HealthReport, RepairReceipt } from '../../src/shared/records/memoryHealth.ts'
import type { RoutineOccurrence } from '../../src/shared/records/routineOccurrence.ts'
import type { RoutineId } from '../../src/shared/records/routines.ts'
import { beginDispatchTurn } from '../../src/shared/routines/dispatchTurns.ts'
import { CompletionVerifier } from '../../src/supervision/completion/CompletionVerifier.ts'
import { memoryChecks } from '../../src/supervision/completion/memoryChecks.ts'
import { LocalReconciler } from '../../src/supervision/effects/LocalReconciler.ts'
import { RoutineWorkRegistry } from '../../src/supervision/turn/RoutineWorkRegistry.ts'
import type { MemoryRepository } from '../../src/workspace/repository/MemoryRepository.ts'
import { makeOccurrence, makeStepReceipt } from './routineRuns.ts'
import { TestClock } from './TestClock.ts'

/**
 * The cast lets these three fields pass for a whole report. `complete` names the same `runId` as
 * its output.
 */
const scan = { runId: 'scan-1', status: 'completed', completedAt: null } as HealthReport

/** A tidy that changes the memory for real, and what settles that once it has failed. */
export function makeTidy(
  memory: MemoryRepository,
  store: RoutineStore,
  clock = new TestClock(),
  routineId: RoutineId = 'memory-tidy-daily',
) {
  const queued = makeOccurrence({
    routineIds: [routineId],
    state: 'running',
    requestedProfile: {
      providerId: 'anthropic',
      connectionId: 'claude',
      accountScope: 'account-1',
      modelId: null,
      reasoningOptionId: null,
    },
  })
  // Empty until `complete` or the test puts a receipt in; until then `health.repair` throws
  // not-found for any id.
  const repairs = new Map<string, RepairReceipt>()
  // The undo tokens of all calls, in the order they came.
  const takenBack: string[] = []
  // An object rather than a plain boolean, because the reconciler reads it at each question. A
  // test can thus withdraw the permission after everything has been built.
  const permission = { isPermitted: true }
  // There are no recommendations here, so each lookup fails with not-found.
  const decisions = {
    async get(): Promise<never> {
      throw new ProductError('not-found', 'Recommendation not found')
    },
  }
  const health = {
    current: async () => scan,
    adjudication: async () => null,
    awaitsJudgment: async () => true,
    async repair(receiptId: string) {
      const receipt = repairs.get(receiptId)
      if (receipt) return receipt
      throw new ProductError('not-found', 'Repair receipt not found')
    },
    async repairsTakenBack(undoTokens: string[]) {
      takenBack.push(...undoTokens)
    },
  }
  const registry = new RoutineWorkRegistry({
    store,
    clock,
    buildVersion: '1:a',
    verifier: new CompletionVerifier(memoryChecks({ memory, health, reviews: store, decisions })),
  })
  const reconciler = new LocalReconciler({
    memory,
    store,
    clock,
    health,
    isPermitted: async () => permission.isPermitted,
  })
  return {
    clock,
    registry,
    reconciler,
    repairs,
    takenBack,
    permission,
    /** One turn, whose changes are written down. */
    async run(work: () => Promise<unknown>) {
      // Each call begins from `queued`, not from what an earlier call has stored.
      const run = beginDispatchTurn(queued, clock.now())
      // Stored before the work starts, so `fail` can still find the run by its id when the work
      // throws and `run` returns nothing.
      await store.recordOccurrence(run)
      await registry.withExecutionScope(async () => {
        await registry.admit(run)
        // Only the changes made inside `work` come under the journal of this run. What the test
        // does to the memory before or after is not written down for it.
        await memory.withMutationJournal(registry.journal(run), work)
      })
      return run
    },
    /** The run ends well, and tells of these changes as repairs of the memory. */
    async complete(run: RoutineOccurrence, mutations: MemoryMutation[]) {
      const repair = { status: 'succeeded', postconditionPassed: true, mutations }
      // The receipt has to be in place before `verifyAttempt`, so that a check that looks it up by
      // id through `health` finds it. The id is fixed, so completing a second time replaces the
      // first receipt.
      repairs.set('repair-1', { ...repair, receiptId: 'repair-1' } as RepairReceipt)
      const receipt = makeStepReceipt('maintenance-checkpoint', {
        repairReceiptIds: ['repair-1'],
        outputReferences: [scan.runId],
      })
      const completedAt = clock.now().toISOString()
      // The occurrence that the verification returns is the one that gets stored and recorded, not
      // the completed one that was passed in.
      const ended = await registry.verifyAttempt({
        ...run,
        state: 'completed',
        completedAt,
        stepReceipts: [receipt],
      })
      await store.recordOccurrence(ended)
      await registry.recordAttempt(ended)
    },
    /** The run ends without a word of what it has done, as after a crash. */
    async fail(fields: Partial<RoutineOccurrence> = {}) {
      // Reads the stored run, so `run` must have been called before; the id is that of `queued`.
      const run = (await store.occurrence(queued.occurrenceId))!
      const completedAt = clock.now().toISOString()
      // The given fields come last and may even replace the state or the time. The registry is not
      // told of this end, unlike in `complete`.
      const failed = { ...run, state: 'failed' as const, completedAt, ...fields }
      await store.recordOccurrence(failed)
      return failed
    },
    async workOf() {
      // Takes the first piece of work. If nothing was admitted there is none, and the result is
      // undefined in spite of its type.
      const [work] = await store.workForOccurrence(queued.workspaceId, queued.occurrenceId)
      return work!
    },
    reconcile: (run: RoutineOccurrence) => reconciler.reconcile(run, routineId),
  }
}

/** What `changeEverything` needs. */
export const untidyDocuments = {
  'Notes/written.md': '# Written',
  'Notes/moved.md': '# Moved',
  'Notes/trashed.md': '# Trashed',
  'Notes/one.md': '# One',
  'Notes/two.md': '# Two',
}

/** One change of each kind, and a document that is changed twice. */
export async function changeEverything(memory: MemoryRepository) {
  // Reads afresh at each call, because the steps below need the revision that a document has at
  // that moment.
  const at = (name: string) => memory.readByPath(`Notes/${name}.md`)
  const patchOf = async (name: string) => {
    const { id: documentId, revision: expectedRevision } = await at(name)
    return { documentId, expectedRevision, markdown: '# Tidied' }
  }
  // Six calls make seven changes to six documents: the batch counts for two, and written.md is
  // changed by this patch and by the append at the end.
  await memory.patch(await patchOf('written'))
  const { id, revision } = await at('moved')
  await memory.move(id, 'Notes/Kept/moved.md', revision)
  const trashed = await at('trashed')
  await memory.trash(trashed.id, trashed.revision)
  await memory.create({ kind: 'note', title: 'Created', markdown: 'New.' })
  // Both revisions are read before the batch begins. That works because the two patches concern
  // different documents.
  await memory.patchBatch([await patchOf('one'), await patchOf('two')])
  // The patch at the start has changed this document, so its revision must be read again for the
  // append to expect the right one.
  const written = await at('written')
  await memory.append(written.id, 'Again.', written.revision)
}
