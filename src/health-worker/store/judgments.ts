import type { HealthAdjudication } from '../../shared/records/healthAdjudication.ts'
import type { RepairReceipt } from '../../shared/records/memoryHealth.ts'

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
