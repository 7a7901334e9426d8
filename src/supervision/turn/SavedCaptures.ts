/*
 * Keeps what a capture has found in the checkpoint of the turn's work, and tells a later turn what
 * is still to be placed. Saving stores the publication with its digest, generation and parents.
 * Loading goes through the turn's own work and the captures of recovered runs, and notes on the
 * owner which works the turn relies on; a later save records these as parents, so a recovery has
 * to load first. Where candidates disagree, the outcome is reported as uncertain and none is
 * picked.
 */
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import {
  captureBatchProven,
  captureBatchVerified,
  publishedCaptureSettled,
} from '../../shared/node/supervision/captureProofs.ts'
import {
  type CapturePublication,
  captureBatchCheckpointSchema,
  capturePublicationSchema,
} from '../../shared/node/supervision/capturePublication.ts'
import { verifyCheckpointProof } from '../../shared/node/supervision/checkpointProofs.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import {
  canReuseStageSnapshot,
  reusableStageOrigins,
} from '../../shared/node/supervision/stageReuse.ts'
import { sameWorkIdentity, stageOriginSchema } from '../../shared/node/supervision/workIdentity.ts'
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { CheckpointProofReference } from '../../shared/records/routineProgress.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { type CaptureReceipt, captureBatchHasMore } from '../../shared/records/taskCapture.ts'
import { rootWorks } from './runWorks.ts'
import { pinned, type TurnOwner } from './TurnOwner.ts'

/**
 * Limits the lineage to 512 origins. A longer one fails the save, and on loading it makes the
 * outcome uncertain.
 */
const parentsSchema = z.array(stageOriginSchema).max(512)

interface BatchProgress {
  receipt: CaptureReceipt
  /** Absent when an earlier run has proved the batch. */
  proof?: CheckpointProofReference
}

/** What a task capture has found, saved before its tasks are placed, so that none is placed twice. */
export class SavedCaptures {
  #owner: TurnOwner

  constructor(owner: TurnOwner) {
    this.#owner = owner
  }

  /** The last batch of the capture that is placed and proved, by this run or one that it recovers. */
  async batchProgress(): Promise<BatchProgress | null> {
    // Checked here and once more after the reads, because the turn can lose its work while they
    // are awaited.
    const owner = await this.#owner.check()
    const own = await this.#provenBatch(owner)
    let progress: BatchProgress | null = own ?? null
    // A proven batch of the turn's own work makes the parents irrelevant. Otherwise several
    // parents may answer, but only with equal receipts: one at index 0 and another at index 1 end
    // in an error.
    for (const parent of own ? [] : await this.#provenParents(owner)) {
      const batch = await this.#provenBatch(parent)
      if (!batch) continue
      if (progress && !isSameJson(progress.receipt, batch.receipt)) {
        throw uncertain('Capture parents have different verified progress.')
      }
      this.#owner.relyOn(parent)
      // The proof was verified against the parent's work, not the owner's, so only the receipt is
      // passed on.
      progress = { receipt: batch.receipt }
    }
    await this.#owner.check()
    return progress
  }

