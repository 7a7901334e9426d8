import type { HealthAdjudication } from '../../records/healthAdjudication.ts'
import type { HealthFinding } from '../../records/memoryHealth.ts'
import { matchesFinding } from './findingIdentity.ts'

/** Whether the AI may declare a finding harmless without the user, and has. */
export function clearsFinding(judgment: HealthAdjudication, finding: HealthFinding) {
  const isDoubtful = finding.evidenceClass === 'candidate' || finding.scope === 'generated'
  return (
    judgment.judgment === 'benign' &&
    !judgment.operations.length &&
    !judgment.reviewIncomplete &&
    !isGraveDefect(finding) &&
    (judgment.confidence === 'high' || (judgment.confidence === 'medium' && isDoubtful)) &&
    matchesFinding(judgment, finding)
  )
}

/** Such a finding is right, whatever anybody says, and stays until it is repaired. */
export function isGraveDefect({ evidenceClass, impact }: HealthFinding) {
  return evidenceClass === 'certain' && (impact === 'critical' || impact === 'high')
}
