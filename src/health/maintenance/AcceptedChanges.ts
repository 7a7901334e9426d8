/*
 * Applies the operations of one recommendation so that changes and answer stand or fall together.
 * While they are made, the id of each mutation is noted in a file. If saving the answer fails, the
 * changes are taken back at once; if the process dies, the notes tell the next run what to take
 * back. The stored decision settles which case it is, as one that is still pending was never
 * answered.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { removeFileSafely } from '../../shared/node/storage/removeFileSafely.ts'
import type { MaintenanceDecision } from '../../shared/records/maintenanceDecisions.ts'
import type { MutationJournal } from '../../shared/records/memoryChanges.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { RepairUnderWay, readInterruptedRepair } from '../repairs/RepairUnderWay.ts'
import { applyProposals, takeBackChanges } from '../reviews/applyProposals.ts'
import type { MaintenanceDecisionStore, Resolution } from './MaintenanceDecisionStore.ts'

interface Needs {
  memory: MemoryRepository
  store: MaintenanceDecisionStore
  /** Where the changes under way are noted. */
  notesPath: string
}

type Made = Pick<Resolution, 'resolutionMutationIds' | 'undoTokens'>

/**
 * Makes the changes of a recommendation together with the answer that can undo them, or neither. What a
 * crash leaves is taken back by the next opening.
 */
export class AcceptedChanges {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Must run in the workspace's turn. */
  async make(
    decision: MaintenanceDecision,
    saveAnswer: (made: Made) => Promise<MaintenanceDecision>,
  ) {
    // Notes of an earlier change lie at the same path, so they must be settled before new ones
    // begin.
    await this.recover()
    const { memory, notesPath } = this.#needs
    const { decisionId: receiptId, findingFingerprint, proposedOperations } = decision
    const notes = await RepairUnderWay.begin(notesPath, { receiptId, findingFingerprint })
    const journal = (outer: MutationJournal | undefined): MutationJournal => ({
      async prepare(effect) {
        await outer?.prepare(effect)
        // Noted only after the outer journal has agreed: if that throws, no id is written.
        await notes.note(effect.mutation.mutationId)
      },
      committed: (mutation) => outer?.committed(mutation),
      assertCurrent: () => outer?.assertCurrent?.(),
    })
    try {
      const answered = await memory.withMutationJournal(journal, async () => {
        const limits = { mostChanges: 50, mayTrash: true }
        const mutations = await applyProposals(memory, proposedOperations, limits)
        // A mutation without a token is left out here, so there may be fewer tokens than ids.
        const undoTokens = mutations.flatMap(({ undoToken }) => undoToken ?? [])
        const resolutionMutationIds = mutations.map(({ mutationId }) => mutationId)
        try {
          return await saveAnswer({ resolutionMutationIds, undoTokens })
        } catch (failure) {
          // If taking back throws as well, that failure goes out in place of this one.
          await takeBackChanges(memory, mutations, failure)
          throw failure
        }
      })
      // The notes end only once the answer is saved. After a crash between the two, the decision
      // is no longer pending, and recovery keeps the changes.
      await notes.end()
      return answered
    } catch (failure) {
      const isUncertain = failure instanceof ProductError && failure.code === 'uncertain-outcome'
      // With an uncertain outcome, changes may remain, so the notes are not ended as they are
      // after a plain failure.
      await (isUncertain ? notes.leave() : notes.end())
      throw failure
    }
  }

  /** Takes back what was changed for a recommendation whose answer was never saved. */
  async recover() {
    const { memory, store, notesPath } = this.#needs
    const interrupted = await readInterruptedRepair(notesPath)
    if (!interrupted) return
    const { receiptId: decisionId, tokens } = interrupted
    // The last change goes back first, as it may rest on those before it.
    if ((await store.get(decisionId)).disposition === 'pending')
      await memory.undoUnchanged(tokens.toReversed())
    // When the undo throws, this is not reached, and the notes stay for another try.
    await removeFileSafely(notesPath)
  }
}
