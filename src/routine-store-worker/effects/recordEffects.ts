import { ProductError } from '../../shared/errors/ProductError.ts'
import type { SupervisionCommit } from '../../shared/node/routineStore/supervisionCommit.ts'
import { applyWriteIntent } from '../../shared/node/supervision/applyWriteIntent.ts'
import type { WriteIntentAction } from '../../shared/node/supervision/workEffects.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { admitReceipts } from './admitReceipts.ts'
import { admitRecovery } from './admitRecovery.ts'
import { readIntent, saveIntents } from './effectIntents.ts'
import { saveEffectReceipts } from './effectReceipts.ts'
import { saveRecoveryRecords } from './recoveryRecords.ts'

type EffectParts = Pick<SupervisionCommit, 'effectChange' | 'effectReceipts' | 'effectPlans'>

export function assertEffectParts(commit: SupervisionCommit) {
  if (hasEffectParts(commit) && !commit.work) {
    throw new ProductError('validation-failed', 'Routine mutations require an admitted owner.')
  }
  if (commit.effectChange && commit.effectReceipts) {
    throw new ProductError(
      'validation-failed',
      'Receipt verification and effect settlement require separate transactions.',
    )
  }
}

export function hasEffectParts({ effectChange, effectReceipts, effectPlans }: EffectParts) {
  return !!(effectChange || effectReceipts || effectPlans)
}

/**
 * Checks what a commit records of the effects of its work. Answers the work with its new counts, and
 * how to save the rest with it.
 */
export function recordEffects(
  database: RoutineDatabase,
  stored: WorkRecord,
  next: WorkRecord,
  { effectChange, effectReceipts, effectPlans }: EffectParts,
): { work: WorkRecord; save: () => void } {
  const plans = effectPlans && admitRecovery(database, stored, next, effectPlans)
  const proofs = effectReceipts && admitReceipts(database, stored, next, effectReceipts)
  const change = effectChange && applyChange(database, stored, effectChange)
  return {
    work: change ? { ...next, effectSummary: change.summary } : next,
    save() {
      if (plans) saveRecoveryRecords(database, plans)
      if (proofs) saveEffectReceipts(database, proofs.receipts)
      saveIntents(database, change?.records ?? proofs?.intents ?? [])
    },
  }
}

function applyChange(database: RoutineDatabase, stored: WorkRecord, change: WriteIntentAction) {
  if (change.action === 'prepare' || change.action === 'commit') {
    const { occurrenceId } = stored.checkpoint
    const run = typeof occurrenceId === 'string' ? database.readTrackedRun(occurrenceId) : null
    if (run?.state !== 'running') {
      throw new ProductError('cancelled', 'Routine mutation execution has stopped.')
    }
  }
  return applyWriteIntent(stored, change, (mutationId) =>
    readIntent(database, stored.id, mutationId),
  )
}
