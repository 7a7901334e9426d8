/*
 * Turns proposals into tasks, or keeps them as suggestions until the user answers. Automatic
 * proposals and the user's acceptance meet in one placement routine, which asks a PlacementBatch
 * what is already known of each source and handles only the rest as new. The writes have a fixed
 * order: candidate files, tasks, the index of processed sources, then removal of the files of
 * accepted candidates. A stop between two steps therefore leaves something from which the next run
 * can go on. The public methods that change anything take the documents' write turn, and the
 * private ones rely on being called inside it.
 */
import { randomUUID } from 'node:crypto'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { inParallel } from '../../shared/inParallel.ts'
import { pageOf } from '../../shared/pageOf.ts'
import type { CapturePlacement } from '../../shared/records/taskCapture.ts'
import {
  type Obligation,
  type ObligationCandidate,
  type ObligationDraft,
  type ObligationMutationResult,
  type ObligationPatch,
  obligationCandidateSchema,
  obligationDraftSchema,
  obligationPatchSchema,
} from '../../shared/records/tasks.ts'
import type { TaskDocumentRepository } from '../documents/TaskDocumentRepository.ts'
import { normalizeCounterparty } from '../identityKeys.ts'
import type { TaskDays } from '../lists/TaskDays.ts'
import { newTask, type TaskService } from '../TaskService.ts'
import { PlacementBatch, type PlacementGuard, type PriorPlacement } from './PlacementBatch.ts'
import type { TaskCandidateStore } from './TaskCandidateStore.ts'

export interface PlacementItem {
  candidate: ObligationCandidate
  /** Makes a new one a task at once, without the user's review. */
  autoAccept: boolean
}

/**
 * Of several items with the same new source, only the one that made the task gets 'accepted' with
 * its mutation. The others get the same task as 'existing'.
 */
export type CandidatePlacementResult =
  { status: 'accepted'; mutation: ObligationMutationResult } | PriorPlacement

interface PlacementOptions {
  guard?: PlacementGuard
  /** Suggestions that the user accepts. */
  own?: ReadonlySet<string>
  /** What the user adds to them. */
  extra?: Pick<Obligation, 'reviewNotes'>
}

interface NewPlacement {
  candidateId: string
  /**
   * Chosen before the task is written, so that later items of the same batch can already refer to
   * it.
   */
  obligationId: string
  draft: ObligationDraft & Pick<Obligation, 'reviewNotes'>
}

interface Needs {
  documents: TaskDocumentRepository
  candidates: TaskCandidateStore
  days: TaskDays
  tasks: Pick<TaskService, 'update'>
}

/**
 * The proposed tasks. Whoever proposes one, it becomes a task only through here: once for each source,
 * and never again after the user has dismissed it. What a stop interrupts, the next placement of the
 * same sources finishes.
 */
export class TaskSuggestions {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  // The user's review.

  /** A page of those that concern today. */
  async reviewToday(cursor: string | null, limit: number) {
    // Filtered before paging, so a page is filled with matching suggestions as long as there are
    // enough of them.
    const { concerns } = this.#needs.days.today()
    const candidates = await this.#needs.candidates.all()
    return reviewPage(
      candidates.filter(({ draft }) => concerns(draft)),
      cursor,
      limit,
    )
  }

