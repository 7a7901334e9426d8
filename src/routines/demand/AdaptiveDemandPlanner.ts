/*
 * Works out, pass by pass, which refreshes and briefings should run before their schedule, and
 * which missing results are late enough to report. Both questions take the same path: find the
 * coming meetings, choose the wanted routines, bind their profiles, inspect their sources, and
 * hand the findings to the planning or impact code. Between passes it remembers what the user
 * asked to see, how impacts have developed, and the last failure recorded for each routine.
 * Profiles, inspections and meetings are fetched so that a failure only leaves something out of
 * the pass.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { CalendarRange } from '../../shared/records/calendar.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { type FreshnessRoutineId, freshnessExpired } from '../../shared/records/routineProgress.ts'
import type { RoutineId, RoutinePreference } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { DemandImpact } from '../DemandImpact.ts'
import { sameRuntimeAccount } from './accountDemand.ts'
import {
  adaptiveRoutines,
  type DemandEvidence,
  type DemandIssue,
  type DemandSituation,
  type PlannedDemand,
  type RefreshRequest,
  type SourceInspection,
  type UpcomingMeeting,
} from './Demand.ts'
import { findCurrentDemand } from './findCurrentDemand.ts'
import { MaterialImpacts } from './MaterialImpacts.ts'
import { nextMeetings, planBriefing } from './planBriefing.ts'
import { planRefresh } from './planRefresh.ts'
import { withinTime } from './withinTime.ts'

interface Needs {
  evidence: DemandEvidence
  clock: Pick<SystemClock, 'now'>
  /** Whether the user looks at the window. */
  isForeground(): boolean
}

/**
 * How long a request counts without a range of days, or with one while the window is in the
 * background.
 */
