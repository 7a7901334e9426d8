/*
 * Stores receipts and finds them by an id derived from their content. Reading and saving share one
 * lookup, so a stored receipt is verified before it is returned or compared. A receipt is inserted
 * or left as it is, but not updated.
 */
import { isSameJson } from '../../shared/isSameJson.ts'
import {
  type EffectReceipt,
  type EffectReceiptQuery,
  effectReceiptId,
  effectReceiptSchema,
} from '../../shared/node/supervision/effectRecovery.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import {
  type EvidenceTable,
  evidenceUnavailable,
  readEvidence,
  saveEvidence,
} from '../database/evidence.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import type { Row } from '../database/recordRows.ts'

/** The proofs that changes of memory were found in the documents. */
export const effectReceipts: EvidenceTable<EffectReceipt> = {
  name: 'effect_receipts',
  schema: effectReceiptSchema,
  columnsOf: (receipt) => ({
    id: idOf(receipt),
    work_id: receipt.workId,
    workspace: receipt.workspaceId,
  }),
  unavailable: 'Saved routine receipt verification is unavailable.',
}

export function readEffectReceipt(
  database: RoutineDatabase,
  { workspaceId }: WorkRecord,
  query: EffectReceiptQuery,
) {
  const receipt = find(database, effectReceiptId(query))
  // The lookup is by id alone, so the workspace has to be compared here.
  if (receipt && receipt.workspaceId !== workspaceId) throw evidenceUnavailable(effectReceipts)
  return receipt
}

/** A receipt is written once: one that says something else under the same id is refused. */
export function saveEffectReceipts(database: RoutineDatabase, receipts: EffectReceipt[]) {
  for (const receipt of receipts) {
    // The lookup comes before each save, so a repeat within the same batch finds the first one and
    // is skipped if equal.
    const stored = find(database, idOf(receipt))
    if (!stored) saveEvidence(database, effectReceipts, receipt)
    else if (!isSameJson(stored, receipt)) {
      throw evidenceUnavailable(effectReceipts)
    }
  }
}

function find({ sql }: RoutineDatabase, id: string) {
  const row = sql.prepare('SELECT * FROM effect_receipts WHERE id = ?').get(id)
  return row ? readEvidence(effectReceipts, row as Row) : null
}

/**
 * A query has mutationId at the top, a receipt has it inside mutation. Lifting it out lets both go
 * through the same id function.
 */
function idOf({ mutation: { mutationId }, ...receipt }: EffectReceipt) {
  return effectReceiptId({ ...receipt, mutationId })
}
