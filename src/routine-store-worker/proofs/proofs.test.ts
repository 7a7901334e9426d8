/*
 * Exercises what a turn may save through an opened store: stage snapshots, review checkpoints and
 * the proofs of receipts and reviews. The helpers first admit a run with its works, then derive an
 * owner from a work; the store compares that owner with the current work at each write. Because of
 * this, a test that changes the work has to build a new owner, or means to show that the old one
 * is refused. Some tests also damage or delete rows directly, to show what the store can still
 * read afterwards.
 */
import { expect, test } from 'vitest'
import { makePublication } from '../../../test/support/captures.ts'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'
import { captureBatchTarget } from '../../shared/node/supervision/captureProofs.ts'
import type { ExecutionOwner } from '../../shared/node/supervision/stageSnapshots.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { MemoryReviewBatch } from '../../shared/records/memoryReviews.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { restoredProofs } from './restoredProofs.ts'

const hex = (digit: string) => digit.repeat(64)
const key = hex('a')

/** A run's own work, in the first turn of the run. */
const makeRoot = (id: string, occurrenceId: string, fields: Partial<WorkRecord> = {}) =>
  makeWork({
    id,
    generation: 0,
    stage: 'analysis',
    ...fields,
    checkpoint: { occurrenceId, executionToken: `${occurrenceId}-turn`, ...fields.checkpoint },
  })
/**
 * Describes the turn as the given work has it, with its revision and execution token. It is a
 * snapshot: once the stored work changes, an owner made earlier is out of date.
 */
const ownerOf = ({ checkpoint, ...work }: WorkRecord): ExecutionOwner => ({
  workId: work.id,
  workspaceId: work.workspaceId,
  generation: work.generation,
  revision: work.revision,
  occurrenceId: String(checkpoint.occurrenceId),
  runGeneration: 0,
  turn: 0,
  executionToken: String(checkpoint.executionToken),
})

/**
 * The work is admitted at the revision that the owner names, so a test can write at once. `fields`
 * may set another routine, which the run then takes over.
 */
async function openWithWork(fields: Partial<WorkRecord> = {}) {
  const open = await openRoutineStore()
  const work = makeRoot('work-1', 'run-1', fields)
  const run = makeOccurrence({ routineIds: [work.routineId], state: 'running' })
  await open.store.admitWork(run, [work])
  const owner = ownerOf(work)
  return { ...open, run, work, owner }
}

test('what a turn saves is read by its stage, and not at all after its removal', async () => {
  const { store, owner } = await openWithWork()
  const request = { owner, key }
  await store.writeStageSnapshot({ ...request, value: 'thought' })
  // The purpose is part of a snapshot's identity. This value shares the key with the one above
  // without replacing it, and it outlasts the removal of the other.
  await store.writeStageSnapshot({ ...request, purpose: 'acquisition', value: 'read' })
  expect(await store.readStageSnapshot(request)).toBe('thought')
  await store.removeStageSnapshot(request)
  expect(await store.readStageSnapshot(request)).toBe(null)
  expect(await store.readStageSnapshot({ ...request, purpose: 'acquisition' })).toBe('read')

  // The limit counts bytes and not characters. With one more `a` the text has exactly 20 MiB, or
  // 20,971,520 bytes, and is taken; `é` adds a single character too but two bytes in UTF-8, which
  // is one too many.
  const value = 'a'.repeat(20 * 1024 * 1024 - 1)
  await store.writeStageSnapshot({ ...request, value: `${value}a` })
  expect(await store.readStageSnapshot(request)).toHaveLength(value.length + 1)
  await expect(store.writeStageSnapshot({ ...request, value: `${value}é` })).rejects.toThrow(
    'Stage snapshot exceeds its byte limit.',
  )
})

test('what a turn has saved goes with the end of its work', async () => {
  const { store, database, work, owner } = await openWithWork()
  await store.writeStageSnapshot({ owner, key, value: 'The mail of two days' })
  // The commit names the revision it expects to find, 0, and brings the work at revision 1. Its
  // end clears the snapshots without a separate call.
  const expectedRevisions = { 'work:work-1': 0 }
  const complete = { ...work, state: 'complete', revision: 1 } as const
  expect(await store.commitSupervision({ work: complete, expectedRevisions })).toBe(true)
  expect(database.sql.prepare('SELECT * FROM stage_snapshots').all()).toEqual([])
})

