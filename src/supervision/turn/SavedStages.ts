import type { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import type { StageSnapshotKey } from '../../shared/node/supervision/stageSnapshots.ts'
import type { LocalContinuationKind } from '../../shared/records/routines.ts'
import type { TurnOwner } from './TurnOwner.ts'

/** Values that a turn saves under digests, so that a later turn need not work them out again. */
export class SavedStages {
  #owner: TurnOwner
  #queue: KeyedSerialQueue
  #purpose: NonNullable<StageSnapshotKey['purpose']>

  constructor(
    owner: TurnOwner,
    queue: KeyedSerialQueue,
    purpose: NonNullable<StageSnapshotKey['purpose']>,
  ) {
    this.#owner = owner
    this.#queue = queue
    this.#purpose = purpose
  }

  read(key: string) {
    return this.#inTurn(key, (request) => this.#owner.context.store.readStageSnapshot(request))
  }

  /** With `localContinuation`, a later turn can finish the work from this value without the AI. */
  write(key: string, value: string, localContinuation?: LocalContinuationKind) {
    // A text cut inside a character would not be the same when it is read.
    const whole = value.toWellFormed()
    const content = { value: whole, ...(localContinuation && { localContinuation }) }
    return this.#inTurn(key, (request) =>
      this.#owner.context.store.writeStageSnapshot({ ...request, ...content }),
    )
  }

  remove(key: string) {
    return this.#inTurn(key, (request) => this.#owner.context.store.removeStageSnapshot(request))
  }

  /** One after the other: a write may raise the work's revision, which the next request names. */
  #inTurn<T>(key: string, work: (request: StageSnapshotKey) => Promise<T>) {
    return this.#queue.run('work', () =>
      this.#owner.ask((owner) => work({ key, purpose: this.#purpose, owner })),
    )
  }
}
