/*
 * Runs a quiet scan, lets repairByItself work through the repairable findings, and counts the
 * receipts that come back through onRepair. The repairs share one try limit and one deadline. The
 * backlog and the report are read last, so that they reflect the repairs.
 */
import type { HealthMaintenanceResult } from '../../shared/records/memoryHealth.ts'
import type { HealthScans } from '../scans/HealthScans.ts'
import type { MemoryHealthWorkerClient } from '../worker/MemoryHealthWorkerClient.ts'
import type { HealthRepairs } from './HealthRepairs.ts'
import { repairByItself } from './repairByItself.ts'

interface Needs {
  worker: MemoryHealthWorkerClient
  scans: HealthScans
  repairs: HealthRepairs
  isAllowed: () => Promise<boolean>
}

const mostRepairs = 48
const longestCleanupMs = 5 * 60_000

/** What the user asks for with one press: a check, and all repairs that need no judgment. */
export async function cleanUpMemory(needs: Needs): Promise<HealthMaintenanceResult> {
  const { worker, scans } = needs
  // Set before the scan, so a scan of two minutes leaves three for the repairs.
  const deadlineAt = Date.now() + longestCleanupMs
  const checked = await scans.run({ trigger: 'routine', isQuiet: true })
  const repairReceiptIds: string[] = []
  let [highImpactRepaired, repairFailed, repairBlocked] = [0, 0, false]
  const { isLeft } = await repairByItself(needs, {
    limit: mostRepairs,
    deadlineAt,
    isChosen: true,
    onRepair({ impact }, { receiptId, status }) {
      if (status !== 'succeeded') repairFailed += 1
      else {
        repairReceiptIds.push(receiptId)
        if (impact === 'critical' || impact === 'high') highImpactRepaired += 1
      }
      // Each receipt overwrites this. repairByItself ends at the first failed receipt, so the last
      // one decides.
      repairBlocked = status === 'failed'
    },
  })
  // Of the answer, the review totals alone are used, so one finding is enough.
  const { review } = await worker.query({ states: ['open'], limit: 1 })
  // isLeft is true when the limit or the deadline ended the repairs, and false after a failed
  // receipt.
  return {
    report: (await worker.current()) ?? checked,
    repaired: repairReceiptIds.length,
    repairReceiptIds,
    highImpactRepaired,
    repairFailed,
    repairBlocked,
    yielded: isLeft,
    moreRepairs: isLeft,
    repairFailuresRemaining: null,
    adjudicated: 0,
    adjudicationFailed: 0,
    remainingCandidates: review?.awaitingAI ?? 0,
    failedAdjudicationFingerprints: [],
    adjudicationFailureCode: null,
    effectiveAdjudicationProfile: null,
    adjudicationFallbackReason: null,
  }
}
