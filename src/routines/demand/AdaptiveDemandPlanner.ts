import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { CalendarRange } from '../../shared/records/calendar.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import {
  type FreshnessRoutineId,
  freshnessExpired,
  freshnessTargets,
  isFreshnessRoutine,
} from '../../shared/records/routineProgress.ts'
import type { RoutineId, RoutinePreference } from '../../shared/records/routines.ts'
import { type RunProfile, sameRunProfile } from '../../shared/records/runProfiles.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { untilAborted } from '../../shared/untilAborted.ts'
import type { DemandImpact } from '../DemandImpact.ts'
import {
  briefingDeadline,
  covers,
  demandScopeRevision,
  digestOf,
  isOfAccount,
  isRecovering,
  isTargetOnlyRetry,
  sameRuntimeAccount,
} from './accountDemand.ts'
import {
  adaptiveRoutines,
  type DemandEvidence,
  type DemandIssue,
  type DemandSituation,
  type PlannedDemand,
  type SourceInspection,
  type UpcomingMeeting,
} from './Demand.ts'
import { MaterialImpacts } from './MaterialImpacts.ts'

interface Needs {
  evidence: DemandEvidence
  clock: Pick<SystemClock, 'now'>
  /** Whether the user looks at the window. */
  isForeground(): boolean
}

interface RefreshRequest {
  atMs: number
  range?: CalendarRange
}

const minute = 60_000
const requestHoldsMs = 2 * minute
const soonMs = 60 * minute
const patienceMs = 5000

/** Finds out which results somebody needs before their routine is due. */
export class AdaptiveDemandPlanner {
  #needs: Needs
  #requests = new Map<FreshnessRoutineId, RefreshRequest>()
  #impacts = new MaterialImpacts()
  /** What was recorded last of each routine: a failure would come again with every pass. */
  #recorded = new Map<RoutineId, string>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The user looks at the results of a routine; of the calendar, at some days. */
  request(routineId: FreshnessRoutineId, range?: CalendarRange) {
    const atMs = this.#needs.clock.now().getTime()
    this.#requests.set(routineId, { atMs, ...(range && { range }) })
  }

  /** The computer has slept: nobody can have missed anything meanwhile. */
  resetActivity() {
    this.#impacts.reset()
  }

