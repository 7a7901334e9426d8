/*
 * Makes the receipts that record a finished task change, either a direct command or a promotion
 * from memory. Both take the common fields from receipt and add hashes that tie the receipt to the
 * asking message and to what was changed, plus a sentence for people.
 */
import { randomUUID } from 'node:crypto'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { ActionReceipt } from '../../shared/records/actionPolicy.ts'
import type { MemoryPromotionResult } from '../../shared/records/taskCommands.ts'

/** Of the words that asked for a change. */
interface Asked {
  messageHash: string
  occurredAt: string
}

interface TaskChange {
  verb: string
  count: number
  /** Of the first changed task. */
  obligationId: string
  revision: string
  undoAvailable: boolean
}

export function taskCommandReceipt(
  { verb, count, obligationId, revision, undoAvailable }: TaskChange,
  { messageHash, occurredAt }: Asked,
): ActionReceipt {
  const undo = undoAvailable ? ' Undo available.' : ''
  // With the verb “completed”, one task gives “1 task completed. Undo available.”
  return {
    ...receipt(occurredAt),
    intentFingerprint: sha256Hex([messageHash, verb, obligationId, revision].join('\n')),
    providerOperationId: obligationId,
    evidenceHash: revision,
    message: `${count} ${count === 1 ? 'task' : 'tasks'} ${verb}.${undo}`,
  }
}

/**
 * The order here is the order in the message: two created and one existing give “3 memory tasks
 * processed: 2 created, 1 confirmed existing.”
 */
const outcomes = {
  created: 'created',
  staged: 'staged for review',
  existing: 'confirmed existing',
  suppressed: 'previously dismissed',
}

export function promotionReceipt(
  { items }: MemoryPromotionResult,
  { messageHash, occurredAt }: Asked,
): ActionReceipt {
  // Null when an item has neither id; the hash below then uses its outcome instead.
  const placed = items.map(({ obligationId, candidateId }) => obligationId ?? candidateId)
  const descriptions = items.map(({ sourceLabel, outcome, revision }, index) =>
    [sourceLabel, outcome, placed[index] ?? outcome, revision ?? ''].join('\n'),
  )
  const evidenceHash = sha256Hex(descriptions.join('\n---\n'))
  const counts = Object.entries(outcomes).flatMap(([outcome, words]) => {
    const count = items.filter((item) => item.outcome === outcome).length
    return count ? `${count} ${words}` : []
  })
  const noun = items.length === 1 ? 'memory task' : 'memory tasks'
  return {
    ...receipt(occurredAt),
    intentFingerprint: sha256Hex([messageHash, 'promote-from-memory', evidenceHash].join('\n')),
    providerOperationId: placed.find((id) => id !== null) ?? null,
    evidenceHash,
    message: `${items.length} ${noun} processed: ${counts.join(', ')}.`,
  }
}

function receipt(occurredAt: string) {
  // The id is new each time, so two receipts for the same change share the intent fingerprint but
  // not the id.
  return {
    schemaVersion: 1,
    receiptId: randomUUID(),
    status: 'succeeded',
    reconciliationState: 'not-needed',
    policyVersion: 'obligation-command-v3',
    occurredAt,
  } as const
}
