/*
 * Checks a batch of receipts before it is saved, and pairs them with the recorded effects that
 * they prove. Receipts are first reduced to one per mutation, then matched against the stored
 * work, the basis of the scan cursor and the lease, and last against the write intents. Nothing is
 * written here: the caller gets the receipts and the updated intents back.
 */
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import {
  type EffectReceipt,
  effectReceiptSchema,
  receiptScanCursorSchema,
} from '../../shared/node/supervision/effectRecovery.ts'
import type { EffectIntent } from '../../shared/node/supervision/workEffects.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { holdsEffectLease } from './effectAdmission.ts'
import { readIntent } from './effectIntents.ts'

/**
 * A batch of 65 is refused whole, by the schema's own error.
 */
const batchSchema = z.array(effectReceiptSchema).max(64)

/** The receipts that a search has found, and the effects that they prove. */
export function admitReceipts(
  database: RoutineDatabase,
  stored: WorkRecord,
  next: WorkRecord,
  proposed: EffectReceipt[],
): { receipts: EffectReceipt[]; intents: EffectIntent[] } {
  const found = new Map<string, EffectReceipt>()
  for (const receipt of batchSchema.parse(proposed)) {
    const { mutationId } = receipt.mutation
    const other = found.get(mutationId)
    // The same receipt may come twice, but two that differ for one mutation leave no way to
    // choose.
    if (other && !isSameJson(other, receipt)) {
      throw new ProductError(
        'uncertain-outcome',
        'Routine receipt identity has conflicting evidence.',
      )
    }
    found.set(mutationId, receipt)
  }
  const receipts = [...found.values()]
  // The basis comes from the next checkpoint, so receipts gathered under another basis do not
  // pass.
  const { basis } = receiptScanCursorSchema.parse(next.checkpoint.effectReceiptScan)
  const isOwned = receipts.every(
    (receipt) =>
      receipt.workId === stored.id &&
      receipt.workspaceId === stored.workspaceId &&
      receipt.generation === stored.generation &&
      receipt.basis === basis,
  )
  if (!isOwned || !holdsEffectLease(stored, next)) {
    throw new ProductError('cancelled', 'Routine receipt verification no longer has authority.')
  }
  return { receipts, intents: receipts.flatMap((receipt) => proven(database, receipt)) }
}

/** The recorded effect with its proof; a change that no work has recorded can be proven too. */
function proven(database: RoutineDatabase, { workId, basis, mutation }: EffectReceipt) {
  const intent = readIntent(database, workId, mutation.mutationId)
  // No intent is not an error: the receipt is still returned, only without an effect to update.
  if (!intent) return []
  if (!isSameJson(intent.effect.mutation, mutation)) {
    throw new ProductError(
      'uncertain-outcome',
      'Routine receipt identity differs from its write intent.',
    )
  }
  // The basis on the intent links it to the receipt that proves it.
  return [{ ...intent, receiptBasis: basis }]
}
