import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { occurrenceTime } from '../../shared/routines/buildRoutineIssues.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { settleFromRun } from './settleFromRun.ts'

/** A clock may be days behind for a while; only what lies further ahead is wrong. */
const toleranceMs = 30 * 24 * 3_600_000

/**
 * Settles issues by a run that ends now, which also tells what time it is. A clock that was years ahead
 * may have left settlements that would hide each failure until then, and failures that no later run
 * could make good.
 */
export function settleAtPresent(
  database: RoutineDatabase,
  run: RoutineOccurrence,
  issues: RoutineIssue[],
) {
  const endedMs = Date.parse(occurrenceTime(run))
  const startedMs = Math.min(Date.parse(run.startedAt ?? run.scheduledFor), endedMs - 1)
  const startedAt = new Date(startedMs).toISOString()
  const isAhead = (time: string) => Date.parse(time) - endedMs > toleranceMs
  const ahead = issues.filter((issue) => isAhead(issue.lastSeenAt))
  database.sql
    .prepare(
      `UPDATE settlements SET completed_at = ?, observed_time = ?
        WHERE workspace = ? AND observed_time > ?
          AND issue_id NOT IN (SELECT value FROM json_each(?))`,
    )
    .run(
      startedAt,
      startedMs,
      run.workspaceId,
      endedMs + toleranceMs,
      JSON.stringify(ahead.map(({ id }) => id)),
    )

  const seenBefore = (time: string) => (isAhead(time) ? startedAt : time)
  const corrected = issues.map((issue) => ({
    ...issue,
    lastSeenAt: seenBefore(issue.lastSeenAt),
    ...(issue.targetLastSeenAt && {
      targetLastSeenAt: Object.fromEntries(
        Object.entries(issue.targetLastSeenAt).map(([id, time]) => [id, seenBefore(time)]),
      ),
    }),
  }))
  settleFromRun(database, run, ahead.length ? corrected : issues)

  // The failed run keeps its time, which a settlement must exceed to count.
  const raise = database.sql.prepare(
    `UPDATE settlements SET completed_at = ?, observed_time = ?
      WHERE workspace = ? AND issue_id = ? AND observed_time > ? AND observed_time <= ?`,
  )
  for (const { workspaceId, id, lastSeenAt } of ahead) {
    const afterMs = Date.parse(lastSeenAt) + 1
    raise.run(new Date(afterMs).toISOString(), afterMs, workspaceId, id, startedMs, endedMs)
  }
}
