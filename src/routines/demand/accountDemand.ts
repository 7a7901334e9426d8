import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { CalendarRange } from '../../shared/records/calendar.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { FreshnessRoutineId } from '../../shared/records/routineProgress.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { accountTargetRange, isCalendarDate } from '../../shared/routines/calendarTargets.ts'
import { isOutputOnlyFailure } from '../../supervision/recovery/workDependencies.ts'
import type { DemandIssue, SourceInspection, SourceRefreshEvidence } from './Demand.ts'

export function digestOf(value: unknown) {
  return sha256Hex(JSON.stringify(value))
}

export const toText = (ms: number) => new Date(ms).toISOString()

/** Also a notice of which nobody knows any more with which AI its run was made. */
export function concerns(issue: DemandIssue, routineId: RoutineId, profile: RunProfile) {
  const { requestedProfile } = issue
  return (
    issue.routineId === routineId &&
    (!requestedProfile || sameRuntimeAccount(profile, requestedProfile))
  )
}

export function sameRuntimeAccount(one: RunProfile, other: RunProfile | null) {
  return (
    one.providerId === other?.providerId &&
    one.connectionId === other.connectionId &&
    one.accountScope === other.accountScope
  )
}

/** Changes with the accounts that a run is to refresh, not with what they hold. */
export function demandScopeRevision(accounts: SourceRefreshEvidence[]) {
  return digestOf(
    accounts
      .map(({ key, identityRevision, targetId }) => [key, identityRevision, targetId])
      .sort(([one = ''], [other = '']) => (one < other ? -1 : 1)),
  )
}

/** Whether a target of a run or notice is about an account. */
export function isOfAccount(targetId: string, account: SourceRefreshEvidence) {
  return (
    targetId === account.targetId ||
    targetId.endsWith(`:${account.key}`) ||
    account.recoveryTargetIds.includes(targetId)
  )
}

/** The same, when only some days of the calendar count. */
export function isOfAccountIn(
  targetId: string,
  account: SourceRefreshEvidence,
  range: CalendarRange | undefined,
) {
  const [from, to] = accountTargetRange(targetId) ?? []
  if (!range || !from || !to) return isOfAccount(targetId, account)
  return targetId.endsWith(`:${account.key}`) && from < range.to && to > range.from
}

/** Whether a run that waits or works refreshes the account anyway. */
export function covers(
  { targetIds }: RoutineOccurrence,
  routineId: FreshnessRoutineId,
  account: SourceRefreshEvidence,
  { range, isRangeAsked }: Pick<SourceInspection, 'range'> & { isRangeAsked: boolean },
) {
  if (routineId === 'email-triage') {
    const wanted = [account.targetId, ...account.recoveryTargetIds]
    return targetIds.length === 0 || targetIds.some((id) => wanted.includes(id))
  }
  if (targetIds.length === 0) return !isRangeAsked
  const contains = ([from, to]: string[]) =>
    Boolean(range && from && to && from <= range.from && to >= range.to)
  if (targetIds.length === 2 && targetIds.every(isCalendarDate)) return contains(targetIds)
  return targetIds.some(
    (id) => id.endsWith(`:${account.key}`) && contains(accountTargetRange(id) ?? []),
  )
}

/** Whether a failed read of the account is recovered already, or waits for the user. */
export function isRecovering(account: SourceRefreshEvidence, issues: DemandIssue[]) {
  return issues.some((issue) => {
    if (issue.targetIds.length === 0) return !issue.problem || !isOutputOnlyFailure(issue.problem)
    return issue.targetIds.some((id) => isOfAccount(id, account) && !isRefreshable(issue, id))
  })
}

/** A retry that only asks for another result: a refresh may come before it. */
export function isTargetOnlyRetry(run: RoutineOccurrence, issues: DemandIssue[]) {
  const { retry, targetIds, routineIds } = run
  if (!retry || targetIds.length === 0) return false
  return targetIds.every((targetId) => {
    const sources = issues.filter(
      (issue) =>
        routineIds.includes(issue.routineId) &&
        issue.stepId === retry.stepId &&
        issue.targetIds.includes(targetId) &&
        issue.targetRecovery?.[targetId]?.sourceOccurrenceId === retry.sourceOccurrenceId,
    )
    return sources.length > 0 && sources.every((issue) => isRefreshable(issue, targetId))
  })
}

/** Whether the source itself is fine, and only what was read of it was of no use. */
function isRefreshable({ targetRecovery, problem }: DemandIssue, targetId: string) {
  const own = targetRecovery?.[targetId]?.problem ?? problem
  return Boolean(own && isOutputOnlyFailure(own))
}
