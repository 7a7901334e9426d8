import { matchesFinding } from '../../shared/node/health/findingIdentity.ts'
import type { HealthAdjudication } from '../../shared/records/healthAdjudication.ts'
import type { HealthFinding, RepairReceipt } from '../../shared/records/memoryHealth.ts'

/** Whether the AI may declare a finding harmless without the user, and has. */
export function clears(judgment: HealthAdjudication, finding: HealthFinding) {
  const { evidenceClass, impact, scope } = finding
  const isGrave = evidenceClass === 'certain' && (impact === 'critical' || impact === 'high')
  const isDoubtful = evidenceClass === 'candidate' || scope === 'generated'
  return (
    judgment.judgment === 'benign' &&
    !judgment.operations.length &&
    !judgment.reviewIncomplete &&
    !isGrave &&
    (judgment.confidence === 'high' || (judgment.confidence === 'medium' && isDoubtful)) &&
    matchesFinding(judgment, finding)
  )
}

/** Whether the repair that the AI wanted was made, and helped. */
export function isCarriedOut(judgment: HealthAdjudication, receipt: RepairReceipt | undefined) {
  return (
    judgment.judgment === 'repair' &&
    judgment.confidence === 'high' &&
    receipt?.findingFingerprint === judgment.findingFingerprint &&
    receipt.status === 'succeeded' &&
    receipt.postconditionPassed
  )
}

export function describeJudgment({ confidence, rationale }: HealthAdjudication) {
  return `Adjudication (${confidence}): ${rationale}`.slice(0, 2000)
}
