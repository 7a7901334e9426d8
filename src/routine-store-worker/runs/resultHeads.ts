import { isSameJson } from '../../shared/isSameJson.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { occurrenceTime } from '../../shared/routines/buildRoutineIssues.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { isActive } from '../database/columns.ts'
import { type ResultHeads, resultHeadsSchema } from '../database/configValues.ts'
import { isUnreadable } from '../database/integrityError.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

export type ResultOrder = ResultHeads['order']
const orders: ResultOrder[] = ['result', 'scheduled']
const hourMs = 3_600_000

/** The latest results; found anew in the runs while the saved ones are damaged. */
export function readResultHeads(
  database: RoutineDatabase,
  workspaceId: string,
  order: ResultOrder,
) {
  return savedHeads(database, workspaceId, order) ?? findHeads(database, workspaceId, order)
}

/** Keeps both lists of latest results right after a run was saved, which may have ended with that. */
export function recordResult(database: RoutineDatabase, run: RoutineOccurrence, endsNow = false) {
  for (const order of orders) {
    const list = readResultHeads(database, run.workspaceId, order)
    const routineIds =
      order === 'result' && run.state === 'skipped'
        ? withoutResult(database, list, run.routineIds)
        : run.routineIds
    save(database, updateResultHeads(list, { ...run, routineIds }, endsNow))
  }
}

/** The routines whose latest run did nothing either: a skipped one never hides how a real one ended. */
function withoutResult(database: RoutineDatabase, { heads }: ResultHeads, routineIds: RoutineId[]) {
  return routineIds.filter((routineId) => {
    const head = heads.find((one) => one.routineId === routineId)
    const latest = head && database.findTrackedRun(head.occurrenceId)
    return !latest || latest.state === 'skipped'
  })
}

/** Drops the runs that are gone or no longer tracked; one that can't be read now stays. */
export function pruneResultHeads(database: RoutineDatabase, workspaceId: string) {
  for (const order of orders) {
    const { heads, ...list } = readResultHeads(database, workspaceId, order)
    const kept = heads.filter(({ occurrenceId }) => {
      try {
        return database.readTrackedRun(occurrenceId) !== null
      } catch (failure) {
        if (isUnreadable(failure)) return true
        throw failure
      }
    })
    save(database, { ...list, heads: kept })
  }
}

/** Finds the latest results anew in the runs, inside a write that has brought or changed them. */
export function renewResultHeads(database: RoutineDatabase, workspaceId: string) {
  for (const order of orders) save(database, findHeads(database, workspaceId, order))
}

/**
 * Lets runs that have ended after `now` stand for their due times no longer: the clock was ahead, and
 * those times are still to come.
 */
export function forgetResultsAhead(database: RoutineDatabase, workspaceId: string, now: string) {
  database.transaction(() => {
    database.bindWorkspace(workspaceId)
    save(database, findHeads(database, workspaceId, 'scheduled', Date.parse(now)))
  })
}

function save(database: RoutineDatabase, list: ResultHeads) {
  const { workspaceId, order } = list
  if (isSameJson(list, savedHeads(database, workspaceId, order))) return
  database.put(`result-heads:${order}:${workspaceId}`, list)
}

function savedHeads(database: RoutineDatabase, workspaceId: string, order: ResultOrder) {
  try {
    return database.config(`result-heads:${order}:${workspaceId}`)
  } catch (failure) {
    if (isUnreadable(failure)) return null
    throw failure
  }
}

function findHeads(
  database: RoutineDatabase,
  workspaceId: string,
  order: ResultOrder,
  latestEndMs = Number.MAX_SAFE_INTEGER,
): ResultHeads {
  const rank = order === 'result' ? "state = 'skipped', result_time" : 'scheduled'
  const ended = database.sql
    .prepare(
      `SELECT id, routine FROM runs
        WHERE workspace = ? AND excluded = 0 AND NOT ${isActive} AND result_time <= ?
        ORDER BY ${rank} DESC, id DESC`,
    )
    .all(workspaceId, latestEndMs) as { id: string; routine: string }[]
  const heads = new Map<RoutineId, ResultHeads['heads'][number]>()
  for (const { id, routine } of ended) {
    const isNeeded = routine.split(' ').some((routineId) => !heads.has(routineId as RoutineId))
    const run = isNeeded ? database.findTrackedRun(id) : null
    if (!run || isActiveOccurrence(run)) continue
    for (const routineId of run.routineIds) {
      if (heads.has(routineId)) continue
      heads.set(routineId, { routineId, occurrenceId: id, time: headTime(order, run) })
    }
  }
  return { workspaceId, order, heads: [...heads.values()] }
}

/** When a run counts as its routine's latest, in milliseconds since 1970. */
export function headTime(order: ResultOrder, run: RoutineOccurrence) {
  return Date.parse(order === 'result' ? occurrenceTime(run) : run.scheduledFor)
}

/** A finished run becomes the latest of its routines, unless a later one is; a requeued one leaves. */
function updateResultHeads(
  list: ResultHeads,
  run: RoutineOccurrence,
  endsNow = false,
): ResultHeads {
  const { occurrenceId, routineIds } = run
  const time = headTime(list.order, run)
  const isFinished = !isActiveOccurrence(run)
  const heads = list.heads.flatMap((head) => {
    if (!routineIds.includes(head.routineId)) return [head]
    const isOwn = head.occurrenceId === occurrenceId
    if (!isFinished) return isOwn ? [] : [head]
    const isLatest = isOwn || time >= head.time || (endsNow && isFromWrongClock(head.time, run))
    return isLatest ? [{ ...head, occurrenceId, time }] : [head]
  })
  const known = new Set(list.heads.map(({ routineId }) => routineId))
  const added = routineIds.filter((routineId) => isFinished && !known.has(routineId))
  return resultHeadsSchema.parse({
    ...list,
    heads: [...heads, ...added.map((routineId) => ({ routineId, occurrenceId, time }))],
  })
}

/** Whether a time lies well after a run that ends now: otherwise it would stay the latest for years. */
function isFromWrongClock(time: number, run: RoutineOccurrence) {
  return time - Date.parse(occurrenceTime(run)) > hourMs
}
