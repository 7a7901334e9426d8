/*
 * Takes supervised works and their runs through failure, dismissal, capture in batches and retry,
 * and checks what the store still knows afterwards. `openKilledStore` supplies the store and a
 * `restart` that kills its process. The first and last tests restart between steps, so what they
 * then read has survived a crash. The second leaves the process running and instead spoils a
 * work's records through a database connection of its own.
 */
import Database from 'better-sqlite3'
import { expect, test, vi } from 'vitest'
import { makePublication } from '../../../test/support/captures.ts'
import { openStoreClient } from '../../../test/support/openStoreClient.ts'
import {
  makeOccurrence,
  makePreference,
  makeStepReceipt,
} from '../../../test/support/routineRuns.ts'
import { makeEpisode, makeIncident, makeWork } from '../../../test/support/supervisedWork.ts'
import { captureBatchTarget } from '../../shared/node/supervision/captureProofs.ts'
import type { ExecutionOwner } from '../../shared/node/supervision/stageSnapshots.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import { problemForFailureCode } from '../../shared/routines/problemForFailureCode.ts'

const workspaceId = 'workspace-1'
/**
 * Months count from zero here, so `at(2)` is 2030-05-01T08:02:00.000Z.
 */
const at = (minute: number) => new Date(Date.UTC(2030, 4, 1, 8, minute)).toISOString()

/** A store whose process can be killed at any time; the next call starts it again. */
async function openKilledStore() {
  const open = await openStoreClient()
  const restart = async () => {
    const revision = await open.store.revision()
    open.crash()
    // Calls may fail while the process goes down, so the question is repeated. An equal revision
    // shows that the writes counted before the kill are still there.
    await vi.waitFor(async () => expect(await open.store.revision()).toBe(revision))
  }
  return { ...open, restart }
}

/**
 * The run takes its state from the receipt's outcome: `partial` for `failure`, and `completed`
 * when none is given, as in the third and fourth run.
 */
const makeRun = (occurrenceId: string, minute: number, receipt: Partial<StepReceipt>) =>
  makeOccurrence({
    occurrenceId,
    routineIds: ['email-triage'],
    startedAt: at(minute),
    state: receipt.outcome ?? 'completed',
    completedAt: at(minute),
    stepReceipts: [makeStepReceipt('email-triage', { completedAt: at(minute), ...receipt })],
  })
const failure: Partial<StepReceipt> = {
  outcome: 'partial',
  failedTargetIds: ['inbox', 'sent'],
  issueCode: 'operation-failed',
  problem: problemForFailureCode('email-triage', 'integrity', false),
}

test('a notice is dismissed until it fails again, and goes target by target, over crashes', async () => {
  const { store, restart } = await openKilledStore()
  const shown = async () => {
    await restart()
    const issues = await store.issues(workspaceId)
    return issues.map(({ targetIds, dismissed }) => [targetIds, dismissed])
  }
  await store.recordOccurrence(makeRun('first', 0, failure))
  const [issue] = await store.issues(workspaceId)
  const { id: issueId, occurrenceId, lastSeenAt } = issue!
  // The dismissal names the run and the time at which the failure was last seen. The second run
  // fails later, at minute 1, so the same notice comes back undismissed.
  await store.dismissIssue(workspaceId, { issueId, occurrenceId, lastSeenAt })
  expect(await shown()).toEqual([[['inbox', 'sent'], true]])
  await store.recordOccurrence(makeRun('second', 1, failure))
  expect(await shown()).toEqual([[['inbox', 'sent'], false]])

  const verification = { workId: 'work-1', generation: 0, evidenceRevision: '1', checkedAt: at(2) }
  const verified = { verification: { ...verification, status: 'verified' as const } }
  // Only `inbox` is verified here, so of `inbox` and `sent` the notice keeps `sent`. The fourth
  // run verifies that one too, and the notice goes.
  await store.recordOccurrence(makeRun('third', 2, { completedTargetIds: ['inbox'], ...verified }))
  expect(await shown()).toEqual([[['sent'], false]])
  await store.recordOccurrence(makeRun('fourth', 3, { completedTargetIds: ['sent'], ...verified }))
  expect(await shown()).toEqual([])
})

test('a routine can be switched off though one of its works is damaged beyond repair', async () => {
  const { store, path } = await openKilledStore()
  const defaults = makePreference({ routineId: 'email-triage', updatedAt: at(5) })
  await store.initializePreferences(workspaceId, [defaults])
  await store.recordOccurrence(makeRun('failed', 0, failure))
  const [issue] = await store.issues(workspaceId)
  const base = makeWork({ routineId: 'email-triage', generation: 0, effect: 'read-only' })
  const waiting = makeOccurrence({ occurrenceId: 'waiting', routineIds: ['email-triage'] })
  await store.admitWork(waiting, [
    { ...base, id: 'damaged', checkpoint: { occurrenceId: 'waiting' } },
  ])

  const root = {
    ...base,
    id: 'root',
    state: 'waiting' as const,
    checkpoint: { occurrenceId: 'failed' },
  }
  // Ties the recovery to the failed run, its target and its notice. It replaces the checkpoint of
  // `root`, so the recovery has no `occurrenceId`; `linkWork` below names both works for the run.
  const checkpoint = {
    sourceOccurrenceId: 'failed',
    recoveryTarget: 'inbox',
    issueId: issue?.id,
    stepId: 'email-triage',
    failureObservedAt: at(0),
  }
  await store.commitSupervision({ work: root, expectedRevisions: { 'work:root': null } })
  await store.commitSupervision({
    work: { ...root, id: 'recovery', checkpoint },
    episode: makeEpisode({ id: 'recovery:0', workId: 'recovery', state: 'authorization' }),
    incident: makeIncident({ state: 'open', escalation: 'authorization' }),
    expectedRevisions: {
      'work:recovery': null,
      'episode:recovery:0': null,
      [`incident:${workspaceId}:mail`]: null,
    },
  })
  await store.linkWork(workspaceId, 'failed', ['root', 'recovery'])
  const other = new Database(path)
  // SQL functions belong to one connection. Triggers in the file that call this one would make the
  // updates below fail if it weren't registered here.
  other.function('routine_state_digest', (text) => text)
  // The record and its committed copy get different texts, so neither can confirm or mend the
  // other.
  other.exec(`UPDATE supervision SET payload = 'x' WHERE id = 'damaged';
    UPDATE supervision_committed SET payload = 'y' WHERE id = 'damaged'`)
  other.close()

  await store.changePreference({ defaults, patch: { enabled: false } })
  // The waiting run is no longer active although its only work can't be read, and both works of
  // the failed run are superseded.
  expect(await store.activeOccurrences(workspaceId)).toEqual([])
  expect(await store.workForOccurrence(workspaceId, 'failed')).toMatchObject([
    { id: 'recovery', state: 'superseded' },
    { id: 'root', state: 'superseded' },
  ])
})

