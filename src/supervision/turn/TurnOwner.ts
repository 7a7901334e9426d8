import { ProductError } from '../../shared/errors/ProductError.ts'
import type { SupervisionCommit } from '../../shared/node/routineStore/supervisionCommit.ts'
import { assertRecoveryScope } from '../../shared/node/supervision/recoveryScope.ts'
import type { ExecutionOwner } from '../../shared/node/supervision/stageSnapshots.ts'
import type { WriteIntentAction } from '../../shared/node/supervision/workEffects.ts'
import { sameWorkIdentity } from '../../shared/node/supervision/workIdentity.ts'
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { untilCommitted } from '../untilCommitted.ts'
import type { ExecutionScope } from './ExecutionScopes.ts'
import { workOfStep } from './runWorks.ts'
import type { TurnContext } from './TurnContext.ts'

interface RelatedWork {
  generation: number
  revision: number
  /** Its saved publication is part of this work's own from now on. */
  isParent: boolean
}

/**
 * The work in whose name a turn writes. It is read anew before everything that depends on it: a turn
 * that was stopped, replaced or recovered meanwhile must not write any more.
 */
export class TurnOwner {
  readonly context: TurnContext
  readonly run: RoutineOccurrence
  #stepId: string | undefined
  #scope: ExecutionScope | undefined
  #admitted: { id: string; generation: number; effectEpoch: unknown } | undefined
  /** Works of earlier runs whose results this turn builds on. */
  #related = new Map<string, RelatedWork>()
  #recoveredRevisions: [id: string, revision: number][] = []
  /** As it was last saved here, if the store has added nothing to it. */
  #saved: WorkRecord | undefined

  constructor(context: TurnContext, run: RoutineOccurrence, stepId?: string) {
    this.context = context
    this.run = run
    this.#stepId = stepId
    this.#scope = context.scopes.present
  }

