/*
 * Narrows a due retry to the works that can be tried together now. Each work is read afresh, its
 * failure is found and assessed again, and its access or dependency is checked where needed before
 * a strategy is chosen. The first work that passes sets the strategy for the whole batch, and the
 * returned run carries only the chosen works and their targets.
 */
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RecoveryStrategy, RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { retargetOccurrence } from '../../shared/routines/retargetOccurrence.ts'
import { limitsOf } from '../../shared/routines/showRun.ts'
import { decideRecovery, strategyOf } from '../recovery/decideRecovery.ts'
import { episodeOf } from '../recovery/RecoveryBooks.ts'
import { remember } from '../recovery/remember.ts'
import { assessFailure } from './assessFailure.ts'
import { checkWork, recheckAccess } from './checkWork.ts'
import { findFailure, type RecoveryTarget } from './findFailure.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

interface Try {
  work: WorkRecord
  strategy: RecoveryStrategy
}

/** A due retry, limited to the works that may be tried now in the same way; null when none may. */
export async function authorizeRetry(
  context: RecoveryContext,
  run: RoutineOccurrence,
  issue: RoutineIssue,
): Promise<RoutineOccurrence | null> {
  const { retry } = run
  if (!retry?.supervision) return null
  const { workIds, strategy: planned, scopeBound } = retry.supervision
  const tries: Try[] = []
  const readRun = remember((id) => context.store.occurrence(id))
  for (const workId of workIds) {
    const next = await nextTry({ ...context, readRun }, run, issue, workId)
    // Once a first work is accepted, its strategy holds for the rest. A work that calls for
    // another one is left out of this run, as all works of a retry share a single strategy.
    const strategy = tries[0]?.strategy ?? next?.strategy
    if (next?.strategy === strategy && next) tries.push(next)
    // A batch that was split once is not split again before it has been tried.
    const isSplit = scopeBound && planned === 'split-batch'
    // The limit follows from the number of planned works, not of accepted ones. Five works with
    // 'split-batch' allow Math.ceil(5 / 2) = 3; the result is marked scopeBound, so when those
    // three are authorized again, all three may go together.
    const most = strategy && mostAtOnce(strategy, workIds.length, isSplit)
    if (most !== undefined && tries.length >= most) break
  }
  const [first] = tries
  if (!first) return null
  // A work for a whole step has a null target and adds nothing here. If no target is left, the run
  // keeps its own limits.
  const targetIds = tries.flatMap(({ work: { checkpoint } }) =>
    typeof checkpoint.recoveryTarget === 'string' ? [checkpoint.recoveryTarget] : [],
  )
  const { strategy } = first
  const chosen = tries.map(({ work }) => work.id)
  return {
    ...retargetOccurrence(
      run,
      targetIds.length ? targetIds : limitsOf(run),
      strategy === 'refresh-evidence',
    ),
    retry: { ...retry, targetIds, supervision: { workIds: chosen, strategy, scopeBound: true } },
  }
}

function mostAtOnce(strategy: RecoveryStrategy, count: number, isSplit = false) {
  if (strategy === 'isolate-target') return 1
  if (strategy === 'split-batch' && !isSplit) return Math.ceil(count / 2)
  return count
}

async function nextTry(
  context: RecoveryContext & { readRun(id: string): Promise<RoutineOccurrence | null> },
  run: RoutineOccurrence,
  issue: RoutineIssue,
  workId: string,
): Promise<Try | undefined> {
  const { store, readRun } = context
  const work = await store.readSupervision('work', workId)
  const episode = work && (await episodeOf(context, work))
  if (!work || !episode || !canGoOn(work) || work.routineId !== issue.routineId) return undefined
  const target = work.checkpoint.recoveryTarget as RecoveryTarget
  // A target must still be in the issue and in the retry, or its work is passed over. The retry is
  // present here because authorizeRetry returns early without one.
  const isNeeded =
    target === null || (issue.targetIds.includes(target) && run.retry!.targetIds.includes(target))
  const source = isNeeded && (await readRun(run.retry!.sourceOccurrenceId))
  if (!source) return undefined

  const failure = await findFailure(issue, target, source, readRun)
  const assessment = failure && (await assessFailure(context, failure))
  if (!assessment || assessment === 'deferred') return undefined
  if (assessment.cause === 'uncertain-effects') return undefined
  const isImmediate = isAskedFor(run)
  if (assessment.cause === 'authorization') {
    if (!(await recheckAccess(context, work, episode.id))) return undefined
  } else if ((await decideRecovery(context, episode.id, isImmediate)).action === 'probe') {
    await checkWork(context, work, episode, isImmediate)
  }
  // Decided anew, since the check above may have changed what is allowed. If this decision yields
  // no strategy, the work is left out.
  const strategy = strategyOf(await decideRecovery(context, episode.id, isImmediate))
  return strategy && { work, strategy }
}

/** Whether the user wants a failure to be tried again now. */
export function isAskedFor({ trigger, origin }: RoutineOccurrence) {
  // Both conditions count: a manual run of another origin isn't a request to retry.
  // RecoveryCoordinator.start asks the same question when it claims the works.
  return trigger === 'manual' && origin === 'retry'
}
