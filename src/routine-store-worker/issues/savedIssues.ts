import { isDeepStrictEqual } from 'node:util'
import { SqliteError } from 'better-sqlite3'
import * as z from 'zod'
import { compareTexts } from '../../shared/compareTexts.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { parseJson } from '../../shared/parseJson.ts'
import { type RoutineIssue, routineIssueSchema } from '../../shared/records/routineOverview.ts'
import type { IssueProjectionStamp } from '../database/configValues.ts'
import { isUnreadable } from '../database/integrityError.ts'
import { ParsedRecords } from '../database/ParsedRecords.ts'
import { busyTimeoutMs, type RoutineDatabase } from '../database/RoutineDatabase.ts'
import { namedRuns } from './earlierRuns.ts'
import { projectIssues } from './projectIssues.ts'

interface Row {
  id: string
  payload: string
}

/** The notices of a workspace as they are saved, in the order of their ids. */
interface SavedIssues {
  rows: Row[]
  /** Tells whether the rows are still the ones that were saved. */
  stamp: IssueProjectionStamp
}

/** Most changes leave the notices as they are. */
const parsed = new ParsedRecords<RoutineIssue[]>(2)

/** The notices of a workspace as they were found last; found anew when the saved ones are damaged. */
export function rawIssues(database: RoutineDatabase, workspaceId: string): RoutineIssue[] {
  if (database.config('workspaceId') !== workspaceId) return []
  const issues = savedIssues(database, workspaceId)
  if (issues) return issues
  if (database.records.isWriting) return reproject(database, workspaceId)
  return repair(database, workspaceId)
}

/** Finds the notices anew and saves them, inside a write that may have changed them. */
export function reproject(database: RoutineDatabase, workspaceId: string): RoutineIssue[] {
  const earlier = savedIssues(database, workspaceId) ?? []
  const { issues, runs } = projectIssues(database, workspaceId, earlier)
  const rows = issues.map((issue) => ({ id: issue.id, payload: JSON.stringify(issue) }))
  const found = withStamp(workspaceId, rows)
  save(database, found)

  // Each flag that is written makes a new copy of its run, so only those that differ are.
  const byId = new Map(runs.map(({ run }) => [run.occurrenceId, run]))
  const named = new Set(issues.flatMap((issue) => namedRuns(issue, (id) => byId.get(id))))
  const setHot = database.sql.prepare('UPDATE runs SET hot = ? WHERE id = ?')
  for (const { row, run } of runs) {
    const hot = Number(named.has(run.occurrenceId))
    if (row.hot === hot) continue
    // Mends the row, should it be damaged: the whole write would fail with it.
    database.records.readRun(run.occurrenceId)
    setHot.run(hot, run.occurrenceId)
  }
  return parseIssues(found) ?? issues
}

/** Nothing when they are damaged. */
function savedIssues(database: RoutineDatabase, workspaceId: string) {
  const saved = withStamp(workspaceId, readRows(database, workspaceId))
  return isStamped(database, saved.stamp) ? parseIssues(saved) : undefined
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

function save(database: RoutineDatabase, { rows, stamp }: SavedIssues) {
  const { workspaceId } = stamp
  if (!isDeepStrictEqual(readRows(database, workspaceId), rows)) {
    database.sql.prepare('DELETE FROM issues WHERE workspace = ?').run(workspaceId)
    const insert = database.sql.prepare('INSERT INTO issues VALUES (?, ?, ?)')
    for (const { id, payload } of rows) insert.run(workspaceId, id, payload)
  }
  if (!isStamped(database, stamp)) database.put(`issue-projection:${workspaceId}`, stamp)
}

function readRows(database: RoutineDatabase, workspaceId: string) {
  const read = database.sql.prepare('SELECT id, payload FROM issues WHERE workspace = ?')
  return (read.all(workspaceId) as Row[]).sort((a, b) => compareTexts(a.id, b.id))
}

function withStamp(workspaceId: string, rows: Row[]): SavedIssues {
  const digest = sha256Hex(JSON.stringify(rows.map(({ id, payload }) => [id, payload])))
  return { rows, stamp: { workspaceId, size: rows.length, digest } }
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

/** Nothing when another release has saved them in another form. */
function parseIssues({ rows, stamp }: SavedIssues) {
  const known = parsed.find(stamp.digest)
  if (known) return known
  const values = rows.map(({ payload }) => parseJson(payload))
  const { data } = z.array(routineIssueSchema).safeParse(values)
  return data && parsed.get(stamp.digest, () => data)
}
