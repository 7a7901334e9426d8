/*
 * Turns an assessed failure into the key under which works that meet the same trouble share an
 * incident. The cases are tried in order: unproved changes stay with the work itself, runtime
 * failures go to the route, and the rest go to a source resource with a scope.
 */
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { sourceResourceOfRoutine } from '../../shared/routines/sourceResourceOfRoutine.ts'
import {
  routeOfWork,
  runtimeDependencyKey,
  sourceDependencyKey,
} from '../recovery/dependencyKeys.ts'
import { failureScope } from '../recovery/failureScope.ts'
import { ownDependency } from '../recovery/newEpisode.ts'
import {
  dependencyResource,
  isOutputOnlyFailure,
  isRuntimeOnlyFailure,
} from '../recovery/workDependencies.ts'
import type { Assessment } from './assessFailure.ts'
import type { Failure } from './findFailure.ts'

/** Under which name a failure counts: that of the AI account or source that all its users wait for. */
export function dependencyOf(work: WorkRecord, failure: Failure, assessment: Assessment) {
  const { cause, problem } = assessment
  // Changes that can't be proved are nobody else's trouble.
  if (cause === 'uncertain-effects') return ownDependency(work)
  const isAuthorization = cause === 'authorization'
  const route = routeOfWork(work)
  if (isRuntimeOnlyFailure(work)) return runtimeDependencyKey(route, isAuthorization)

  const { target, receipt } = failure
  const sought = sourceResourceOfRoutine(work.routineId)
  // findDependencyWait builds the same 'discovery' key for runs that are about to search. If the
  // two differed, those runs would not find this incident.
  const isOfDiscovery =
    target === null && receipt.counts.sourcePreparation === 1 && !isOutputOnlyFailure(problem)
  if (sought && isOfDiscovery)
    return sourceDependencyKey(route, sought, 'discovery', isAuthorization)
  const resource = dependencyResource(work) ?? work.routineId
  // Without a scope from the problem, the work's own one counts: a sourceScope of 'a' gives
  // 'target:a'.
  const scope = failureScope(work, problem) ?? `target:${work.sourceScope}`
  return sourceDependencyKey(route, resource, scope, isAuthorization)
}
