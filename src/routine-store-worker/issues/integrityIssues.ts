import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { routineIdSchema } from '../../shared/records/routines.ts'
import { routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import { isActive } from '../database/columns.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

interface Side {
  id: string
  routine: unknown
  scheduled: unknown
  isNeeded: number
}

/** A notice for each run that can't be proven any more while it was still needed. */
export function integrityIssues(database: RoutineDatabase, workspaceId: string): RoutineIssue[] {
  const sides = database.sql
    .prepare(
      `${selectSide} FROM routine_record_committed
          WHERE kind = 'run' AND workspace = @workspaceId AND id IN ${fencedRuns}
        UNION ALL ${selectSide} FROM runs
          WHERE workspace = @workspaceId AND id IN ${fencedRuns}`,
    )
    .all({ workspaceId }) as Side[]
  return [...new Set(sides.map(({ id }) => id))].flatMap((occurrenceId) => {
    const own = sides.filter(({ id }) => id === occurrenceId)
    const routineId = own.flatMap(({ routine }) => routinesOf(routine))[0]
    const seenAt = own.map(({ scheduled }) => Date.parse(String(scheduled))).find(Number.isFinite)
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

const selectSide = `SELECT id, routine, scheduled, (${isActive} OR hot = 1) AS isNeeded`
const fencedRuns = `(SELECT id FROM quarantine WHERE kind = 'run')`

function routinesOf(column: unknown) {
  return String(column)
    .split(' ')
    .flatMap((id) => routineIdSchema.safeParse(id).data ?? [])
}