  async reviewAll(cursor: string | null, limit: number) {
    return reviewPage(await this.#needs.candidates.all(), cursor, limit)
  }

  /** Answers the first page of what is left. */
  async resolveCandidates(candidateIds: string[], disposition: 'accept' | 'dismiss') {
    const { documents, candidates, days } = this.#needs
    await documents.withWrite(async () => {
      // A set, so that an id given twice asks for one candidate and doesn't fail the count below.
      const wanted = new Set(candidateIds)
      const selected = (await candidates.all()).filter(({ candidateId }) => wanted.has(candidateId))
      // Refuses the whole request before anything is changed: with four ids and three found, none
      // is accepted or dismissed.
      if (selected.length < wanted.size)
        throw new ProductError('not-found', 'One or more task candidates no longer exist')
      if (disposition === 'accept') return this.#acceptAll(selected)
      await candidates.suppress(selected, days.now())
    })
    // Read after the write turn has ended, so it shows the outcome of this call.
    return this.reviewAll(null, 100)
  }

  /** Accepts a suggestion as the user has changed it. */
  editAndAcceptCandidate(candidateId: string, change: ObligationPatch) {
    const { documents, candidates, tasks } = this.#needs
    return documents.withWrite(async () => {
      const waiting = await candidates.all()
      const candidate = waiting.find((candidate) => candidate.candidateId === candidateId)
      if (!candidate) throw new ProductError('not-found', 'Task candidate not found')
      const patch = obligationPatchSchema.parse(change)
      const { draft } = candidate
      // Looks for a task that cites all sources of the draft, which means the suggestion was
      // accepted before but its file stayed. A task that cites only one of two sources doesn't
      // count. The user's change then goes to that task instead of making a second one.
      const task = (await documents.list()).find(({ sources }) =>
        draft.sources.every(({ fingerprint }) =>
          sources.some((source) => source.fingerprint === fingerprint),
        ),
      )
      if (task) {
        // The update comes before the suggestion is settled. If it fails, for instance, the
        // suggestion is still there and the user can try again.
        const result = await tasks.update(task.obligationId, task.revision, patch)
        await this.#settle(candidate, task.obligationId)
        return result
      }
      // The review notes are a field of the task and not of the draft, so they travel separately
      // while the other changes are merged and checked as a draft.
      const { reviewNotes, ...fields } = patch
      const edited = { ...candidate, draft: obligationDraftSchema.parse({ ...draft, ...fields }) }
      // An empty result means that the sources were dismissed, so there is no task to answer with.
      const [result] = await this.#accept([edited], reviewNotes && { reviewNotes })
      if (result) return result
      throw alreadyDismissed()
    })
  }

  // Proposals.

  /** Places a batch, and answers what became of each item. */
  async promoteCandidates(items: PlacementItem[], guard?: PlacementGuard) {
    // An empty batch doesn't wait for the write turn.
    if (!items.length) return []
    return this.#needs.documents.withWrite(() => this.#place(items, { guard }))
  }

  /** Places one, and answers only its status. */
  async stageCandidate(candidate: ObligationCandidate, autoAccept: boolean) {
    const [result] = await this.promoteCandidates([{ candidate, autoAccept }])
    if (result) return result.status
    throw new ProductError('validation-failed', 'The task candidate could not be placed')
  }

  /**
   * Whether a saved placement still is as its receipt says. `superseded`: the user has gone on with
   * it since, and nothing is wrong.
   */
  async verifyCapturePlacement(
    placement: CapturePlacement,
  ): Promise<'verified' | 'superseded' | 'uncertain'> {
    // Only reads, and takes no write turn. 'uncertain' is kept for records that contradict each
    // other, such as a task that doesn't cite the source it was made from.
    const { documents, candidates } = this.#needs
    const { kind, fingerprint } = placement
    const cites = ({ sources }: Pick<Obligation, 'sources'>) =>
      sources.some((source) => source.fingerprint === fingerprint)

    if (kind === 'accepted' || kind === 'existing') {
      const { obligationId, revision } = placement
      const task = await documents.find(obligationId)
      // Deleted or damaged by somebody since.
      if (!task) return 'superseded'
      if (!cites(task)) return 'uncertain'
      // Any edit gives another revision, and that counts as the user having gone on, not as an
      // error.
      return task.revision === revision ? 'verified' : 'superseded'
    }
    // Three answers matter here: null for a dismissed source, undefined for one that was never
    // placed, and otherwise the id of its task. The comparisons below must stay strict to keep the
    // first two apart.
    const processed = await candidates.processedFingerprint(fingerprint)
    if (kind === 'suppressed') return processed === null ? 'verified' : 'uncertain'
    const candidate = await candidates.get(placement.candidateId)
    // A suggestion that still waits decides the matter, whatever the index says.
    if (candidate) return cites(candidate.draft) ? 'verified' : 'uncertain'
    if (processed === null) return 'superseded'
    // Neither a file nor an index entry is left, so nothing explains where the queued suggestion
    // went.
    if (processed === undefined) return 'uncertain'
    // The suggestion was accepted since. The receipt holds as long as the task still cites its
    // source.
    const task = await documents.find(processed)
    if (!task) return 'superseded'
    return cites(task) ? 'verified' : 'uncertain'
  }

  /** In one batch; one by one when that fails, so that one at fault doesn't hold up the others. */
  async #acceptAll(selected: ObligationCandidate[]) {
    // A single candidate isn't tried again, since that would only repeat the same attempt. In the
    // second round, a task that the failed batch had already created comes back as existing and
    // still counts as accepted.
    const accepted = await this.#accept(selected).catch(async (failure) => {
      if (selected.length === 1) throw failure
      const results: ObligationMutationResult[] = []
      for (const candidate of selected) results.push(...(await this.#accept([candidate])))
      return results
    })
    // A dismissed candidate adds no result. Of three with one dismissed, two results come back and
    // this throws, though those two are tasks by now.
    if (accepted.length < selected.length) throw alreadyDismissed()
  }

