/*
 * Plans a briefing for the day of the first meeting given, and holds the rules on meetings that
 * other code shares: which are next, when the user must have the briefing, and a digest that tells
 * whether they have changed. The plan stores that digest, so it can later be compared with the
 * meetings of that moment.
 */
import type { RoutinePreference } from '../../shared/records/routines.ts'
import { type RunProfile, sameRunProfile } from '../../shared/records/runProfiles.ts'
import { concerns, digestOf, toText } from './accountDemand.ts'
import type { DemandSituation, PlannedDemand, UpcomingMeeting } from './Demand.ts'

interface Briefing {
  preference: RoutinePreference
  profile: RunProfile
}

const minute = 60_000
const routineId = 'daily-briefing'

/** A briefing for the day of the next meeting, unless one is being made. */
export async function planBriefing(
  { active, readIssues, now }: DemandSituation,
  meetings: UpcomingMeeting[],
  { preference, profile }: Briefing,
): Promise<PlannedDemand | undefined> {
  // Takes the first as the next, so the meetings must come in order of their start, as
  // nextMeetings gives them.
  const [next] = meetings
  if (!next) return undefined
  const isUnderWay = active.some(
    (run) => run.routineIds.includes(routineId) && sameRunProfile(run.requestedProfile, profile),
  )
  const hasFailed = (await readIssues()).some((issue) => concerns(issue, routineId, profile))
  if (isUnderWay || hasFailed) return undefined
  const { localDate, startsAt } = next
  // Only those of the same day: with meetings at 23:55 and 00:10, the briefing is for the first
  // day and the second meeting doesn't count.
  const revision = meetingsRevision(meetings.filter((meeting) => meeting.localDate === localDate))
  const { updatedAt } = preference
  return {
    identity: digestOf([routineId, profile, updatedAt, localDate, revision]),
    routineId,
    profile,
    targetIds: [localDate],
    demand: {
      kind: 'deliverable',
      requestedAt: now.toISOString(),
      deadlineAt: toText(briefingDeadline(startsAt)),
      expiresAt: toText(Date.parse(startsAt)),
      evidenceRevision: revision,
      scopeRevision: revision,
      preferenceRevision: toText(Date.parse(updatedAt)),
    },
  }
}

/** When the user wants to read about a meeting. */
export function briefingDeadline(startsAt: string) {
  // For a meeting at 10:00 this is 09:50. A run planned at 09:55 is thus late from the start, but
  // expires only at 10:00.
  return Date.parse(startsAt) - 10 * minute
}

/** Those of the next hour, in their order. */
export function nextMeetings(meetings: UpcomingMeeting[], now: Date) {
  const msUntil = ({ startsAt }: UpcomingMeeting) => Date.parse(startsAt) - now.getTime()
  return meetings
    .filter((meeting) => msUntil(meeting) > 0 && msUntil(meeting) <= 60 * minute)
    .sort((one, other) => msUntil(one) - msUntil(other))
}

export function meetingsRevision(meetings: UpcomingMeeting[]) {
  // Sorted, so that the order in which meetings come doesn't change the digest.
  return digestOf(meetings.map(({ revision }) => revision).sort())
}