  /** Which results are so late that the user misses them. */
  async impacts(situation: DemandSituation, isEnabled: boolean): Promise<DemandImpact[]> {
    const { now, active } = situation
    if (!isEnabled) {
      this.resetActivity()
      return []
    }
    this.#impacts.begin(now)
    const { briefing, meetings } = await this.#upcoming(situation)
    const found: DemandImpact[] = []
    for (const { routineId, preference } of this.#wanted(situation, meetings)) {
      const profile = await this.#bind(situation, preference)
      if (!profile) continue
      const issues = await situation.readIssues()
      const own = issuesOf(issues, routineId, profile).filter(isOpen)
      const runs = runsOf(active, routineId, profile)
      if (own.length + runs.length === 0) continue
      const inspection = await this.#inspect(routineId, profile, now)
      if (!inspection) continue
      const isRangeAsked = this.#explicit(routineId, now)?.range !== undefined
      const given = { ...inspection, isRangeAsked, profile, preference, issues: own, runs }
      found.push(...this.#impacts.ofSource(routineId, given))
    }
    if (briefing && meetings.length > 0) {
      const issues = await situation.readIssues()
      const own = issuesOf(issues, 'daily-briefing', briefing.profile).filter(isOpen)
      const runs = runsOf(active, 'daily-briefing', briefing.profile)
      found.push(...this.#impacts.ofMeetings(meetings, { ...briefing, issues: own, runs }))
    }
    this.#impacts.end()
    return found
  }

  /** The runs that are needed now. */
  async plan(situation: DemandSituation): Promise<PlannedDemand[]> {
    const { briefing, meetings } = await this.#upcoming(situation)
    const planned: PlannedDemand[] = []
    for (const { routineId, preference } of this.#wanted(situation, meetings)) {
      const profile = await this.#bind(situation, preference)
      const inspection = profile && (await this.#inspect(routineId, profile, situation.now))
      if (!inspection) continue
      const refresh = await this.#planRefresh(situation, {
        routineId,
        preference,
        profile,
        inspection,
      })
      if (refresh) planned.push(refresh)
    }
    const next =
      briefing && meetings.length > 0 && (await planBriefing(situation, meetings, briefing))
    return next ? [...planned, next] : planned
  }

  /** A planned run as it is still needed; nothing when it isn't any more. */
  async current(
    run: RoutineOccurrence,
    now: Date,
    issues: DemandIssue[],
  ): Promise<RoutineOccurrence | undefined> {
    const { demand, retry, requestedProfile: profile, targetIds, startedAt, continuation } = run
    if (!demand || retry) return run
    const routineId = run.routineIds[0]!
    const isAdaptive = demand.kind === 'freshness' && isFreshnessRoutine(routineId)
    const hasStarted = isAdaptive && startedAt !== null && Boolean(continuation?.targetIds.length)
    if (!hasStarted && Date.parse(demand.expiresAt) <= now.getTime()) return undefined
    if (!profile) return run
    if (demand.kind === 'deliverable') {
      const meetings = soonest(
        await withinTime(this.#needs.evidence.meetings(profile, now)),
        now,
      ).filter(({ localDate }) => targetIds.includes(localDate))
      const isSame = meetings.length > 0 && revisionOf(meetings) === demand.evidenceRevision
      return isSame ? run : undefined
    }
    if (!isAdaptive) return run
    const { evidence } = this.#needs
    const inspection = await withinTime(evidence.inspect(routineId, profile, demand.calendarRange))
    const accounts = (inspection?.accounts ?? []).filter((account) =>
      targetIds.some((id) => isOfAccount(id, account)),
    )
    if (demandScopeRevision(accounts) !== demand.scopeRevision) return undefined
    if (hasStarted) return run
    const known = issues.filter((issue) => concerns(issue, routineId, profile))
    const due = accounts.filter(
      (account) =>
        !isRecovering(account, known) && freshnessExpired(routineId, account.observedAt, now),
    )
    if (due.length === 0) return undefined
    return {
      ...run,
      targetIds: due.map(({ targetId }) => targetId),
      demand: { ...demand, scopeRevision: demandScopeRevision(due) },
    }
  }

  /** The adaptive routines whose results somebody looks at, or will need for a meeting. */
  #wanted({ preferences, now }: DemandSituation, meetings: UpcomingMeeting[]) {
    return adaptiveRoutines.flatMap((routineId) => {
      const preference = preferences.find((each) => each.routineId === routineId)
      const isWanted =
        this.#needs.isForeground() || meetings.length > 0 || this.#explicit(routineId, now)
      const mayRun = preference?.enabled && preference.adaptiveRefresh
      return mayRun && isWanted ? [{ routineId, preference }] : []
    })
  }

  #explicit(routineId: FreshnessRoutineId, now: Date) {
    const request = this.#requests.get(routineId)
    const ageMs = now.getTime() - (request?.atMs ?? Number.NaN)
    const isShown = request?.range !== undefined && this.#needs.isForeground()
    return ageMs >= 0 && (ageMs < requestHoldsMs || isShown) ? request : undefined
  }

  async #planRefresh(
    { active, readIssues, now }: DemandSituation,
    { routineId, preference, profile, inspection }: Inspected,
  ): Promise<PlannedDemand | undefined> {
    const { accounts, range } = inspection
    const explicit = this.#explicit(routineId, now)
    const stale = accounts.filter(({ observedAt }) => freshnessExpired(routineId, observedAt, now))
    if (explicit?.range && accounts.length > 0 && stale.length === 0) {
      this.#requests.delete(routineId)
    }
    if (stale.length === 0) return undefined
    const isRangeAsked = explicit?.range !== undefined
    const issues = await readIssues()
    const known = issues.filter((issue) => concerns(issue, routineId, profile))
    const runs = active.filter(
      (run) =>
        run.routineIds.includes(routineId) &&
        sameRunProfile(run.requestedProfile, profile) &&
        !(Date.parse(run.scheduledFor) > now.getTime() && isTargetOnlyRetry(run, issues)),
    )
    const due = stale.filter(
      (account) =>
        !isRecovering(account, known) &&
        !runs.some((run) => covers(run, routineId, account, { range, isRangeAsked })),
    )
    if (due.length === 0) return undefined

    const { soft, material } = freshnessTargets[routineId]
    const nowMs = now.getTime()
    const requestedMs = explicit?.atMs ?? nowMs
    const times = due
      .map(({ observedAt }) => Date.parse(observedAt ?? ''))
      .filter((time) => time <= nowMs)
    const evidenceRevision = digestOf(
      due
        .map((each) => [each.key, each.identityRevision, each.targetId, each.observedAt])
        .sort(([one], [other]) => (one! < other! ? -1 : 1)),
    )
    const { updatedAt } = preference
    const period = Math.floor(nowMs / soft)
    return {
      identity: digestOf([
        ...[routineId, profile, updatedAt, period, evidenceRevision, range ?? null],
      ]),
      ...{ routineId, profile, targetIds: due.map(({ targetId }) => targetId) },
      demand: {
        kind: 'freshness',
        requestedAt: toText(requestedMs),
        deadlineAt: toText(
          Math.max(requestedMs, (times.length ? Math.min(...times) : requestedMs) + material),
        ),
        expiresAt: toText(nowMs + 2 * material),
        ...{ evidenceRevision, scopeRevision: demandScopeRevision(due) },
        preferenceRevision: toText(Date.parse(updatedAt)),
        ...(range && { calendarRange: range }),
      },
    }
  }

  async #upcoming(situation: DemandSituation) {
    const { preferences, now } = situation
    const preference = preferences.find(({ routineId }) => routineId === 'daily-briefing')
    const profile = preference?.enabled ? await this.#bind(situation, preference) : undefined
    if (!preference || !profile) return { meetings: [] }
    const { evidence } = this.#needs
    const found = await this.#ask('daily-briefing', () => evidence.meetings(profile, now))
    return { briefing: { preference, profile }, meetings: soonest(found ?? [], now) }
  }

  #bind({ bindProfile }: DemandSituation, { routineId, runProfile }: RoutinePreference) {
    return this.#ask(routineId, () => bindProfile(runProfile))
  }

  #inspect(routineId: FreshnessRoutineId, profile: RunProfile, now: Date) {
    const range = this.#explicit(routineId, now)?.range
    return this.#ask(routineId, () => this.#needs.evidence.inspect(routineId, profile, range))
  }

  /** Who can't answer in time is left out of this pass. */
  async #ask<Answer>(routineId: RoutineId, question: () => Promise<Answer>) {
    try {
      return await withinTime(question())
    } catch (failure) {
      const text = String(failure)
      if (this.#recorded.get(routineId) !== text) {
        diagnostics.capture('routine.failed', failure, { routineId })
      }
      this.#recorded.set(routineId, text)
      return undefined
    }
  }
}

