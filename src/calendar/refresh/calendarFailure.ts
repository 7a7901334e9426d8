/*
 * Turns the two ways a calendar read can go wrong, a scan that ended unfinished and a thrown
 * error, into one kind of failure record for the account. Both paths translate source failure
 * codes through the same table, so a changed entry there is felt in both. `retryNotBefore` is left
 * out altogether when the failure carries none.
 */
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { SourceFailure, SourceFailureCode } from '../../shared/errors/sourceFailure.ts'
import { WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import { classifySourceFailure } from '../../shared/node/errors/classifySourceFailure.ts'
import type { CalendarAccount } from '../../shared/records/calendar.ts'
import type { CalendarAccountFailure } from './CalendarRefresh.ts'

/** Under which codes routines tell of a failed read. */
const failureCodes: Record<SourceFailureCode, string> = {
  authentication: 'authentication',
  permission: 'policy-blocked',
  'rate-limit': 'usage-exhausted',
  timeout: 'timeout',
  unavailable: 'network',
  'provider-stopped': 'provider',
  'not-found': 'source-unavailable',
  'invalid-request': 'invalid-request',
  'invalid-output': 'invalid-output',
  incomplete: 'incomplete-coverage',
  'run-limit': 'budget-reached',
  'internal-error': 'internal',
  unknown: 'internal',
}

type Stage = CalendarAccountFailure['stage']

/** What an unfinished scan says of itself. */
export function failureOfScan(
  { accountId, connectorId }: CalendarAccount,
  failure: SourceFailure | undefined,
): CalendarAccountFailure {
  // A scan that names no failure ends up as `incomplete-coverage` at stage `scan`. Stages other
  // than `read` and `storage` are told as `scan` too.
  const { code, stage, retryNotBefore } = failure ?? {}
  return {
    accountId,
    connectorId,
    code: code ? failureCodes[code] : 'incomplete-coverage',
    stage: stage === 'read' || stage === 'storage' ? stage : 'scan',
    ...(retryNotBefore && { retryNotBefore }),
  }
}

/** The same for an error; `storage` when it came while the result was being saved. */
export function failureOfError(
  { accountId, connectorId }: CalendarAccount,
  error: unknown,
  stage: Extract<Stage, 'read' | 'storage'>,
): CalendarAccountFailure {
  const { retryNotBefore } = classifySourceFailure(error, 'read')
  return {
    accountId,
    connectorId,
    stage,
    code: codeOf(error, stage),
    ...(retryNotBefore && { retryNotBefore }),
  }
}

/**
 * The order of the tests decides. While saving, even a `RoutineStageError` gets its reason from
 * the `WorkspaceSaveError` wrapped around it, not from its own `failureCode`.
 */
function codeOf(error: unknown, stage: Stage) {
  if (error instanceof WorkspaceSaveError) return error.reason
  if (stage === 'storage') return new WorkspaceSaveError(error).reason
  if (error instanceof RoutineStageError) return error.failureCode
  const { code } = classifySourceFailure(error, 'read')
  if (code !== 'unknown') return failureCodes[code]
  // An error the classifier does not know keeps its own code if it is a `ProductError`.
  return error instanceof ProductError ? error.code : 'internal'
}
