import type { RepairReceipt, RepairReceiptSummary } from '../../shared/records/memoryHealth.ts'

/** What the user is told of a repair. `isPurged` when it can't be undone, since the trash was emptied. */
export function summarizeRepair(receipt: RepairReceipt, isPurged = false): RepairReceiptSummary {
  const { receiptId, findingFingerprint, ruleId, status, occurredAt, mutations, undoTokens } =
    receipt
  const wasMade = status !== 'failed' && receipt.postconditionPassed
  return {
    receiptId,
    findingFingerprint,
    ruleId,
    status,
    occurredAt,
    // Files that are no memories have tokens alone.
    mutationCount: Math.max(mutations.length, undoTokens.length),
    path: mutations[0]?.affectedPaths.at(-1) ?? null,
    trashedPaths: status === 'succeeded' ? trashedBy(receipt).map(({ path }) => path) : [],
    reason: wasMade ? null : receipt.message,
    canUndo: status === 'succeeded' && undoTokens.length > 0 && !isPurged,
  }
}

/** The documents that a repair has put into the trash, and what brings each back. */
export function trashedBy({ mutations }: Pick<RepairReceipt, 'mutations'>) {
  return mutations.flatMap(({ afterRevision, affectedPaths: [path], mutationId }) =>
    afterRevision === null && path ? [{ path, token: mutationId }] : [],
  )
}
