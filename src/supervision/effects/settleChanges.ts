import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { EffectIntent } from '../../shared/node/supervision/workEffects.ts'
import type { RepairReceipt } from '../../shared/records/memoryHealth.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { claimedChanges } from './claimedChanges.ts'
import type { EffectLease } from './EffectLease.ts'
import { isUnsettled, readEffects } from './readEffects.ts'
import { evidenceLost, settle, takeBack } from './takeBack.ts'

export interface SettlingNeeds {
  store: RoutineStore
  memory: MemoryRepository
  health: {
    repair(receiptId: string): Promise<RepairReceipt>
    /** These changes are gone, so that what they had repaired may be repaired again. */
    repairsTakenBack(undoTokens: string[]): Promise<void>
  }
}

interface Options {
  run: RoutineOccurrence
  /** Asked before each change that is taken back. */
  goesOn(): Promise<boolean>
}

/**
 * Settles what an ended run has changed in the memory. What a finished step tells of stays. Of the
 * rest, memory routines begin anew, so that it is taken back; other routines go on from it. The
 * recorded changes themselves say how far this has come. Answers whether all is settled.
 */
export async function settleChanges(
  needs: SettlingNeeds,
  lease: EffectLease,
  { run, goesOn }: Options,
) {
  const { store, memory, health } = needs
  const open = (await readEffects(store, lease.work)).filter(isUnsettled)
  if (!open.length) return true
  const isClaimed = await claimedChanges(run, lease.work, { store, repair: health.repair })
  const finished: EffectIntent[] = []
  const unfinished: EffectIntent[] = []
  for (const intent of open) {
    const isProved =
      isClaimed(intent) &&
      (await memory.verifyMutation(intent.effect.mutation, { verifyCurrent: false })) === 'verified'
    if (isProved) finished.push(intent)
    else unfinished.push(intent)
  }
  await settle(lease, finished, 'reconciled', { isKept: true })

  const chains = new Map<string, EffectIntent[]>()
  for (const intent of unfinished) {
    const { documentId } = intent.effect.mutation
    chains.set(documentId, [...(chains.get(documentId) ?? []), intent])
  }
  if (!lease.work.routineId.startsWith('memory-')) {
    for (const chain of chains.values()) await keepWhatWasMade(memory, lease, chain)
    return true
  }
  // Later changes may rest on earlier ones, also of other documents.
  for (const intent of unfinished.toReversed()) {
    if (!(await goesOn())) return false
    const [first = intent] = chains.get(intent.effect.mutation.documentId) ?? []
    await takeBack(needs, lease, { intent, first })
  }
  return true
}

/** Settles the changes of one document as they are found in it. */
async function keepWhatWasMade(
  memory: MemoryRepository,
  lease: EffectLease,
  chain: EffectIntent[],
) {
  const effects = chain.map(({ effect }) => effect)
  const { status, appliedMutationIds } = await memory.readbackEffects(effects)
  if (status === 'uncertain') throw evidenceLost()
  const isMade = ({ effect }: EffectIntent) =>
    appliedMutationIds.includes(effect.mutation.mutationId)
  const phase = status === 'verified' ? 'reconciled' : 'superseded'
  await settle(lease, chain.filter(isMade), phase, { isKept: true })
  await settle(
    lease,
    chain.filter((intent) => !isMade(intent)),
    phase,
  )
}
