/*
 * Turns a failed work and its problem into the name of the part of the source at fault, as a
 * string that failures can be grouped by. Failures of output or storage are ruled out first, then
 * the search for accounts, then direct source access, and only then does the account bound to the
 * work count. That last step also asks concernsSource, since a work can fail for reasons its
 * account has no part in.
 */
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineProblem, RoutineProblemCode } from '../../shared/records/routineProgress.ts'
import { accountScope } from './dependencyKeys.ts'
import {
  calendarAccountKeyOf,
  dependencyResource,
  isOutputOnlyFailure,
  sourceAccessOf,
  sourceDiscoveryOf,
} from './workDependencies.ts'

/** The external account that a work is bound to, as dependencies name it. */
export function accountScopeOf(work: WorkRecord) {
  if (work.accountKey) return accountScope(work.accountKey)
  const calendarAccount = calendarAccountKeyOf(work)
  return calendarAccount && `account:${calendarAccount}`
}

/**
 * Which part of its source a failure concerns: an account, a connector, or the search for accounts.
 * Null when the source itself may be fine.
 */
export function failureScope(work: WorkRecord, problem: RoutineProblem): string | null {
  if (isOutputOnlyFailure(problem) || storageCodes.has(problem.code)) return null
  if (sourceDiscoveryOf(work)) return 'discovery'
  const access = sourceAccessOf(work)
  if (access) {
    return access.accountId ? accountScope(access.accountId) : `connector:${access.connectorId}`
  }
  const scope = accountScopeOf(work)
  // With no account there is nothing to name, so concernsSource is asked only when a scope exists.
  const isOfSource = scope !== null && concernsSource(work, problem)
  return isOfSource ? scope : null
}

function concernsSource(
  work: WorkRecord,
  { code, deferredFrom, diagnostics = [] }: RoutineProblem,
) {
  const resource = dependencyResource(work)
  if (resource === 'calendar') return true
  if (resource === null) return false
  // A work held back by another failure never reached its source, so its own code and diagnostics
  // are not consulted.
  if (deferredFrom) return true
  if (resource === 'browser-research') {
    return code === 'source-unavailable' || code === 'permission-blocked'
  }
  // Classification and storage come after reading, so one such diagnostic clears the mailbox even
  // if another names a rate limit.
  const isLater = diagnostics.some(({ stage }) => stage === 'classification' || stage === 'storage')
  const isOfMailbox =
    work.checkpoint.recoveryTarget === work.accountKey ||
    diagnostics.some(
      (failure) =>
        failure.stage === 'scan' ||
        failure.code === 'authentication' ||
        failure.code === 'rate-limit',
    )
  return !isLater && isOfMailbox
}

const storageCodes = new Set<RoutineProblemCode>([
  'storage-busy',
  'storage-full',
  'storage-unavailable',
  'integrity',
  'unsafe-change',
  'repair-failed',
])
