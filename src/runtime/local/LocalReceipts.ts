/*
 * Turns the end of a tool call into a JSON receipt in the workspace's product folder. `ofSuccess`
 * and `ofFailure` shape the outcome, then share `#write`, which adds id, time and duration, stores
 * the file and returns the receipt even if storing fails. `localToolActionReceipt` converts a
 * receipt into the general form and stores nothing itself.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import type { ActionReceipt } from '../../shared/records/actionPolicy.ts'
import type { LocalToolName, LocalToolReceipt } from '../../shared/records/localTools.ts'
import type { LocalToolOutcome } from './LocalToolOutcome.ts'

interface EndedCall {
  runId: string
  toolName: LocalToolName
  policyVersion: string
  /** On the clock of `performance`. */
  startedAt: number
}

/**
 * The fields that `#write` fills in itself; the type of its `outcome` leaves them out.
 */
type Stamp = 'receiptId' | 'occurredAt' | 'durationMs' | 'reversible'

/** Keeps a record of each call, without what was read or written. */
export class LocalReceipts {
  #folder: string

  constructor(workspace: string) {
    this.#folder = join(workspace, productFolder, 'local-tools', 'receipts')
  }

  ofSuccess(call: EndedCall, outcome: LocalToolOutcome) {
    // Missing optional values become null or false here. `#write` relies on that: an undefined
    // undo token would pass its `!== null` test and count as reversible.
    return this.#write(call, {
      status: outcome.isPartial ? 'partial' : 'succeeded',
      targetLabel: outcome.targetLabel.slice(0, 200),
      summary: outcome.summary,
      undoToken: outcome.undoToken ?? null,
      evidenceHash: outcome.evidenceHash,
      exitCode: outcome.exitCode ?? null,
      outputTruncated: outcome.outputTruncated ?? false,
    })
  }

  ofFailure(call: EndedCall, failure: unknown) {
    // Only a `ProductError` brings its own text and status into the record. The message of any
    // other failure may hold anything, so a general sentence replaces it.
    const isKnown = failure instanceof ProductError
    return this.#write(call, {
      status: (isKnown && statuses[failure.code]) || 'failed',
      targetLabel: call.toolName === 'command_execute' ? 'Local command' : 'Local file',
      summary: isKnown ? failure.message.slice(0, 1000) : 'The local operation failed.',
      undoToken: null,
      evidenceHash: null,
      exitCode: null,
      outputTruncated: false,
    })
  }

  async #write(
    { startedAt, ...call }: EndedCall,
    outcome: Omit<LocalToolReceipt, keyof EndedCall | Stamp>,
  ) {
    // `startedAt` was taken out of `call`, as a reading of the process's own clock means nothing
    // in a stored file; only the difference remains, as `durationMs`.
    const receipt: LocalToolReceipt = {
      receiptId: randomUUID(),
      ...call,
      ...outcome,
      occurredAt: new Date().toISOString(),
      durationMs: Math.round(performance.now() - startedAt),
      reversible: outcome.undoToken !== null,
    }
    // Windows allows no colons in file names: 10:20:30.456Z becomes 10-20-30-456Z. The names still
    // sort by time, and the id keeps apart those of the same millisecond.
    const stamp = receipt.occurredAt.replace(/[:.]/g, '-')
    const file = join(this.#folder, `${stamp}-${receipt.receiptId}.json`)
    // What was done is done: the model must not hear of a failure, and do it again.
    await writeJsonAtomically(file, receipt).catch((failure) =>
      diagnostics.capture('storage.failed', failure),
    )
    return receipt
  }
}

/**
 * Codes without an entry, `unsupported` for one, become `failed`.
 */
const statuses: { [Code in ProductError['code']]?: LocalToolReceipt['status'] } = {
  cancelled: 'cancelled',
  'policy-blocked': 'blocked',
}

/** The same receipt, as those of other actions are. */
export function localToolActionReceipt(receipt: LocalToolReceipt): ActionReceipt {
  const { runId, toolName, occurredAt, receiptId, status } = receipt
  // Expects a receipt from `ofSuccess`, since every status but `partial` is taken for success.
  const isPartial = status === 'partial'
  return {
    schemaVersion: 1,
    receiptId,
    intentFingerprint: sha256Hex(JSON.stringify({ runId, toolName, occurredAt })),
    status: isPartial ? 'uncertain' : 'succeeded',
    providerOperationId: `local:${toolName}:${receiptId}`,
    evidenceHash: receipt.evidenceHash,
    reconciliationState: isPartial ? 'pending' : 'not-needed',
    policyVersion: receipt.policyVersion,
    occurredAt,
    message: receipt.summary,
  }
}
