/*
 * Carries out the user's answers to recommendations, one at a time or in batches. An answer first
 * has to match the stored decision and the open workspace; then routine work is asked to make way,
 * and only then is anything changed. Notes are changed through AcceptedChanges and undone with
 * tokens, while tasks go through the task controls and are restored from what the decision
 * recorded. If neither the new state nor the old one can be assured, the failure is an uncertain
 * outcome instead of a plain error.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type {
  DecisionBatchProgress,
  DecisionBatchRequest,
  DecisionBatchResult,
  MaintenanceDecision,
  ProposedOperation,
} from '../../shared/records/maintenanceDecisions.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { HealthPorts } from '../HealthPorts.ts'
import { purgedError } from '../repairs/purgedError.ts'
import type { AcceptedChanges } from './AcceptedChanges.ts'
import { checkDecision } from './checkDecision.ts'
import { maintenanceDecisionRevision } from './decisionIdentity.ts'
import type { MaintenanceDecisionStore, Resolution } from './MaintenanceDecisionStore.ts'
import { changeTask, restoreTask } from './taskChange.ts'

interface Needs {
  workspaceId: string
  memory: MemoryRepository
  store: MaintenanceDecisionStore
  changes: AcceptedChanges
  /** Keeps reviews from doing by themselves what the user has decided about. */
  reviews: { remember(operations: ProposedOperation[]): Promise<void> }
  ports: Pick<HealthPorts, 'choices' | 'tasks'>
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
    const { memory, ports, changes } = this.#needs
    // Saves the answer for both kinds of change. What was made is merged in, because the undo
    // later reads its tokens or task details from the record. A blank rationale is stored as null.
    const accept = (made: Partial<Resolution>) =>
      this.#answer(decision, {
        disposition: 'accepted',
        userRationale: rationale?.trim() || null,
        ...made,
      })
    // Checks, changes and answer share one turn, which AcceptedChanges.make requires.
    return memory.withWrite(async () => {
      await this.#assertCurrent(decision)
      // Gives a task change if the decision is about a task, and nothing for other documents.
      const taskChange = await checkDecision(decision, memory)
      await this.announceChoice(decision)
      if (!taskChange) return { decision: await changes.make(decision, accept) }
      // Tasks don't pass through AcceptedChanges, so the steps back after a failed save are taken
      // here.
      const made = await changeTask(taskChange, ports.tasks, memory)
      try {
        return { decision: await accept(made) }
      } catch (failure) {
        // If the task can't be restored either, nobody knows its state for sure. The error then
        // tells the user where to look and keeps the failed save as its cause; the failure of the
        // restoring itself is dropped.
        await restoreTask(made, ports.tasks, memory).catch(() => {
          const message = made.resolutionTaskDismissal
            ? 'The task may still be dismissed. Review it in Today → Tasks before trying again.'
            : 'The task update may remain. Review it before trying again.'
          throw new ProductError('uncertain-outcome', message, {}, { cause: failure })
        })
        // Reached only when the task was restored, so the first failure can go out as it is.
        throw failure
      }
    })
  }

  /** Takes back what accepting has changed. A document that was edited since keeps all of it. */
  undo(decision: MaintenanceDecision): Promise<Carried> {
    const { memory, store, ports } = this.#needs
    return memory.withWrite(async () => {
      await this.#assertCurrent(decision)
      // Checked before routine work is disturbed or anything is changed.
      if (!canBeUndone(decision)) {
        const message = 'This change cannot be undone here. Review its details.'
        throw new ProductError('conflict', message)
      }
      await this.announceChoice(decision)
      let note: string | undefined
      // Changes to notes have left tokens. Without tokens it was a task, since canBeUndone has
      // made sure that one of the two is recorded.
      if (decision.undoTokens.length) note = await this.#takeBack(decision.undoTokens)
      else await restoreTask(decision, ports.tasks, memory)
      try {
        return { decision: await store.markUndone(decision, note), note }
      } catch (failure) {
        // The memory is already back at this point, so a plain failure would wrongly suggest that
        // nothing has happened.
        const message =
          'The change was undone, but its decision record could not be updated. Review the affected record before retrying.'
        throw new ProductError('uncertain-outcome', message, {}, { cause: failure })
      }
    })
  }

  /** Any answer that changes no memory. */
  async leave(decision: MaintenanceDecision, resolution: Resolution) {
    await this.#assertCurrent(decision)
    // Other than an undo, this answers only what is still open.
    if (decision.disposition !== 'pending')
      throw new ProductError('conflict', 'This decision has already been handled.')
    await this.announceChoice(decision)
    return this.#answer(decision, resolution)
  }

  applyBatch(request: DecisionBatchRequest) {
    return this.#runBatch(request, 'applied', (one) => this.apply(one))
  }

  undoBatch(request: DecisionBatchRequest) {
    return this.#runBatch(request, 'undone', (one) => this.undo(one))
  }

  /** One that can't be carried out stops no other. */
  async #runBatch(
    { batchId, workspaceId, decisions }: DecisionBatchRequest,
    outcome: 'applied' | 'undone',
    carryOut: (decision: MaintenanceDecision) => Promise<Carried>,
  ): Promise<DecisionBatchResult> {
    const { announce, store } = this.#needs
    this.#assertWorkspace(workspaceId)
    // An id that is asked for twice keeps its first place but takes the last revision: A1, B1, A2
    // becomes A2, B1.
    const asked = [...new Map(decisions.map((one) => [one.decisionId, one])).values()]
    // Later changes may rest on earlier ones.
    if (outcome === 'undone') asked.reverse()
    const items: DecisionBatchResult['items'] = []
    // Progress counts failed items, too. For three decisions it is told four times, from 0 to 3.
    const tell = () => announce({ batchId, completed: items.length, total: asked.length })
    tell()
    // They run one after another. If the workspace closes midway, the rest are still gone through,
    // and each ends as needing review.
    for (const { decisionId, revision } of asked) {
      // Stands in for the title when the decision can't even be read.
      let title = 'Recommendation'
      try {
        const decision = await store.get(decisionId)
        title = decision.title
        // The revision is the one the user saw. If the decision has changed since, it is not
        // carried out.
        assertRevision(decision, revision)
        const { decision: carried, note = null } = await carryOut(decision)
        // The new revision is given, not the one asked for, so that the caller can use it for a
        // following undo.
        items.push({
          decisionId,
          revision: maintenanceDecisionRevision(carried),
          title,
          outcome,
          reason: note,
          undoAvailable: canBeUndone(carried),
        })
      } catch (failure) {
        const reason = maintenanceFailureMessage(failure)
        const undoAvailable = false
        // Nothing was answered here as far as is known, so the revision goes back as it came.
        items.push({ decisionId, revision, title, outcome: 'needs-review', reason, undoAvailable })
      }
      tell()
    }
    return { batchId, items }
  }

  async #answer(decision: MaintenanceDecision, resolution: Resolution) {
    const { reviews, store } = this.#needs
    // Putting off decides nothing about the operations, so reviews are not told. Otherwise they
    // are told first: if that fails, no answer is saved.
    if (resolution.disposition !== 'deferred') await reviews.remember(decision.proposedOperations)
    return store.resolve(decision, resolution)
  }

  /** Answers what had to stay, if anything. */
  async #takeBack(undoTokens: string[]) {
    const { memory } = this.#needs
    const purged = await memory.findPurged(undoTokens)
    // Looked up before anything is undone, so a purged entry stops the whole undo and not half of
    // it.
    if (purged.length) throw purgedError(purged)
    // Reversed, because a later change may rest on an earlier one.
    const { mutations, kept, unrecorded } = await memory.undoUnchanged(undoTokens.toReversed())
    // Nothing was undone, and for some tokens there is no record left.
    if (!mutations.length && unrecorded)
      throw new ProductError('not-found', 'What this change replaced is no longer kept.')
    const note = kept.length ? `Edited since, and left as it is: ${kept.join(', ')}.` : undefined
    // If one of two notes was edited, the other goes back and this text is returned. If both were,
    // nothing has changed, so it is an error and the decision stays accepted.
    if (!mutations.length && note) throw new ProductError('conflict', note)
    return note
  }

  /**
   * Compares the caller's copy with the stored decision, so an answer given to an outdated copy is
   * refused.
   */
  async #assertCurrent(decision: MaintenanceDecision) {
    this.#assertOpen()
    this.#assertWorkspace(decision.workspaceId)
    const current = await this.#needs.store.get(decision.decisionId)
    assertRevision(current, maintenanceDecisionRevision(decision))
  }

  #assertWorkspace(workspaceId: string) {
    if (workspaceId === this.#needs.workspaceId) return
    throw new ProductError('conflict', 'The workspace changed. Refresh the recommendations.')
  }

  /** Lets routine work on the same make way, before the user's answer is carried out. */
  async announceChoice({ occurrenceId, findingFingerprint: targetId }: MaintenanceDecision) {
    const { ports, workspaceId } = this.#needs
    await ports.choices?.beforeChoice({ workspaceId, occurrenceId, targetId })
    // Checked again, since the workspace may have closed during the wait.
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
  // Only a ProductError has a message meant for the user. Others get a general one.
  if (!(failure instanceof ProductError))
    return 'The change could not be completed. Review it and try again.'
  return failure.code === 'not-found'
    ? 'An affected memory is no longer available. Review this recommendation.'
    : failure.message
}

function canBeUndone(decision: MaintenanceDecision) {
  const { disposition, undoTokens, resolutionTaskDismissal, resolutionTaskUpdate } = decision
  // An accepted decision that recorded no token and no task change has nothing to go back to.
  const isKept = undoTokens.length > 0 || resolutionTaskDismissal || resolutionTaskUpdate
  return disposition === 'accepted' && Boolean(isKept)
}
