/*
 * Records for each followed run what its reads have brought and which of them failed, and refuses
 * a read where an earlier one shows that it can't succeed. `follow` has to come before the run's
 * first read, since the watcher methods find the run by its id. Reads of a run that isn't followed
 * are admitted and leave no trace.
 */
import { unwrapConnectorAnswer } from '../../../runtime/connectors/unwrapConnectorAnswer.ts'
import type { ConnectorRead, ReadWatcher } from '../../../runtime/policy/connectorPorts.ts'
import {
  isRetryableSourceFailure,
  type SourceFailure,
} from '../../../shared/errors/sourceFailure.ts'
import {
  type SourceAccess,
  sourceAccessSchema,
  sourceResourceOf,
} from '../../../shared/records/sources.ts'
import type { CaptureObservation } from '../captureRecords.ts'

export interface FailedRead {
  read: ConnectorRead
  failure: SourceFailure
}

interface FollowedRun {
  observations: CaptureObservation[]
  /** By the read that has failed: a later success makes up for it. */
  failures: Map<string, FailedRead>
}

/** Follows what runs of task capture read, and keeps them from a source that refuses them. */
export class ConnectorReads implements ReadWatcher {
  #runs = new Map<string, FollowedRun>()

  /** What the run reads joins the observations, until `end`. */
  follow(runId: string, observations: CaptureObservation[]) {
    // The caller's array is filled in place and the map is handed out live, so both can still be
    // read after `end`.
    const run: FollowedRun = { observations, failures: new Map() }
    this.#runs.set(runId, run)
    return { failures: run.failures, end: () => this.#runs.delete(runId) }
  }

  admitRead({ runId, operation, account }: ConnectorRead) {
    const failed = [...(this.#runs.get(runId)?.failures.values() ?? [])]
    // Only a failure that can't be retried blocks, and only for its connector. If it was for
    // account A, further reads of A are refused, and so are those that name no account, while
    // account B is still admitted.
    return !failed.some(
      ({ read, failure }) =>
        read.operation.connectorId === operation.connectorId &&
        !isRetryableSourceFailure(failure) &&
        agree(read.account?.externalAccountId, account?.externalAccountId),
    )
  }

  readSucceeded(read: ConnectorRead, output: unknown) {
    const run = this.#runs.get(read.runId)
    if (!run) return
    const { operation, account, toolName, input, operationKey, occurredAt, runId } = read
    run.observations.push({
      runId,
      connectorId: operation.connectorId,
      capability: operation.capability,
      providerToolName: toolName,
      occurredAt,
      operationKey,
      output: asJson(unwrapConnectorAnswer(output)),
      input: asJson(input) as CaptureObservation['input'],
      runtimeProviderId: operation.runtimeProviderId,
      ...(account && {
        externalAccountId: account.externalAccountId,
        identityRevisionHash: account.identityRevisionHash,
      }),
    })
    // A success for account B leaves a failure of account A standing, even under the same key.
    // With no failure under the key, the accounts agree and the deletion does nothing.
    const failed = run.failures.get(operationKey)?.read.account
    if (agree(failed?.externalAccountId, account?.externalAccountId))
      run.failures.delete(operationKey)
  }

  readFailed(read: ConnectorRead, failure: SourceFailure) {
    // A second failure under the same key replaces the first.
    this.#runs.get(read.runId)?.failures.set(read.operationKey, { read, failure })
  }
}

/** The source that a read was about. */
export function accessOf({ read }: FailedRead): SourceAccess | undefined {
  const { operation, account } = read
  // Fields that don't make a valid access give undefined instead of an error.
  return sourceAccessSchema.safeParse({
    providerId: operation.runtimeProviderId,
    connectorId: operation.connectorId,
    resource: sourceResourceOf(operation.connectorId),
    accountId: account?.externalAccountId ?? null,
    identityRevision: account?.identityRevisionHash ?? null,
  }).data
}

/** An account that nobody knows may be any. */
function agree(one: string | undefined, other: string | undefined) {
  return !one || !other || one === other
}

function asJson(value: unknown): CaptureObservation['output'] {
  // `JSON.stringify` gives undefined for undefined, which `JSON.parse` can't read, hence the
  // `null`. The round trip also makes a copy, so later changes to the value don't reach the
  // observation.
  return JSON.parse(JSON.stringify(value) ?? 'null')
}
