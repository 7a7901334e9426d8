import type { CalendarRange } from '../../shared/records/calendar.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import {
  type FreshnessRoutineId,
  freshnessTargets,
  type RefreshDemand,
} from '../../shared/records/routineProgress.ts'
import type { RoutinePreference } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'

/** Those that also run when what the user looks at has become old. */
export const adaptiveRoutines = Object.keys(freshnessTargets) as FreshnessRoutineId[]

/** How old the copy of one account's data is. */
export interface SourceRefreshEvidence {
  /** The SHA-256 of the account's id. */
  key: string
  identityRevision: string
  /** By which a routine is asked to refresh this account. */
  targetId: string
  observedAt: string | null
  recoveryTargetIds: string[]
}

export interface SourceInspection {
  accounts: SourceRefreshEvidence[]
  /** Of a calendar: the days that were looked at. */
  range?: CalendarRange
}

/** The user looks at the results of a routine; of the calendar, at some days. */
export interface RefreshRequest {
  atMs: number
  range?: CalendarRange
}

/** A meeting that begins within the hour. */
export interface UpcomingMeeting {
  /** On which it begins, for the user. */
  localDate: string
  startsAt: string
  /** Changes with all that a briefing tells of it. */
  revision: string
}

/** What the planner asks. Nothing: it can't be told now. */
export interface DemandEvidence {
  inspect(
    routineId: FreshnessRoutineId,
    profile: RunProfile,
    range?: CalendarRange,
  ): Promise<SourceInspection | undefined>
  meetings(profile: RunProfile, now: Date): Promise<UpcomingMeeting[]>
}

/** A notice, with the AI for which the run was made that has failed. */
export interface DemandIssue extends RoutineIssue {
  requestedProfile: RunProfile | null
}

/** How the routines stand at the moment. */
export interface DemandSituation {
  preferences: RoutinePreference[]
  active: RoutineOccurrence[]
  now: Date
  bindProfile(profile: RunProfile | null): Promise<RunProfile>
  /** Only asked for when something may be needed. */
  readIssues(): Promise<DemandIssue[]>
}

/** A run that somebody needs although no schedule asks for it. */
export interface PlannedDemand {
  /** The same need is planned once. */
  identity: string
  routineId: FreshnessRoutineId | 'daily-briefing'
  profile: RunProfile
  targetIds: string[]
  demand: RefreshDemand
}
