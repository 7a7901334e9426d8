/*
 * Makes notices for runs whose saved record is quarantined. Each run may have two rows, one in the
 * committed records and one among the runs, and `integrityIssues` puts a notice together from
 * whichever columns are still readable. If no valid routine or time can be found on either side,
 * there is no notice.
 */
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { routineIdSchema } from '../../shared/records/routines.ts'
import { routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import { isActive } from '../database/columns.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/**
 * The columns of one saved row. They are `unknown` because the row may be damaged, and `isNeeded`
 * is a number because SQLite has no booleans.
 */
interface Side {
  id: string
  routine: unknown
  scheduled: unknown
  result_time: unknown
  isNeeded: number
}

/** A notice for each run that can't be proven any more while it was still needed. */
export function integrityIssues(database: RoutineDatabase, workspaceId: string): RoutineIssue[] {
  const sides = database.sql
    .prepare(
      `${selectSides('routine_record_committed', 'kind, id')} UNION ALL ${selectSides('runs', 'id')}`,
    )
    .all({ workspaceId }) as Side[]
  // A run found in both tables appears twice in the rows, but gets one notice.
  return [...new Set(sides.map(({ id }) => id))].flatMap((occurrenceId) => {
    const own = sides.filter(({ id }) => id === occurrenceId)
    const routineId = own.flatMap(({ routine }) => routinesOf(routine))[0]
    // Either may be what is damaged.
    const times = own.flatMap((side) => [Date.parse(String(side.scheduled)), side.result_time])
    // A scheduled time of "x" parses to NaN and is passed over for the result time. Without this
    // check, `toISOString` would throw and cost the workspace all its notices.
    const seenAt = times.find(isTime)
    // It is enough that one side says the run was active or hot.
    if (!own.some(({ isNeeded }) => isNeeded) || !routineId || seenAt === undefined) return []
    const problem = routineProblemForFailure(routineId, 'uncertain-outcome', false)
    const time = new Date(seenAt).toISOString()
    return {
      id: `store-integrity:${occurrenceId}`,
      workspaceId,
      routineId,
      stepId: 'storage-integrity',
      occurrenceId,
      code: 'operation-failed',
      summary: problem.summary,
      targetIds: [],
      retryable: false,
      firstSeenAt: time,
      lastSeenAt: time,
      occurrenceCount: 1,
      recovering: false,
      automaticRetryAt: null,
      problem,
    }
  })
}

/** Few runs are fenced: a cross join has SQLite begin with them. */
function selectSides(table: string, key: string) {
  // The table and key are put into the text of the query, so they must be constants of the code;
  // the workspace is bound as a parameter.
  return `SELECT id, routine, scheduled, result_time, (${isActive} OR hot = 1) AS isNeeded
    FROM quarantine CROSS JOIN ${table} USING (${key})
    WHERE quarantine.kind = 'run' AND workspace = @workspaceId`
}

function isTime(value: unknown): value is number {
  return typeof value === 'number' && !Number.isNaN(new Date(value).getTime())
}

/**
 * The column holds several ids with spaces between them. Those that are no valid routine id are
 * dropped.
 */
function routinesOf(column: unknown) {
  return String(column)
    .split(' ')
    .flatMap((id) => routineIdSchema.safeParse(id).data ?? [])
}
