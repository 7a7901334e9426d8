import { ProductError } from '../../shared/errors/ProductError.ts'
import type {
  DecisionBatchProgress,
  DecisionBatchRequest,
  DecisionBatchResult,
  DecisionRef,
  MaintenanceDecision,
} from '../../shared/records/maintenanceDecisions.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { HealthPorts } from '../HealthPorts.ts'
import { applyProposals } from '../reviews/applyProposals.ts'
import { checkDecision } from './checkDecision.ts'
import { maintenanceDecisionRevision } from './decisionIdentity.ts'
import type { MaintenanceDecisionStore, Resolution } from './MaintenanceDecisionStore.ts'

interface Needs {
  workspaceId: string
  memory: MemoryRepository
  store: MaintenanceDecisionStore
  ports: Pick<HealthPorts, 'choices'>
  /** Aborted when another workspace opens. */
  signal: AbortSignal
  announce(progress: DecisionBatchProgress): void
}

interface Carried {
  decision: MaintenanceDecision
  /** What the user should know of it. */
  note?: string
}

/** Does what the user answers to a recommendation, and takes it back. */
export class MaintenanceDecisionApplier {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Makes all proposed changes and saves the answer, or does neither. */
  apply(decision: MaintenanceDecision, rationale?: string): Promise<Carried> {
    const { memory, store } = this.#needs
    return memory.withWrite(async () => {
      await this.#assertCurrent(decision)
      await checkDecision(decision, memory)
      await this.announceChoice(decision)
      const operations = decision.proposedOperations
      const mutations = await applyProposals(memory, operations, {
        mostChanges: 50,
        mayTrash: true,
      })
      const undoTokens = mutations.flatMap(({ undoToken }) => undoToken ?? [])
      try {
        const resolutionMutationIds = mutations.map(({ mutationId }) => mutationId)
        const accepted = await store.resolve(decision, {
          disposition: 'accepted',
          userRationale: rationale?.trim() || null,
          resolutionMutationIds,
          undoTokens,
        })
        return { decision: accepted }
      } catch (failure) {
        const undone = await memory.undoUnchanged(undoTokens.toReversed()).catch(() => undefined)
        if (undone && !undone.kept.length) throw failure
        const message = 'Some changes may remain. Review the affected memory before trying again.'
        throw new ProductError('uncertain-outcome', message, {}, { cause: failure })
      }
    })
  }

  /** Takes back what accepting has changed. A document that was edited since keeps all of it. */
  undo(decision: MaintenanceDecision): Promise<Carried> {
    const { memory, store } = this.#needs
    return memory.withWrite(async () => {
      await this.#assertCurrent(decision)
      const { disposition, undoTokens, resolutionRepairReceiptId } = decision
      if (disposition !== 'accepted' || !undoTokens.length || resolutionRepairReceiptId) {
        const message = 'This change cannot be undone here. Review its details.'
        throw new ProductError('conflict', message)
      }
      await this.announceChoice(decision)
      const { mutations, kept, unrecorded } = await memory.undoUnchanged(undoTokens.toReversed())
      if (!mutations.length && unrecorded)
        throw new ProductError('not-found', 'What this change replaced is no longer kept.')
      if (!mutations.length && kept.length) throw new ProductError('conflict', keptText(kept))
      const note = kept.length ? keptText(kept) : undefined
      try {
        return { decision: await store.markUndone(decision, note), note }
      } catch (failure) {
        const message =
          'The change was undone, but its decision record could not be updated. Review the affected record before retrying.'
        throw new ProductError('uncertain-outcome', message, {}, { cause: failure })
      }
    })
  }

  /** Any answer that changes no memory. */
  async leave(decision: MaintenanceDecision, resolution: Resolution) {
    await this.#assertCurrent(decision)
    if (decision.disposition !== 'pending')
      throw new ProductError('conflict', 'This decision has already been handled.')
    await this.announceChoice(decision)
    return this.#needs.store.resolve(decision, resolution)
  }

  applyBatch(request: DecisionBatchRequest) {
    return this.#runBatch(request, 'applied', request.decisions, (one) => this.apply(one))
  }

  /** The last first, as later changes may rest on earlier ones. */
  undoBatch(request: DecisionBatchRequest) {
    const latestFirst = request.decisions.toReversed()
    return this.#runBatch(request, 'undone', latestFirst, (one) => this.undo(one))
  }

  /** One that can't be carried out stops no other. */
  async #runBatch(
    { batchId, workspaceId }: DecisionBatchRequest,
    outcome: 'applied' | 'undone',
    decisions: DecisionRef[],
    carryOut: (decision: MaintenanceDecision) => Promise<Carried>,
  ): Promise<DecisionBatchResult> {
    const { announce, store } = this.#needs
    if (workspaceId !== this.#needs.workspaceId) {
      const message = 'The workspace changed. Refresh the recommendations.'
      throw new ProductError('conflict', message)
    }
    const asked = [...new Map(decisions.map((one) => [one.decisionId, one])).values()]
    const items: DecisionBatchResult['items'] = []
    const tell = () => announce({ batchId, completed: items.length, total: asked.length })
    tell()
    for (const { decisionId, revision } of asked) {
      let title = 'Recommendation'
      try {
        const decision = await store.get(decisionId)
        title = decision.title
        assertRevision(decision, revision)
        const { decision: carried, note = null } = await carryOut(decision)
        items.push({
          decisionId,
          revision: maintenanceDecisionRevision(carried),
          title,
          outcome,
          reason: note,
          undoAvailable: outcome === 'applied' && carried.undoTokens.length > 0,
        })
      } catch (failure) {
        const reason = maintenanceFailureMessage(failure)
        const undoAvailable = false
        items.push({ decisionId, revision, title, outcome: 'needs-review', reason, undoAvailable })
      }
      tell()
    }
    return { batchId, items }
  }

  async #assertCurrent(decision: MaintenanceDecision) {
    const { workspaceId, store } = this.#needs
    this.#assertOpen()
    if (decision.workspaceId !== workspaceId) {
      const message = 'The workspace changed. Refresh the recommendations.'
      throw new ProductError('conflict', message)
    }
    const { decisionId } = decision
    assertRevision(await store.get(decisionId), maintenanceDecisionRevision(decision))
  }

  /** Lets routine work on the same make way, before the user's answer is carried out. */
  async announceChoice({ occurrenceId, findingFingerprint: targetId }: MaintenanceDecision) {
    const { ports, workspaceId } = this.#needs
    await ports.choices?.beforeChoice({ workspaceId, occurrenceId, targetId })
    this.#assertOpen()
  }

  #assertOpen() {
    if (!this.#needs.signal.aborted) return
    const message = 'The workspace changed. Return to it to review these changes.'
    throw new ProductError('conflict', message)
  }
}

export function assertRevision(decision: MaintenanceDecision, revision: string) {
  if (maintenanceDecisionRevision(decision) === revision) return
  throw new ProductError('conflict', 'This recommendation changed. Review its latest version.')
}

/** Why a recommendation couldn't be carried out, for the user. */
function maintenanceFailureMessage(failure: unknown) {
  if (!(failure instanceof ProductError))
    return 'The change could not be completed. Review it and try again.'
  return failure.code === 'not-found'
    ? 'An affected memory is no longer available. Review this recommendation.'
    : failure.message
}

function keptText(paths: string[]) {
  return `Edited since, and left as it is: ${paths.join(', ')}.`
}
