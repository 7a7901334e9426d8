import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ReviewSubject } from '../../shared/node/supervision/reviewProofs.ts'
import type { MemoryReviewBatch } from '../../shared/records/memoryReviews.ts'
import { routineOfStep } from '../../shared/routines/stepReceipts.ts'
import type { TurnOwner } from './TurnOwner.ts'

/** The judgments of a memory review, saved batch by batch: no later turn asks the AI for them again. */
export class SavedReviews {
  #owner: TurnOwner
  #routineId: string | undefined
  #isClosed = false

  constructor(owner: TurnOwner, routineId?: string) {
    this.#owner = owner
    this.#routineId = routineId
  }

  /** `occurrenceId` is the run for which the caller takes the judgments to be. */
  async load(occurrenceId?: string) {
    this.#assertOpen(occurrenceId)
    return this.#owner.ask((owner) => this.#store.loadReviewCheckpoints({ owner }))
  }

  async saveBatch(occurrenceId: string | undefined, batch: MemoryReviewBatch) {
    this.#assertOpen(occurrenceId)
    await this.#owner.ask((owner) => this.#store.saveReviewCheckpoint({ owner, batch }))
  }

  /** Keeps what a batch of judgments rests on; answers the proof's id. */
  async saveProof(batch: MemoryReviewBatch, subjects?: Record<string, ReviewSubject[]>) {
    this.#assertOpen()
    const proof = { batch, ...(subjects && { subjects }) }
    return this.#owner.ask((owner) => this.#store.saveReviewProof({ owner, ...proof }))
  }

  /** The review has ended: what it left running can't save any more. */
  close() {
    this.#isClosed = true
  }

  get #store() {
    return this.#owner.context.store
  }

  #assertOpen(occurrenceId?: string) {
    if (this.#isClosed) {
      throw new ProductError('cancelled', 'Review checkpoint facade is closed.')
    }
    const { run } = this.#owner
    const checkpoint = run.reviewCheckpoints?.[routineOfStep(run, this.#routineId)]
    const admitted = checkpoint?.occurrenceId ?? run.occurrenceId
    if (occurrenceId === undefined || occurrenceId === admitted) return
    throw new ProductError('cancelled', 'Review checkpoints do not match the admitted source.')
  }
}
