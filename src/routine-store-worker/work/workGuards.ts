import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import { acquisitionScopesSchema } from '../../shared/node/supervision/acquisitionScope.ts'
import { assertAcquisitionScopeChange } from '../../shared/node/supervision/mergeAcquisitionScope.ts'
import { sameAccountWorkIdentity } from '../../shared/node/supervision/workIdentity.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'

type Checkpoint = WorkRecord['checkpoint']

/** Whether two states of a work read the same sources through the same accounts. */
export function isSameScope(a: WorkRecord, b: WorkRecord) {
  return sameAccountWorkIdentity(a, b) && a.sourceScope === b.sourceScope
}

/** The acquisition scopes of a work; empty before it has any. */
export function acquisitionScopesOf({ acquisitionScopes }: Checkpoint) {
  return acquisitionScopesSchema.parse(acquisitionScopes ?? {})
}

/** Only runtime admission binds a work to an AI account, and nothing ever unbinds it. */
export function assertRuntimeBindingKept(stored: Checkpoint, next: Checkpoint) {
  const isKept = isSameJson(stored.runtimeBinding, next.runtimeBinding)
  const isReopened = stored.runtimePreparation === 'bound' && next.runtimePreparation !== 'bound'
  if (!isKept || isReopened) {
    throw new ProductError('uncertain-outcome', 'The admitted runtime binding cannot be changed.')
  }
}

/** What a work may read can be told more exactly, but never changed or handed to another run. */
export function assertAcquisitionScopesKept(stored: Checkpoint, next: Checkpoint) {
  const admitted = Object.entries(acquisitionScopesOf(stored))
  const proposed = acquisitionScopesOf(next)
  if (!admitted.length) return
  const isMoved =
    stored.occurrenceId !== next.occurrenceId || stored.recoveryTarget !== next.recoveryTarget
  for (const [key, scope] of admitted) {
    const changed = proposed[key]
    if (!changed || isMoved) {
      throw new ProductError('uncertain-outcome', 'Admitted acquisition scope cannot be changed.')
    }
    assertAcquisitionScopeChange(scope, changed)
  }
}
