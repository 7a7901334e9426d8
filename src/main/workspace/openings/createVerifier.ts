/*
 * Builds the verifier from the shared memory checks and a lookup of the check that a registered
 * routine brings. Health is required only when a check asks for it, so it may open later.
 */
import type { RoutineStore } from '../../../shared/node/routineStore/RoutineStoreOperations.ts'
import { CompletionVerifier } from '../../../supervision/completion/CompletionVerifier.ts'
import { memoryChecks } from '../../../supervision/completion/memoryChecks.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { healthEvidence } from './healthEvidence.ts'

/** Finds out whether routines have done what they say. Their checks come from `opening.routineWork`. */
export function createVerifier(opening: WorkspaceOpening, store: RoutineStore) {
  const { memory } = opening.application
  const decisions = () => opening.require('health').decisions.store
  const checks = memoryChecks({
    memory,
    reviews: store,
    health: healthEvidence(opening),
    decisions: { get: async (decisionId) => decisions().get(decisionId) },
  })
  // An unregistered name, or a work without a check, gives undefined.
  return new CompletionVerifier(checks, (name) => opening.routineWork.work(name)?.check)
}
