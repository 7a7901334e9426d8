import { SqliteError } from 'better-sqlite3'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { parseJson } from '../../shared/parseJson.ts'
import { type RoutineIssue, routineIssueSchema } from '../../shared/records/routineOverview.ts'
import type { IssueProjectionStamp } from '../database/configValues.ts'
import { isUnreadable } from '../database/integrityError.ts'
import { busyTimeoutMs, type RoutineDatabase } from '../database/RoutineDatabase.ts'
import { projectIssues } from './projectIssues.ts'

interface Row {
  id: string
  payload: string
}

/** The notices of a workspace as they were found last; found anew when the saved ones are damaged. */
export function rawIssues(database: RoutineDatabase, workspaceId: string): RoutineIssue[] {
  if (database.config('workspaceId') !== workspaceId) return []
  const saved = readSaved(database, workspaceId)
  if (saved) return saved
  if (database.records.isWriting) return reproject(database, workspaceId)
  return repair(database, workspaceId)
}

/** Finds the notices anew and saves them, inside a write that may have changed them. */
export function reproject(database: RoutineDatabase, workspaceId: string) {
  const { issues, runs } = projectIssues(database, workspaceId)
  saveRows(database, workspaceId, issues)

  // Each flag that is written makes a new copy of its run, so only those that differ are.
  const named = new Set(issues.flatMap(namedRuns))
  const setHot = database.sql.prepare('UPDATE runs SET hot = ? WHERE id = ?')
  for (const { row, run } of runs) {
    const hot = Number(named.has(run.occurrenceId))
    if (row.hot !== hot) setHot.run(hot, run.occurrenceId)
  }
  return issues
}

function namedRuns({ occurrenceId, targetRecovery = {} }: RoutineIssue) {
  return [occurrenceId, ...Object.values(targetRecovery).flatMap((one) => one.occurrenceIds)]
}

function readSaved(database: RoutineDatabase, workspaceId: string) {
  const rows = readRows(database, workspaceId)
  if (!isStamped(database, stampOf(workspaceId, rows))) return null
  const issues = rows.map(({ payload }) => routineIssueSchema.safeParse(parseJson(payload)).data)
  return issues.every((issue) => issue !== undefined) ? issues : null
}

/** A read must not wait for another program: while the database is locked, nothing is saved. */
function repair(database: RoutineDatabase, workspaceId: string) {
  const { sql } = database
  sql.pragma('busy_timeout = 0')
  try {
    return database.transaction(() => reproject(database, workspaceId))
  } catch (failure) {
    if (!isLocked(failure)) throw failure
    return sql.transaction(() => projectIssues(database, workspaceId).issues)()
  } finally {
    sql.pragma(`busy_timeout = ${busyTimeoutMs}`)
  }
}

function isLocked(failure: unknown) {
  return failure instanceof SqliteError && /^SQLITE_(?:BUSY|LOCKED)/.test(failure.code)
}

function saveRows(database: RoutineDatabase, workspaceId: string, issues: RoutineIssue[]) {
  const rows = issues.map((issue) => ({ id: issue.id, payload: JSON.stringify(issue) }))
  const stamp = stampOf(workspaceId, rows)
  if (stamp.digest !== stampOf(workspaceId, readRows(database, workspaceId)).digest) {
    database.sql.prepare('DELETE FROM issues WHERE workspace = ?').run(workspaceId)
    const insert = database.sql.prepare('INSERT INTO issues VALUES (?, ?, ?)')
    for (const { id, payload } of rows) insert.run(workspaceId, id, payload)
  }
  if (!isStamped(database, stamp)) database.put(`issue-projection:${workspaceId}`, stamp)
}

function readRows(database: RoutineDatabase, workspaceId: string) {
  return database.sql
    .prepare('SELECT id, payload FROM issues WHERE workspace = ? ORDER BY id')
    .all(workspaceId) as Row[]
}

function stampOf(workspaceId: string, rows: Row[]): IssueProjectionStamp {
  const pairs = rows.map(({ id, payload }) => [id, payload])
  return { workspaceId, size: rows.length, digest: sha256Hex(JSON.stringify(pairs)) }
}

function isStamped(database: RoutineDatabase, { workspaceId, size, digest }: IssueProjectionStamp) {
  try {
    const { value, isDamaged } = database.records.inspectConfig(`issue-projection:${workspaceId}`)
    return !isDamaged && value?.size === size && value.digest === digest
  } catch (failure) {
    if (isUnreadable(failure)) return false
    throw failure
  }
}
