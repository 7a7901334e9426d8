/*
 * Turns a judged read and its outcome into the receipt that is recorded, and that receipt into the
 * shorter one for the run. The output goes in as a count and a hash, not as itself. A separate
 * key, made from the call and its account but not from the outcome, ties repeated reads together.
 */
import { randomUUID } from 'node:crypto'
import { asMap } from '../../shared/asMap.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import { hashCanonicalJson } from '../../shared/node/hashCanonicalJson.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { ActionIntent, ActionReceipt } from '../../shared/records/actionPolicy.ts'
import type { ConnectorReceipt } from '../../shared/records/connectors.ts'
import { receiptAccount } from './buildActionReceipt.ts'
import type { JudgedCall } from './JudgedCall.ts'

/** The same for the same read of the same account, however its input was written. */
export function connectorOperationKey({ call, operation, account }: JudgedCall) {
  const { runtimeProviderId, connectorId } = operation
  // No account hashes as two nulls. A new identity revision gives another key, so a success under
  // it doesn't make up for a failure under the old one.
  const { externalAccountId = null, identityRevisionHash = null } = account ?? {}
  return hashCanonicalJson([
    runtimeProviderId,
    connectorId,
    externalAccountId,
    identityRevisionHash,
    call.toolName,
    call.input,
  ])
}

type Outcome = Pick<ConnectorReceipt, 'status' | 'message' | 'durationMilliseconds'> & {
  output?: unknown
  failure?: SourceFailure
}

export function readReceipt(
  { call, operation, intent, account }: JudgedCall,
  { output, failure, ...outcome }: Outcome,
): ConnectorReceipt {
  const { connectorId, accountId, runtimeProviderId, capability } = operation
  const { runId, toolCallId, policyVersion } = intent
  // Output and failure were taken out of the outcome, so the spread adds just status, message and
  // duration. A missing failure leaves no member behind, and the time is that of the receipt, not
  // of the call's start.
  return {
    schemaVersion: 1,
    receiptId: randomUUID(),
    connectorId,
    accountId,
    runtimeProviderId,
    capability,
    runId,
    toolCallId,
    policyVersion,
    toolNameHash: sha256Hex(call.toolName),
    occurredAt: new Date().toISOString(),
    resultCount: countResults(output),
    evidenceHash: output == null ? null : hashCanonicalJson(output),
    ...outcome,
    ...(failure && { failure }),
    ...receiptAccount(account),
  }
}

/** What the run is told of a read. */
export function toActionReceipt(
  { idempotencyFingerprint }: ActionIntent,
  receipt: ConnectorReceipt,
): ActionReceipt {
  const { receiptId, status, policyVersion, occurredAt, message, evidenceHash } = receipt
  const { externalAccountId, accountProviderFamily, accountRole } = receipt
  return {
    schemaVersion: 1,
    intentFingerprint: idempotencyFingerprint,
    providerOperationId: null,
    reconciliationState: 'not-needed',
    receiptId,
    status,
    policyVersion,
    occurredAt,
    message,
    evidenceHash,
    externalAccountId,
    accountProviderFamily,
    accountRole,
  }
}

/**
 * Null means that no count is known, which differs from 0. A list wins over a stated number: {
 * results: [], total: 40 } gives 0.
 */
function countResults(output: unknown) {
  if (Array.isArray(output)) return output.length
  const { results, messages, items, data, resultCount, count, total } = asMap(output) ?? {}
  const list = [results, messages, items, data].find((value) => Array.isArray(value))
  if (Array.isArray(list)) return list.length
  // The first integer is taken even when it is negative, and then gives null: { count: -1, total:
  // 5 } doesn't fall back to 5.
  const given = [resultCount, count, total].find((value) => Number.isInteger(value))
  return typeof given === 'number' && given >= 0 ? given : null
}