  /** A result whose tasks are not all placed yet, of this run or one that it recovers. */
  async load(kind: RoutineId): Promise<CapturePublication | null> {
    const owner = await this.#owner.check()
    assertKind(owner, kind)
    let loaded: CapturePublication | null = null
    // The loop goes on after a hit, so that a second, different result is noticed. Equal results
    // are accepted, and the lineage of each work that holds one is relied on.
    for (const work of [owner, ...(await this.#recoveredCaptures(owner))]) {
      const publication = await this.#unplaced(owner, work)
      if (!publication) continue
      if (loaded && !isSameJson(loaded, publication)) {
        throw uncertain('Distinct saved source batches need separate recovery turns.')
      }
      loaded = publication
      this.#relyOnLineage(owner, work)
    }
    await this.#owner.check()
    return loaded
  }

  async save(publication: CapturePublication) {
    const next = capturePublicationSchema.parse(publication)
    // The checks run on the work that the owner hands to this callback, so kind and replacement
    // are judged by the same checkpoint that the new one is built from.
    await this.#owner.save((work) => {
      assertKind(work, next.kind)
      assertMayReplace(work, next)
      return {
        ...pinned(work),
        stage: 'verification',
        checkpoint: {
          ...work.checkpoint,
          publication: next,
          localContinuationHint: { kind: next.kind, token: recordDigest(next) },
          publicationGeneration: work.generation,
          publicationParents: parentsSchema.parse(this.#owner.parents),
        },
      }
    }, 'The routine write intent could not be saved.')
  }

  /**
   * No readable batch checkpoint means no progress, but one whose proof doesn't match is an error.
   * The receipt comes from the stored proof, and its digest must equal the one in the checkpoint.
   */
  async #provenBatch(work: WorkRecord) {
    const batch = captureBatchCheckpointSchema.safeParse(work.checkpoint.captureBatch).data
    if (!batch) return undefined
    const saved = await this.#store.readReceiptProof(batch.proof.id)
    const { captureReceipt } = verifyCheckpointProof(saved, batch.proof, work, 'task-capture')
    if (captureReceipt && recordDigest(captureReceipt) === batch.receipt) {
      return { receipt: captureReceipt, proof: batch.proof }
    }
    throw uncertain('Capture batch proof has different results.')
  }

  /** Works of earlier runs that have proved a batch and may be gone on from. */
  async #provenParents(owner: WorkRecord) {
    const parents: WorkRecord[] = []
    for (const recovered of await this.#owner.recoveredWorks()) {
      const source = await this.#runOf(recovered.checkpoint.sourceOccurrenceId)
      if (!source) continue
      for (const origin of reusableStageOrigins(owner, this.#owner.run, source, [recovered])) {
        // An origin only points to a work, so the record is read again and must still be reusable
        // and proven by its run. One that isn't is passed over without an error.
        const work = await this.#store.readSupervision('work', origin.workId)
        const isReusable =
          work &&
          canReuseStageSnapshot(owner, source, work, origin) &&
          captureBatchProven(work, source)
        if (isReusable) parents.push(work)
      }
    }
    return parents
  }