test('a capture in three batches goes on over two crashes, and a retry takes its values over', async () => {
  const { store, restart } = await openKilledStore()
  const [plan, key, value] = ['e'.repeat(64), 'a'.repeat(64), 'x'.repeat(20 * 1024 * 1024)]
  const run = makeOccurrence({ routineIds: ['task-capture'], state: 'running' })
  const { occurrenceId } = run
  const first = makeWork({
    generation: 0,
    stage: 'analysis',
    checkpoint: { occurrenceId, executionToken: 'turn-0' },
  })
  // Names the exact state of a work that a write is made for. Revision and token come from the
  // record, so an owner made before the next commit is outdated after it.
  const ownerOf = ({ id: workId, revision, checkpoint }: WorkRecord): ExecutionOwner => ({
    workId,
    workspaceId,
    generation: 0,
    revision,
    runGeneration: 0,
    turn: 0,
    occurrenceId: String(checkpoint.occurrenceId),
    executionToken: String(checkpoint.executionToken),
  })
  const recovery = makeWork({
    ...first,
    id: 'recovery',
    checkpoint: {
      ...first.checkpoint,
      recoveryTarget: 'april',
      sourceOccurrenceId: occurrenceId,
      stageOrigin: { workId: first.id, generation: 0 },
    },
  })
  await store.admitWork(run, [first, recovery])
  await store.writeStageSnapshot({ owner: ownerOf(first), key, value })

  let stopped = ownerOf(first)
  for (const index of [0, 1]) {
    const batch = { plan, index, total: 3 }
    const publication = makePublication(batch)
    const { from, through, receipt: captureReceipt } = publication
    // Read anew in each round, because the batch before has changed the work; the commit must name
    // the revision it builds on.
    const stored = (await store.readSupervision('work', first.id))!
    const executionToken = `turn-${index}`
    const work: WorkRecord = {
      ...stored,
      state: 'active',
      revision: stored.revision + 1,
      checkpoint: { ...stored.checkpoint, publication, executionToken },
    }
    // The checkpoint of the batch before left the run queued, so the second round sets it running
    // again.
    await store.recordOccurrence(run)
    const expectedRevisions = { [`work:${first.id}`]: stored.revision }
    expect(await store.commitSupervision({ work, expectedRevisions })).toBe(true)
    // Missing in the first round. In the second it has the proof of the first batch, which the
    // next receipt passes on as `priorProof`.
    const { captureBatch } = stored.checkpoint as {
      captureBatch?: { proof: StepReceipt['priorProof'] }
    }
    const verification = { workId: first.id, generation: 0, evidenceRevision: '1' }
    stopped = ownerOf(work)
    await store.checkpointCaptureBatch({
      owner: stopped,
      receipt: makeStepReceipt('task-capture', {
        captureReceipt,
        completedTargetIds: [captureBatchTarget(batch)],
        verification: { ...verification, checkedAt: through, status: 'verified' },
        ...(captureBatch && { priorProof: captureBatch.proof }),
      }),
      continuation: { targetIds: [from, through], counts: {}, batch: index + 1 },
    })
    await restart()
  }
  const [saved] = await store.activeOccurrences(workspaceId)
  expect(saved).toMatchObject({ state: 'queued', continuation: { batch: 2 } })
  // The owner of the second batch lost its right to write when that batch was checkpointed.
  await expect(store.writeStageSnapshot({ owner: stopped, key, value: '' })).rejects.toMatchObject({
    code: 'cancelled',
  })

  await store.recordOccurrence({ ...saved!, state: 'failed', completedAt: at(1) })
  const retry = makeOccurrence({
    occurrenceId: 'retry',
    routineIds: ['task-capture'],
    state: 'running',
    retry: {
      sourceOccurrenceId: occurrenceId,
      stepId: 'task-capture',
      targetIds: ['april'],
      automatic: true,
      supervision: { workIds: ['recovery'], strategy: 'resume' },
    },
  })
  const next = makeWork({
    ...first,
    id: 'next',
    checkpoint: {
      occurrenceId: 'retry',
      executionToken: 'retry',
      recoveryGenerations: { recovery: 0 },
    },
  })
  await store.admitWork(retry, [next, recovery])
  // The new work never wrote this key. It names generation 0 of `recovery`, whose `stageOrigin`
  // leads to generation 0 of the first work, and gets that one's 20,971,520 characters.
  expect(await store.readStageSnapshot({ owner: ownerOf(next), key })).toHaveLength(value.length)
})