test('a turn saves nothing once its work has changed or gone on without it', async () => {
  const { store, owner } = await openWithWork()
  const request = { owner, key, value: '' }
  // A write with a local continuation also raises the work's revision from 0 to 1. That is why the
  // same owner is refused on the next line, and why `current` names revision 1.
  await store.writeStageSnapshot({ ...request, localContinuation: 'task-capture' })
  await expect(store.writeStageSnapshot(request)).rejects.toThrow('admission changed')
  const current = { ...owner, revision: 1 }
  // The revision is right here but the token is not, which gives a different error from an
  // outdated revision.
  await expect(
    store.writeStageSnapshot({ ...request, owner: { ...current, executionToken: 'late' } }),
  ).rejects.toThrow('admission has stopped')
  // Owner and token are both current; what fails is a continuation that names another routine than
  // the work's own.
  await expect(
    store.writeStageSnapshot({ ...request, owner: current, localContinuation: 'daily-briefing' }),
  ).rejects.toThrow('does not match its admitted routine')
})

/** Two works of a failed run, and the turn of a retry that recovers one target of each. */
async function openWithRetry(
  routineId: RoutineId,
  save: (owners: ExecutionOwner[], open: Awaited<ReturnType<typeof openRoutineStore>>) => unknown,
) {
  const open = await openRoutineStore()
  const { store } = open
  const failed = makeOccurrence({ routineIds: [routineId], state: 'running' })
  const origins = ['work-1', 'work-2'].map((id) => makeRoot(id, 'run-1', { routineId }))
  // Each recovering work points back to its origin through `stageOrigin` and `reviewOrigin`. These
  // references tell a retry whose snapshots and reviews it may take over.
  const recovered = origins.map(({ id }) => {
    const origin = { workId: id, generation: 0 }
    const recoveryTarget = `target-${id}`
    return makeRoot(`recover-${id}`, 'run-1', {
      routineId,
      checkpoint: {
        recoveryTarget,
        sourceOccurrenceId: 'run-1',
        stageOrigin: origin,
        reviewOrigin: origin,
      },
    })
  })
  await store.admitWork(failed, [...origins, ...recovered])
  // Saving happens in the name of the original works while `run-1` is still running; the run is
  // recorded as failed afterwards.
  await save(origins.map(ownerOf), open)
  await store.recordOccurrence({ ...failed, state: 'failed' })

  const workIds = recovered.map(({ id }) => id)
  // The retry names the recovering works and their targets, not the originals. Its own work
  // repeats the same ids with their generations in `recoveryGenerations`, here 0 for both.
  const retry: RoutineOccurrence['retry'] = {
    sourceOccurrenceId: 'run-1',
    stepId: routineId,
    targetIds: recovered.map(({ checkpoint }) => String(checkpoint.recoveryTarget)),
    automatic: true,
    supervision: { workIds, strategy: 'resume' },
  }
  const run = { ...failed, occurrenceId: 'run-2', retry }
  const work = makeRoot('work-3', 'run-2', {
    routineId,
    checkpoint: { recoveryGenerations: Object.fromEntries(workIds.map((id) => [id, 0])) },
  })
  // The recovering works are admitted a second time, now with the retry's run. The owner returned
  // belongs to `work-3`, which has saved nothing itself yet.
  await store.admitWork(run, [work, ...recovered])
  return { ...open, owner: ownerOf(work) }
}

