import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { ActionIntent, ActionReceipt, PolicyRule } from '../../shared/records/actionPolicy.ts'
import type { ConnectorOperation } from '../../shared/records/connectors.ts'
import type { DiagnosticFields } from '../../shared/records/diagnosticFields.ts'
import type { ConnectorCall, PolicyDecision } from '../RuntimePorts.ts'
import { isDraft } from './buildActionIntent.ts'
import type { AccountContext } from './connectorPorts.ts'
import { denialText } from './connectorSwitches.ts'

/** A call of a connector's tool that was recognised. */
export interface JudgedCall {
  call: ConnectorCall
  operation: ConnectorOperation
  intent: ActionIntent
  account: AccountContext | null
}

export interface AllowedCall extends JudgedCall {
  /** On the clock of `performance.now`. */
  startedAt: number
}

export function decide(
  { operation, intent }: JudgedCall,
  rule: PolicyRule,
  receipt: ActionReceipt | null = null,
): PolicyDecision {
  const denialMessage = denialText(rule, operation.connectorId)
  return {
    allowed: rule === 'standing-authority',
    rule,
    ...(denialMessage && { denialMessage }),
    policyVersion: intent.policyVersion,
    intent: decisionIntent(intent, operation),
    receipt,
  }
}

/** The intent as the run's history keeps it: without what was searched for or written. */
function decisionIntent(intent: ActionIntent, { access, capability }: ConnectorOperation) {
  if (isDraft(capability)) return { ...intent, parameters: {}, targets: [] }
  return access === 'read' ? { ...intent, parameters: {} } : intent
}

export function isBrowserAction({ connectorId }: Pick<ConnectorOperation, 'connectorId'>) {
  return connectorId === 'browser-research'
}

/** Where no member of a call says who gets something, so that an address in it is only a text. */
export function isUnaddressed({ connectorId }: Pick<ConnectorOperation, 'connectorId'>) {
  return connectorId === 'browser-research' || connectorId === 'visualize'
}

/** Changes that would be there twice when they were made twice. Others can be made again. */
export function isMadeOnce({ capability, rawOperationName }: ConnectorOperation) {
  return capability === 'external.write'
    ? /^(add|create|forward|generate|post|publish|reply|send|upload)(?![a-z])/i.test(
        rawOperationName,
      )
    : ['email.send', 'email.reply', 'email.draft.create', 'calendar.create'].includes(capability)
}

/** Leaves a note in the log. */
export function reportOperation({ operation, startedAt }: AllowedCall, error: string | null) {
  const fields = {
    resource: resourceOf(operation.capability),
    durationMs: performance.now() - startedAt,
  }
  if (error === null) {
    diagnostics.emit('connector.operation', { ...fields, outcome: 'completed' })
  } else {
    diagnostics.capture('connector.failed', new Error(error), { ...fields, outcome: 'failed' })
  }
}

function resourceOf(capability: string): DiagnosticFields['resource'] {
  if (capability.startsWith('account.identity.')) return 'identity'
  const [area] = capability.split('.')
  if (area === 'email') return 'mail'
  return area === 'calendar' || area === 'files' || area === 'browser' ? area : 'other'
}
