import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { occurrenceTime } from '../../shared/routines/buildRoutineIssues.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { type ResultHeads, resultHeadsSchema } from '../database/configValues.ts'
import { isUnreadable } from '../database/integrityError.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

export type ResultOrder = ResultHeads['order']
const orders: ResultOrder[] = ['result', 'scheduled']

export function readResultHeads(
  database: RoutineDatabase,
  workspaceId: string,
  order: ResultOrder,
) {
  try {
    const heads = database.config(`result-heads:${order}:${workspaceId}`)
    if (heads) return heads
  } catch (failure) {
    if (!isUnreadable(failure)) throw failure
  }
  throw new ProductError(
    'uncertain-outcome',
    'Saved routine result pointers need integrity recovery.',
  )
}

/** Keeps both lists of latest results right after a run was saved, which may have ended with that. */
export function recordResult(database: RoutineDatabase, run: RoutineOccurrence, endsNow = false) {
  for (const order of orders) {
    const heads = readResultHeads(database, run.workspaceId, order)
    const next = updateResultHeads(heads, run, endsNow)
    if (!isSameJson(next, heads)) {
      database.put(`result-heads:${order}:${run.workspaceId}`, next)
    }
  }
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
    if (kept.length < heads.length) {
      database.put(`result-heads:${order}:${workspaceId}`, { ...list, heads: kept })
    }
  }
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
  return time - Date.parse(occurrenceTime(run)) > 3_600_000
}