test('a retry goes on from what the failed run has saved, unless its works disagree', async () => {
  const other = hex('b')
  const { store, database, owner } = await openWithRetry(
    'task-capture',
    async ([first, second], failed) => {
      if (!first || !second) return
      // `key` is saved by the first work alone, so there is nothing to disagree about. `other` is
      // saved by both with different values, so the retry gets `null` for it and not one of the
      // two.
      await failed.store.writeStageSnapshot({ owner: first, key, value: 'one' })
      await failed.store.writeStageSnapshot({ owner: first, key: other, value: 'one' })
      await failed.store.writeStageSnapshot({ owner: second, key: other, value: 'two' })
    },
  )
  const revision = await store.revision()
  expect(await store.readStageSnapshot({ owner, key: other })).toBe(null)
  expect(await store.readStageSnapshot({ owner, key })).toBe('one')
  expect(await store.revision()).toBe(revision)

  // With the snapshots of the other works gone, the value can only come from a row of `work-3`, so
  // the earlier read must have copied it there. That copy left the store's revision as it was.
  database.sql.exec(`DELETE FROM stage_snapshots WHERE work_id <> 'work-3'`)
  expect(await store.readStageSnapshot({ owner, key })).toBe('one')
  await store.removeStageSnapshot({ owner, key })
  expect(await store.readStageSnapshot({ owner, key })).toBe(null)
})

/**
 * Builds a batch with one judgment for each document. The rationale can be varied, so that two
 * batches may judge the same document in different words.
 */
const makeBatch = (name: string, documents: string[], rationale = 'Still true.') =>
  ({
    batchId: hex(name),
    contextHash: hex('c'),
    workspaceSnapshotHash: null,
    judgments: documents.map((targetDocumentId) => ({
      targetDocumentId,
      targetRevision: hex('d'),
      supportingDocumentIds: [],
      judgment: 'confirmed',
      rationale,
      findingFingerprint: null,
      recommendation: null,
      confidence: 'high',
      operations: [],
    })),
  }) satisfies MemoryReviewBatch

test('a batch takes the place of those whose documents it judges again', async () => {
  const { store, database, owner } = await openWithWork({ routineId: 'memory-review-monthly' })
  const [first, second, third] = [
    makeBatch('1', ['a', 'b']),
    makeBatch('2', ['c']),
    makeBatch('3', ['a', 'c']),
  ]
  for (const batch of [first, second, third]) await store.saveReviewCheckpoint({ owner, batch })
  // The third batch judges `a` and `c` again. The second held nothing but `c` and goes; the first
  // stays whole, because its judgment of `b` has no successor.
  expect(await store.loadReviewCheckpoints({ owner })).toEqual([first, third])

  const id = await store.saveReviewProof({ owner, batch: first })
  // The proof is kept in two texts, and the first read gets by with `copy`. Damaging `copy` next
  // would leave the row without a whole text, so the second read shows that the first has mended
  // `payload`.
  database.sql.exec(`UPDATE review_proofs SET payload = 'garbled'`)
  expect(await store.readReviewProof(id)).toMatchObject({ batch: first, workId: owner.workId })
  database.sql.exec(`UPDATE review_proofs SET copy = 'garbled'`)
  expect(await store.readReviewProof(id)).toMatchObject({ batch: first })
})

test('a retry takes the judgments over, unless they differ', async () => {
  const batch = makeBatch('1', ['a'])
  // Opens a fresh store for each call. The first work lends `batch` and the second lends `second`,
  // and the retry then loads what both have left.
  const load = async (second: MemoryReviewBatch) => {
    const { store, owner } = await openWithRetry(
      'memory-reconcile-weekly',
      async (owners, failed) => {
        for (const [index, lender] of owners.entries()) {
          await failed.store.saveReviewCheckpoint({ owner: lender, batch: index ? second : batch })
        }
      },
    )
    return store.loadReviewCheckpoints({ owner })
  }
  const another = makeBatch('2', ['b'])
  expect(await load(another)).toEqual([batch, another])
  // Both batches judge document `a`, but with different rationales. Such a conflict is raised as
  // an error, unlike that of snapshots, which reads as `null`.
  await expect(load(makeBatch('1', ['a'], 'Gone.'))).rejects.toThrow(
    'Distinct saved reviews need separate recovery turns.',
  )
})

