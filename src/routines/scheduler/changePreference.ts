import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import type {
  RoutineId,
  RoutinePreference,
  RoutinePreferenceChange,
} from '../../shared/records/routines.ts'
import { accountTargetRange, isCalendarDate } from '../../shared/routines/calendarTargets.ts'
import { needsReadmission } from '../../shared/routines/occurrenceAdmission.ts'
import { limitsOf } from '../../shared/routines/showRun.ts'
import { sourceResourceOfRoutine } from '../../shared/routines/sourceResourceOfRoutine.ts'
import { newRun } from './newRun.ts'
import type { Scheduling } from './Scheduling.ts'

/**
 * Changes the settings of a routine, and ends those of its runs that they no longer allow. Another AI
 * takes over what is left to do.
 */
export async function changePreference(
  scheduling: Scheduling,
  routineId: RoutineId,
  change: Omit<RoutinePreferenceChange, 'defaults'>,
) {
  const { workspaceId, store, settings, turns, announce, queue, faults } = scheduling
  const active = await store.activeOccurrences(workspaceId)
  const told = await openIssues(scheduling, routineId)
  const { previous, current } = await settings.change(routineId, change)
  const ended = active.filter((run) => needsReadmission(run, previous ?? undefined, current))
  for (const { occurrenceId } of ended) {
    const turn = turns.get(occurrenceId)
    turn?.stop('user-cancelled')
    // The store has ended those that were waiting.
    const run = turn ? null : await store.occurrence(occurrenceId)
    if (run) announce(run)
  }
  await faults.apart(`settings:${routineId}`, async () => {
    const open = new Set((await openIssues(scheduling, routineId)).map(({ id }) => id))
    const gone = told.filter(({ id }) => !open.has(id))
    await takeOver(scheduling, current, ended, gone)
  })
  queue.requestPass()
  return current
}

async function openIssues({ workspaceId, store }: Scheduling, routineId: RoutineId) {
  const issues = await store.issues(workspaceId)
  return issues.filter((issue) => issue.routineId === routineId)
}

/** Queues what the ended runs, and the failures whose notices have gone, have left to do. */
async function takeOver(
  scheduling: Scheduling,
  preference: RoutinePreference,
  ended: RoutineOccurrence[],
  gone: RoutineIssue[],
) {
  const { clock, store, execution } = scheduling
  const { routineId, enabled } = preference
  if (!enabled || !execution.handles(routineId)) return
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
  const isOfAccounts = sourceResourceOfRoutine(routineId) && !targetIds.every(isCalendarDate)
  return isOfAccounts ? [] : targetIds
}

const mostTargets = 100

/** Empty for all that the routine covers, which a memory routine always does. */
function allOf(routineId: RoutineId, scopes: string[][]) {
  const targetIds = new Set(scopes.flat())
  const isWhole = scopes.some((targets) => !targets.length) || targetIds.size > mostTargets
  return isWhole || routineId.startsWith('memory-') ? [] : [...targetIds]
}
