/*
 * Lets a running turn save and load review judgments, once stageOwner has confirmed that the turn
 * still holds its work. Saving a checkpoint adds a batch to the work's list, while saving a proof
 * stores a row and leaves that list alone. Loading answers the work's own batches; when it has
 * none, it first copies those of the works that a retry recovers. Reading a proof by its id asks
 * for no owner.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import { reviewProofRequestSchema } from '../../shared/node/supervision/reviewProofs.ts'
import { executionOwnerSchema } from '../../shared/node/supervision/stageSnapshots.ts'
import {
  isOpenStageOriginWork,
  sameAccountWorkIdentity,
} from '../../shared/node/supervision/workIdentity.ts'
import type { MemoryReviewBatch } from '../../shared/records/memoryReviews.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import {
  addBatch,
  assertReviewRoutine,
  readBatches,
  readReview,
  saveReview,
} from './reviewLedger.ts'
import { type Donor, findDonors, type OwnedStage, stageOwner } from './stageOwner.ts'

type Operations = Pick<
  RoutineStoreOperations,
  'loadReviewCheckpoints' | 'saveReviewCheckpoint' | 'saveReviewProof' | 'readReviewProof'
>

/** The judgments of the weekly and the monthly review of memory, batch by batch. */
export function reviewOperations(database: RoutineDatabase): Operations {
  const batchesOf = ({ work }: OwnedStage) => readBatches(database, work).map(({ batch }) => batch)
  return {
    loadReviewCheckpoints({ owner }) {
      const stage = stageOwner(database, executionOwnerSchema.parse(owner))
      assertReviewRoutine(stage.work)
      const own = batchesOf(stage)
      const donated = own.length ? [] : findDonatedBatches(database, stage)
      if (!donated.length) return own
      database.transaction(
        () => {
          // Each batch is saved anew under the identity of the taking work. The lender's proof
          // would fail verification here, as it names another work.
          for (const batch of donated) addBatch(database, stage.work, batch)
        },
        { isShown: false },
      )
      // Read again instead of answering what was donated, since adding may have replaced or
      // trimmed some of the batches.
      return batchesOf(stage)
    },
    saveReviewCheckpoint(request) {
      const { owner, batch } = reviewProofRequestSchema.parse(request)
      database.transaction(() => {
        // The owner is checked inside the transaction, so the check and the write belong to one
        // unit.
        addBatch(database, stageOwner(database, owner).work, batch)
      })
    },
    saveReviewProof(request) {
      const { owner, batch, subjects } = reviewProofRequestSchema.parse(request)
      return database.transaction(() =>
        saveReview(database, stageOwner(database, owner).work, batch, subjects),
      )
    },
    readReviewProof: (id) => readReview(database, id),
  }
}

/** What the works have judged that a retry recovers. */
function findDonatedBatches(database: RoutineDatabase, stage: OwnedStage): MemoryReviewBatch[] {
  const found = new Map<string, MemoryReviewBatch>()
  for (const donor of findDonors(database, stage, 'review')) {
    if (!lendsReviews(stage, donor)) continue
    for (const { batch } of readBatches(database, donor.work)) {
      const { batchId, contextHash, workspaceSnapshotHash } = batch
      // The judgments are left out of the key on purpose of the comparison below: two works with
      // the same batch count once, but the same key with different judgments is a conflict that
      // can't be settled here.
      const key = JSON.stringify([batchId, contextHash, workspaceSnapshotHash])
      const other = found.get(key)
      if (other && !isSameJson(other, batch)) {
        throw new ProductError('conflict', 'Distinct saved reviews need separate recovery turns.')
      }
      found.set(key, batch)
    }
  }
  // A map keeps the order of first insertion, so the batches follow the order of the lending works
  // and of their lists.
  return [...found.values()]
}

/** Whether a work's judgments may be taken over by the one that recovers it. */
export function lendsReviews(
  { work }: Pick<OwnedStage, 'work'>,
  { work: lender, source, origin }: Donor,
) {
  return sameAccountWorkIdentity(work, lender) && isOpenStageOriginWork(source, lender, origin)
}
