import { hashCanonicalJson } from '../../shared/node/hashCanonicalJson.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  decisionRevisionBasis,
  type MaintenanceDecision,
} from '../../shared/records/maintenanceDecisions.ts'

type ReviewRoutineId = 'memory-reconcile-weekly' | 'memory-review-monthly'

/** What the user saw of a decision when answering it. */
export function maintenanceDecisionRevision(decision: MaintenanceDecision) {
  return sha256Hex(JSON.stringify(decisionRevisionBasis(decision)))
}

/** Of those that never change: each answer compares all that were ever made. */
const knownKeys = new WeakMap<MaintenanceDecision, string>()

/** The same for recommendations that say the same on the same evidence, from whichever review. */
export function maintenanceDecisionKey(decision: MaintenanceDecision) {
  const known = knownKeys.get(decision)
  if (known) return known
  const key = hashMeaning(decision)
  if (Object.isFrozen(decision)) knownKeys.set(decision, key)
  return key
}

function hashMeaning(decision: MaintenanceDecision) {
  const { workspaceId, ruleId, ruleVersion, findingFingerprint, proposedOperations } = decision
  const evidence = [...new Set(decision.evidenceRevisions)].sort()
  const review = reviewRule(ruleId)
  if (!review || !proposedOperations.length)
    return hashCanonicalJson([workspaceId, ruleId, ruleVersion, findingFingerprint, evidence])
  const subjects = decision.evidenceSubjects.map(
    ({ documentId, revision }) => `${documentId} ${revision}`,
  )
  return hashCanonicalJson([
    workspaceId,
    review.suffix,
    ruleVersion,
    proposedOperations,
    [...new Set(subjects)].sort(),
    evidence,
  ])
}

/** The recommendations that the user needn't be asked about again. */
export function settledDecisionKeys(decisions: readonly MaintenanceDecision[]) {
  return new Set(
    decisions
      .filter(({ disposition }) => disposition !== 'pending' && disposition !== 'superseded')
      .map(maintenanceDecisionKey),
  )
}

/** The memory review that a rule belongs to, if any. */
export function reviewRule(ruleId: string) {
  const match = /^routine\.(memory-reconcile-weekly|memory-review-monthly)\.(.+)$/.exec(ruleId)
  return match ? { routineId: match[1] as ReviewRoutineId, suffix: match[2]! } : undefined
}

/** The documents that a new look at a decision is about. */
export function decisionTargets({ proposedOperations, evidenceSubjects }: MaintenanceDecision) {
  const targets = proposedOperations.length ? proposedOperations : evidenceSubjects
  return [...new Set(targets.map(({ documentId }) => documentId))]
}

/** The review that looks at a recommendation again. */
export function reviewRoutineId(ruleId: string): ReviewRoutineId {
  return reviewRule(ruleId)?.routineId ?? 'memory-review-monthly'
}
