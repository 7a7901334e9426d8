import type { RepairReceipt, RepairReceiptSummary } from '../../shared/records/memoryHealth.ts'

/** What the user is told of a repair. */
export function summarizeRepair(receipt: RepairReceipt): RepairReceiptSummary {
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
    reason: wasMade ? null : receipt.message,
    canUndo: status === 'succeeded' && undoTokens.length > 0,
  }
}
