import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import type { WriteIntentAction } from '../../shared/node/supervision/workEffects.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'

/** Between which states of its work an effect may take a step. */
const stepStates: Record<WriteIntentAction['action'], [before: string, after: string]> = {
  prepare: ['active', 'active'],
  commit: ['active', 'active'],
  settle: ['reconcile', 'waiting'],
  'settle-page': ['reconcile', 'reconcile'],
}

/**
 * Refuses a change of a work that would lose count of its effects, since only the store counts them,
 * and a step of an effect by a turn that has ended.
 */
export function assertEffectAdmission(
  stored: WorkRecord,
  next: WorkRecord,
  change?: WriteIntentAction,
) {
  const isCounted =
    stored.effect === next.effect && isSameJson(stored.effectSummary, next.effectSummary)
  if (!isCounted) {
    throw new ProductError(
      'uncertain-outcome',
      'Routine mutation evidence is unavailable or inconsistent.',
    )
  }
  if (!change) return
  const [before, after] = stepStates[change.action]
  const isAdmitted =
    stored.effect === 'reversible-local' &&
    isSameTurn(stored, next) &&
    stored.state === before &&
    next.state === after
  if (!isAdmitted) {
    throw new ProductError('cancelled', 'Routine mutation admission has stopped.')
  }
}

/**
 * Whether a change is made by the recovery that has taken the work for itself; it may give the work
 * back with its last change.
 */
export function holdsEffectLease(stored: WorkRecord, next: WorkRecord) {
  const { effectLease, effectLeaseUntil } = next.checkpoint
  const isReleased = !effectLease && !effectLeaseUntil
  return (
    stored.effect === 'reversible-local' &&
    stored.state === 'reconcile' &&
    next.state === 'reconcile' &&
    isSameTurn(stored, next) &&
    typeof stored.checkpoint.effectLease === 'string' &&
    (effectLease === stored.checkpoint.effectLease || isReleased)
  )
}

/** An interruption gives a work another token and epoch: whoever still has the old ones is late. */
function isSameTurn(stored: WorkRecord, next: WorkRecord) {
  return (
    stored.generation === next.generation &&
    stored.checkpoint.effectEpoch === next.checkpoint.effectEpoch &&
    stored.checkpoint.executionToken === next.checkpoint.executionToken
  )
}
