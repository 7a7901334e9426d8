/*
 * Joins the routine overview and the progress event last heard of into one entry per routine. Each
 * definition gathers its own preference, issues, active runs and last finished run. The event
 * counts beside the active runs, so a routine can show as running or queued before the overview
 * lists its run. routineNeedsRecovery then tells from an entry whether the user has to act.
 */
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type {
  RoutineOverview,
  RoutineProgressEvent,
} from '../../../../shared/records/routineOverview.ts'
import type { RoutineDefinition, RoutinePreference } from '../../../../shared/records/routines.ts'
import {
  isAutomaticallyRetryable,
  isBeyondRecovery,
} from '../../../../shared/routines/automaticRetries.ts'
import { buildRoutineIssues } from '../../../../shared/routines/buildRoutineIssues.ts'
import { issueNeedsUser } from '../../../../shared/routines/issueAttention.ts'
import {
  isOccurrenceDue,
  isProgressUnfinished,
  isProgressWaiting,
  lastFinishedOccurrence,
} from '../../shell/routines/runStatus.ts'

/** One row of the library. */
export interface RoutineLibraryEntry {
  definition: RoutineDefinition
  preference: RoutinePreference
  /** The failures that need the user; absent when nobody has counted them. */
  issueCount?: number
  /**
   * Set when an open issue is recovering and has a time for its automatic retry. libraryEntries
   * then sets recoveryPending as well, so readers must check this one first.
   */
  recoveringAutomatically: boolean
  /** Something is still to be made up for, without the user. */
  recoveryPending: boolean
  nextOccurrence: string | null
  lastOccurrence: RoutineOccurrence | null
  running: boolean
  queued: boolean
}

/** @param last Where the run stands that was last heard of. */
export function libraryEntries(
  overview: RoutineOverview,
  last: RoutineProgressEvent | null,
): RoutineLibraryEntry[] {
  const { definitions, preferences, active, issues, latestResults, nextOccurrences } = overview
  return definitions.flatMap((definition) => {
    const { id } = definition
    const preference = preferences.find(({ routineId }) => routineId === id)
    // The empty array makes flatMap leave out a definition without a preference.
    if (!preference) return []
    const ownIssues = issues.filter(({ routineId }) => routineId === id)
    // Issues beyond recovery still count in issueCount, but must not make the routine look as if
    // it were recovering.
    const open = ownIssues.filter((issue) => !isBeyondRecovery(issue))
    const runs = active.filter(({ routineIds }) => routineIds.includes(id))
    // An event that is finished or concerns other routines counts as none. One run can cover
    // several routines, and each of them then gets it.
    const progress = isProgressUnfinished(last) && last?.routineIds.includes(id) ? last : null
    // An unfinished event makes the routine queued if it waits, and running if it doesn't.
    const isWaiting = progress !== null && isProgressWaiting(progress)
    return {
      definition,
      preference,
      issueCount: ownIssues.filter(issueNeedsUser).length,
      recoveringAutomatically: open.some((issue) => issue.recovering && issue.automaticRetryAt),
      recoveryPending: open.some((issue) => issue.recovering || isAutomaticallyRetryable(issue)),
      nextOccurrence: nextOccurrences[id] ?? null,
      lastOccurrence: lastFinishedOccurrence(latestResults, id),
      running: runs.some(({ state }) => state === 'running') || (progress !== null && !isWaiting),
      queued: isWaiting || runs.some((run) => run.state !== 'running' && isOccurrenceDue(run)),
    }
  })
}

export function routineNeedsRecovery({ issueCount, lastOccurrence }: RoutineLibraryEntry) {
  // A count decides whenever there is one, even 0. Without it, the issues are built from the last
  // finished run alone.
  if (issueCount !== undefined) return issueCount > 0
  if (!lastOccurrence) return false
  return buildRoutineIssues([lastOccurrence], lastOccurrence.workspaceId).some(issueNeedsUser)
}
