/*
 * Runs `memoryChecks` through a real `CompletionVerifier` against an opened memory, while health
 * records, review proofs and decisions come from maps that each test fills. A test makes a
 * receipt, verifies it, then changes documents or records and verifies the same receipt again. The
 * verdict therefore follows the present state of the memory and not the receipt alone. The steps
 * within a test build on each other, so their order matters.
 */
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import {
  type ReviewProof,
  reviewProofSchema,
  reviewProofScope,
} from '../../shared/node/supervision/reviewProofs.ts'
import type { HealthAdjudication } from '../../shared/records/healthAdjudication.ts'
import type { HealthReport, RepairReceipt } from '../../shared/records/memoryHealth.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { CompletionVerifier } from './CompletionVerifier.ts'
import { memoryChecks } from './memoryChecks.ts'

const report = {
  runId: 'scan-1',
  status: 'completed',
  completedAt: '2030-05-01T08:00:30Z',
} as HealthReport

/** Real documents, and what memory health has noted of them. */
async function openChecks() {
  const opened = await openMemory({ 'Notes/a.md': '# A\n', 'Notes/b.md': '# B\n' })
  const { memory } = opened
  const repairs = new Map<string, RepairReceipt>()
  const judged = new Set<string>()
  const proofs = new Map<string, ReviewProof>()
  // A missing record throws instead of giving undefined, so the tests also cover records that
  // can't be read.
  const readOrFail = <T>(records: Map<string, T>, id: string) => {
    const record = records.get(id)
    if (record) return record
    throw new ProductError('not-found', 'Not found.')
  }
  const verifier = new CompletionVerifier(
    memoryChecks({
      memory,
      reviews: { readReviewProof: async (id) => readOrFail(proofs, id) },
      decisions: { get: async (id) => readOrFail(new Map(), id) },
      health: {
        // The same finished report throughout; its `runId` is the first output reference of the
        // receipt in the checkpoint test.
        current: async () => report,
        repair: async (id) => readOrFail(repairs, id),
        // This and `adjudication` both read `judged`, so a finding never awaits judgment and has
        // one at the same time.
        awaitsJudgment: async (id) => !judged.has(id),
        adjudication: async (id) =>
          judged.has(id)
            ? ({ reviewKey: 'key', findingBasis: 'basis' } as HealthAdjudication)
            : null,
      },
    }),
  )
  const workOf = (routineId: RoutineId) => makeWork({ routineId, workspaceId: 'workspace-1' })
  const verify = async (
    routineId: RoutineId,
    receipt: StepReceipt,
    earlier: StepReceipt[] = [],
  ) => {
    // Each call builds its work and occurrence anew, so nothing carries over between calls except
    // what the memory and the maps hold.
    const { status, verifiedTargetIds } = await verifier.verify({
      work: workOf(routineId),
      occurrence: makeOccurrence({ routineIds: [routineId] }),
      receipts: [receipt],
      async *priorProofs() {
        yield* earlier
      },
    })
    // The status comes first and the proved targets after it, so one comparison covers both.
    return [status, ...verifiedTargetIds]
  }
  // Really appends to the document and files the resulting mutation under the receipt's id. A
  // later write to the same path then replaces what the repair left, which the checkpoint test
  // relies on.
  const repair = async (receiptId: string, path: string) => {
    const { id, revision } = await memory.readByPath(path)
    const mutations = [await memory.append(id, 'Repaired.', revision)]
    const occurredAt = new Date().toISOString()
    const receipt = { receiptId, status: 'succeeded', postconditionPassed: true }
    repairs.set(receiptId, { ...receipt, mutations, occurredAt } as RepairReceipt)
  }
  return { ...opened, repairs, judged, proofs, workOf, verify, repair }
}

test('a check of the memory is done when its repairs and judgments can be read back', async () => {
  const { verify, repair, repairs, judged, write } = await openChecks()
  const receipt = makeStepReceipt('maintenance-checkpoint', {
    outputReferences: ['scan-1', 'snapshot'],
    repairReceiptIds: ['repair-b'],
    completedTargetIds: ['finding-b'],
  })
  const earlier = [
    makeStepReceipt('maintenance-checkpoint', {
      repairReceiptIds: ['repair-a'],
      completedTargetIds: ['finding-a'],
    }),
  ]
  const check = () => verify('memory-tidy-daily', receipt, earlier)
  // Neither repair has a record yet, so the changes that the step claims can't be proved.
  expect(await check()).toEqual(['uncertain-effects'])
  await repair('repair-a', 'Notes/a.md')
  await repair('repair-b', 'Notes/b.md')
  judged.add('finding-b')
  // Both repairs can now be read, but `finding-a` of the earlier turn is not judged yet. Only
  // `finding-b` is listed, because the verdict names targets of the present receipt and not those
  // of earlier ones.
  expect(await check()).toEqual(['needs-recovery', 'finding-b'])
  judged.add('finding-a')
  expect(await check()).toEqual(['verified', 'finding-b'])

  // What the user writes afterwards makes the work no less done, as long as something of it is left.
  await write('Notes/a.md', 'Mine.')
  // The repair of `Notes/a.md` is overwritten, but that of `Notes/b.md` is still in place, which
  // is enough.
  expect(await check()).toEqual(['verified', 'finding-b'])
  await write('Notes/b.md', 'Mine, too.')
  // Now nothing of either repair is left, so the work counts as overtaken and no target is proved.
  expect(await check()).toEqual(['superseded'])
  repairs.set('repair-b', { ...repairs.get('repair-b')!, status: 'rolled-back' })
  // A repair that was rolled back is no proof of a change, whatever the documents contain.
  expect(await check()).toEqual(['uncertain-effects'])
})

