import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { ConnectorStatusList } from '../../shared/records/connectors.ts'
import {
  type RoutineProblem,
  type RoutineProblemCode,
  routineProblemSchema,
} from '../../shared/records/routineProgress.ts'
import type { SourceAccess, SourceDeferral } from '../../shared/records/sources.ts'
import { accountTargetKey } from '../../shared/routines/calendarTargets.ts'
import { isSignInLost } from '../../shared/routines/isSignInLost.ts'
import { sourceResourceOfRoutine } from '../../shared/routines/sourceResourceOfRoutine.ts'

/** What a work can depend on besides its AI runtime. */
type DependencyResource = SourceDeferral['resource']

/** The failure that a work recovers, as it was recorded. */
export function recordedProblem({ checkpoint }: WorkRecord): RoutineProblem | undefined {
  return routineProblemSchema.safeParse(checkpoint.recoveryProblem).data
}

/** The source read on which a work has failed. */
export function sourceAccessOf(work: WorkRecord): SourceAccess | null {
  const access = recordedProblem(work)?.sourceAccess
  return access?.providerId === work.providerId ? access : null
}

/** The resource whose accounts a task capture could not find. */
export function sourceDiscoveryOf(work: WorkRecord) {
  if (work.routineId !== 'task-capture') return null
  return recordedProblem(work)?.sourceDiscovery ?? null
}

export function dependencyResource(work: WorkRecord): DependencyResource | null {
  const { routineId } = work
  const known = sourceAccessOf(work)?.resource ?? sourceDiscoveryOf(work)
  if (known) return known
  if (calendarAccountKeyOf(work)) return 'calendar'
  if (routineId.startsWith('linkedin-')) return 'browser-research'
  return sourceResourceOfRoutine(routineId)
}

/** The digest of the calendar account that a work reads, when it is about one. */
export function calendarAccountKeyOf({ routineId, checkpoint }: WorkRecord) {
  if (routineId !== 'calendar-refresh' && routineId !== 'daily-briefing') return null
  return accountTargetKey(String(checkpoint.recoveryTarget))
}

export function dependsOnAccount(work: WorkRecord, accountId: string) {
  const { accountKey, routineId, checkpoint } = work
  if (accountKey === accountId || sourceAccessOf(work)?.accountId === accountId) return true
  if (accountKey !== null) return false
  return (
    (routineId === 'email-triage' && checkpoint.recoveryTarget === accountId) ||
    calendarAccountKeyOf(work) === sha256Hex(accountId)
  )
}

/** Whether a work has failed to find the accounts of a resource, not to read one of them. */
export function isDiscoveryScoped(work: WorkRecord, resource: DependencyResource) {
  const { accountKey, routineId, checkpoint } = work
  const readsAll =
    checkpoint.recoveryTarget === null && sourceResourceOfRoutine(routineId) === resource
  return (
    accountKey === null &&
    dependencyResource(work) === resource &&
    !isRuntimeOnlyFailure(work) &&
    (sourceDiscoveryOf(work) === resource || readsAll)
  )
}

/** Whether a work has failed because of the AI alone: its sources may be fine. */
export function isRuntimeOnlyFailure(work: WorkRecord) {
  const { routineId, accountKey, checkpoint } = work
  const problem = recordedProblem(work)
  // Else the user would be told of one lost sign-in for each source that was being read.
  if (problem && isSignInLost(problem)) return true
  if (sourceAccessOf(work) || sourceDiscoveryOf(work)) return false
  const code = String(checkpoint.recoveryProblemCode)
  const diagnostics = problem?.diagnostics ?? []
  const isOfRuntime =
    diagnostics.length > 0 &&
    diagnostics.every(({ stage }) => stage === 'runtime' || stage === 'classification')
  if (code === 'ai-unavailable' && isOfRuntime) return true
  if (checkpoint.runtimePreparationFailure === true) return preparationFailures.has(code)
  const isAccountBound = accountKey !== null || calendarAccountKeyOf(work) !== null
  return (!isAccountBound || routineId.startsWith('linkedin-')) && runtimeFailures.has(code)
}

const runtimeFailures = new Set<string>([
  'ai-unavailable',
  'capacity',
  'interrupted',
] satisfies RoutineProblemCode[])

const preparationFailures = new Set<string>([
  ...runtimeFailures,
  'permission-blocked',
  'source-unavailable',
  'timeout',
  'run-limit',
])

/** The accounts of a catalog that a work depends on. */
export function matchingExternalAccounts(
  work: WorkRecord,
  { accounts }: Pick<ConnectorStatusList, 'accounts'>,
) {
  const { accountKey, checkpoint, providerId } = work
  const access = sourceAccessOf(work)
  const resource = dependencyResource(work)
  const readsAll =
    accountKey === null &&
    (resource === 'mail' || resource === 'calendar') &&
    (checkpoint.recoveryTarget === null ||
      access?.accountId === null ||
      sourceDiscoveryOf(work) !== null)
  return accounts.filter(({ externalAccountId, runtimeProviderId, resources, included }) => {
    const isOfAccess =
      !access ||
      resources.some(
        (route) => route.connectorId === access.connectorId && route.resource === access.resource,
      )
    const isNamed =
      !access?.accountId ||
      (access.accountId === externalAccountId &&
        (accountKey ?? externalAccountId) === externalAccountId)
    return (
      runtimeProviderId === providerId &&
      isOfAccess &&
      isNamed &&
      (dependsOnAccount(work, externalAccountId) || (readsAll && included))
    )
  })
}

/** Whether only the result was bad: whatever the work depends on may be fine. */
export function isOutputOnlyFailure({
  code,
  cause,
  diagnostics = [],
  retryNotBefore,
}: RoutineProblem) {
  const isOfOutput =
    code === 'incomplete-coverage' || code === 'invalid-output' || code === 'invalid-evidence'
  return (
    isOfOutput &&
    !retryNotBefore &&
    [...(cause ? [cause] : []), ...diagnostics].every(
      (failure) => !failure.retryNotBefore && !dependencyFailures.has(failure.code),
    )
  )
}

const dependencyFailures = new Set([
  'authentication',
  'permission',
  'rate-limit',
  'timeout',
  'unavailable',
  'provider-stopped',
])
