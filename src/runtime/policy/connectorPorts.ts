import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type { PolicyRule } from '../../shared/records/actionPolicy.ts'
import type {
  ConnectorObservation,
  ConnectorOperation,
  ConnectorReceipt,
} from '../../shared/records/connectors.ts'
import type { AccountProviderFamily, AccountRole } from '../../shared/records/externalAccounts.ts'
import type { RunMode } from '../../shared/records/runProfiles.ts'
import type { ConnectorCall } from '../RuntimePorts.ts'

/**
 * What a tool does, or null for one that isn't a connector's. Everything that asks this asks here, so
 * that no two parts take the same call for a read and for a change. Without an input the name alone
 * is judged, as it stands in a list of tools.
 */
export type ClassifyTool = (
  providerId: string,
  toolName: string,
  input?: Record<string, unknown>,
) => ConnectorOperation | null

/** What the governor needs to know of connectors and accounts, and tells them in turn. */
export interface ConnectorPorts {
  classify: ClassifyTool
  /**
   * Whether the user lets work use the account that a call goes to. Null when it should have an
   * account and none is known: the accounts of the policy file then decide.
   */
  authorizeAccount(operation: ConnectorOperation, mode: RunMode): Promise<AccountDecision | null>
  /** The addresses of the accounts that work may use, in lower case. */
  ownAddresses(): Promise<string[]>
  /** Gets the names of tools that a run was shown. */
  observeTools(observation: ConnectorObservation): void | Promise<void>
  /** Gets every call that was recognised, also when it is refused later. */
  observeCall(operation: ConnectorOperation, call: ConnectorCall): void | Promise<void>
  /** Gets the receipt of every read, also of refused ones. */
  recordRead(receipt: ConnectorReceipt): void | Promise<void>
}

export type AccountDecision =
  /** Without an account for connectors that have none. */
  | { allowed: true; account: AccountContext | null }
  | { allowed: false; account: AccountContext; rule: AccountRule }

type AccountRule = Extract<PolicyRule, 'account-excluded' | 'account-identity-changed'>

export interface AccountContext {
  externalAccountId: string
  identityRevisionHash: string | null
  providerFamily: AccountProviderFamily
  role: AccountRole
}

/**
 * Follows what runs read of the user's sources. Watchers join the governor when their workspace
 * opens; each is waited for, so that the model goes on only when all know what it has read.
 */
export interface ReadWatcher {
  /** False when this run may read no more of it. */
  admitRead?(read: ConnectorRead): boolean | Promise<boolean>
  readSucceeded?(read: ConnectorRead, output: unknown): void | Promise<void>
  /** Also for reads that were refused. */
  readFailed?(read: ConnectorRead, failure: SourceFailure): void | Promise<void>
}

export interface ConnectorRead {
  operation: ConnectorOperation
  /** On whose behalf it is read: a run may have another one read for it. */
  runId: string
  /** The run that calls the tool, and its mode. */
  callerRunId: string
  mode: RunMode
  toolName: string
  input: Record<string, unknown>
  /** The same for the same read of the same account, so that a later success makes up for a failure. */
  operationKey: string
  occurredAt: string
  account: AccountContext | null
}
