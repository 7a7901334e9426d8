import type { DesktopServices } from '../../platform/Desktop.ts'
import { ProcessClient } from '../../processes/ProcessClient.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { type HealthScan, healthProtocol } from '../../shared/health/healthProtocol.ts'
import { isSourceNote } from '../../shared/memory/documentRoles.ts'
import type { DescribedDocument, IndexedDocument } from '../../shared/memory/memoryDocument.ts'
import { sourceSnapshotHash } from '../../shared/node/health/sourceSnapshotHash.ts'
import type { HealthAdjudication } from '../../shared/records/healthAdjudication.ts'
import type {
  AssertionFinding,
  HealthActivityEvent,
  HealthException,
  HealthInvalidation,
  HealthQuery,
  RepairReceipt,
} from '../../shared/records/memoryHealth.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'

interface Workspace {
  workspaceRoot: string
  deviceKey: string
  /** Outside the workspace: what this computer remembers of the last scans. */
  snapshotFolder: string
}

interface ScanOptions {
  signal?: AbortSignal
  /** Called with the number of findings. */
  onSaving?(findings: number): void
}

/** To send all documents in one message would hold up the application. */
const documentsPerMessage = 250

type HeldDocument = Pick<IndexedDocument, 'path' | 'revision'>

/**
 * The process that applies the rules of memory health to one workspace and keeps what they find.
 * Whoever scans sees to it that no two scans run at once.
 */
export class MemoryHealthWorkerClient {
  #client: ProcessClient<typeof healthProtocol>
  #memory: Pick<MemoryRepository, 'readWhole'>
  /** What the process holds, by path. */
  #sent = new Map<string, HeldDocument>()
  /** Whether the user waits for scans, as for each repair. */
  #isAwaited = false

