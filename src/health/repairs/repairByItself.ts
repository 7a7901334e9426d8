import { type TimeLimit, timeLeft } from '../../runtime/stages/stageBudgets.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { HealthFinding, RepairReceipt } from '../../shared/records/memoryHealth.ts'
import type { MemoryHealthWorkerClient } from '../worker/MemoryHealthWorkerClient.ts'
import type { HealthRepairs } from './HealthRepairs.ts'

interface Needs {
  worker: Pick<MemoryHealthWorkerClient, 'repairableFindings'>
  repairs: Pick<HealthRepairs, 'repair' | 'hasFailed'>
  /** Whether the user allows repairs now. Asked before each. */
  isAllowed: () => Promise<boolean>
}

interface Options extends Partial<TimeLimit> {
  /** How many repairs to try at most. */
  limit: number
  /** The user asked for it, so that repairs may take their time. */
  isChosen?: boolean
  signal?: AbortSignal
  /** Whether other work wants to go on. */
  yieldRequested?: () => Promise<boolean>
  onRepair?(finding: HealthFinding, receipt: RepairReceipt): void
}

/**
 * Repairs one finding after the other that a rule can repair. Scans and what the user asks for come
 * between. Tells whether more is left that it might have repaired.
 */
export async function repairByItself({ worker, repairs, isAllowed }: Needs, options: Options) {
  const { limit, signal, yieldRequested, isChosen } = options
  const seen: string[] = []
  let tries = 0
  const next = async () => {
    const [finding] = await worker.repairableFindings(1, seen)
    if (finding) seen.push(finding.fingerprint)
    return finding
  }
  for (let finding = await next(); finding; finding = await next()) {
    signal?.throwIfAborted()
    // Generated files have no receipts that keep a second try away.
    if (repairs.hasFailed(finding)) continue
    if (!(await isAllowed())) return { isLeft: false }
    const isOver = tries >= limit || timeLeft(options) <= 0
    if (isOver || (tries && (await yieldRequested?.()))) return { isLeft: true }
    tries += 1
    const assertCurrent = () => signal?.throwIfAborted()
    const receipt = await repairs
      .repair(finding.fingerprint, { isChosen, assertCurrent })
      .catch(passOver)
    if (!receipt) continue
    options.onRepair?.(finding, receipt)
    if (receipt.status === 'failed') return { isLeft: false }
  }
  return { isLeft: false }
}

/** The user may have settled the finding, or edited its documents, a moment before its turn came. */
function passOver(failure: unknown) {
  const codes = ['conflict', 'unsupported', 'policy-blocked', 'not-found']
  if (!(failure instanceof ProductError) || !codes.includes(failure.code)) throw failure
}