const requestHoldsMs = 2 * 60_000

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
    // One request is kept per routine, so a later one without a range also ends the interest in
    // the days asked for before.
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
      // Being switched off resets the impacts just as a sleep does, and returns before a pass is
      // begun on them.
      this.resetActivity()
      return []
    }
    // `begin` and `end` enclose the pass; everything found for sources and meetings has to be
    // handed over between them.
    this.#impacts.begin(now)
    const { briefing, meetings } = await this.#upcoming(situation)
    const found: DemandImpact[] = []
    for (const { routineId, preference } of this.#wanted(situation, meetings)) {
      const profile = await this.#bind(situation, preference)
      if (!profile) continue
      const issues = await situation.readIssues()
      const own = issuesOf(issues, routineId, profile)
      const runs = runsOf(active, routineId, profile)
      // Only an open issue or an active run can be what the user waits for. Without either, the
      // inspection is spared.
      if (own.length + runs.length === 0) continue
      const inspection = await this.#inspect(routineId, profile, now)
      if (!inspection) continue
      const isRangeAsked = this.#explicit(routineId, now)?.range !== undefined
      const given = { ...inspection, isRangeAsked, profile, preference, issues: own, runs }
      found.push(...this.#impacts.ofSource(routineId, given))
    }
    if (briefing && meetings.length > 0) {
      const issues = await situation.readIssues()
      const own = issuesOf(issues, 'daily-briefing', briefing.profile)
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
      // Covers both a profile that couldn't be bound and a source that gave no answer.
      if (!inspection) continue
      const request = this.#explicit(routineId, situation.now)
      // A request for days has done its work once all accounts are fresh. It is removed here
      // because it would otherwise hold for as long as the window is in the foreground.
      if (request?.range && isFresh(routineId, inspection, situation.now)) {
        this.#requests.delete(routineId)
        continue
      }
      const given = { routineId, preference, profile, inspection, ...(request && { request }) }
      const refresh = await planRefresh(situation, given)
      if (refresh) planned.push(refresh)
    }
    const next = briefing && (await planBriefing(situation, meetings, briefing))
    return next ? [...planned, next] : planned
  }

  /** A planned run as it is still needed; nothing when it isn't any more. */
  current(run: RoutineOccurrence, now: Date, issues: DemandIssue[]) {
    return findCurrentDemand(run, { now, issues, evidence: this.#needs.evidence })
  }

  /** The adaptive routines whose results somebody looks at, or will need for a meeting. */
  #wanted({ preferences, now }: DemandSituation, meetings: UpcomingMeeting[]) {
    return adaptiveRoutines.flatMap((routineId) => {
      const preference = preferences.find((each) => each.routineId === routineId)
      // One reason is enough: the window is looked at, a meeting is coming, or a request still
      // holds. The preference must also exist, be enabled and allow adaptive refreshes.
      const isWanted =
        this.#needs.isForeground() || meetings.length > 0 || this.#explicit(routineId, now)
      const mayRun = preference?.enabled && preference.adaptiveRefresh
      return mayRun && isWanted ? [{ routineId, preference }] : []
    })
  }

  #explicit(routineId: FreshnessRoutineId, now: Date) {
    const request = this.#requests.get(routineId)
    // Without a request the age is NaN, which fails the comparison below. A request that lies
    // after `now`, as when the clock was set back, has a negative age and doesn't count either.
    // One made 90 seconds ago holds; at 150 seconds it holds only with a range and in the
    // foreground.
    const ageMs = now.getTime() - (request?.atMs ?? Number.NaN)
    const isShown = request?.range !== undefined && this.#needs.isForeground()
    return ageMs >= 0 && (ageMs < requestHoldsMs || isShown) ? request : undefined
  }

  async #upcoming(situation: DemandSituation) {
    const { preferences, now } = situation
    const preference = preferences.find(({ routineId }) => routineId === 'daily-briefing')
    const profile = preference?.enabled ? await this.#bind(situation, preference) : undefined
    // With no usable briefing the meetings are left empty too, so they can't make other routines
    // wanted.
    if (!preference || !profile) return { meetings: [] }
    const { evidence } = this.#needs
    const found = await this.#ask('daily-briefing', () => evidence.meetings(profile, now))
    return { briefing: { preference, profile }, meetings: nextMeetings(found ?? [], now) }
  }

  #bind({ bindProfile }: DemandSituation, { routineId, runProfile }: RoutinePreference) {
    return this.#ask(routineId, () => bindProfile(runProfile))
  }

  #inspect(routineId: FreshnessRoutineId, profile: RunProfile, now: Date) {
    // The range comes from a request that still holds; after that the source is inspected without
    // one.
    const range = this.#explicit(routineId, now)?.range
    return this.#ask(routineId, () => this.#needs.evidence.inspect(routineId, profile, range))
  }

  /** Who can't answer in time is left out of this pass. */
  async #ask<Answer>(routineId: RoutineId, question: () => Promise<Answer>) {
    try {
      // The `await` is needed: a promise returned as it is would reject outside this `try`, and
      // the failure would end the whole pass.
      return await withinTime(question())
    } catch (failure) {
      const text = String(failure)
      // Compares with the last text only. The same failure in ten passes is captured once, while
      // one that alternates with another is captured at each change. Binding, inspecting and
      // asking for meetings share the entry of their routine.
      if (this.#recorded.get(routineId) !== text) {
        diagnostics.capture('routine.failed', failure, { routineId })
      }
      this.#recorded.set(routineId, text)
      return undefined
    }
  }
}

function isFresh(routineId: FreshnessRoutineId, { accounts }: SourceInspection, now: Date) {
  const isOld = accounts.some(({ observedAt }) => freshnessExpired(routineId, observedAt, now))
  // No accounts at all doesn't count as fresh, and a single old one is enough to make the routine
  // old.
  return accounts.length > 0 && !isOld
}

/**
 * Issues of another account are left out, so a failure there doesn't affect what is planned or
 * reported for this profile.
 */
function issuesOf(issues: DemandIssue[], routineId: RoutineId, profile: RunProfile) {
  return issues.filter(
    (issue) => issue.routineId === routineId && sameRuntimeAccount(profile, issue.requestedProfile),
  )
}

function runsOf(active: RoutineOccurrence[], routineId: RoutineId, profile: RunProfile) {
  return active.filter(
    (run) =>
      run.routineIds.includes(routineId) && sameRuntimeAccount(profile, run.requestedProfile),
  )
}
