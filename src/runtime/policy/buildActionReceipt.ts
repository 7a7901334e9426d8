/*
 * Turns the refusal or the end of an action into a receipt. Both cases hand their outcome to one
 * function that fills in the remaining members, so that receipts have the same shape. For a
 * change, the error text alone decides the status, and of the output only a hash and an id are
 * kept.
 */
import { randomUUID } from 'node:crypto'
import { asMap } from '../../shared/asMap.ts'
import { hashCanonicalJson } from '../../shared/node/hashCanonicalJson.ts'
import type { ActionIntent, ActionReceipt, PolicyRule } from '../../shared/records/actionPolicy.ts'
import { unwrapConnectorAnswer } from '../connectors/unwrapConnectorAnswer.ts'
import { isDraft } from './buildActionIntent.ts'
import type { AccountContext } from './connectorPorts.ts'

type Outcome = Pick<ActionReceipt, 'status' | 'message'> & Partial<ActionReceipt>

/** The receipt of an action that was not allowed. */
export function blockedReceipt(
  intent: ActionIntent,
  rule: PolicyRule,
  account: AccountContext | null,
) {
  return receiptFor(intent, { status: 'blocked', message: rule }, account)
}

/** The receipt of a change that a connector was told to make. */
export function changeReceipt(
  intent: ActionIntent,
  { output, error }: { output: unknown; error: string | null },
  account: AccountContext | null,
) {
  // Only null means success. 'Request timed out' becomes uncertain and 'Forbidden' failed, and the
  // governor keeps the reservation of the first but releases that of the second.
  const status = error === null ? 'succeeded' : isUncertain(error) ? 'uncertain' : 'failed'
  const messages = isDraft(intent.capability) ? draftMessages : changeMessages
  return receiptFor(
    intent,
    {
      status,
      message: messages[status],
      providerOperationId: findOperationId(output),
      evidenceHash: output == null ? null : hashCanonicalJson(output),
      reconciliationState: status === 'uncertain' ? 'pending' : 'not-needed',
    },
    account,
  )
}

function receiptFor(
  { idempotencyFingerprint, policyVersion }: ActionIntent,
  outcome: Outcome,
  account: AccountContext | null,
): ActionReceipt {
  // The order matters: the outcome overwrites the defaults above it, and the account comes last,
  // so that no outcome can replace it.
  return {
    schemaVersion: 1,
    receiptId: randomUUID(),
    intentFingerprint: idempotencyFingerprint,
    providerOperationId: null,
    evidenceHash: null,
    reconciliationState: 'not-needed',
    policyVersion,
    occurredAt: new Date().toISOString(),
    ...outcome,
    ...receiptAccount(account),
  }
}

export function receiptAccount(account: AccountContext | null) {
  return {
    externalAccountId: account?.externalAccountId ?? null,
    accountProviderFamily: account?.providerFamily ?? null,
    accountRole: account?.role ?? null,
  }
}

const changeMessages = {
  succeeded: 'Provider reported success.',
  uncertain: 'The provider outcome is uncertain and was not retried.',
  failed: 'The provider reported failure.',
}
const draftMessages = {
  succeeded: 'Mailbox draft saved.',
  uncertain: 'Mailbox draft save could not be confirmed.',
  failed: 'Mailbox draft save failed.',
}

/** The connection broke before the answer came: the change may have been made all the same. */
function isUncertain(error: string) {
  return /time(d )?out|did not respond in time|runtime stopped|connection reset|network|socket hang up/i.test(
    error,
  )
}

/** The provider's own id of what was made or changed. */
function findOperationId(output: unknown): string | null {
  for (const answer of [unwrapConnectorAnswer(output)].flat()) {
    const { draftId, id, messageId, eventId, operationId, draft } = asMap(answer) ?? {}
    // The order is a preference: with draftId 'd7' and id 'm1', the result is 'd7', under which
    // SavedDrafts then knows a created draft. Numbers and blank texts are passed over.
    const own = [draftId, id, messageId, eventId, operationId].find(
      (value) => typeof value === 'string' && value.trim() !== '',
    )
    // The nested draft is searched only when the answer has no id of its own: { draft: { id: 'd7'
    // } } leads to 'd7'. If that finds nothing either, the next answer is tried.
    const found = typeof own === 'string' ? own : draft ? findOperationId(draft) : null
    if (found) return found
  }
  return null
}