  /** Leaves out those whose sources the user has dismissed. */
  async #accept(
    selected: ObligationCandidate[],
    extra?: Pick<Obligation, 'reviewNotes'>,
  ): Promise<ObligationMutationResult[]> {
    const { documents, days } = this.#needs
    // Tells the batch which waiting suggestions the user is accepting in this call.
    const own = new Set(selected.map(({ candidateId }) => candidateId))
    const items = selected.map((candidate) => ({ candidate, autoAccept: true }))
    const placed = await this.#place(items, { own, extra })
    const results: ObligationMutationResult[] = []
    // The results come in the order of the items, so the index leads back to the selected
    // candidate.
    for (const [index, result] of placed.entries()) {
      if (result.status === 'accepted') results.push(result.mutation)
      if (result.status !== 'existing') continue
      // The suggestion has outlived its task's beginning.
      await this.#settle(selected[index]!, result.obligationId)
      const task = await documents.read(result.obligationId)
      // This call didn't create the task, so it has nothing to offer for undoing.
      results.push({ obligation: days.today().show(task), undoAvailable: false })
    }
    return results
  }

  /** The suggestion has become this task. */
  async #settle({ candidateId, draft }: ObligationCandidate, obligationId: string) {
    const { candidates } = this.#needs
    // The index is written before the file is removed. After a stop in between, the leftover
    // file's sources already point to their task. In the opposite order, a stop could lose both
    // traces.
    await candidates.markProcessedBatch(
      draft.sources.map(({ fingerprint }) => [fingerprint, obligationId]),
    )
    await candidates.remove(candidateId)
  }

  async #place(
    items: PlacementItem[],
    { guard, own = new Set(), extra }: PlacementOptions,
  ): Promise<CandidatePlacementResult[]> {
    const { documents, candidates } = this.#needs
    // All items are checked before anything is read or written, so one invalid candidate refuses
    // the whole batch.
    const valid = items.map(({ candidate, autoAccept }) => ({
      candidate: checkCandidate(candidate),
      autoAccept,
    }))
    const batch = await PlacementBatch.read({ documents, candidates, guard, own })
    const placementOwner = await guard?.placementOwner?.()
    const results: CandidatePlacementResult[] = []
    const toSave: ObligationCandidate[] = []
    const toCreate: NewPlacement[] = []
    for (const { candidate, autoAccept } of valid) {
      // Gives either a finished result, recognised by its status, or the candidate to place. From
      // here on the id and the draft come from that answer and not from the item.
      const settled = await batch.settle(candidate, autoAccept)
      if ('status' in settled) {
        results.push(settled)
        continue
      }
      const placementIntent = autoAccept ? 'automatic' : 'review'
      // Intent and owner are stored with the candidate, so a later placement can tell an
      // interrupted automatic one from a suggestion for review, and whose it was.
      toSave.push({ ...settled, placementIntent, placementOwner })
      const { candidateId, draft } = settled
      const obligationId = randomUUID()
      // The revision is known once the task is written.
      const result: PriorPlacement = autoAccept
        ? { status: 'existing', obligationId, revision: '' }
        : { status: 'queued', candidateId }
      // Must happen before the next item is looked at. With two automatic items for one source,
      // the first is noted for creation and the second is settled with the first one's obligation
      // id.
      batch.decide(settled, result)
      results.push(result)
      if (autoAccept) toCreate.push({ candidateId, obligationId, draft: { ...draft, ...extra } })
    }
    // If the guard refuses here, none of the new candidates has been saved yet.
    await batch.assertCurrent()
    // Saved first, so that after a stop the next placement can finish them.
    await inParallel(toSave, (candidate) => candidates.put(candidate))
    const created = await this.#createTasks(toCreate, batch)
    // Queued and suppressed results pass unchanged, and so does an existing one whose task wasn't
    // created in this call.
    return results.map((result) => {
      if (result.status !== 'existing') return result
      const mutation = created.get(result.obligationId)
      if (!mutation) return result
      // The first one has made the task, the others have met it.
      created.delete(result.obligationId)
      // Written into the object that the batch was given as its decision, so a later item that was
      // answered with this same object carries the real revision in place of the empty one.
      result.revision = mutation.obligation.revision
      return { status: 'accepted', mutation }
    })
  }

  async #createTasks(placements: NewPlacement[], batch: PlacementBatch) {
    const { documents, candidates, days } = this.#needs
    if (!placements.length) return new Map<string, ObligationMutationResult>()
    // The guard is asked again before each of the three writing steps, so work that is no longer
    // current stops between them and leaves the candidate files in place.
    await batch.assertCurrent()
    const now = days.now()
    // The draft's fields go over the defaults of a new task, and the origin comes last so that
    // neither can replace it.
    const saved = await documents.createBatch(
      placements.map(({ obligationId, draft }) => ({
        ...newTask(obligationId, now),
        ...draft,
        origin: 'extracted',
      })),
    )
    // Thrown before the index is marked and the files are removed, so the saved candidates remain
    // for another placement.
    if (saved.length !== placements.length)
      throw new ProductError('conflict', 'The task batch did not return a result for every item')
    await batch.assertCurrent()
    // Every source of a task gets its own entry, so a later proposal can be matched by any one of
    // them. As in #settle, this comes before the removal.
    await candidates.markProcessedBatch(
      saved.flatMap(({ task }) =>
        task.sources.map(({ fingerprint }) => [fingerprint, task.obligationId] as const),
      ),
    )
    await batch.assertCurrent()
    await inParallel(placements, ({ candidateId }) => candidates.remove(candidateId))
    const { show } = days.today()
    // Keyed by the ids chosen in #place, which is how each result finds its mutation. Of the undo
    // token, only whether there is one is passed on.
    return new Map(
      saved.map(({ task, undoToken }) => [
        task.obligationId,
        { obligation: show(task), undoAvailable: undoToken !== null },
      ]),
    )
  }
}

/**
 * Returns the error and leaves the throw to the callers, where it visibly ends the path.
 */
function alreadyDismissed() {
  const message = 'This task suggestion was already dismissed or changed.'
  return new ProductError('conflict', message)
}

function checkCandidate(candidate: ObligationCandidate) {
  const { draft } = candidate
  // Normalized before the check, in a copy, so the caller's candidate stays as it was and the
  // normalized form is the one compared and saved.
  const counterparty = normalizeCounterparty(draft.counterparty)
  return obligationCandidateSchema.parse({ ...candidate, draft: { ...draft, counterparty } })
}

function reviewPage(candidates: ObligationCandidate[], cursor: string | null, limit: number) {
  // A limit outside 1 to 200 is moved to the nearest bound: 0 gives 1, and 500 gives 200.
  return pageOf(candidates, cursor, Math.min(Math.max(limit, 1), 200))
}
