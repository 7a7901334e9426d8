import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

type RunKey = Pick<RoutineOccurrence, 'workspaceId' | 'occurrenceId'>

/**
 * The works of a run, by their ids: those that were admitted for it, and those that it recovers.
 * A work that can't be proven is left out.
 */
export function linkedWorks(
  database: RoutineDatabase,
  workspaceId: string,
  occurrenceId: string,
): WorkRecord[] {
  const ids = database.sql
    .prepare(
      `SELECT work_id FROM work_links WHERE workspace = ? AND occurrence_id = ? ORDER BY work_id`,
    )
    .pluck()
    .all(workspaceId, occurrenceId) as string[]
  return database.supervision
    .readMany('work', ids)
    .filter((work) => work.workspaceId === workspaceId)
}

/** The works that were admitted for a run itself, one for each of its routines. */
export function rootWorks(database: RoutineDatabase, run: RunKey) {
  return linkedWorks(database, run.workspaceId, run.occurrenceId).filter((work) =>
    isRootOf(run, work),
  )
}

export function isRootOf({ occurrenceId }: RunKey, { checkpoint }: WorkRecord) {
  return checkpoint.recoveryTarget === undefined && checkpoint.occurrenceId === occurrenceId
}

export function isLinked(
  database: RoutineDatabase,
  workspaceId: string,
  occurrenceId: string,
  workId: string,
) {
  const sql = 'SELECT 1 FROM work_links WHERE workspace = ? AND occurrence_id = ? AND work_id = ?'
  return database.sql.prepare(sql).get(workspaceId, occurrenceId, workId) !== undefined
}

/** Answers whether the link is new. */
export function addLink(
  database: RoutineDatabase,
  workspaceId: string,
  occurrenceId: string,
  workId: string,
) {
  const sql = 'INSERT OR IGNORE INTO work_links VALUES (?, ?, ?)'
  return database.sql.prepare(sql).run(workspaceId, occurrenceId, workId).changes > 0
}

/** Whether a run has a work that can't be proven, as reading them has shown. */
export function hasFencedWork(
  database: RoutineDatabase,
  workspaceId: string,
  occurrenceId: string,
) {
  const sql = `SELECT 1 FROM work_links JOIN quarantine ON kind = 'work' AND id = work_id
    WHERE workspace = ? AND occurrence_id = ?`
  return database.sql.prepare(sql).get(workspaceId, occurrenceId) !== undefined
}
