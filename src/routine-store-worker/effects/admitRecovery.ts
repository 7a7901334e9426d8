/*
 * Decides whether recovery records may follow what is already stored about a work. The batch must
 * belong to the plan in the next checkpoint and to a recovery that still holds the lease; then
 * each record is compared with the write intents and with the stored record of the same id. One
 * bad record refuses the whole batch, and nothing is written here. A lost lease gives 'cancelled',
 * contradicting evidence 'uncertain-outcome'.
 */
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import {
  type CanonicalRecoveryRecord,
  canonicalRecoveryId,
  canonicalRecoveryPlanSchema,
  canonicalRecoveryRecordSchema,
} from '../../shared/node/supervision/effectRecovery.ts'
import type { EffectIntent } from '../../shared/node/supervision/workEffects.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { holdsEffectLease } from './effectAdmission.ts'
import { readIntent } from './effectIntents.ts'
import { findRecoveryRecord } from './recoveryRecords.ts'

const batchSchema = z.array(canonicalRecoveryRecordSchema).max(64)

type DocumentRecord = Extract<CanonicalRecoveryRecord, { kind: 'document' }>
type RollbackRecord = Extract<CanonicalRecoveryRecord, { kind: 'rollback' }>

/** Refuses records of a recovery that has ended, or that contradict the recorded effects. */
export function admitRecovery(
  database: RoutineDatabase,
  stored: WorkRecord,
  next: WorkRecord,
  proposed: CanonicalRecoveryRecord[],
) {
  const records = batchSchema.parse(proposed)
  const plan = canonicalRecoveryPlanSchema.parse(next.checkpoint.effectRecovery)
  if (plan.generation !== stored.generation) throw inconsistent()
  if (!holdsEffectLease(stored, next)) {
    throw new ProductError('cancelled', 'Canonical recovery no longer owns this work.')
  }
  // Records are compared with the database, not with each other, so this map catches an id that
  // comes twice in one batch: it passes only with identical text.
  const known = new Map<string, string>()
  for (const record of records) {
    const id = canonicalRecoveryId(record)
    const text = JSON.stringify(record)
    const isConsistent =
      record.workId === stored.id &&
      record.workspaceId === stored.workspaceId &&
      record.generation === stored.generation &&
      record.basis === plan.basis &&
      (known.get(id) ?? text) === text &&
      (record.kind === 'document'
        ? isNextOfDocument(database, stored, record)
        : isNextOfRollback(database, stored, record))
    if (!isConsistent) throw inconsistent()
    known.set(id, text)
  }
  return records
}

/** What is known of a document can only grow, and names effects as they are recorded. */
function isNextOfDocument(database: RoutineDatabase, work: WorkRecord, record: DocumentRecord) {
  const { first, last, boundary, count, documentId } = record
  const isRecorded = (intent: EffectIntent) => {
    const { mutation } = intent.effect
    // An intent must equal the stored one in full and lie within the counted effects: with a count
    // of 5, sequence 6 is refused.
    return (
      mutation.documentId === documentId &&
      intent.sequence <= work.effectSummary.count &&
      isSameJson(readIntent(database, work.id, mutation.mutationId), intent)
    )
  }
  // Other documents may own sequences in between, so count may be smaller than the span but not
  // larger: from 3 to 7 at most 5 effects fit, and a boundary must lie within 3 to 7.
  const isOrdered =
    count <= last.sequence - first.sequence + 1 &&
    (!boundary || (first.sequence <= boundary.sequence && boundary.sequence <= last.sequence))
  const stored = findRecoveryRecord(database, canonicalRecoveryId(record))
  // The first effect is fixed once stored, while the last sequence and the count may stay or rise.
  // Saving the same record again therefore passes.
  const isGrown =
    !stored ||
    (stored.kind === 'document' &&
      isSameJson(stored.first, first) &&
      last.sequence >= stored.last.sequence &&
      count >= stored.count)
  return isOrdered && isGrown && [first, last, ...(boundary ? [boundary] : [])].every(isRecorded)
}

/** An undo is the exact reverse of a recorded effect, and once it is proven it stays so. */
function isNextOfRollback(database: RoutineDatabase, work: WorkRecord, record: RollbackRecord) {
  const { sequence, originalMutationId, effect, status } = record
  const original = readIntent(database, work.id, originalMutationId)
  const stored = findRecoveryRecord(database, canonicalRecoveryId(record))
  // A new undo must begin as prepared in both status and phase, so it cannot first appear as
  // verified. A stored one keeps its mutation, and leaves its status only from prepared.
  const isNext = stored
    ? stored.kind === 'rollback' &&
      stored.originalMutationId === originalMutationId &&
      isSameJson(stored.effect.mutation, effect.mutation) &&
      (stored.status === 'prepared' || stored.status === status)
    : status === 'prepared' && effect.phase === 'prepared'
  // Without a recorded original the first comparison fails, which also keeps isReverse from
  // reading a missing effect.
  return (
    original?.sequence === sequence &&
    sequence <= work.effectSummary.count &&
    isReverse(original.effect, effect) &&
    isNext &&
    (status !== 'verified' || effect.phase === 'committed')
  )
}

function isReverse(original: EffectIntent['effect'], undo: EffectIntent['effect']) {
  // If the original went from a.md at r4 to b.md at r5, the undo must go from b.md at r5 to a.md
  // at r4, in the same document.
  return (
    undo.mutation.documentId === original.mutation.documentId &&
    undo.beforePath === original.afterPath &&
    undo.afterPath === original.beforePath &&
    undo.mutation.beforeRevision === original.mutation.afterRevision &&
    undo.mutation.afterRevision === original.mutation.beforeRevision
  )
}

function inconsistent() {
  return new ProductError('uncertain-outcome', 'Canonical recovery evidence is inconsistent.')
}
