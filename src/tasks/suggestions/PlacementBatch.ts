import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import type {
  ObligationCandidate,
  ObligationDraft,
  PlacementOwner,
  StoredObligation,
} from '../../shared/records/tasks.ts'
import type { TaskDocumentRepository } from '../documents/TaskDocumentRepository.ts'
import type { Disposition, TaskCandidateStore } from './TaskCandidateStore.ts'

/** For work that another turn may have taken over meanwhile. */
export interface PlacementGuard {
  assertCurrent(): void | Promise<void>
  /** Kept with what is placed automatically, so that the same work can finish it. */
  placementOwner?(): PlacementOwner | Promise<PlacementOwner>
  /** Whether this work may finish what the owner has begun to place. */
  mayResumePlacement?(owner: PlacementOwner): boolean | Promise<boolean>
}

/** What a source has become before this proposal came. */
export type PriorPlacement =
  | { status: 'existing'; obligationId: string; revision: string }
  | { status: 'queued'; candidateId: string }
  | { status: 'suppressed' }

interface Needs {
  documents: TaskDocumentRepository
  candidates: TaskCandidateStore
  guard: PlacementGuard | undefined
  /** Suggestions that the user accepts: they don't stand in their own way. */
  own: ReadonlySet<string>
}

/** All that is known of sources when a batch of proposals is placed. */
export class PlacementBatch {
  #needs: Needs
  #processed: Map<string, string | null>
  #tasks: Map<string, StoredObligation>
  #waiting: Map<string, ObligationCandidate>
  #suggestions: ObligationCandidate[]
  /** What earlier proposals of this batch become. */
  #decided = new Map<string, PriorPlacement>()

  private constructor(
    needs: Needs,
    tasks: StoredObligation[],
    suggestions: ObligationCandidate[],
    processed: Map<string, string | null>,
  ) {
    this.#needs = needs
    this.#suggestions = suggestions
    this.#processed = processed
    this.#tasks = bySource(tasks, ({ sources }) => sources)
    this.#waiting = bySource(suggestions, ({ draft }) => draft.sources)
  }

  static async read(needs: Needs) {
    const { documents, candidates } = needs
    return new PlacementBatch(
      needs,
      await documents.list(),
      await candidates.all(),
      await candidates.processed(),
    )
  }

  async assertCurrent() {
    await this.#needs.guard?.assertCurrent()
  }

  /** Later proposals from the same sources come to the same. */
  decide({ draft }: ObligationCandidate, result: PriorPlacement) {
    for (const { fingerprint } of draft.sources) this.#decided.set(fingerprint, result)
  }

  /**
   * What became of the first of its sources that was seen before; else the candidate to place, which
   * may be one whose placement was interrupted. Also mends what an interrupted placement has left.
   */
  async settle(
    candidate: ObligationCandidate,
    isAutomatic: boolean,
  ): Promise<PriorPlacement | ObligationCandidate> {
    let placed = candidate
    for (const { fingerprint } of candidate.draft.sources) {
      const prior = this.#decided.get(fingerprint) ?? (await this.#priorTask(fingerprint))
      if (prior) return prior
      const waiting = this.#waiting.get(fingerprint)
      if (!waiting || this.#needs.own.has(waiting.candidateId)) continue
      if (!isAutomatic || !(await this.#mayTakeOver(waiting, candidate)))
        return { status: 'queued', candidateId: waiting.candidateId }
      placed = { ...candidate, candidateId: waiting.candidateId }
    }
    return placed
  }

  async #priorTask(fingerprint: string): Promise<PriorPlacement | undefined> {
    const { documents } = this.#needs
    const known = this.#processed.get(fingerprint)
    if (known === null) {
      await this.#removeSuppressed()
      return { status: 'suppressed' }
    }
    if (known === undefined) {
      const task = this.#tasks.get(fingerprint)
      return task && this.#repair(task)
    }
    const task = await documents.find(known)
    if (!task) {
      const revision = await documents.unlistedRevision(known)
      // A mistake in a note isn't the user's wish to be rid of the task.
      if (revision) return { status: 'existing', obligationId: known, revision }
      await this.#mark([[fingerprint, null]])
      return { status: 'suppressed' }
    }
    if (task.sources.some((source) => source.fingerprint === fingerprint)) return this.#repair(task)
    const message = 'The saved task source identity could not be verified.'
    throw new ProductError('uncertain-outcome', message, { obligationId: known })
  }

  /** Finishes what was interrupted after the task was written. */
  async #repair(task: StoredObligation): Promise<PriorPlacement> {
    const { obligationId, revision, state, sources } = task
    const disposition = state === 'dismissed' ? null : obligationId
    const unmarked = sources.filter(({ fingerprint }) => {
      const known = this.#processed.get(fingerprint)
      return known === undefined || (disposition === null && known !== null)
    })
    await this.#mark(unmarked.map(({ fingerprint }) => [fingerprint, disposition]))
    const cited = new Set(sources.map(({ fingerprint }) => fingerprint))
    await this.#removeLeftovers((fingerprint) => cited.has(fingerprint))
    if (disposition === null) return { status: 'suppressed' }
    return { status: 'existing', obligationId, revision }
  }

  #removeSuppressed() {
    return this.#removeLeftovers((fingerprint) => this.#processed.get(fingerprint) === null)
  }

  /** Removes the suggestions all of whose sources are settled, whatever the user made of the task. */
  async #removeLeftovers(isSettled: (fingerprint: string) => boolean) {
    const { candidates } = this.#needs
    const isLeftover = ({ draft }: ObligationCandidate) =>
      draft.sources.every(({ fingerprint }) => isSettled(fingerprint))
    for (const suggestion of this.#suggestions.filter(isLeftover)) {
      await this.assertCurrent()
      const current = await candidates.get(suggestion.candidateId)
      if (!current || !isSameJson(current, suggestion)) continue
      await this.assertCurrent()
      await candidates.remove(suggestion.candidateId)
    }
    this.#suggestions = this.#suggestions.filter((suggestion) => !isLeftover(suggestion))
  }

  /** Whether the waiting one is the same proposal, saved by an automatic placement that never ended. */
  async #mayTakeOver(waiting: ObligationCandidate, candidate: ObligationCandidate) {
    const { guard } = this.#needs
    const { placementIntent, placementOwner, confidence, reviewReasons } = waiting
    const wasAutomatic =
      placementIntent === 'automatic' && confidence === 'high' && !reviewReasons.length
    if (!wasAutomatic || !isSameJson(identity(waiting.draft), identity(candidate.draft)))
      return false
    if (!guard) return true
    return !!placementOwner && !!(await guard.mayResumePlacement?.(placementOwner))
  }

  async #mark(dispositions: Disposition[]) {
    if (!dispositions.length) return
    await this.assertCurrent()
    await this.#needs.candidates.markProcessedBatch(dispositions)
    for (const [fingerprint, obligationId] of dispositions)
      this.#processed.set(fingerprint, obligationId)
  }
}

/** Each source gets a new id whenever it is read. */
function identity(draft: ObligationDraft) {
  const sources = draft.sources.map((source) => ({ ...source, sourceId: 'identity-only' }))
  return { ...draft, sources }
}

function bySource<T>(holders: T[], sourcesOf: (holder: T) => ObligationDraft['sources']) {
  return new Map(
    holders.flatMap((holder) =>
      sourcesOf(holder).map(({ fingerprint }) => [fingerprint, holder] as const),
    ),
  )
}
