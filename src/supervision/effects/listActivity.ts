/*
 * Turns the stored records of one routine of a run into pages of items to show: saved batches,
 * changes of memory, and changes that recovery has taken back. Each list takes a position and
 * gives back items with the next position, or null at its end. Batches move on by `index` and
 * `reference`, the other two by `after`. Changes and rollbacks share one description step, which
 * hands out an undo token only once the run is over and memory verifies the change.
 */
import * as z from 'zod'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import { verifyCheckpointProof } from '../../shared/node/supervision/checkpointProofs.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import type { RoutineEffect } from '../../shared/node/supervision/workEffects.ts'
import { checkpointProofReferenceSchema } from '../../shared/records/routineProgress.ts'
import type { RoutineActivityPage } from '../../shared/records/routineStorage.ts'
import { countSchema } from '../../shared/records/scalars.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { isKept, isLeftToUser, type RunActivity } from './RunActivity.ts'
import { readerOf } from './readEffects.ts'

/** Where a list goes on. */
export const positionSchema = z.object({
  /** The receipt of a batch, and what an earlier turn has proved of it. */
  index: countSchema.optional(),
  reference: checkpointProofReferenceSchema.optional(),
  /** Of changes, where the store goes on. */
  after: countSchema.optional(),
})
/**
 * An empty position is the start of a list, since every field has a fallback where it is used.
 */
type Position = z.infer<typeof positionSchema>

/** The place of a change in its work, with the attempt if it has taken another one back. */
export interface ChangePlace {
  sequence: number
  attempt: number | null
}

interface ListNeeds {
  store: RoutineStore
  memory: Pick<MemoryRepository, 'verifyMutation'>
  /** The token with which the user undoes a change. */
  tokenFor(place: ChangePlace): string
}

type Item = RoutineActivityPage['items'][number]

interface List {
  items: Item[]
  next: Position | null
}

const none: List = { items: [], next: null }
const pageSize = 20

/** One at a time: a receipt, or what an earlier turn has proved of the same step. */
export async function listBatches(
  { store }: ListNeeds,
  { receipts, work }: RunActivity,
  { index = 0, reference }: Position,
): Promise<List> {
  // An index beyond the last receipt ends the list quietly, as does a routine without receipts.
  const latest = receipts[index]
  if (!latest) return none
  // An earlier proof is checked against the work and the step of the receipt it was reached from
  // before anything of it is shown.
  const receipt =
    reference && work
      ? verifyCheckpointProof(
          await store.readReceiptProof(reference.id),
          reference,
          work,
          latest.stepId,
        )
      : latest
  const { title, summary, completedAt, outcome, priorProof } = receipt
  const item: Item = {
    id: reference?.id ?? recordDigest(receipt),
    title,
    detail: summary,
    occurredAt: completedAt,
    status: outcome === 'completed' ? 'Saved batch' : outcome,
    undo: null,
  }
  // Goes back through all proofs of one step before the next receipt. With two receipts, the first
  // having one earlier proof, the positions are index 0, index 0 with a reference, index 1, and
  // then null.
  const isLast = !priorProof && index + 1 === receipts.length
  const next = priorProof ? { index, reference: priorProof } : { index: index + 1 }
  return { items: [item], next: isLast ? null : next }
}

export async function listChanges(
  needs: ListNeeds,
  { work }: RunActivity,
  { after }: Position,
): Promise<List> {
  if (!work) return none
  // Read from the newest change backwards, so the first page has to start beyond it: with 45
  // changes `after` is 46. Later pages start where the store said.
  const page = await needs.store.effectPage({
    ...readerOf(work),
    after: after ?? work.effectSummary.count + 1,
    reverse: true,
    limit: pageSize,
  })
  // Less strict than for rollbacks: a work that still waits also counts as over here once its
  // effects are settled.
  const isOver = isLeftToUser.changes(work)
  const items: Item[] = []
  for (const intent of page.records) {
    const place = { sequence: intent.sequence, attempt: null }
    // For a change that is not kept this passes false, which rules out both the check and the undo
    // token.
    items.push(await describeChange(needs, isOver, intent.effect, isKept(intent) && place))
  }
  return { items, next: page.next === null ? null : { after: page.next } }
}

/** What recovery has taken back. */
export async function listRollbacks(
  needs: ListNeeds,
  { work }: RunActivity,
  { after }: Position,
): Promise<List> {
  if (!work) return none
  const query = { ...readerOf(work), after, reverse: true, limit: pageSize }
  const page = await needs.store.effectRollbackPage(query)
  const isOver = isLeftToUser.recovery(work)
  const items: Item[] = []
  for (const { value } of page.records) {
    const { effect, sequence, attempt, status } = value
    // Only a verified rollback can be undone. Its sequence is that of the change it took back, so
    // the attempt is what tells the two places apart.
    const place = status === 'verified' && { sequence, attempt }
    items.push(await describeChange(needs, isOver, effect, place))
  }
  return { items, next: page.next === null ? null : { after: page.next } }
}

async function describeChange(
  { memory, tokenFor }: ListNeeds,
  isOver: boolean,
  { operation, beforePath, afterPath, mutation, phase }: RoutineEffect,
  /** Only of a change that was made and stays. */
  place: ChangePlace | false,
): Promise<Item> {
  // Memory is asked only if the answer can matter. Without a verdict an ended run falls back on
  // the phase: a change still `prepared` shows as "Not confirmed", and other phases as "Reverted
  // or superseded".
  const verdict =
    isOver && place && mutation.undoToken ? await memory.verifyMutation(mutation) : undefined
  const unmade = phase === 'prepared' ? 'Not confirmed' : 'Reverted or superseded'
  return {
    id: mutation.mutationId,
    title: `${labels[operation]} ${afterPath ?? beforePath ?? 'memory'}`,
    detail: operation === 'move' ? `From ${beforePath ?? 'memory'}` : '',
    occurredAt: mutation.occurredAt,
    status: isOver ? (verdict ? verdicts[verdict] : unmade) : 'Run unfinished',
    undo: place && verdict === 'verified' ? tokenFor(place) : null,
  }
}

const labels = { create: 'Created', write: 'Updated', move: 'Moved', trash: 'Moved to Trash' }
const verdicts = {
  verified: 'Current',
  superseded: 'No longer current',
  uncertain: 'Evidence unavailable',
}