  /** The work as it is now. Fails when it is not this turn's any more. */
  async check(): Promise<WorkRecord> {
    const { scopes, store } = this.context
    scopes.assertCurrent(this.#scope)
    this.#admitted ??= await this.#find()
    const work = await store.readSupervision('work', this.#admitted.id)
    if (!work || !this.#isOwn(work)) {
      throw new ProductError('cancelled', 'Routine write admission has stopped.')
    }
    await this.#checkRelated(work)
    await this.#checkRecovered(work)
    scopes.assertCurrent(this.#scope)
    return work
  }

  /**
   * Asks the store in the turn's name, which it checks together with the request. Again when the work
   * has changed in between: a turn may save what it finds out while it changes the memory.
   */
  async ask<Answer>(request: (owner: ExecutionOwner) => Promise<Answer>): Promise<Answer> {
    let refusal: unknown
    const answered = await untilCommitted(async () => {
      const owner = await this.#execution()
      try {
        return { answer: await request(owner) }
      } catch (failure) {
        if (!(failure instanceof ProductError) || failure.code !== 'conflict') throw failure
        refusal = failure
        return false
      }
    })
    if (answered) return answered.answer
    throw refusal
  }

  /** Changes the work, unless the change answers nothing; answers the work as it is then. */
  async save(
    change: (work: WorkRecord) => WorkRecord | undefined,
    refusal: string,
    effectChange?: WriteIntentAction,
  ) {
    const saved = await untilCommitted(async () => {
      // The next change of memory need not ask first: the store refuses it if the work is another now.
      const work = (effectChange && this.#takeSaved()) ?? (await this.check())
      const changed = change(work)
      if (!changed) return work
      const next = { ...changed, revision: work.revision + 1 }
      const commit: SupervisionCommit = {
        work: next,
        expectedRevisions: this.#expectedRevisions(work),
        ...(effectChange && { effectChange }),
      }
      const isSaved = await this.context.store.commitSupervision(commit)
      // The store counts a change when it is announced.
      this.#saved = isSaved && effectChange?.action !== 'prepare' ? next : undefined
      return isSaved && next
    })
    if (saved) return saved
    throw new ProductError('conflict', refusal)
  }

  /** From now on the turn goes on only while the work that it builds on stays what it is. */
  relyOn({ id, generation }: Pick<WorkRecord, 'id' | 'generation'>, { isParent = false } = {}) {
    const known = this.#related.get(id)
    this.#related.set(id, {
      generation: Math.max(generation, known?.generation ?? 0),
      // Read with the next check.
      revision: 0,
      isParent: isParent || known?.isParent === true,
    })
  }

  get parents() {
    return [...this.#related]
      .filter(([, { isParent }]) => isParent)
      .map(([workId, { generation }]) => ({ workId, generation }))
  }

  #takeSaved() {
    this.context.scopes.assertCurrent(this.#scope)
    const work = this.#saved
    this.#saved = undefined
    return work
  }

  async #execution(): Promise<ExecutionOwner> {
    const { id, workspaceId, generation, revision, checkpoint } = await this.check()
    const { occurrenceId, dispatch } = this.run
    return {
      workId: id,
      workspaceId,
      generation,
      revision,
      occurrenceId,
      runGeneration: this.run.generation ?? 0,
      turn: dispatch?.turn ?? 0,
      executionToken: this.#scope?.token ?? String(checkpoint.executionToken),
    }
  }

  async #find() {
    const { workspaceId, occurrenceId } = this.run
    const works = await this.context.store.workForOccurrence(workspaceId, occurrenceId)
    const work = workOfStep(this.run, works, this.#stepId)
    if (!work) throw new ProductError('cancelled', 'Routine write admission is unavailable.')
    const { id, generation, checkpoint } = work
    return { id, generation, effectEpoch: checkpoint.effectEpoch ?? 0 }
  }

  #isOwn(work: WorkRecord) {
    const { generation, checkpoint } = work
    return (
      generation === this.#admitted?.generation &&
      (checkpoint.effectEpoch ?? 0) === this.#admitted.effectEpoch &&
      (!this.#scope || checkpoint.executionToken === this.#scope.token) &&
      canGoOn(work)
    )
  }

  async #checkRelated(owner: WorkRecord) {
    for (const [id, related] of this.#related) {
      const work = await this.context.store.readSupervision('work', id)
      const isKept =
        work &&
        isSameOrReconciled(work, related.generation) &&
        canGoOn(work) &&
        sameWorkIdentity(owner, work)
      if (!isKept) {
        throw new ProductError('cancelled', 'The saved publication owner has stopped.')
      }
      related.generation = work.generation
      related.revision = work.revision
    }
  }

  /** The works of earlier runs that this one makes good. */
  async recoveredWorks() {
    const { workspaceId, occurrenceId, retry } = this.run
    const workIds = retry?.supervision?.workIds
    if (!workIds) return []
    const works = await this.context.store.workForOccurrence(workspaceId, occurrenceId)
    return works.filter(({ id }) => workIds.includes(id))
  }

  async #checkRecovered(owner: WorkRecord) {
    const works = await this.recoveredWorks()
    assertRecoveryScope(owner, this.run, works)
    this.#recoveredRevisions = works.map(({ id, revision }) => [id, revision])
  }

  #expectedRevisions(work: WorkRecord) {
    const related = [...this.#related].map(([id, { revision }]) => [id, revision] as const)
    const read = [...related, ...this.#recoveredRevisions, [work.id, work.revision] as const]
    return Object.fromEntries(read.map(([id, revision]) => [`work:${id}`, revision]))
  }
}

/** Whether a work is of a generation, or its effects were compared for the one that followed. */
export function isSameOrReconciled({ generation, expectedRevisions }: WorkRecord, known: unknown) {
  if (generation === known) return true
  return (
    typeof known === 'number' &&
    generation > known &&
    expectedRevisions.effectsGeneration === String(generation)
  )
}

/** Keeps the work while something of it can be undone. A pin set for another reason stays as it is. */
export function pinned(work: WorkRecord): WorkRecord {
  const { retentionPinned, expectedRevisions } = work
  if (retentionPinned) return work
  return {
    ...work,
    retentionPinned: true,
    expectedRevisions: { ...expectedRevisions, retentionOwner: 'local-effects-1' },
  }
}
