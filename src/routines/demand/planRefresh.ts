/*
 * Turns an inspection of accounts into at most one planned refresh, with the accounts that are due
 * as its targets. An account is due when its data is old, no failure of it is being recovered and
 * no run covers it already. The plan's identity and its times are then worked out from these
 * accounts alone, together with the profile, the preference and the days.
 */
import {
  type FreshnessRoutineId,
  freshnessExpired,
  freshnessTargets,
} from '../../shared/records/routineProgress.ts'
import type { RoutinePreference } from '../../shared/records/routines.ts'
import { type RunProfile, sameRunProfile } from '../../shared/records/runProfiles.ts'
import {
  concerns,
  covers,
  demandScopeRevision,
  digestOf,
  isRecovering,
  isTargetOnlyRetry,
  toText,
} from './accountDemand.ts'
import type {
  DemandSituation,
  PlannedDemand,
  RefreshRequest,
  SourceInspection,
  SourceRefreshEvidence,
} from './Demand.ts'

interface Inspected {
  routineId: FreshnessRoutineId
  preference: RoutinePreference
  profile: RunProfile
  inspection: SourceInspection
  /** What the user looks at. */
  request?: RefreshRequest
}

/** A refresh of the accounts whose data is old, unless somebody is at it. */
export async function planRefresh(
  situation: DemandSituation,
  inspected: Inspected,
): Promise<PlannedDemand | undefined> {
  const { routineId, preference, profile, request, inspection } = inspected
  const { range } = inspection
  const due = await findDue(situation, inspected)
  if (due.length === 0) return undefined
  const { soft, material } = freshnessTargets[routineId]
  const nowMs = situation.now.getTime()
  const requestedMs = request?.atMs ?? nowMs
  // An account that was never observed gives NaN, which fails the comparison, as does a time in
  // the future.
  const observedMs = due
    .map(({ observedAt }) => Date.parse(observedAt ?? ''))
    .filter((time) => time <= nowMs)
  // The oldest copy sets the deadline, yet never one before the request: if material were 60
  // minutes, data of 08:00 and a request at 10:00 would give 10:00, not 09:00.
  const sinceMs = observedMs.length > 0 ? Math.min(...observedMs) : requestedMs
  const evidenceRevision = digestOf(
    due
      .map((each) => [each.key, each.identityRevision, each.targetId, each.observedAt])
      .sort(([one], [other]) => (one! < other! ? -1 : 1)),
  )
  const { updatedAt } = preference
  // What stays old is tried again, but only once in each period.
  const period = Math.floor(nowMs / soft)
  // If soft were 10 minutes, 10:03 and 10:09 would share a period and so an identity, and 10:10
  // would begin the next. A new observation changes it at once, through evidenceRevision.
  const identity = [routineId, profile, updatedAt, period, evidenceRevision, range ?? null]
  return {
    identity: digestOf(identity),
    routineId,
    profile,
    targetIds: due.map(({ targetId }) => targetId),
    demand: {
      kind: 'freshness',
      requestedAt: toText(requestedMs),
      deadlineAt: toText(Math.max(requestedMs, sinceMs + material)),
      expiresAt: toText(nowMs + 2 * material),
      evidenceRevision,
      scopeRevision: demandScopeRevision(due),
      preferenceRevision: toText(Date.parse(updatedAt)),
      ...(range && { calendarRange: range }),
    },
  }
}

async function findDue(
  { active, readIssues, now }: DemandSituation,
  { routineId, profile, request, inspection: { accounts, range } }: Inspected,
): Promise<SourceRefreshEvidence[]> {
  const old = accounts.filter(({ observedAt }) => freshnessExpired(routineId, observedAt, now))
  if (old.length === 0) return []
  const issues = await readIssues()
  const own = issues.filter((issue) => concerns(issue, routineId, profile))
  // A retry that is still to come and only asks for another result doesn't count as under way;
  // otherwise the accounts would stay old until its time.
  const runs = active.filter(
    (run) =>
      run.routineIds.includes(routineId) &&
      sameRunProfile(run.requestedProfile, profile) &&
      !(Date.parse(run.scheduledFor) > now.getTime() && isTargetOnlyRetry(run, issues)),
  )
  // The inspection can have a range that nobody asked for. Only with one in the request does a
  // calendar run without targets no longer cover the account.
  const given = { range, isRangeAsked: request?.range !== undefined }
  return old.filter(
    (account) =>
      !isRecovering(account, own) && !runs.some((run) => covers(run, routineId, account, given)),
  )
}
