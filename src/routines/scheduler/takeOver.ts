/*
 * Turns the unfinished scope of ended runs and of vanished notices into new runs for one routine.
 * Maintenance refreshes are queued one by one with their own targets, while the rest is merged
 * into a single run. Targets pass through withoutAccounts and then allOf, where an empty list
 * means everything, so a lost limit widens the work rather than dropping it.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import type { RoutineId, RoutinePreference } from '../../shared/records/routines.ts'
import { accountTargetRange, isCalendarDate } from '../../shared/routines/calendarTargets.ts'
import { limitsOf } from '../../shared/routines/showRun.ts'
import { sourceResourceOfRoutine } from '../../shared/routines/sourceResourceOfRoutine.ts'
import { newRun } from './newRun.ts'
import type { Scheduling } from './Scheduling.ts'

/** Queues what the ended runs, and the failures whose notices have gone, have left to do. */
export async function takeOver(
  scheduling: Scheduling,
  preference: RoutinePreference,
  ended: RoutineOccurrence[],
  gone: RoutineIssue[] = [],
) {
  const { clock, store, execution } = scheduling
  const { routineId, enabled } = preference
  if (!enabled || !execution.handles(routineId)) return
  // The random suffix keeps several runs queued by one call apart. The given fields come last and
  // so replace the defaults, as the manual trigger does for work that the user asked for.
  const queue = async (fields: Partial<RoutineOccurrence>) => {
    const run = await newRun(scheduling, preference, {
      scheduledFor: clock.now().toISOString(),
      trigger: 'catch-up',
      suffix: `change-${crypto.randomUUID()}`,
      ...fields,
    })
    await store.recordOccurrence(run)
  }
  for (const { targetIds, maintenanceRefresh } of ended) {
    if (maintenanceRefresh) await queue({ targetIds, maintenanceRefresh })
  }
  // A notice whose run is no longer stored is dropped. One without targets takes the limits of its
  // run.
  const failed = gone.map(async ({ targetIds, occurrenceId }) => {
    const run = await store.occurrence(occurrenceId)
    return run ? [{ run, targetIds: targetIds.length ? targetIds : limitsOf(run) }] : []
  })
  const left = [
    ...ended.map((run) => ({ run, targetIds: limitsOf(run) })),
    ...(await Promise.all(failed)).flat(),
    // The setup asks again for its own.
  ].filter(({ run }) => !run.setup && !run.maintenanceRefresh)
  if (!left.length) return
  // One manual run among those left is enough to make the merged run count as asked for.
  const isAsked = left.some(({ run }) => run.trigger === 'manual')
  const scopes = left.map(({ targetIds }) => withoutAccounts(routineId, targetIds))
  await queue({
    targetIds: allOf(routineId, scopes),
    ...(isAsked && { trigger: 'manual', origin: 'manual' }),
  })
}

/** Another AI knows the user's accounts by other names, and would look for these in vain. */
function withoutAccounts(routineId: RoutineId, targetIds: string[]) {
  if (routineId === 'daily-briefing')
    return targetIds.map((id) => accountTargetRange(id)?.[0] ?? id)
  // Targets of a mail or calendar routine survive only if all of them are calendar dates; a single
  // other one empties the list.
  const isOfAccounts = sourceResourceOfRoutine(routineId) && !targetIds.every(isCalendarDate)
  return isOfAccounts ? [] : targetIds
}

const mostTargets = 100

/** Empty for all that the routine covers, which a memory routine always does. */
function allOf(routineId: RoutineId, scopes: string[][]) {
  const targetIds = new Set(scopes.flat())
  // The scopes ['a'] and [] give an empty list, since one of them already covers everything. So do
  // 60 and 50 different targets, 110 together, while exactly 100 are still listed.
  const isWhole = scopes.some((targets) => !targets.length) || targetIds.size > mostTargets
  return isWhole || routineId.startsWith('memory-') ? [] : [...targetIds]
}
