import type { HealthFinding, RepairReceipt } from '../../shared/records/memoryHealth.ts'
import type { MemoryHealthWorkerClient } from '../worker/MemoryHealthWorkerClient.ts'
import type { HealthRepairs } from './HealthRepairs.ts'

interface Needs {
  worker: Pick<MemoryHealthWorkerClient, 'repairableFindings'>
  repairs: Pick<HealthRepairs, 'repair'>
  /** Whether the user allows repairs now. Asked before each. */
  isAllowed: () => Promise<boolean>
}

interface Options {
  /** How many repairs to try at most. */
  limit: number
  /** The user asked for it, so that repairs may take their time. */
  isChosen?: boolean
  signal?: AbortSignal
  /** Milliseconds since 1970. No repair begins afterwards. */
  deadlineAt?: number
  /** Whether other work wants to go on. */
  yieldRequested?: () => Promise<boolean>
  onRepair?(finding: HealthFinding, receipt: RepairReceipt): void
}

/**
 * Repairs one finding after the other that a rule can repair. Scans and what the user asks for come
 * between. Tells whether more is left that it might have repaired.
 */
export async function repairByItself({ worker, repairs, isAllowed }: Needs, options: Options) {
  const { limit, signal, deadlineAt = Number.POSITIVE_INFINITY, yieldRequested, isChosen } = options
  const tried: string[] = []
  const next = async () => (await worker.repairableFindings(1, tried))[0]
  for (let finding = await next(); finding; finding = await next()) {
    signal?.throwIfAborted()
    if (!(await isAllowed())) return { isLeft: false }
    const isOver = tried.length >= limit || Date.now() >= deadlineAt
    if (isOver || (tried.length && (await yieldRequested?.()))) return { isLeft: true }
    tried.push(finding.fingerprint)
    const assertCurrent = () => signal?.throwIfAborted()
    const receipt = await repairs.repair(finding.fingerprint, { isChosen, assertCurrent })
    options.onRepair?.(finding, receipt)
    if (receipt.status === 'failed') return { isLeft: false }
  }
  return { isLeft: false }
}
