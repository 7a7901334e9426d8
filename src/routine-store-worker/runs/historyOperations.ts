/*
 * Reads pages of the run history and hides finished runs from a workspace's own view. Both kinds
 * of reading go through one function: the view of a workspace adds a scope that drops hidden runs,
 * while the general query has no scope and so finds hidden runs of any workspace too. Clearing
 * sets a mark and deletes nothing. A hidden run that is active again shows up in its workspace
 * once more.
 */
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import {
  type RoutineHistoryPage,
  type RoutineHistoryQuery,
  routineHistoryQuerySchema,
} from '../../shared/records/routineOverview.ts'
import { isActive } from '../database/columns.ts'
import { committedRuns, type RoutineDatabase } from '../database/RoutineDatabase.ts'

type Operations = Pick<RoutineStoreOperations, 'history' | 'query' | 'clearHistory'>

export function historyOperations(database: RoutineDatabase): Operations {
  return {
    history: (workspaceId, query) =>
      readPage(database, query, {
        sql: `workspace = ? AND (hidden = 0 OR ${isActive})`,
        parameters: [workspaceId],
      }),
    query: (query) => readPage(database, query),
    clearHistory: (workspaceId) => ({ clearedCount: hideFinishedRuns(database, workspaceId) }),
  }
}

/**
 * A piece of the WHERE clause with the values for its placeholders. Pieces and values are joined
 * in the same order, so each piece needs exactly as many values as it has question marks.
 */
interface Condition {
  sql: string
  parameters: unknown[]
}

/** Runs that can't be read are missing from a page, but they count for the next cursor. */
function readPage(
  database: RoutineDatabase,
  given: Partial<RoutineHistoryQuery>,
  scope?: Condition,
): RoutineHistoryPage {
  const query = routineHistoryQuerySchema.parse(given)
  const { limit, cursor } = query
  const conditions = [...(scope ? [scope] : []), ...filters(query)]
  // The cursor is an offset written as text. One that is no whole number from 0 up starts again at
  // the first page instead of failing.
  const offset = cursor !== null && isOffset(Number(cursor)) ? Number(cursor) : 0
  // One row more than the limit is asked for, to learn whether another page follows. With limit 20
  // and cursor '40', 21 ids from offset 40 give the next cursor '60'; 20 or fewer end the list.
  // The id settles the order of runs due at the same time, so that pages don't overlap.
  const ids = database.sql
    .prepare(
      `SELECT id FROM ${committedRuns} AS run
        WHERE ${['excluded = 0', isReadable, ...conditions.map(({ sql }) => sql)].join(' AND ')}
        ORDER BY scheduled DESC, id DESC LIMIT ? OFFSET ?`,
    )
    .pluck()
    .all(...conditions.flatMap(({ parameters }) => parameters), limit + 1, offset) as string[]
  return {
    items: database.readRuns(ids.slice(0, limit)).map(({ run }) => run),
    nextCursor: ids.length > limit ? String(offset + limit) : null,
  }
}

/**
 * The alias is needed, since a bare id in the subquery would mean the one of the quarantine table.
 */
const isReadable = `NOT EXISTS (SELECT 1 FROM quarantine WHERE kind = 'run' AND id = run.id)`

function filters({ routineIds, states, dateFrom, dateTo, text }: RoutineHistoryQuery) {
  const wanted = text.trim().toLowerCase()
  const conditions: Condition[] = []
  const add = (sql: string, ...parameters: unknown[]) => conditions.push({ sql, parameters })
  if (states.length) add(`state IN (${states.map(() => '?').join(', ')})`, ...states)
  if (routineIds.length) {
    // The spaces around both sides make only whole ids match: 'email' is not found in
    // 'email-triage calendar-refresh'.
    const isOfRoutine = `instr(' ' || routine || ' ', ' ' || ? || ' ')`
    add(`(${routineIds.map(() => isOfRoutine).join(' OR ')})`, ...routineIds)
  }
  // Runs are due at times in UTC, and texts are compared.
  if (dateFrom) add('scheduled >= ?', new Date(dateFrom).toISOString())
  if (dateTo) add('scheduled <= ?', new Date(dateTo).toISOString())
  // A plain search for a part of the text, in which % and _ have no special meaning.
  if (wanted) add(`instr(routine || ' ' || message, ?)`, wanted)
  return conditions
}

function isOffset(value: number) {
  return Number.isSafeInteger(value) && value >= 0
}

function hideFinishedRuns(database: RoutineDatabase, workspaceId: string) {
  return database.transaction(() => {
    // A row that is still damaged when it changes would make the whole write fail.
    database.records.repairDamaged()
    // Rows still in quarantine after the repair are left alone and not counted. Neither are runs
    // hidden before, so clearing twice in a row answers 0 the second time.
    return database.sql
      .prepare(
        `UPDATE runs SET hidden = 1 WHERE workspace = ? AND hidden = 0 AND NOT ${isActive}
          AND id NOT IN (SELECT id FROM quarantine WHERE kind = 'run')`,
      )
      .run(workspaceId).changes
  })
}
