/*
 * Checks one attempt to undo an effect before it is saved, and returns the parsed attempt. The
 * lease is tested first, so a recovery that has lost the work gets 'cancelled' and not a complaint
 * about its evidence. Then the attempt must name the stored work, reverse the recorded intent
 * exactly, and follow from the latest attempt that readRollback finds.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import {
  type EffectRollback,
  effectRollbackSchema,
} from '../../shared/node/supervision/effectRecovery.ts'
import type { RoutineEffect } from '../../shared/node/supervision/workEffects.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { holdsEffectLease } from './effectAdmission.ts'
import { readIntent } from './effectIntents.ts'
import { readRollback } from './effectRollbacks.ts'

/** Refuses an undo by a recovery that has ended, or one that contradicts the recorded effects. */
export function admitRollback(
  database: RoutineDatabase,
  stored: WorkRecord,
  next: WorkRecord,
  proposed: EffectRollback,
) {
  const rollback = effectRollbackSchema.parse(proposed)
  if (!holdsEffectLease(stored, next)) {
    throw new ProductError('cancelled', 'Canonical recovery no longer owns this work.')
  }
  const original = readIntent(database, stored.id, rollback.originalMutationId)
  const isConsistent =
    rollback.workId === stored.id &&
    rollback.workspaceId === stored.workspaceId &&
    rollback.generation === stored.generation &&
    original?.sequence === rollback.sequence &&
    isReverse(original.effect, rollback.effect) &&
    follows(readRollback(database, stored, rollback.sequence), rollback)
  if (isConsistent) return rollback
  throw new ProductError('uncertain-outcome', 'Canonical recovery evidence is inconsistent.')
}

/** An attempt is written down before it is made, and once it is proven it stays so. */
function follows(latest: EffectRollback | null, { attempt, effect, status }: EffectRollback) {
  // Verified stands for a change that was made, so an effect that is still only prepared cannot
  // carry it.
  if (status === 'verified' && effect.phase !== 'committed') return false
  // With attempt 2 as the latest, 3 may begin and 2 may be saved again, but 1 and 4 are refused.
  // With none stored, the first must be 1.
  if (latest?.attempt !== attempt) {
    return (
      attempt === (latest?.attempt ?? 0) + 1 && status === 'prepared' && effect.phase === 'prepared'
    )
  }
  // Within one attempt the mutation is fixed, and the status may change only while it is prepared.
  return (
    isSameJson(latest.effect.mutation, effect.mutation) &&
    (latest.status === 'prepared' || latest.status === status)
  )
}

function isReverse(original: RoutineEffect, undo: RoutineEffect) {
  // Paths and revisions must both swap ends; a match of paths alone could undo some other change
  // of the document.
  return (
    undo.mutation.documentId === original.mutation.documentId &&
    undo.beforePath === original.afterPath &&
    undo.afterPath === original.beforePath &&
    undo.mutation.beforeRevision === original.mutation.afterRevision &&
    undo.mutation.afterRevision === original.mutation.beforeRevision
  )
}
