import type { HealthAdjudication } from '../../shared/records/healthAdjudication.ts'
import type { HealthReport, RepairReceipt } from '../../shared/records/memoryHealth.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { ReceiptCheck, ReceiptClaim } from './CompletionVerifier.ts'
import { verifyChanges } from './verifyChanges.ts'

export interface HealthEvidence {
  current(): Promise<HealthReport | null>
  repair(receiptId: string): Promise<RepairReceipt>
  adjudication(fingerprint: string): Promise<HealthAdjudication | null>
  /** Whether the AI still has to judge the finding. */
  awaitsJudgment(fingerprint: string): Promise<boolean>
}

interface Sources {
  memory: Pick<MemoryRepository, 'verifyMutation'>
  health: HealthEvidence
}

/** Whether the memory was checked, and all that was repaired and judged in this turn and before is so. */
export async function verifyCheckpoint(
  { memory, health }: Sources,
  { receipt, earlier }: ReceiptClaim,
): Promise<ReceiptCheck> {
  const report = await health.current()
  if (!report || !isReportOf(report, receipt)) {
    return { status: 'needs-recovery', evidence: 'checkpoint-report', targets: [] }
  }
  const turns = [receipt]
  for await (const proved of earlier()) turns.push(proved)

  const repairs: RepairReceipt[] = []
  for (const receiptId of new Set(turns.flatMap(({ repairReceiptIds }) => repairReceiptIds))) {
    const repair = await health.repair(receiptId)
    if (repair.status !== 'succeeded' || !repair.postconditionPassed) {
      const evidence = [receiptId, 'unverified-repair']
      return { status: 'uncertain-effects', evidence, targets: [] }
    }
    repairs.push(repair)
  }
  // The turns come with the latest first.
  repairs.sort((one, other) => Date.parse(one.occurredAt) - Date.parse(other.occurredAt))
  const status = await verifyChanges(
    memory,
    repairs.flatMap(({ mutations }) => mutations),
  )
  if (status !== 'verified') return { status, evidence: 'repair-postcondition', targets: [] }

  const judged = new Set<string>()
  const claimed = new Set(turns.flatMap(({ completedTargetIds }) => completedTargetIds))
  for (const fingerprint of claimed) {
    // One whose document the user has put right needs no judgment any more.
    const isSettled =
      isJudged(await health.adjudication(fingerprint)) ||
      !(await health.awaitsJudgment(fingerprint))
    if (isSettled) judged.add(fingerprint)
  }
  return {
    status: judged.size === claimed.size ? 'verified' : 'needs-recovery',
    evidence: [report.runId, repairs.map(({ receiptId }) => receiptId), [...judged]],
    targets: receipt.completedTargetIds.filter((id) => judged.has(id)),
  }
}

/** A later report tells of the same memory, and more. */
function isReportOf(
  { status, runId, completedAt }: HealthReport,
  { outputReferences, startedAt }: StepReceipt,
) {
  const isLater = completedAt !== null && Date.parse(completedAt) >= Date.parse(startedAt)
  return status === 'completed' && (runId === outputReferences?.[0] || isLater)
}

/** Once its document changes, a finding is judged again by itself. */
function isJudged(judgment: HealthAdjudication | null) {
  return !!judgment?.reviewKey && !!judgment.findingBasis && !judgment.reviewIncomplete
}
