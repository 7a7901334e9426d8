/*
 * Checks that saved proofs can be found again by their digest and are accepted just for the work
 * they belong to. Helpers build checkpoint proofs of generation 2 and references to them, and an
 * in-memory map stands for storage. The tests go from stable digests and the walk along a chain to
 * refusals, the scope of review proofs, the size of snapshots and the settling of capture batches.
 * Most share one work and vary a single field of it or of the proof.
 */
import { expect, test } from 'vitest'
import { makeOccurrence, makeStepReceipt } from '../../../../test/support/routineRuns.ts'
import { makeWork } from '../../../../test/support/supervisedWork.ts'
import type { CheckpointProofReference, StepReceipt } from '../../records/routineProgress.ts'
import { captureReceiptSchema } from '../../records/taskCapture.ts'
import { captureBatchSettled, captureBatchTarget, captureBatchVerified } from './captureProofs.ts'
import { capturePublicationSchema } from './capturePublication.ts'
import {
  type CheckpointProof,
  verifyCheckpointProof,
  walkCheckpointProofs,
} from './checkpointProofs.ts'
import { recordDigest } from './recordDigest.ts'
import { reviewProofSchema, reviewProofScope, verifyReviewProof } from './reviewProofs.ts'
import { stageSnapshotSchema } from './stageSnapshots.ts'
import type { WorkRecord } from './workRecord.ts'

const work = makeWork()
const proofOf = (fields: Partial<StepReceipt>): CheckpointProof => ({
  workId: work.id,
  workspaceId: work.workspaceId,
  generation: 2,
  receipt: makeStepReceipt('task-capture', fields),
})
/**
 * The id is computed from the proof itself, so a reference stops matching as soon as any field of
 * that proof changes.
 */
const referTo = (proof: CheckpointProof, pages: number): CheckpointProofReference => ({
  id: recordDigest(proof),
  pages,
})

/**
 * The scope is derived from the same work that the later test verifies against; a fixed text here
 * would not follow changes to that work's sources or account.
 */
const reviewProof = reviewProofSchema.parse({
  workId: work.id,
  workspaceId: work.workspaceId,
  generation: 2,
  scope: reviewProofScope(work),
  batch: {
    batchId: 'a'.repeat(64),
    contextHash: 'b'.repeat(64),
    workspaceSnapshotHash: null,
    judgments: [
      {
        targetDocumentId: 'document-1',
        targetRevision: 'c'.repeat(64),
        judgment: 'confirmed',
        rationale: 'Still true.',
        findingFingerprint: null,
        recommendation: null,
        confidence: 'high',
        operations: [],
      },
    ],
  },
  subjects: {},
})

// Proofs are found by these digests: after an update they must still be the same.
test('the digests of saved proofs never change', () => {
  const checkpoint = proofOf({
    counts: { reviewed: 1 },
    completedTargetIds: ['a'],
    verification: {
      workId: 'work-1',
      generation: 2,
      evidenceRevision: 'evidence-1',
      checkedAt: '2030-05-01T08:01:00Z',
      status: 'verified',
    },
    priorProof: { id: 'a'.repeat(64), pages: 1 },
  })
  // These digests are written out on purpose. Computing them here would let a new default field or
  // another order of keys pass unnoticed, although proofs stored under the old digests could no
  // longer be found.
  expect([checkpoint, reviewProof].map(recordDigest)).toEqual([
    'f256309ebd7cb53ee93aa2a6664ebc2297e1361e8eb156b9beb0e7a7fc719526',
    'f0d2ab81469ccd4df2bc4957ac5cde90f404a71093a9d909649c3d642d243058',
  ])
})

test('a chain of proofs is read from the latest to the first', async () => {
  const first = proofOf({ summary: 'first' })
  // The second proof points back to the first, which counts 1 page, so the reference to the second
  // counts 2. The walk starts there and follows priorProof until the chain ends.
  const second = proofOf({ summary: 'second', priorProof: referTo(first, 1) })
  const stored = new Map([first, second].map((proof) => [recordDigest(proof), proof]))
  const summaries = []
  const read = async (id: string) => stored.get(id)
  for await (const receipt of walkCheckpointProofs(
    referTo(second, 2),
    work,
    'task-capture',
    read,
  )) {
    summaries.push(receipt.summary)
  }
  expect(summaries).toEqual(['second', 'first'])
})

const proof = proofOf({})
const unfinished = proofOf({ retryable: true })

