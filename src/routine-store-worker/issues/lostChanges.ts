/*
 * Works in two halves that meet in one config entry per workspace. The writing half looks for
 * effect intents whose work is in neither supervision table and saves a short summary of the paths
 * they touched. The reading half turns that summary into a single issue, so it needs only the
 * entry and the link from the work to its run, not the orphaned rows.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isUnsettled } from '../../shared/node/supervision/applyWriteIntent.ts'
import type { EffectIntent } from '../../shared/node/supervision/workEffects.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import { mostNamed, withHalfDoneDocuments } from '../../shared/routines/withHalfDoneDocuments.ts'
import { acceptEvidence } from '../database/evidence.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import type { Row } from '../database/recordRows.ts'
import { effectIntents } from '../effects/effectIntents.ts'

/**
 * Remembers, inside the write that mends a file, which documents a work was changing that is lost: nobody
 * can finish or undo that any more, so the user has to look at them.
 */
export function noteLostChanges(database: RoutineDatabase) {
  const orphans = database.sql
    .prepare(
      `SELECT * FROM effect_intents WHERE NOT EXISTS (
        SELECT 1 FROM supervision WHERE kind = 'work' AND id = work_id UNION ALL
        SELECT 1 FROM supervision_committed WHERE kind = 'work' AND id = work_id)`,
    )
    .all() as Row[]
  // A row for which acceptEvidence gives nothing drops out, as does an effect that is already
  // settled: only changes that may be half done are worth a notice.
  const lost = orphans
    .flatMap((row) => acceptEvidence<EffectIntent>(effectIntents, row) ?? [])
    .filter(({ effect }) => isUnsettled(effect))
  // The entry goes under the workspace and work of the first intent, whatever the others carry.
  // With nothing lost, nothing is written.
  const [first] = lost
  if (!first) return
  const { workspaceId, workId } = first
  // An effect with neither path gives an empty text here, which the reader filters out again.
  const paths = lost.map(({ effect }) => effect.afterPath ?? effect.beforePath ?? '')
  // Duplicates go before the cut, so several changes to one document take up one place: a.md,
  // a.md, b.md are saved as a.md, b.md.
  database.put(`lost-changes:${workspaceId}`, {
    workId,
    paths: [...new Set(paths)].slice(0, mostNamed),
    seenAt: new Date().toISOString(),
  })
  // The error is only built to be reported, not thrown, so the surrounding write goes on.
  const failure = new ProductError('uncertain-outcome', 'Half-done changes have lost their record.')
  diagnostics.capture('routine.failed', failure, { stage: 'storage' })
}

/** One notice of all changes whose records were lost together. */
export function lostChangesIssue(database: RoutineDatabase, workspaceId: string): RoutineIssue[] {
  const lost = database.config(`lost-changes:${workspaceId}`)
  if (!lost) return []
  const { workId, seenAt } = lost
  const occurrenceId = occurrenceOf(database, workId)
  const run = occurrenceId === undefined ? null : database.findTrackedRun(occurrenceId)
  // An issue must name a routine, so a fixed one stands in when no run can be found through the
  // work.
  const routineId: RoutineId = run?.routineIds[0] ?? 'memory-tidy-daily'
  const problem = withHalfDoneDocuments(
    routineProblemForFailure(routineId, 'uncertain-outcome', false),
    lost.paths.filter(Boolean),
  )
  return [
    {
      id: `store-integrity:${workId}`,
      workspaceId,
      routineId,
      stepId: 'storage-integrity',
      occurrenceId: occurrenceId ?? workId,
      code: 'operation-failed',
      summary: problem.summary,
      targetIds: [],
      retryable: false,
      firstSeenAt: seenAt,
      lastSeenAt: seenAt,
      occurrenceCount: 1,
      recovering: false,
      automaticRetryAt: null,
      problem,
    },
  ]
}

/**
 * With pluck, get returns the bare column value, or undefined when the work has no link; the
 * caller then uses the work id as the occurrence id.
 */
function occurrenceOf({ sql }: RoutineDatabase, workId: string) {
  const read = sql.prepare('SELECT occurrence_id FROM work_links WHERE work_id = ?').pluck()
  return read.get(workId) as string | undefined
}
