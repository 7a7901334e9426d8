import { randomUUID } from 'node:crypto'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { healthRuleSetVersion } from '../../shared/health/healthProtocol.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { sourceSnapshotHash } from '../../shared/node/health/sourceSnapshotHash.ts'
import type { WorkspacePolicy } from '../../shared/records/actionPolicy.ts'
import type { HealthReport, HealthScanProgress } from '../../shared/records/memoryHealth.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { HealthPorts } from '../HealthPorts.ts'
import { noteActivity } from '../noteActivity.ts'
import type { MemoryHealthWorkerClient } from '../worker/MemoryHealthWorkerClient.ts'
import { gatherWorkspaceFacts } from './gatherWorkspaceFacts.ts'

interface Needs {
  workspace: string
  memory: MemoryRepository
  worker: MemoryHealthWorkerClient
  policy: () => Promise<WorkspacePolicy>
  clock: SystemClock
  ports: HealthPorts
  /** Hears how far a scan has come. */
  announce: (progress: HealthScanProgress) => void
}

interface ScanRequest {
  trigger: HealthReport['trigger']
  /** What changed since the last scan, when that is known. */
  changedPaths?: string[]
  /** Nobody is told that there may be new work: the caller does it himself. */
  isQuiet?: boolean
}

/** The memory has to rest so long before it is checked after a change. */
const changePauseMs = 5000
const mostChangedPaths = 500

/** Checks the memory of the open workspace, one scan at a time. */
export class HealthScans {
  #needs: Needs
  #turns = new KeyedSerialQueue()
  /** The scan that was asked for and has not ended yet. */
  #asked: Promise<HealthReport> | undefined
  #active: { runId: string; stop: AbortController } | undefined
  #hasScanned = false
  /** For what the memory will be checked as soon as it rests. */
  #due: 'open' | 'change' | undefined
  #stopWaiting = () => {}
  #stopListening: () => void
  #isClosed = false

  constructor(needs: Needs) {
    this.#needs = needs
    this.#stopListening = needs.memory.onChange(() => this.invalidateSoon('change'))
  }

