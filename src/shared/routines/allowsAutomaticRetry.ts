/*
 * Judges a problem by the first rule that applies: an explicit refusal, then listed targets, then
 * codes that need a decision, then diagnostics, and last an explicit yes or a code that may pass.
 */
import { isRetryableSourceFailure } from '../errors/sourceFailure.ts'
import type { RoutineProblem } from '../records/routineProgress.ts'

/** Whether trying again may help without the user. */
export function allowsAutomaticRetry(problem: RoutineProblem) {
  const { code, automaticRetry, automaticRetryTargetIds, diagnostics } = problem
  if (automaticRetry === false) return false
  // The list outranks the code: an empty one refuses a retry even for a timeout.
  if (automaticRetryTargetIds) return automaticRetryTargetIds.length > 0
  if (needsDecision.has(code)) return false
  if (diagnostics?.length) return diagnostics.every(isRetryableSourceFailure)
  return automaticRetry === true || mayPass.has(code)
}

/** Problems that trying again doesn't solve. */
export const needsDecision = new Set<RoutineProblem['code']>([
  'permission-blocked',
  'unsafe-change',
  'repair-failed',
  'integrity',
])

const mayPass = new Set<RoutineProblem['code']>([
  'invalid-output',
  'invalid-evidence',
  'timeout',
  'capacity',
  'interrupted',
  'run-limit',
  'incomplete-coverage',
])
