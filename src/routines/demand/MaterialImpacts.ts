/*
 * Reports old data and missing briefings once they have lasted too long, each tied to the notice
 * of a failure or to the run that still waits. A pass is begin, then ofSource and ofMeetings, then
 * end, all on one instance, for the times of first sight are kept between passes. Both finders
 * look for notices first and for runs only without them, note the need under a digest, and answer
 * nothing before its deadline.
 */
import { queuedDemandFingerprint } from '../../shared/node/supervision/queuedDemand.ts'
import type { CalendarRange } from '../../shared/records/calendar.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import {
  type FreshnessRoutineId,
  freshnessExpired,
  freshnessTargets,
} from '../../shared/records/routineProgress.ts'
import type { RoutinePreference } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { DemandImpact, FailedDemand } from '../DemandImpact.ts'
import { covers, digestOf, isOfAccountIn } from './accountDemand.ts'
import type { DemandIssue, SourceRefreshEvidence, UpcomingMeeting } from './Demand.ts'
import { briefingDeadline } from './planBriefing.ts'

interface Affected {
  profile: RunProfile
  preference: RoutinePreference
  issues: DemandIssue[]
  runs: RoutineOccurrence[]
}

interface AffectedSource extends Affected {
  accounts: SourceRefreshEvidence[]
  range?: CalendarRange
  /**
   * Passed on to covers: a calendar run without targets doesn't count as waiting for days that
   * were asked for.
   */
  isRangeAsked: boolean
}

type Need = Pick<FailedDemand, 'kind' | 'deadlineAt' | 'evidenceRevision'> & { identity: string }

/** Passes that are further apart say nothing of the time between them: the computer may have slept. */
const longestGapMs = 90_000

/** Finds failures and waits that cost the user something, counted from when they were first seen. */
export class MaterialImpacts {
  #now = new Date(0)
  #lastMs: number | undefined
  #firstSeen = new Map<string, number>()
  #seen = new Set<string>()

  /**
   * Also forgets when the last pass was, so the next begin starts afresh whatever the time between
   * them.
   */
  reset() {
    this.#lastMs = undefined
    this.#firstSeen.clear()
  }

  begin(now: Date) {
    // The first pass has no earlier one: NaN fails both comparisons, and the times are cleared. So
    // they are when the clock has gone back, or after exactly 90 seconds; after 60 they are kept.
    const gapMs = now.getTime() - (this.#lastMs ?? Number.NaN)
    if (!(gapMs >= 0 && gapMs < longestGapMs)) this.#firstSeen.clear()
    this.#now = now
    this.#lastMs = now.getTime()
    this.#seen.clear()
  }

  /** What was not seen this time is over. */
  end() {
    for (const key of this.#firstSeen.keys()) {
      if (!this.#seen.has(key)) this.#firstSeen.delete(key)
    }
  }

  ofSource(routineId: FreshnessRoutineId, affected: AffectedSource): DemandImpact[] {
    const { accounts, range, isRangeAsked, profile, preference, issues, runs } = affected
    const { providerId, connectionId, accountScope } = profile
    return accounts.flatMap((account) => {
      const { observedAt, key: accountKey, identityRevision, targetId } = account
      if (!freshnessExpired(routineId, observedAt, this.#now)) return []
      const isConcerned = (id: string) => isOfAccountIn(id, account, range)
      const failed = issues.filter(
        ({ targetIds }) => targetIds.length === 0 || targetIds.some(isConcerned),
      )
      // With a notice, runs are left out, so one need isn't reported both as failed and as
      // waiting.
      const waiting = failed.length
        ? []
        : runs.filter((run) => covers(run, routineId, account, { range, isRangeAsked }))
      if (failed.length + waiting.length === 0) return []

      // The digest leaves out observedAt: a newer copy that is old as well continues the same
      // wait. Another account identity, range or change of the preference begins a new one.
      const key = digestOf([
        routineId,
        providerId,
        connectionId,
        accountScope,
        preference.updatedAt,
        accountKey,
        identityRevision,
        range,
      ])
      const firstMs = this.#note(key)
      const observedMs = Date.parse(observedAt ?? '')
      // Counts from the later of first sight and observation: seen at 10:00 with data of 08:00, it
      // counts from 10:00, so hours in which no pass ran cost nothing. A missing time (NaN) or one
      // in the future leaves first sight.
      const sinceMs = observedMs <= this.#now.getTime() ? Math.max(firstMs, observedMs) : firstMs
      const deadlineMs = sinceMs + freshnessTargets[routineId].material
      if (this.#now.getTime() < deadlineMs) return []
      // The identity stays when the same old copy is first seen anew, for instance after a long
      // gap; evidenceRevision then changes, as it holds firstMs.
      const need: Need = {
        kind: 'freshness',
        deadlineAt: new Date(deadlineMs).toISOString(),
        identity: digestOf([key, observedAt]),
        evidenceRevision: digestOf([key, observedAt, firstMs]),
      }
      return [
        ...failed.map((issue) => failedDemand(issue, need, issue.targetIds.filter(isConcerned))),
        ...waiting.map((run) => queuedDemand(run, routineId, need, [targetId])),
      ]
    })
  }

  ofMeetings(meetings: UpcomingMeeting[], affected: Affected): DemandImpact[] {
    const { profile, preference, issues, runs } = affected
    const routineId = 'daily-briefing'
    return meetings.flatMap(({ localDate, startsAt, revision }) => {
      const isOfDate = ({ targetIds }: { targetIds: string[] }) =>
        targetIds.length === 0 || targetIds.includes(localDate)
      const failed = issues.filter(isOfDate)
      const waiting = failed.length ? [] : runs.filter(isOfDate)
      if (failed.length + waiting.length === 0) return []
      const key = digestOf([routineId, profile, preference.updatedAt, revision])
      const firstMs = this.#note(key)
      const deadlineMs = briefingDeadline(startsAt)
      // Only what was seen before the deadline counts. For a meeting at 10:00 the deadline is
      // 09:50: first seen at 09:45, it is reported from 09:50 on; first seen at 09:52, it is not.
      if (this.#now.getTime() < deadlineMs || firstMs >= deadlineMs) return []
      const need: Need = {
        kind: 'deliverable',
        deadlineAt: new Date(deadlineMs).toISOString(),
        identity: key,
        evidenceRevision: key,
      }
      return [
        ...failed.map((issue) =>
          failedDemand(
            issue,
            need,
            issue.targetIds.filter((id) => id === localDate),
          ),
        ),
        ...waiting.map((run) => queuedDemand(run, routineId, need, [localDate])),
      ]
    })
  }

  /** Answers since when it lasts. */
  #note(key: string) {
    // Keeps the earliest time and marks the key for this pass, without which end would drop it.
    const firstMs = this.#firstSeen.get(key) ?? this.#now.getTime()
    this.#firstSeen.set(key, firstMs)
    this.#seen.add(key)
    return firstMs
  }
}

function failedDemand({ id }: DemandIssue, need: Need, targetIds: string[]): DemandImpact {
  return { ...need, issueId: id, targetIds }
}

function queuedDemand(
  run: RoutineOccurrence,
  routineId: FreshnessRoutineId | 'daily-briefing',
  need: Need,
  targetIds: string[],
): DemandImpact {
  const { occurrenceId } = run
  return { ...need, occurrenceId, routineId, targetIds, fingerprint: queuedDemandFingerprint(run) }
}