  /** Checks the memory. Whoever asks while a scan is due or under way gets the report of that one. */
  run(request: ScanRequest) {
    this.#asked ??= this.#run(request).finally(() => {
      this.#asked = undefined
    })
    return this.#asked
  }

  /** Checks what has just changed, which a scan under way may have missed. */
  checkAgain(request: ScanRequest) {
    return this.inTurn(() => this.check(request))
  }

  /** Lets no scan or repair run beside the work. */
  inTurn<T>(work: () => Promise<T>) {
    return this.#turns.run('health', async () => {
      this.assertOpen()
      return work()
    })
  }

  /** Fails when the workspace has closed. */
  assertOpen() {
    if (this.#isClosed) throw new ProductError('cancelled', 'This workspace has closed.')
  }

  /** Checks the memory for who has the turn already, such as a repair that proves itself. */
  async check(request: ScanRequest) {
    this.assertOpen()
    const runId = randomUUID()
    const stop = new AbortController()
    this.#active = { runId, stop }
    try {
      return await this.#scan(runId, request, stop.signal)
    } catch (failure) {
      if (!stop.signal.aborted) await this.#noteFailure(runId, failure)
      throw failure
    } finally {
      this.#active = undefined
    }
  }

  /** Whether this was the scan under way. It leaves the last report as it is. */
  async cancel(runId: string) {
    if (this.#active?.runId !== runId) return false
    this.#active.stop.abort(new ProductError('cancelled', 'Health scan was cancelled'))
    this.#announce(runId, 'cancelled', 0, 0, 'Scan cancelled')
    await noteActivity(this.#needs.worker, {
      type: 'scan',
      outcome: 'cancelled',
      title: 'Memory Health scan cancelled',
      detail: 'The last complete baseline remains active.',
      runId,
    })
    return true
  }

  /** Has the memory checked anew as soon as it rests, if the user wants that and it has changed. */
  invalidateSoon(trigger: 'open' | 'change') {
    this.#stopWaiting()
    // The user may want a check after each opening, but none after changes.
    const due = this.#due === 'open' ? 'open' : trigger
    this.#due = due
    this.#stopWaiting = this.#needs.clock.after(changePauseMs, () => {
      this.#due = undefined
      this.#invalidate(due).catch((failure) => {
        if (!this.#isClosed) diagnostics.capture('maintenance.failed', failure)
      })
    })
  }

  /** Resolves when the scan or repair under way has ended. */
  close() {
    this.#isClosed = true
    this.#stopListening()
    this.#stopWaiting()
    this.#active?.stop.abort(new ProductError('cancelled', 'This workspace has closed.'))
    return this.#turns.run('health', () => {})
  }

  async #invalidate(trigger: 'open' | 'change') {
    const { memory, worker, policy, ports } = this.#needs
    const { globalPaused, memoryMaintenance } = await policy()
    const { runOnOpen, runOnChange, paused } = memoryMaintenance
    if (!(trigger === 'open' ? runOnOpen : runOnChange)) return
    const hash = sourceSnapshotHash(memory.snapshot())
    const report = await worker.current()
    // A repair ends with a scan, which covers what the repair changed.
    const isCovered = report?.sourceSnapshotHash === hash
    if (isCovered && report.ruleSetVersion === healthRuleSetVersion) return
    await worker.recordInvalidation({ trigger, sourceSnapshotHash: hash })
    if (globalPaused || paused) return
    await this.checkAgain({ trigger })
    await ports.scheduler?.evidenceChanged()
  }

  async #run(request: ScanRequest) {
    const report = await this.inTurn(() => this.check(request))
    if (request.trigger !== 'repair' && !request.isQuiet) {
      try {
        await this.#needs.ports.scheduler?.evidenceChanged()
      } catch (failure) {
        diagnostics.capture('maintenance.failed', failure)
      }
    }
    return report
  }

  async #scan(runId: string, { trigger, changedPaths = [] }: ScanRequest, signal: AbortSignal) {
    const { workspace, memory, worker } = this.#needs
    const startedAt = new Date().toISOString()
    this.#announce(runId, 'preparing', 0, 1, 'Preparing memory snapshot')
    // Before the documents are taken: a change that comes later must stay noted.
    const invalidation = await worker.invalidation()
    const documents = memory.snapshot()
    const facts = await gatherWorkspaceFacts(workspace, memory, documents)
    signal.throwIfAborted()
    const total = documents.length
    const count = total.toLocaleString()
    if (total) this.#announce(runId, 'scanning', 0, total, `Inspecting ${count} memories`)
    const isIncremental =
      this.#hasScanned && changedPaths.length > 0 && changedPaths.length <= mostChangedPaths
    const scanMode = isIncremental ? 'incremental' : 'full'
    const report = await worker.scan(
      documents,
      {
        runId,
        workspaceId: memory.manifest.workspaceId,
        trigger,
        scanMode,
        startedAt,
        changedPaths: changedPaths.slice(0, mostChangedPaths),
        facts,
        invalidation,
      },
      {
        signal,
        onSaving: (findings) =>
          this.#announce(runId, 'persisting', findings, findings, 'Saving immutable report'),
      },
    )
    this.#hasScanned = true
    await noteActivity(worker, {
      type: 'scan',
      outcome: 'completed',
      title: `Memory Health ${scanMode} scan completed`,
      detail: `${count} memories inspected under rule set ${report.ruleSetVersion}.`,
      runId,
    })
    this.#announce(runId, 'completed', total, total, 'Memory integrity scan complete')
    return report
  }

  async #noteFailure(runId: string, failure: unknown) {
    const text = failure instanceof Error ? failure.message : ''
    const message = (text || 'Memory Health scan failed').slice(0, 500)
    this.#announce(runId, 'failed', 0, 0, message)
    await noteActivity(this.#needs.worker, {
      type: 'scan',
      outcome: 'failed',
      title: 'Memory Health scan failed',
      detail: `${message} The last complete baseline remains active.`,
      runId,
    })
  }

  #announce(
    runId: string,
    phase: HealthScanProgress['phase'],
    completed: number,
    total: number,
    message: string,
  ) {
    this.#needs.announce({ runId, phase, completed, total, message })
  }
}
