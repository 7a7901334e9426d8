import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import { sameWorkIdentity } from '../../shared/node/supervision/workIdentity.ts'
import { canGoOn } from '../../shared/node/supervision/workRecord.ts'
import type { MemoryEffect, MutationJournal } from '../../shared/records/memoryChanges.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { AdmittedSources } from './AdmittedSources.ts'
import { SavedCaptures } from './SavedCaptures.ts'
import { SavedReviews } from './SavedReviews.ts'
import { SavedStages } from './SavedStages.ts'
import { discoveriesToRepeat, sourcesToRead } from './sourcesToRead.ts'
import type { TurnContext } from './TurnContext.ts'
import { isSameOrReconciled, pinned, TurnOwner } from './TurnOwner.ts'

const refusal = 'The routine write intent could not be saved.'

/** The work that did something, as records of its results name it. */
interface PlacementOwner {
  workId: string
  generation: number
}

/** All that a turn writes down for later: what it changes in memory, and what it has found out. */
export class RoutineTurnJournal implements MutationJournal {
  #owner: TurnOwner
  #stepId: string
  /** Changes that are made together would refuse each other, since each names the work's revision. */
  #queue = new KeyedSerialQueue()
  readonly acquisitionScopes: AdmittedSources
  /** Results of the AI's work, for a later turn of the same work. */
  readonly stages: SavedStages
  /** The same for what was read from sources. */
  readonly acquisitionStages: SavedStages
  readonly reviews: SavedReviews
  readonly publication: SavedCaptures

  constructor(context: TurnContext, run: RoutineOccurrence, routineId?: string, stepId?: string) {
    this.#owner = new TurnOwner(context, run, routineId)
    this.#stepId = stepId ?? routineId ?? run.routineIds[0]!
    const queue = this.#queue
    this.acquisitionScopes = new AdmittedSources(this.#owner, queue)
    this.stages = new SavedStages(this.#owner, queue, 'analysis')
    this.acquisitionStages = new SavedStages(this.#owner, queue, 'acquisition')
    this.reviews = new SavedReviews(this.#owner, routineId)
    this.publication = new SavedCaptures(this.#owner)
  }

  async assertCurrent() {
    await this.#owner.check()
  }

  /** Before a document changes: a crash then leaves nothing that nobody knows of. */
  async prepare(effect: MemoryEffect) {
    await this.#queue.run('work', () =>
      this.#owner.save((work) => ({ ...pinned(work), stage: 'commit' }), refusal, {
        action: 'prepare',
        effect: { ...effect, stepId: this.#stepId },
      }),
    )
  }

  async committed(mutation: MemoryMutation) {
    await this.#queue.run('work', () =>
      this.#owner.save(pinned, refusal, { action: 'commit', mutation }),
    )
  }

  sourceTargets() {
    return sourcesToRead(this.#owner)
  }

  sourceDiscoveryTargets() {
    return discoveriesToRepeat(this.#owner)
  }

  async placementOwner(): Promise<PlacementOwner> {
    const { id, generation } = await this.#owner.check()
    return { workId: id, generation }
  }

  /** Whether this turn may go on with something that another work has placed by itself. */
  async mayResumePlacement({ workId, generation }: PlacementOwner) {
    const owner = await this.#owner.check()
    const work = await this.#owner.context.store.readSupervision('work', workId)
    return (
      work !== null &&
      isSameOrReconciled(work, generation) &&
      canGoOn(work) &&
      sameWorkIdentity(owner, work)
    )
  }
}