  /** The captures whose failure this run makes good. */
  async #recoveredCaptures(owner: WorkRecord) {
    const captures: WorkRecord[] = []
    for (const recovered of await this.#owner.recoveredWorks()) {
      const { workspaceId, routineId, checkpoint } = recovered
      // A recovered work of another workspace or routine ends the whole load, whereas one that
      // names no source run is merely skipped.
      if (workspaceId !== owner.workspaceId || routineId !== owner.routineId) throw stopped()
      const { sourceOccurrenceId } = checkpoint
      if (typeof sourceOccurrenceId !== 'string') continue
      this.#owner.relyOn(recovered)
      const works = await this.#store.workForOccurrence(workspaceId, sourceOccurrenceId)
      captures.push(...rootWorks(works).filter((work) => work.routineId === routineId))
    }
    return captures
  }

  /** The publication of a work unless its run proves that all is placed. */
  async #unplaced(owner: WorkRecord, work: WorkRecord) {
    const { publication: saved, publicationGeneration } = work.checkpoint
    // Nothing saved is a plain answer. A malformed publication goes on as undefined and is
    // reported at the end, after the checks of ownership and generation.
    if (saved === undefined) return undefined
    const publication = capturePublicationSchema.safeParse(saved).data
    const run = await this.#runOf(work.checkpoint.occurrenceId)
    if (run && publication) {
      // For the owner's own work a proven batch is not enough: once index 0 is placed and index 1
      // saved, the checkpoint still has the proof of 0 while 1 has yet to be placed.
      const isProvenElsewhere =
        work.id !== owner.id &&
        work.effectSummary.unsettled === 0 &&
        canGoOn(work) &&
        captureBatchProven(work, run)
      const isPlaced =
        isProvenElsewhere ||
        publishedCaptureSettled(work, run) ||
        captureBatchVerified(work, run, publication)
      if (isPlaced) return undefined
    }
    // Comes after the test for placement, so a stopped work whose tasks are all placed doesn't
    // fail the load.
    if (!canGoOn(work) || !sameWorkIdentity(owner, work)) {
      throw new ProductError(
        'cancelled',
        'The saved publication no longer matches the selected work.',
      )
    }
    const { generation, expectedRevisions } = work
    // A publication saved in generation 2 of a work now at 3 passes only if `effectsGeneration` is
    // '3'.
    const isOfGeneration =
      publicationGeneration === generation ||
      expectedRevisions.effectsGeneration === String(generation)
    if (!isOfGeneration) {
      throw uncertain('The saved publication needs current-generation verification.')
    }
    if (!publication) throw uncertain('The saved publication could not be verified.')
    return publication
  }

  /**
   * Hands on the earlier parents as well as the work itself, so a retry of a retry names both runs
   * before it. The owner is never its own parent.
   */
  #relyOnLineage(owner: WorkRecord, work: WorkRecord) {
    const { data } = parentsSchema.safeParse(work.checkpoint.publicationParents ?? [])
    if (!data) throw uncertain('The saved publication lineage could not be verified.')
    for (const { workId, generation } of data) {
      this.#owner.relyOn({ id: workId, generation }, { isParent: true })
    }
    if (work.id !== owner.id) this.#owner.relyOn(work, { isParent: true })
  }

  get #store() {
    return this.#owner.context.store
  }

  /**
   * Checkpoint values are untyped, so anything but a string counts as no run. Without a run
   * `#unplaced` can't prove placement, and the publication goes on to the stricter checks.
   */
  async #runOf(occurrenceId: unknown) {
    return typeof occurrenceId === 'string' ? this.#store.occurrence(occurrenceId) : null
  }
}

function assertKind({ routineId }: WorkRecord, kind: RoutineId) {
  if (routineId === kind) return
  const message = 'The routine publication kind does not match its owner.'
  throw new ProductError('validation-failed', message)
}

/** Only the next batch may take the place of one that is placed; a new plan starts from its first. */
function assertMayReplace({ checkpoint }: WorkRecord, next: CapturePublication) {
  const { publication } = checkpoint
  // A first save and a repeat of the same publication both pass, so a turn may save again what it
  // has loaded.
  if (publication === undefined || isSameJson(publication, next)) return
  const saved = capturePublicationSchema.safeParse(publication).data
  const placed = captureBatchCheckpointSchema.safeParse(checkpoint.captureBatch).data
  const before = saved?.receipt.batch
  const after = next.receipt.batch
  // The digest ties the placed batch to exactly the saved publication, which must have more
  // batches to come. Under the same plan, index 0 of 3 gives way only to index 1 of 3; under
  // another plan only index 0 will do. Range and setup must stay the same in both cases.
  const isNextBatch =
    saved &&
    before &&
    after &&
    placed?.publication === recordDigest(saved) &&
    captureBatchHasMore(before) &&
    next.from === saved.from &&
    next.through === saved.through &&
    next.setup === saved.setup &&
    (after.plan === before.plan
      ? after.index === before.index + 1 && after.total === before.total
      : after.index === 0)
  if (isNextBatch) return
  throw uncertain('The saved publication cannot be replaced by different results.')
}

function stopped() {
  return new ProductError('cancelled', 'The saved publication owner has stopped.')
}

/**
 * For records that contradict each other or can't be verified, as opposed to 'cancelled', which
 * means that the work is stopped or no longer matches.
 */
function uncertain(message: string) {
  return new ProductError('uncertain-outcome', message)
}