  constructor(
    services: DesktopServices,
    workspace: Workspace,
    memory: Pick<MemoryRepository, 'readWhole'>,
  ) {
    this.#memory = memory
    this.#client = new ProcessClient(services, {
      program: 'health-worker.js',
      title: 'Tavrin Memory Health',
      origin: 'health',
      label: 'Memory Health worker',
      messages: { 'given-up': 'Memory Health worker is degraded after repeated crashes' },
      protocol: healthProtocol,
      timeLimitMs: 60_000,
      endWhenLate: true,
      // It holds the texts of all documents, which a new one would have to read again.
      idleMs: () => (this.#isAwaited ? 10 : 2) * 60_000,
      initialize: (ask) => {
        this.#sent.clear()
        return ask('initialize', workspace)
      },
    })
  }

  /**
   * Applies the rules to these documents, all of the workspace, and answers the saved report. One whose
   * file has changed since it was indexed is judged as it is now.
   */
  async scan(
    documents: IndexedDocument[],
    scan: Omit<HealthScan, 'sourceSnapshotHash'>,
    { signal, onSaving }: ScanOptions = {},
  ) {
    this.#isAwaited = scan.trigger === 'manual' || scan.trigger === 'repair'
    // The process may have ended since, or an update may have been cut off: then it begins anew.
    for (const _ of ['first', 'again']) {
      const held = await this.#send(documents, signal)
      const request = { ...scan, sourceSnapshotHash: sourceSnapshotHash(held) }
      const report = await this.#client.request('scan', request, { signal, onProgress: onSaving })
      if (report) return report
      this.#sent.clear()
    }
    const message = 'The memory changed while it was being checked. Start the check again.'
    throw new ProductError('conflict', message)
  }

  current() {
    return this.#client.request('current', {})
  }

  invalidation() {
    return this.#client.request('invalidation', {})
  }

  async recordInvalidation(invalidation: HealthInvalidation) {
    await this.#client.request('recordInvalidation', invalidation)
  }

  query(query: Partial<HealthQuery>) {
    return this.#client.request('query', query)
  }

  finding(fingerprint: string) {
    return this.#client.request('finding', { fingerprint })
  }

  listExceptions() {
    return this.#client.request('listExceptions', {})
  }

  /** The whole new list. */
  async writeExceptions(exceptions: HealthException[]) {
    await this.#client.request('writeExceptions', exceptions)
  }

  /** What may be repaired next without asking the user. */
  repairableFindings(limit: number, except: string[] = []) {
    return this.#client.request('repairableFindings', { limit, except })
  }

  async recordRepair(receipt: RepairReceipt) {
    await this.#client.request('recordRepair', receipt)
  }

  repair(receiptId: string) {
    return this.#client.request('repair', { receiptId })
  }

  recentRepairs(limit: number) {
    return this.#client.request('recentRepairs', { limit })
  }

  /** What these changes had repaired is as before, and may be repaired again. */
  async repairsTakenBack(undoTokens: string[]) {
    await this.#client.request('repairsTakenBack', { undoTokens })
  }

  async leaveToUser(fingerprint: string, isLeft: boolean) {
    await this.#client.request('leaveToUser', { fingerprint, isLeft })
  }

  isLeftToUser(fingerprint: string) {
    return this.#client.request('isLeftToUser', { fingerprint })
  }

  async recordAdjudications(adjudications: HealthAdjudication[]) {
    await this.#client.request('recordAdjudications', adjudications)
  }

  adjudication(fingerprint: string) {
    return this.#client.request('adjudication', { fingerprint })
  }

  adjudications(fingerprints: string[]) {
    return this.#client.request('adjudications', { fingerprints })
  }

  /** What the AI has to judge next; with `only`, of these findings. */
  findingsToJudge(limit: number, only?: string[]) {
    return this.#client.request('findingsToJudge', { limit, only })
  }

  openWork() {
    return this.#client.request('openWork', {})
  }

  openWorkRevision({ withJudgments }: { withJudgments: boolean }) {
    return this.#client.request('openWorkRevision', { withJudgments })
  }

  async recordAssertions(assertions: AssertionFinding[]) {
    await this.#client.request('recordAssertions', assertions)
  }

  assertions() {
    return this.#client.request('assertions', {})
  }

  async recordActivity(event: HealthActivityEvent) {
    await this.#client.request('recordActivity', event)
  }

  activity(limit = 200) {
    return this.#client.request('activity', { limit })
  }

  dispose() {
    return this.#client.dispose()
  }

  /** Answers all that the process should hold then. */
  async #send(documents: IndexedDocument[], signal?: AbortSignal) {
    const held = new Map<string, HeldDocument>(
      documents.map((document) => [document.path, document]),
    )
    const removedPaths = [...this.#sent.keys()].filter((path) => !held.has(path))
    const changed = documents.filter((document) => this.#sent.get(document.path) !== document)
    while (removedPaths.length || changed.length) {
      const [next, removed] = [changed.splice(0, documentsPerMessage), removedPaths.splice(0)]
      const outdated = await this.#client.request(
        'updateDocuments',
        {
          indexed: next.filter((document) => !isSourceNote(document)),
          whole: next.filter(isSourceNote).map(withoutText),
          removedPaths: removed,
        },
        { signal },
      )
      for (const path of removed) this.#sent.delete(path)
      for (const document of next) this.#sent.set(document.path, document)
      for (const path of outdated) {
        held.delete(path)
        this.#sent.delete(path)
      }
      if (!outdated.length) continue

      const whole = await this.#memory.readWhole(next.filter(({ path }) => outdated.includes(path)))
      const update = { indexed: [], whole, removedPaths: outdated }
      await this.#client.request('updateDocuments', update, { signal })
      for (const { path, revision } of whole) {
        held.set(path, { path, revision })
        this.#sent.set(path, { path, revision })
      }
    }
    return [...held.values()]
  }
}

/** The rules need to know of a source only that it is there. Its text may be a whole book. */
function withoutText(document: DescribedDocument) {
  return { ...document, markdown: '' }
}
