import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { EffectIntent } from '../../shared/node/supervision/workEffects.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'

/** Names a work to the routine store, which refuses to read for a state that is gone. */
export function readerOf({ id, generation, revision }: WorkRecord) {
  return { workId: id, generation, revision }
}

/** All changes of memory that a work has written down, in their order. */
export async function readEffects(store: Pick<RoutineStore, 'effectPage'>, work: WorkRecord) {
  const reader = { ...readerOf(work), limit: 128 }
  const effects: EffectIntent[] = []
  for (let after: number | null = 0; after !== null; ) {
    const page = await store.effectPage({ ...reader, after })
    effects.push(...page.records)
    after = page.next
  }
  if (effects.length === work.effectSummary.count) return effects
  throw new ProductError('uncertain-outcome', 'Routine journal scan evidence is inconsistent.')
}

export function isUnsettled({ effect: { phase } }: EffectIntent) {
  return phase === 'prepared' || phase === 'committed'
}

/** Whether a work has nothing in the memory that would have to be looked at. */
export function hasSettledEffects(work: WorkRecord) {
  const { state, generation, effectSummary, expectedRevisions } = work
  if (state === 'reconcile') return false
  const isReconciled = expectedRevisions.effectsGeneration === String(generation)
  return (
    state === 'complete' ||
    effectSummary.count === 0 ||
    (effectSummary.unsettled === 0 && isReconciled)
  )
}
