/*
 * Decides what a commit may record of the effects of its work, and splits checking from writing.
 * `assertEffectParts` refuses effects that come without a work; `recordEffects` then checks the
 * rollback and the change against the stored work. All that can be refused here is refused before
 * `save` is called, so the caller can store the work and its evidence together.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { SupervisionCommit } from '../../shared/node/routineStore/supervisionCommit.ts'
import { applyWriteIntent } from '../../shared/node/supervision/applyWriteIntent.ts'
import type { WriteIntentAction } from '../../shared/node/supervision/workEffects.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { admitRollback } from './admitRollback.ts'
import { readIntent, saveIntents } from './effectIntents.ts'
import { saveRollback } from './effectRollbacks.ts'

type EffectParts = Pick<SupervisionCommit, 'effectChange' | 'effectRollback'>

export function assertEffectParts(commit: SupervisionCommit) {
  if (hasEffectParts(commit) && !commit.work) {
    throw new ProductError('validation-failed', 'Routine mutations require an admitted owner.')
  }
}

export function hasEffectParts({ effectChange, effectRollback }: EffectParts) {
  return !!(effectChange || effectRollback)
}

/**
 * Checks what a commit records of the effects of its work. Answers the work with its new counts, and
 * how to save the rest with it.
 */
export function recordEffects(
  database: RoutineDatabase,
  stored: WorkRecord,
  next: WorkRecord,
  { effectChange, effectRollback }: EffectParts,
): { work: WorkRecord; save: () => void } {
  const rollback = effectRollback && admitRollback(database, stored, next, effectRollback)
  const change = effectChange && applyChange(database, stored, effectChange)
  // The new counts go on the next state of the work, though they were worked out from the stored
  // one. A commit with just a rollback leaves the counts as they came.
  return {
    work: change ? { ...next, effectSummary: change.summary } : next,
    save() {
      if (rollback) saveRollback(database, rollback)
      if (change) saveIntents(database, change.records)
    },
  }
}

function applyChange(database: RoutineDatabase, stored: WorkRecord, change: WriteIntentAction) {
  // New effects need a run that is still going. Other actions, such as settling a page, pass
  // without this check, since recovery does them after a run has stopped.
  if (change.action === 'prepare' || change.action === 'commit') {
    const { occurrenceId } = stored.checkpoint
    // A checkpoint without a run id and a run that isn't found both give no state here, and are
    // refused like a run that has ended.
    const run = typeof occurrenceId === 'string' ? database.readTrackedRun(occurrenceId) : null
    if (run?.state !== 'running') {
      throw new ProductError('cancelled', 'Routine mutation execution has stopped.')
    }
  }
  return applyWriteIntent(stored, change, (mutationId) =>
    readIntent(database, stored.id, mutationId),
  )
}
