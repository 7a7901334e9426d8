/*
 * Undoes single memory changes of a run and records how each ended, in an order that lets an
 * interrupted attempt be picked up again. It looks first at the rollback record of an earlier
 * attempt, then at the document, and only then undoes the change, through a journal whose hooks
 * save the rollback as `prepared` and later as `verified`. What becomes of a change is saved
 * through the lease, either as a plain disposition or together with its rollback.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { EffectRollback } from '../../shared/node/supervision/effectRecovery.ts'
import type { EffectDisposition, EffectIntent } from '../../shared/node/supervision/workEffects.ts'
import type { MutationJournal } from '../../shared/records/memoryChanges.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { EffectLease } from './EffectLease.ts'
import { readerOf } from './readEffects.ts'

interface Needs {
  store: Pick<RoutineStore, 'effectRollback'>
  memory: Pick<
    MemoryRepository,
    'withWrite' | 'withMutationJournal' | 'inspectEffect' | 'undoUnchanged' | 'verifyMutation'
  >
}

const mostRollbackIds = 64

/**
 * Takes one change of a document back, unless somebody has edited the document since. `first` is the
 * earliest change of the same document that is to be taken back. What a crash has left of an earlier
 * attempt is found in the document and in the history.
 */
export function takeBack(
  { store, memory }: Needs,
  lease: EffectLease,
  { intent, first }: { intent: EffectIntent; first: EffectIntent },
) {
  const { mutation, phase } = intent.effect
  return memory.withWrite(async () => {
    const earlier = await store.effectRollback({
      ...readerOf(lease.work),
      sequence: intent.sequence,
    })
    // Still `prepared` means that the earlier attempt was announced but never confirmed. If its
    // mutation verifies, only the confirmation is made up for, under the present generation.
    // Otherwise that attempt is closed as `no-effect` and a new one may follow.
    if (earlier?.status === 'prepared') {
      const { generation } = lease.work
      const verdict = await memory.verifyMutation(earlier.effect.mutation)
      if (verdict === 'verified') return confirm(lease, { ...earlier, generation })
      await lease.save({ effectRollback: { ...earlier, generation, status: 'no-effect' } })
    }
    // Nothing of it is left, as when the run itself has undone it.
    if ((await memory.inspectEffect(first.effect)).before) {
      return settle(lease, [intent], 'rolled-back')
    }

    // Filled by `prepare` and read by `committed`, which therefore relies on `prepare` having run
    // first.
    let rollback: EffectRollback | undefined
    let isConfirmed = false
    const journal: MutationJournal = {
      assertCurrent: () => lease.assertCurrent(),
      async prepare(effect) {
        const { id: workId, workspaceId, generation } = lease.work
        // Attempts count on from the earlier record: after attempt 2 comes 3, and without a record
        // it is 1.
        rollback = {
          workId,
          workspaceId,
          generation,
          effect,
          sequence: intent.sequence,
          attempt: (earlier?.attempt ?? 0) + 1,
          originalMutationId: mutation.mutationId,
          status: 'prepared',
        }
        // This record is what a later call finds as `earlier` if the attempt is cut short.
        await lease.save({ effectRollback: rollback })
      },
      async committed() {
        await confirm(lease, rollback!)
        isConfirmed = true
      },
    }
    const { kept, unrecorded } = await memory.withMutationJournal(journal, () =>
      memory.undoUnchanged([mutation.mutationId]),
    )
    // Confirming has already settled the original change together with the rollback.
    if (isConfirmed) return
    // A change noted as committed cannot be settled on a guess when the undo reports it as
    // unrecorded. One that was only `prepared` may never have happened and can still be settled
    // below.
    if (unrecorded && phase === 'committed') throw evidenceLost()
    await settle(lease, [intent], kept.length ? 'superseded' : 'rolled-back')
  })
}

/** Settles changes; with `isKept`, the user can still undo them. */
export async function settle(
  lease: EffectLease,
  intents: EffectIntent[],
  phase: EffectDisposition,
  { isKept = false } = {},
) {
  const ids = intents.map(({ effect }) => effect.mutation.mutationId)
  // Each page is a save of its own, so pages saved before a failure stay settled. 150 ids go out
  // as 64, 64 and 22; an empty list saves nothing.
  while (ids.length) {
    const page = ids.splice(0, 64)
    const retainedIds = isKept ? page : []
    await lease.save({ effectChange: { action: 'settle-page', ids: page, phase, retainedIds } })
  }
}

export function evidenceLost() {
  const message = 'Canonical recovery evidence could not be verified.'
  return new ProductError('uncertain-outcome', message)
}

/** Writes down that a change was taken back. */
async function confirm(lease: EffectLease, rollback: EffectRollback) {
  const { effect, originalMutationId } = rollback
  const { rollbackReceiptCount, rollbackReceiptIds } = lease.work.checkpoint
  const known = Array.isArray(rollbackReceiptIds) ? rollbackReceiptIds : []
  // One save carries the verified rollback, the settled change and the checkpoint, so that they do
  // not come apart. The count keeps growing while the list holds the newest 64 ids: starting from
  // nothing, the 65th rollback makes the count 65 and drops the oldest id.
  await lease.save(
    {
      effectRollback: {
        ...rollback,
        status: 'verified',
        effect: { ...effect, phase: 'committed' },
      },
      effectChange: {
        action: 'settle-page',
        ids: [originalMutationId],
        phase: 'rolled-back',
        retainedIds: [],
      },
    },
    {
      rollbackReceiptCount: Number(rollbackReceiptCount ?? 0) + 1,
      rollbackReceiptIds: [...known, effect.mutation.mutationId].slice(-mostRollbackIds),
    },
  )
}
