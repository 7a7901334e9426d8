import { isRecoverable } from '../../shared/node/supervision/recoveryScope.ts'
import { usesRunProfile } from '../../shared/node/supervision/workIdentity.ts'
import { canGoOn } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import { changesMemory } from '../../shared/records/routines.ts'
import { allowsAutomaticRetry } from '../../shared/routines/allowsAutomaticRetry.ts'
import { receiptHasEffects, receiptsWithProblems } from '../../shared/routines/stepReceipts.ts'
import {
  isRuntimeFailure,
  withRuntimeRetryAllowed,
} from '../../shared/routines/withRuntimeRetryAllowed.ts'
import type { EffectReconciliation } from '../EffectReconciler.ts'
import type { FailureReport } from '../recovery/recordFailure.ts'
import { rootWorks } from '../turn/runWorks.ts'
import type { Failure } from './findFailure.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

export interface Assessment {
  cause: FailureReport['cause']
  /** As it stands now that the changes of the run are settled. */
  problem: RoutineProblem
  effects: EffectReconciliation | undefined
}

/**
 * What can be done about a failure: nothing by itself (`null`), nothing yet (`deferred`), or what its
 * cause allows. Where a run may have changed the memory, its changes are settled first.
 */
export async function assessFailure(
  context: RecoveryContext,
  failure: Failure,
): Promise<Assessment | 'deferred' | null> {
  const { issue, run, receipt, target } = failure
  const problem = withRuntimeRetryAllowed(failure.problem)
  const effects = changesMemory(issue.routineId)
    ? await context.effects?.reconcile(run, issue.routineId)
    : undefined
  if (changesMemory(issue.routineId) && (!effects || effects.status === 'deferred')) {
    return 'deferred'
  }

  const mayHaveActed = problem.code === 'integrity' || receiptHasEffects(receipt)
  const isOfDisk = problem.code === 'storage-busy' || problem.code === 'storage-full'
  const isSafe =
    effects?.status === 'safe' ||
    ((mayHaveActed || isOfDisk) && (await hasOnlyRead(context, failure)))
  if (!isSafe && (mayHaveActed || effects)) return { cause: 'uncertain-effects', problem, effects }
  if (isAccessProblem(problem)) return { cause: 'authorization', problem, effects }
  if (isSafe && (mayHaveActed || repeatableCodes.has(problem.code))) {
    return { cause: 'transient', problem: repeatable(problem, target), effects }
  }
  return mayRetry(failure, problem) ? { cause: 'transient', problem, effects } : null
}

/** Failures that say nothing against trying again, once it is known that nothing was left half done. */
const repeatableCodes = new Set<RoutineProblem['code']>([
  'interrupted',
  'storage-busy',
  // There may be room again long before the next night.
  'storage-full',
  'unknown',
])

function repeatable(problem: RoutineProblem, target: string | null): RoutineProblem {
  const { automaticRetryTargetIds: _, ...rest } = problem
  return {
    ...rest,
    code: problem.code === 'storage-busy' ? problem.code : 'incomplete-coverage',
    automaticRetry: true,
    ...(target !== null && { automaticRetryTargetIds: [target] }),
  }
}

/** Only the user can give access back. */
function isAccessProblem({ code, automaticRetry }: RoutineProblem) {
  return (
    code === 'permission-blocked' ||
    (automaticRetry === false && (code === 'ai-unavailable' || code === 'source-unavailable'))
  )
}

function mayRetry({ issue, target }: Failure, problem: RoutineProblem) {
  if (!allowsAutomaticRetry(problem)) return false
  if (target === null) return true
  const isRefused = issue.targetRecovery?.[target]?.automaticRetry === false
  const isListed = problem.automaticRetryTargetIds?.includes(target) ?? true
  return (!isRefused || isRuntimeFailure(problem)) && isListed
}

/** Whether a run can't have changed anything, although it ended as if it might have. */
async function hasOnlyRead({ store }: RecoveryContext, { issue, run }: Failure) {
  const { workspaceId, occurrenceId, generation = 0 } = run
  const profile = run.requestedProfile ?? run.effectiveProfile
  if (!profile || !isRecoverable(run) || receiptsWithProblems(run).some(receiptHasEffects)) {
    return false
  }
  const works = (await store.workForOccurrence(workspaceId, occurrenceId)).filter(
    ({ routineId }) => routineId === issue.routineId,
  )
  const [root, another] = rootWorks(works)
  return (
    root !== undefined &&
    another === undefined &&
    root.generation === generation &&
    canGoOn(root) &&
    usesRunProfile(root, profile) &&
    works.every(({ effect, effectSummary }) => effect === 'read-only' && !effectSummary.count)
  )
}