// Each row breaks one condition. The changed proof no longer has the digest in its reference. The
// longer chain claims 3 pages for a proof that has nothing before it. A proof of generation 2 is
// too late for a work at generation 1. The unfinished proof matches its own reference, so its
// retryable receipt is what gets it refused.
test.each<[string, unknown, CheckpointProofReference, Partial<WorkRecord>]>([
  ['is missing', undefined, referTo(proof, 1), {}],
  ['was changed', proofOf({ summary: 'changed' }), referTo(proof, 1), {}],
  ['belongs to a longer chain', proof, referTo(proof, 3), {}],
  ['is of a later generation', proof, referTo(proof, 1), { generation: 1 }],
  ['is of other work', proof, referTo(proof, 1), { id: 'work-2' }],
  ['left something to do', unfinished, referTo(unfinished, 1), {}],
])('a proof is refused that %s', (_name, saved, reference, fields) => {
  expect(() =>
    verifyCheckpointProof(saved, reference, { ...work, ...fields }, 'task-capture'),
  ).toThrow('A saved routine checkpoint proof could not be verified.')
})

test('a review proof holds for the AI account that made it', () => {
  const id = recordDigest(reviewProof)
  expect(verifyReviewProof(reviewProof, id, work)).toEqual(reviewProof)
  // Id, workspace and generation stay as they were, so the refusal can come only from the scope,
  // which no longer equals the one saved in the proof.
  const expectedRevisions = { runtimeAccount: 'account-2' }
  expect(() => verifyReviewProof(reviewProof, id, { ...work, expectedRevisions })).toThrow(
    'Saved review proof does not match its admitted work.',
  )
})

test('a snapshot is measured in bytes', () => {
  // The letter takes two bytes in UTF-8 but counts as one in the length of a string: 10,485,761
  // characters make 20,971,522 bytes. A check of the length would see half the size.
  const value = 'é'.repeat(10 * 1024 * 1024 + 1)
  const { error } = stageSnapshotSchema.shape.value.safeParse(value)
  expect(error?.issues[0]?.message).toBe('Stage snapshot exceeds its byte limit.')
})

test('a capture pass counts once a receipt of its run carries it', () => {
  // This is the first of two passes, so settling is judged for the single pass and doesn't wait
  // for the other one.
  const batch = { plan: 'a'.repeat(64), index: 0, total: 2 }
  const receipt = captureReceiptSchema.parse({
    schemaVersion: 1,
    receiptId: 'capture-1',
    sources: [],
    historical: false,
    startedAt: '2030-05-01T08:00:00Z',
    completedAt: '2030-05-01T08:01:00Z',
    durationMilliseconds: 60_000,
    observedReads: 0,
    proposed: 0,
    automaticallyAdded: 0,
    reviewQueued: 0,
    outcome: 'succeeded',
    errorCode: null,
    batch,
    sourceRange: { from: '2030-04-30T00:00:00Z', through: '2030-05-01T00:00:00Z' },
  })
  const publication = capturePublicationSchema.parse({
    kind: 'task-capture',
    from: '2030-04-30T00:00:00Z',
    through: '2030-05-01T00:00:00Z',
    setup: false,
    savedEvidenceOnly: false,
    sourceRevisions: [],
    receipt,
    effectiveProfile: null,
    fallbackReason: null,
    recoveryKey: null,
  })
  // The checkpoint names publication and receipt by their digests, so both have to be the very
  // records built above. The proof is a reference with its page count.
  const captureBatch = {
    publication: recordDigest(publication),
    receipt: recordDigest(receipt),
    proof: referTo(proof, 1),
  }
  const checkpoint = { occurrenceId: 'run-1', publication, publicationGeneration: 2, captureBatch }
  const capture = makeWork({ checkpoint })
  const runWith = (fields: Partial<StepReceipt>) =>
    makeOccurrence({
      routineIds: ['task-capture'],
      stepReceipts: [makeStepReceipt('task-capture', fields)],
    })
  // The generation equals the publicationGeneration of the checkpoint, and the work id is that of
  // the work under test.
  const verification = {
    workId: work.id,
    generation: 2,
    evidenceRevision: 'evidence-1',
    checkedAt: '2030-05-01T08:01:00Z',
    status: 'verified' as const,
  }
  const carried = { captureReceipt: receipt, completedTargetIds: [captureBatchTarget(batch)] }
  // Two ways settle the pass: a verified receipt that carries the capture and its target, or a
  // receipt whose priorProof is the proof named in the checkpoint. Carrying the capture without a
  // verification isn't enough, and neither is a verification without the capture.
  expect(captureBatchSettled(capture, runWith({ ...carried, verification }))).toBe(true)
  expect(captureBatchSettled(capture, runWith({ priorProof: captureBatch.proof }))).toBe(true)
  expect(captureBatchSettled(capture, runWith(carried))).toBe(false)
  expect(captureBatchSettled(capture, runWith({ verification }))).toBe(false)

  const proven = runWith({ ...carried, verification })
  expect(captureBatchVerified(capture, proven, publication)).toBe(true)
  // The same run and publication no longer verify the batch once the work's effect reaches
  // outside, so the kind of effect is a condition of its own.
  const external = { ...capture, effect: 'external-mutation' as const }
  expect(captureBatchVerified(external, proven, publication)).toBe(false)
})