test('a review is done for the documents that it has judged as they are', async () => {
  const { verify, memory, proofs, workOf, write } = await openChecks()
  const routineId = 'memory-reconcile-weekly'
  const documents = await Promise.all(['Notes/a.md', 'Notes/b.md'].map((p) => memory.readByPath(p)))
  const { id: workId, workspaceId, generation } = workOf(routineId)
  // One judgment for each document, tied to the revision it was made on. Parsing with the schema
  // makes sure that the proof has the shape the real ones need.
  const proof = reviewProofSchema.parse({
    workId,
    workspaceId,
    generation,
    scope: reviewProofScope(workOf(routineId)),
    batch: {
      batchId: 'a'.repeat(64),
      contextHash: 'b'.repeat(64),
      workspaceSnapshotHash: null,
      judgments: documents.map(({ id, revision }) => ({
        targetDocumentId: id,
        targetRevision: revision,
        supportingDocumentIds: [],
        judgment: 'confirmed',
        rationale: 'Seen.',
        confidence: 'high',
        findingFingerprint: null,
        recommendation: null,
        operations: [],
      })),
    },
    subjects: Object.fromEntries(
      documents.map(({ id, path, revision }) => [id, [{ documentId: id, path, revision }]]),
    ),
  })
  // The proof is stored under its own digest, and the receipt refers to it by the same digest.
  proofs.set(recordDigest(proof), proof)
  const ids = documents.map(({ id }) => id)
  const receipt = makeStepReceipt(routineId, {
    completedTargetIds: ids,
    counts: { targets: 2 },
    outputRevisions: Object.fromEntries(documents.map(({ id, revision }) => [id, revision])),
    reviewProofIds: [recordDigest(proof)],
  })
  expect(await verify(routineId, receipt)).toEqual(['verified', ...ids])
  await write('Notes/a.md', 'Changed.')
  // A changed document drops out of the proved targets, while the other still carries the review.
  // Once both have changed, the review is superseded.
  expect(await verify(routineId, receipt)).toEqual(['verified', ids[1]])
  await write('Notes/b.md', 'Changed.')
  expect(await verify(routineId, receipt)).toEqual(['superseded'])

  const unproved = { ...receipt, reviewProofIds: [] }
  // Without a proof the receipt's own list of targets counts for nothing.
  expect(await verify(routineId, unproved)).toEqual(['needs-recovery'])
  // No decision can ever be read here, since `get` looks in an empty map, so the one that is named
  // stays unproved.
  const undecided = { ...receipt, counts: { targets: 2, decisions: 1 }, decisionIds: ['decision'] }
  expect((await verify(routineId, undecided))[0]).toBe('needs-recovery')
  // A mutation is counted, but no receipt shows what it did, so repeating the work could change
  // things twice.
  expect(await verify(routineId, { ...receipt, counts: { targets: 2, mutations: 1 } })).toEqual([
    'uncertain-effects',
  ])
})

test('the trash is emptied, and what nobody can check is never done', async () => {
  const { verify, memory } = await openChecks()
  const { id, revision } = await memory.readByPath('Notes/a.md')
  await memory.trash(id, revision)
  const emptied = (retentionDays: number) =>
    verify('memory-tidy-daily', makeStepReceipt('trash-retention', { counts: { retentionDays } }))
  // The document was trashed a moment ago, so it may stay for 30 days, but with a retention of 0
  // it should be gone already.
  expect(await emptied(30)).toEqual(['verified'])
  expect(await emptied(0)).toEqual(['needs-recovery'])

  // No check exists for `task-capture`, neither by step nor by routine, so the verifier's fallback
  // decides: work without changes may be repeated, while a claimed change has to be settled first.
  const captured = makeStepReceipt('task-capture', { completedTargetIds: ['mail'] })
  expect(await verify('task-capture', captured)).toEqual(['needs-recovery'])
  const withChanges = { ...captured, actionReceiptIds: ['change'] }
  expect(await verify('task-capture', withChanges)).toEqual(['uncertain-effects'])
})
