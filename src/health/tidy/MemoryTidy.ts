import type {
  MaintenanceRequest,
  MemoryMaintenance,
} from '../../routines/memory/MemoryMaintenance.ts'
import { healthRuleSetVersion } from '../../shared/health/healthProtocol.ts'
import { sourceSnapshotHash } from '../../shared/node/health/sourceSnapshotHash.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { HealthMaintenanceResult, HealthReport } from '../../shared/records/memoryHealth.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { HealthScans } from '../scans/HealthScans.ts'
import { type PassNeeds, type PassRequest, TidyPass } from './TidyPass.ts'

interface Needs extends PassNeeds {
  memory: Pick<MemoryRepository, 'snapshot'>
  scans: HealthScans
}

const longestCleanupMs = 5 * 60_000

/** Keeps the memory tidy as far as the user allows: by itself, or all at once when the user asks. */
export class MemoryTidy implements MemoryMaintenance {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  maintain(request: MaintenanceRequest) {
    return this.#tidy(request)
  }

  /** What the user asks for with one press: a check, and all repairs that need no judgment. */
  cleanUp() {
    const deadlineAt = Date.now() + longestCleanupMs
    return this.#tidy({ isChosen: true, candidateLimit: 0, deadlineAt })
  }

  /**
   * Names the work that waits for the tidy: the same text as long as it is the same work, and null when
   * there is none. A changed memory is checked first, and then this is asked again.
   */
  async pendingWork() {
    const { worker, policy } = this.#needs
    const { globalPaused, memoryMaintenance } = await policy()
    const { paused, mode, runOnOpen, runOnChange } = memoryMaintenance
    const report = await worker.current()
    const isAllowed = !globalPaused && !paused && mode !== 'observe'
    if (!isAllowed || !report || !this.#describesMemory(report)) return null
    const { trigger } = report
    if ((trigger === 'open' && !runOnOpen) || (trigger === 'change' && !runOnChange)) return null
    const work = await worker.openWorkRevision({ withJudgments: mode === 'autonomous' })
    return work && sha256Hex(JSON.stringify([mode, work]))
  }

  /** How many failed repairs are still not made good; null when the last check says nothing of it. */
  async repairRecovery() {
    const { worker, scans } = this.#needs
    return scans.inTurn(async () => {
      const report = await worker.current()
      if (!report?.completedAt || !this.#isComplete(report)) return null
      const { failedRepairs: remaining } = await worker.openWork()
      return this.#isComplete(report) ? { verifiedAt: report.completedAt, remaining } : null
    })
  }

  async #tidy(request: PassRequest): Promise<HealthMaintenanceResult> {
    const { worker, scans } = this.#needs
    const known = await worker.current()
    const isRecent = known && this.#isRecent(known, request.reuseWithinHours)
    const checked = isRecent ? known : await scans.run({ trigger: 'routine', isQuiet: true })
    const result = await new TidyPass(this.#needs, request).run()
    return { report: (await worker.current()) ?? checked, ...result }
  }

  #isRecent(report: HealthReport, hours = 0) {
    // A clock that was ahead must not keep the memory from being checked until that day.
    const age = Math.abs(Date.now() - Date.parse(report.completedAt ?? ''))
    return age <= hours * 3_600_000 && this.#isComplete(report)
  }

  #isComplete(report: HealthReport) {
    return report.scanMode === 'full' && this.#describesMemory(report)
  }

  #describesMemory({ ruleSetVersion, sourceSnapshotHash: hash }: HealthReport) {
    return ruleSetVersion === healthRuleSetVersion && hash === this.#hash()
  }

  #hash() {
    return sourceSnapshotHash(this.#needs.memory.snapshot())
  }
}