test('a capture goes on batch by batch, each proven by the one before', async () => {
  const { store, database, run, work } = await openWithWork()
  let owner = ownerOf(work)
  let captureBatch: { proof: { id: string; pages: number } } | undefined
  // Two of three batches are run, so more remains after each. `captureBatch` carries the proof
  // from one pass to the next, and `owner` still belongs to the last turn after the loop.
  for (const index of [0, 1]) {
    const batch = { plan: hex('e'), index, total: 3 }
    const publication = makePublication(batch)
    const { from, through, receipt: captureReceipt } = publication
    // Read anew in each pass, because the checkpoint has changed the work. The first pass goes
    // from revision 0 to 1 when the turn starts and to 2 when its batch is checkpointed.
    const stored = (await store.readSupervision('work', work.id)) as WorkRecord
    const running: WorkRecord = {
      ...stored,
      checkpoint: { ...stored.checkpoint, publication, executionToken: `turn-${index}` },
    }
    // Recording the original run again puts it back to running after the previous pass has queued
    // it.
    await store.recordOccurrence(run)
    await store.commitSupervision({
      work: { ...running, state: 'active', revision: stored.revision + 1 },
      expectedRevisions: { [`work:${work.id}`]: stored.revision },
    })
    owner = ownerOf({ ...running, revision: stored.revision + 1 })

    const receipt = makeStepReceipt('task-capture', {
      captureReceipt,
      completedTargetIds: [captureBatchTarget(batch)],
      verification: {
        workId: work.id,
        generation: 0,
        evidenceRevision: '1',
        checkedAt: through,
        status: 'verified',
      },
      ...(captureBatch && { priorProof: captureBatch.proof }),
    })
    const continuation = { targetIds: [from, through], counts: {}, batch: index + 1 }
    // The receipt names the batch with index 2 in place of the current one. The refusal leaves
    // nothing behind: the correct request below succeeds with the same owner.
    await expect(
      store.checkpointCaptureBatch({
        owner,
        receipt: { ...receipt, completedTargetIds: [captureBatchTarget({ ...batch, index: 2 })] },
        continuation,
      }),
    ).rejects.toThrow('exact verified unfinished batch')
    const queued = await store.checkpointCaptureBatch({ owner, receipt, continuation })
    expect(queued).toMatchObject({ state: 'queued', continuation, stepReceipts: [receipt] })

    const next = (await store.readSupervision('work', work.id)) as WorkRecord
    expect(next.state).toBe('pending')
    captureBatch = next.checkpoint.captureBatch as typeof captureBatch
    // The page count grows along the chain: 1 after the first batch, 2 after the second.
    expect(captureBatch?.proof.pages).toBe(index + 1)
  }
  // The last checkpoint has replaced the execution token, so the turn that ended can't save any
  // more.
  await expect(store.writeStageSnapshot({ owner, key, value: '' })).rejects.toThrow('has stopped')

  const works = new Map([[work.id, work]])
  expect([...restoredProofs(database.sql, works).receipt_proofs]).toHaveLength(2)
})

test('a proof is saved once, and only for what its caller has read', async () => {
  const { store, work } = await openWithWork()
  const proof = {
    workId: work.id,
    workspaceId: work.workspaceId,
    generation: 0,
    receipt: makeStepReceipt('task-capture'),
  }
  const reference = await store.saveReceiptProof(proof, 0)
  // Saving the same proof again gives back the same reference, so a caller may repeat the call.
  expect(await store.saveReceiptProof(proof, 0)).toEqual(reference)
  expect(await store.readReceiptProof(reference.id)).toEqual(proof)
  // Makes a receipt that follows the saved one. `pages` is what it claims about its predecessor,
  // which has one page: a claim of 1 gives a proof with 2 pages, while a claim of 2 is refused.
  const next = (pages: number, fields: object = {}) => ({
    ...proof,
    receipt: { ...proof.receipt, priorProof: { ...reference, pages }, ...fields },
  })
  expect(await store.saveReceiptProof(next(1), 0)).toMatchObject({ pages: 2 })
  await expect(store.saveReceiptProof(next(2), 0)).rejects.toThrow('prior checkpoint proof')
  await expect(store.saveReceiptProof(next(1, { outcome: 'partial' }), 0)).rejects.toThrow(
    'Only completed checkpoint evidence can be paged.',
  )
  // The second argument is the work revision that the caller has read. The work is still at 0, so
  // 1 is refused although the proof itself is known.
  await expect(store.saveReceiptProof(proof, 1)).rejects.toThrow('admission changed')
})