interface Inspected {
  routineId: FreshnessRoutineId
  preference: RoutinePreference
  profile: RunProfile
  inspection: SourceInspection
}

export interface BriefingPlan {
  preference: RoutinePreference
  profile: RunProfile
}

async function planBriefing(
  { active, readIssues, now }: DemandSituation,
  meetings: UpcomingMeeting[],
  { preference, profile }: BriefingPlan,
): Promise<PlannedDemand | undefined> {
  const [earliest] = meetings
  const routineId = 'daily-briefing'
  const isUnderWay = active.some(
    (run) => run.routineIds.includes(routineId) && sameRunProfile(run.requestedProfile, profile),
  )
  const hasFailed = (await readIssues()).some((issue) => concerns(issue, routineId, profile))
  if (!earliest || isUnderWay || hasFailed) return undefined
  const { localDate, startsAt } = earliest
  const revision = revisionOf(meetings.filter((meeting) => meeting.localDate === localDate))
  const { updatedAt } = preference
  return {
    identity: digestOf([routineId, profile, updatedAt, localDate, revision]),
    ...{ routineId, profile, targetIds: [localDate] },
    demand: {
      kind: 'deliverable',
      requestedAt: now.toISOString(),
      deadlineAt: toText(briefingDeadline(startsAt)),
      expiresAt: toText(Date.parse(startsAt)),
      ...{ evidenceRevision: revision, scopeRevision: revision },
      preferenceRevision: toText(Date.parse(updatedAt)),
    },
  }
}

function soonest(meetings: UpcomingMeeting[], now: Date) {
  const msUntil = ({ startsAt }: UpcomingMeeting) => Date.parse(startsAt) - now.getTime()
  return meetings
    .filter((meeting) => msUntil(meeting) > 0 && msUntil(meeting) <= soonMs)
    .sort((one, other) => msUntil(one) - msUntil(other))
}

function revisionOf(meetings: UpcomingMeeting[]) {
  return digestOf(meetings.map(({ revision }) => revision).sort())
}

function issuesOf(issues: DemandIssue[], routineId: RoutineId, profile: RunProfile) {
  return issues.filter(
    (issue) => issue.routineId === routineId && sameRuntimeAccount(profile, issue.requestedProfile),
  )
}

/** Also a notice of which nobody knows any more with which AI its run was made. */
function concerns(issue: DemandIssue, routineId: RoutineId, profile: RunProfile) {
  const { requestedProfile } = issue
  return (
    issue.routineId === routineId &&
    (!requestedProfile || sameRuntimeAccount(profile, requestedProfile))
  )
}

const isOpen = ({ recoveryState }: DemandIssue) => recoveryState !== 'expired'

function runsOf(active: RoutineOccurrence[], routineId: RoutineId, profile: RunProfile) {
  return active.filter(
    (run) =>
      run.routineIds.includes(routineId) && sameRuntimeAccount(profile, run.requestedProfile),
  )
}

const toText = (ms: number) => new Date(ms).toISOString()

function withinTime<Answer>(answer: Promise<Answer>) {
  return Promise.race([answer, untilAborted(AbortSignal.timeout(patienceMs))])
}
