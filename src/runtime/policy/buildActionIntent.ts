import { hashCanonicalJson } from '../../shared/node/hashCanonicalJson.ts'
import type { ActionIntent } from '../../shared/records/actionPolicy.ts'
import type { ConnectorOperation } from '../../shared/records/connectors.ts'
import type { ConnectorCall } from '../RuntimePorts.ts'
import { normalMember, recipientsOf, withRecipientsInOrder } from './recipientsOf.ts'

export function buildActionIntent(
  { runId, toolCallId, input }: ConnectorCall,
  { capability, connectorId, accountId, rawOperationName }: ConnectorOperation,
  policyVersion: string,
): ActionIntent {
  const targets = recipientsOf(input)
  return {
    schemaVersion: 1,
    capability,
    connectorId,
    accountId,
    targets,
    parameters: input,
    policyVersion,
    runId,
    toolCallId,
    idempotencyFingerprint: hashCanonicalJson({
      connectorId,
      accountId,
      capability,
      operation: rawOperationName,
      targets: [...targets].sort(),
      parameters: withRecipientsInOrder(input),
      // The user may have deleted the draft of an earlier run, so that it has to be saved again.
      ...(isDraft(capability) && { runId }),
    }),
  }
}

export function isDraft(capability: string) {
  return capability.startsWith('email.draft.')
}

/**
 * An Outlook calendar is known by an id that names nobody, and nothing tells whose it is. Without one,
 * the call concerns the user's main calendar.
 */
export function namesOutlookCalendar({
  connectorId,
  parameters,
}: Pick<ActionIntent, 'connectorId' | 'parameters'>) {
  return (
    connectorId === 'microsoft-calendar' &&
    Object.entries(parameters).some(
      ([member, value]) =>
        /^calendar(group)?(id|name)?$/.test(normalMember(member)) &&
        String(value ?? '').trim() !== '' &&
        !String(value).includes('@'),
    )
  )
}

export function isOfCalendar(capability: string) {
  return capability.startsWith('calendar.')
}
