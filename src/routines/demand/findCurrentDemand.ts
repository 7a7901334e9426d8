/*
 * Checks a planned run against the present before it is used: it comes back unchanged, with fewer
 * targets, or not at all. A briefing must still be about the same meetings, a refresh about the
 * same accounts, of which those no longer due are dropped. Runs without a demand, and retries,
 * pass unchecked.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { freshnessExpired, isFreshnessRoutine } from '../../shared/records/routineProgress.ts'
import { concerns, demandScopeRevision, isOfAccount, isRecovering } from './accountDemand.ts'
import type { DemandEvidence, DemandIssue } from './Demand.ts'
import { meetingsRevision, nextMeetings } from './planBriefing.ts'
import { withinTime } from './withinTime.ts'

interface Situation {
  now: Date
  issues: DemandIssue[]
  evidence: DemandEvidence
}

/** A planned run as it is still needed; nothing when it isn't any more. */
export async function findCurrentDemand(
  run: RoutineOccurrence,
  { now, issues, evidence }: Situation,
): Promise<RoutineOccurrence | undefined> {
  const { demand, retry, requestedProfile: profile, targetIds, startedAt, continuation } = run
  if (!demand || retry) return run
  const routineId = run.routineIds[0]!
  const isRefresh = demand.kind === 'freshness' && isFreshnessRoutine(routineId)
  // A refresh that has begun and has targets left to continue with outlives its expiry, and keeps
  // its targets even if they are fresh by now. Its accounts must still be the same.
  const hasStarted = isRefresh && startedAt !== null && Boolean(continuation?.targetIds.length)
  if (!hasStarted && Date.parse(demand.expiresAt) <= now.getTime()) return undefined
  if (!profile) return run
  if (demand.kind === 'deliverable') {
    const meetings = nextMeetings(await withinTime(evidence.meetings(profile, now)), now)
    const own = meetings.filter(({ localDate }) => targetIds.includes(localDate))
    const isSame = own.length > 0 && meetingsRevision(own) === demand.evidenceRevision
    return isSame ? run : undefined
  }
  if (!isRefresh) return run

  const inspection = await withinTime(evidence.inspect(routineId, profile, demand.calendarRange))
  const accounts = (inspection?.accounts ?? []).filter((account) =>
    targetIds.some((id) => isOfAccount(id, account)),
  )
  // If inspect tells nothing, the list is empty and its digest doesn't match that of the planned
  // accounts, so the run is dropped.
  if (demandScopeRevision(accounts) !== demand.scopeRevision) return undefined
  if (hasStarted) return run
  const known = issues.filter((issue) => concerns(issue, routineId, profile))
  const due = accounts.filter(
    (account) =>
      !isRecovering(account, known) && freshnessExpired(routineId, account.observedAt, now),
  )
  if (due.length === 0) return undefined
  // The digest has to shrink with the targets. If one of three accounts is fresh by now, two stay;
  // with the digest of three, the next check would drop the run.
  return {
    ...run,
    targetIds: due.map(({ targetId }) => targetId),
    demand: { ...demand, scopeRevision: demandScopeRevision(due) },
  }
}
