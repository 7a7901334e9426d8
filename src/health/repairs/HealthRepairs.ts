import { randomUUID } from 'node:crypto'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ifFound } from '../../shared/errors/ifFound.ts'
import { ProductError, WorkspaceBusyError } from '../../shared/errors/ProductError.ts'
import { findingMeaning } from '../../shared/health/findingMeaning.ts'
import { pageRule } from '../../shared/health/pageRule.ts'
import type { MemoryDocument, MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import { repairAttemptKey } from '../../shared/node/health/findingIdentity.ts'
import type { WorkspacePolicy } from '../../shared/records/actionPolicy.ts'
import type { MutationJournal } from '../../shared/records/memoryChanges.ts'
import type {
  HealthFinding,
  HealthResolutionChoice,
  RepairReceipt,
  RepairReceiptSummary,
} from '../../shared/records/memoryHealth.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { WorkspaceManager } from '../../workspace/WorkspaceManager.ts'
import type { HealthPorts } from '../HealthPorts.ts'
import { noteActivity } from '../noteActivity.ts'
import type { HealthScans } from '../scans/HealthScans.ts'
import type { MemoryHealthWorkerClient } from '../worker/MemoryHealthWorkerClient.ts'
import { applyFix, type RepairTools } from './applyFix.ts'
import { applyResolution } from './applyResolution.ts'
import { findOverwritten } from './findOverwritten.ts'
import { purgedError } from './purgedError.ts'
import { RepairRecovery } from './RepairRecovery.ts'
import type { RepairUnderWay } from './RepairUnderWay.ts'
import { readSubjects, supportChangedError } from './readSubjects.ts'
import { summarizeRepair, trashedBy } from './summarizeRepair.ts'

interface Needs {
  workspace: string
  deviceKey: string
  memory: MemoryRepository
  manager: Pick<WorkspaceManager, 'repairManagedInstructions'>
  worker: MemoryHealthWorkerClient
  scans: HealthScans
  policy: () => Promise<WorkspacePolicy>
  ports: HealthPorts
}

export interface Repair {
  fingerprint: string
  /** Makes the changes. Those of memory documents are noted by themselves. */
  write(finding: HealthFinding, subjects: MemoryDocument[], tools: RepairTools): Promise<void>
  /** The user asked for this very repair. */
  isChosen?: boolean
  /** Fails when the repair is no longer wanted. Asked before each change, never while undoing. */
  assertCurrent?(): void | Promise<void>
}

/** By itself, a repair keeps nobody from saving for more than a moment. */
const mostDocumentsByItself = 50
const mostDocuments = 10_000

/** These say nothing about the repair: it may be tried again. */
const interruptions = ['cancelled', 'runtime-unavailable', 'policy-blocked']

/** Changes memory to clear findings, and takes such changes back. */
export class HealthRepairs {
  #needs: Needs
  #recovery: RepairRecovery
  #failed = new Set<string>()

  constructor(needs: Needs) {
    this.#needs = needs
    this.#recovery = new RepairRecovery(needs)
  }

  /** Makes the repair that the rule of a finding has for it. */
  repair(fingerprint: string, options: Pick<Repair, 'isChosen' | 'assertCurrent'> = {}) {
    const write: Repair['write'] = (finding, subjects, tools) => {
      if (finding.fixId && finding.evidenceClass === 'certain')
        return applyFix(tools, finding, subjects)
      throw new ProductError('unsupported', 'This finding has no deterministic repair')
    }
    return this.perform({ fingerprint, write, ...options })
  }

  /** Repairs a finding as the user chose, if the memories still are as the user saw them. */
  resolve({ fingerprint, subjects: seen, ...resolution }: HealthResolutionChoice) {
    const write: Repair['write'] = (finding, subjects, tools) => {
      const isSeen = ({ path, revision }: MemoryDocument) =>
        seen.some((subject) => subject.path === path && subject.revision === revision)
      if (seen.length === subjects.length && subjects.every(isSeen))
        return applyResolution(tools, finding, subjects, resolution)
      throw supportChangedError()
    }
    return this.perform({ fingerprint, write, isChosen: true })
  }

  /**
   * The way of every repair: looks whether it may be made, lets it write, has a scan prove that the
   * finding is gone, and leaves a receipt that can undo it. After any failure all goes back, and the
   * receipt says so. Only a repair that may not even begin fails.
   */
  perform(repair: Repair) {
    return this.#needs.scans.inTurn(() => this.#perform(repair))
  }

  async #perform(repair: Repair) {
    const { worker, scans, memory } = this.#needs
    const { fingerprint, isChosen = false } = repair
    // The last one may have failed when it could not be taken back either, as on a full disk.
    if (await this.recover()) await scans.check({ trigger: 'repair' })
    const { finding, policy } = await this.#findOpen(fingerprint)
    const subjects = await readSubjects(memory, finding)
    if (isChosen) await worker.leaveToUser(fingerprint, false)
    else if (await worker.isLeftToUser(fingerprint))
      throw new ProductError('policy-blocked', 'You have undone this repair, so it is left to you.')
    const receiptId = randomUUID()
    const record = { receiptId, findingFingerprint: fingerprint }
    const notes = await this.#recovery.begin(record)
    const mutations: MemoryMutation[] = []
    const receipt = {
      schemaVersion: 1 as const,
      ...record,
      ruleId: finding.ruleId,
      policyVersion: policy.version,
      mutations,
    }
    try {
      const tools = {
        workspace: this.#needs.workspace,
        memory,
        manager: this.#needs.manager,
        managedFiles: this.#recovery.managedFiles,
        most: isChosen ? mostDocuments : mostDocumentsByItself,
      }
      await this.#write(repair, notes, mutations, (beforeChange) =>
        repair.write(finding, subjects, { ...tools, beforeChange }),
      )
      const changedPaths = pathsOf(finding, mutations)
      const { runId } = await scans.check({ trigger: 'repair', changedPaths })
      if (await this.#isOpen(fingerprint)) {
        const message = 'The repair did not satisfy its postcondition'
        throw new ProductError('validation-failed', message)
      }
      const succeeded: RepairReceipt = {
        ...receipt,
        attemptKey: repairAttemptKey(finding),
        status: 'succeeded',
        undoTokens: notes.tokens,
        postconditionPassed: true,
        occurredAt: new Date().toISOString(),
        message: `Repair completed and validated by health run ${runId}.`,
      }
      await worker.recordRepair(succeeded)
      await notes.end()
      await noteActivity(worker, {
        type: 'repair',
        outcome: 'completed',
        title: 'Memory Health repair completed',
        detail: succeeded.message,
        runId,
        findingFingerprint: fingerprint,
      })
      return succeeded
    } catch (failure) {
      return this.#rollBack(finding, receipt, notes, failure)
    }
  }

  /**
   * Others may save between the changes, each of which makes sure of what it relies on: nobody waits
   * until all of them are made.
   */
  #write(
    { fingerprint, isChosen, assertCurrent }: Repair,
    notes: RepairUnderWay,
    mutations: MemoryMutation[],
    write: (beforeChange: RepairTools['beforeChange']) => Promise<void>,
  ) {
    const { memory, ports, scans } = this.#needs
    let choice: Promise<void> | undefined
    const makeWay = async () => {
      const { workspaceId } = memory.manifest
      if (isChosen) await ports.choices?.beforeChoice({ workspaceId, targetId: fingerprint })
    }
    const assertWanted = async () => {
      scans.assertOpen()
      await assertCurrent?.()
    }
    const beforeChange = async (undoToken?: string) => {
      await assertWanted()
      choice ??= makeWay()
      await choice
      await assertWanted()
      if (undoToken) await notes.note(undoToken)
    }
    const journal = (outer: MutationJournal | undefined): MutationJournal => ({
      async prepare(effect) {
        await outer?.prepare(effect)
        await beforeChange(effect.mutation.mutationId)
      },
      async committed(mutation) {
        mutations.push(mutation)
        await outer?.committed(mutation)
      },
      async assertCurrent() {
        await assertWanted()
        await outer?.assertCurrent?.()
      },
    })
    return memory.withMutationJournal(journal, () => write(beforeChange))
  }

  async #rollBack(
    finding: HealthFinding,
    begun: Pick<
      RepairReceipt,
      'schemaVersion' | 'receiptId' | 'findingFingerprint' | 'policyVersion' | 'mutations'
    >,
    notes: RepairUnderWay,
    failure: unknown,
  ) {
    const { worker, scans } = this.#needs
    const isUndone = await this.#recovery.takeBack(notes.tokens).then(
      async ({ kept }) => {
        await notes.end()
        return !kept.length
      },
      async (undoFailure) => {
        diagnostics.capture('maintenance.failed', undoFailure)
        await notes.leave()
        return false
      },
    )
    if (notes.tokens.length) {
      const changedPaths = pathsOf(finding, begun.mutations)
      await scans
        .check({ trigger: 'repair', changedPaths })
        .catch((scanFailure) => diagnostics.capture('maintenance.failed', scanFailure))
    }
    const isInterrupted =
      !(failure instanceof ProductError) ||
      failure instanceof WorkspaceBusyError ||
      interruptions.includes(failure.code)
    // What is not allowed now is no better at the next pass.
    const isRefused = failure instanceof ProductError && failure.code === 'policy-blocked'
    if (!isInterrupted || isRefused) this.#failed.add(repairAttemptKey(finding))
    const reason = failure instanceof Error && failure.message
    const receipt: RepairReceipt = {
      ...begun,
      ...(!isInterrupted && { attemptKey: repairAttemptKey(finding) }),
      status: isUndone ? 'rolled-back' : 'failed',
      undoTokens: notes.tokens,
      postconditionPassed: false,
      occurredAt: new Date().toISOString(),
      message: isUndone
        ? (reason || 'Repair failed and was rolled back.').slice(0, 2000)
        : 'The repair could not finish and automatic undo was blocked by changed files. Original versions are retained in repair history; review the affected files before retrying.',
    }
    await worker.recordRepair(receipt)
    await noteActivity(worker, {
      type: 'rollback',
      outcome: 'failed',
      title: 'Memory Health repair rolled back',
      detail: receipt.message,
      findingFingerprint: finding.fingerprint,
    })
    return receipt
  }

  /**
   * Takes a repair back. Documents that were edited since keep that, and the receipt names them. What
   * the user took back is left to the user.
   */
  undo(receiptId: string) {
    const { worker, scans, memory, ports } = this.#needs
    return scans.inTurn(async () => {
      const repair = await worker.repair(receiptId)
      const { findingFingerprint, undoTokens, ruleId } = repair
      await this.#assertUndoable(repair)
      const { workspaceId } = memory.manifest
      await ports.choices?.beforeChoice({ workspaceId, targetId: findingFingerprint })
      // Now.md would never be renewed again. Its receipt says which state of it is left to the user.
      if (ruleId !== pageRule) await worker.leaveToUser(findingFingerprint, true)
      const { kept, unrecorded } = await this.#recovery.takeBack(undoTokens)
      if (unrecorded) throw new ProductError('not-found', 'Undo record not found')
      const names = kept.slice(0, 10).join(', ')
      const receipt: RepairReceipt = {
        ...repair,
        receiptId: randomUUID(),
        status: kept.length ? 'failed' : 'rolled-back',
        occurredAt: new Date().toISOString(),
        message: kept.length
          ? `The repair was undone, except where something was changed since: ${names}.`
          : `Undid repair ${receiptId}.`,
      }
      await worker.recordRepair(receipt)
      await noteActivity(worker, {
        type: 'rollback',
        outcome: 'completed',
        title: 'Memory Health repair undone',
        detail: receipt.message,
        findingFingerprint,
      })
      await scans
        .check({ trigger: 'repair' })
        .catch((failure) => diagnostics.capture('maintenance.failed', failure))
      return receipt
    })
  }

  async recent(): Promise<RepairReceiptSummary[]> {
    const receipts = await this.#needs.worker.recentRepairs(20)
    return Promise.all(
      receipts.map(async (receipt) => summarizeRepair(receipt, await this.#isPurged(receipt))),
    )
  }

  async #isPurged(receipt: RepairReceipt) {
    const tokens = trashedBy(receipt).map(({ token }) => token)
    return (await this.#needs.memory.findPurged(tokens)).length > 0
  }

  /** Fails before anything is changed when the repair can't be undone as a whole. */
  async #assertUndoable(repair: RepairReceipt) {
    const { memory, worker } = this.#needs
    const purged = await memory.findPurged(trashedBy(repair).map(({ token }) => token))
    if (purged.length) throw purgedError(purged)
    const revisions = new Map(memory.snapshot().map(({ path, revision }) => [path, revision]))
    for (const later of await worker.recentRepairs(100)) {
      const path = later.status === 'succeeded' && findOverwritten(repair, later, revisions)
      if (!path || (await this.#isPurged(later))) continue
      const { path: name, ruleId = '' } = summarizeRepair(later)
      const message = `A later repair has changed ${path}, too. Undo that one first: ${name} (${findingMeaning(ruleId)}).`
      throw new ProductError('conflict', message, { receiptId: later.receiptId })
    }
  }

  /**
   * Takes back what a crash left of a repair. To be called before anybody sees the memory. Answers
   * whether there was anything.
   */
  recover() {
    return this.#recovery.recover()
  }

  /** Whether a repair of this very finding was tried since the start, and did no good. */
  hasFailed(finding: HealthFinding) {
    return this.#failed.has(repairAttemptKey(finding))
  }

  async #findOpen(fingerprint: string) {
    const finding = await this.#needs.worker.finding(fingerprint)
    if (finding.state !== 'open')
      throw new ProductError('unsupported', 'This finding has no deterministic repair')
    const policy = await this.#needs.policy()
    if (policy.globalPaused || policy.memoryMaintenance.paused) {
      const message =
        'Memory maintenance is paused. Resume it in Settings before applying this repair.'
      throw new ProductError('policy-blocked', message)
    }
    return { finding, policy }
  }

  async #isOpen(fingerprint: string) {
    const finding = await ifFound(this.#needs.worker.finding(fingerprint))
    return finding !== null && finding.state !== 'resolved' && finding.state !== 'suppressed'
  }
}

function pathsOf({ subjects }: HealthFinding, mutations: MemoryMutation[]) {
  const changed = mutations.flatMap(({ affectedPaths }) => affectedPaths)
  return [...new Set([...subjects.map(({ path }) => path), ...changed])]
}
