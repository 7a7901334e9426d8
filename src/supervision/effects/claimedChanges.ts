/*
 * Gathers the memory changes that finished steps vouch for and turns them into a yes-or-no test
 * for recorded effects. The step receipts of the work's routine and the earlier proofs they lead
 * back to fill one map keyed by mutation id, joined by the mutations of repairs that succeeded.
 * The whole map is filled before the returned function exists, so its answers need no further
 * reading.
 */
import { ifFound } from '../../shared/errors/ifFound.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import { walkCheckpointProofs } from '../../shared/node/supervision/checkpointProofs.ts'
import type { EffectIntent } from '../../shared/node/supervision/workEffects.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RepairReceipt } from '../../shared/records/memoryHealth.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import { routineOfStep } from '../../shared/routines/stepReceipts.ts'

interface Sources {
  store: Pick<RoutineStore, 'readReceiptProof'>
  repair(receiptId: string): Promise<RepairReceipt>
}

/** Answers whether a finished step of the run, in whichever turn, says that it has made a change. */
export async function claimedChanges(
  run: RoutineOccurrence,
  work: WorkRecord,
  { store, repair }: Sources,
) {
  const claimed = new Map<string, MemoryMutation>()
  const add = async ({ mutations = [], repairReceiptIds }: StepReceipt) => {
    // A receipt's repairs are looked up together but added after its own mutations, so on a shared
    // id the repair's version replaces the other.
    const repairs = await Promise.all(repairReceiptIds.map((id) => madeRepair(repair, id)))
    for (const mutation of [...mutations, ...repairs.flat()]) {
      claimed.set(mutation.mutationId, mutation)
    }
  }
  const read = (id: string) => store.readReceiptProof(id)
  for (const receipt of run.stepReceipts) {
    const { stepId, priorProof } = receipt
    if (routineOfStep(run, stepId) !== work.routineId) continue
    await add(receipt)
    for await (const earlier of walkCheckpointProofs(priorProof, work, stepId, read)) {
      await add(earlier)
    }
  }
  // A matching id is not enough: the recorded mutation must also have the same content as the
  // claimed one.
  return ({ effect: { mutation } }: EffectIntent) =>
    isSameJson(claimed.get(mutation.mutationId), mutation)
}

/** The changes of a repair that has helped. One that nobody knows any more proves nothing. */
async function madeRepair(repair: Sources['repair'], receiptId: string) {
  // A repair whose postcondition did not pass yields an empty list, so its mutations stay
  // unclaimed.
  const made = await ifFound(repair(receiptId))
  return made?.status === 'succeeded' && made.postconditionPassed ? made.mutations : []
}
