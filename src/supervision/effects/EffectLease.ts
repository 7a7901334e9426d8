import { randomUUID } from 'node:crypto'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { SupervisionCommit } from '../../shared/node/routineStore/supervisionCommit.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { isStillWaiting } from '../../shared/recoveryDelays.ts'
import type { RecoveryBooks } from '../recovery/RecoveryBooks.ts'

const leaseMs = 60_000

type EffectParts = Pick<SupervisionCommit, 'effectChange' | 'effectRollback'>

/** A work that one reconciliation has to itself, for a minute. Nobody else can write in its name. */
export class EffectLease {
  #books: RecoveryBooks
  #work: WorkRecord

  /** Answers nothing while another reconciliation has the work, or when it has changed meanwhile. */
  static async take(books: RecoveryBooks, work: WorkRecord) {
    const { checkpoint, revision } = work
    const now = books.clock.now()
    if (isStillWaiting(String(checkpoint.effectLeaseUntil), now)) return null
    const leased: WorkRecord = {
      ...work,
      revision: revision + 1,
      state: 'reconcile',
      checkpoint: {
        ...checkpoint,
        effectEpoch: epochOf(work) + 1,
        effectLease: randomUUID(),
        effectLeaseUntil: new Date(now.getTime() + leaseMs).toISOString(),
        // Whatever the run has left running can't write any more.
        executionToken: randomUUID(),
      },
    }
    const expectedRevisions = { [`work:${work.id}`]: revision }
    const isTaken = await books.store.commitSupervision({ work: leased, expectedRevisions })
    return isTaken ? new EffectLease(books, leased) : null
  }

  private constructor(books: RecoveryBooks, work: WorkRecord) {
    this.#books = books
    this.#work = work
  }

  /** As it was last saved. */
  get work() {
    return this.#work
  }

  get epoch() {
    return epochOf(this.#work)
  }

  async assertCurrent() {
    const stored = await this.#books.store.readSupervision('work', this.#work.id)
    if (!stored || !this.#isHeld(stored)) throw lost()
  }

  /** Saves steps of the work's effects, and more in its checkpoint. */
  async save(parts: EffectParts, checkpoint: WorkRecord['checkpoint'] = {}) {
    const { store } = this.#books
    const { id, revision } = this.#work
    const work = {
      ...this.#work,
      revision: revision + 1,
      checkpoint: { ...this.#work.checkpoint, ...checkpoint },
    }
    const expectedRevisions = { [`work:${id}`]: revision }
    const isSaved = await store.commitSupervision({ work, expectedRevisions, ...parts })
    // Only the store counts the effects of a work.
    const saved = isSaved && (await store.readSupervision('work', id))
    if (!saved || !this.#isHeld(saved)) throw lost()
    this.#work = saved
  }

  /** Lets others have the work before the minute is over. */
  async release() {
    const { store } = this.#books
    const work = await store.readSupervision('work', this.#work.id)
    if (!work || !this.#isSameLease(work)) return
    await store.commitSupervision({
      work: {
        ...work,
        revision: work.revision + 1,
        checkpoint: { ...work.checkpoint, effectLease: null, effectLeaseUntil: null },
      },
      expectedRevisions: { [`work:${work.id}`]: work.revision },
    })
  }

  #isHeld(stored: WorkRecord) {
    const until = Date.parse(String(stored.checkpoint.effectLeaseUntil))
    const isInTime = until > this.#books.clock.now().getTime()
    return stored.state === 'reconcile' && this.#isSameLease(stored) && isInTime
  }

  #isSameLease({ generation, checkpoint }: WorkRecord) {
    const own = this.#work
    return generation === own.generation && checkpoint.effectLease === own.checkpoint.effectLease
  }
}

function epochOf({ checkpoint }: WorkRecord) {
  return Number(checkpoint.effectEpoch ?? 0)
}

function lost() {
  return new ProductError('cancelled', 'Reconciling the changes of a routine has ended.')
}
