/*
 * Checks what a store holds after a snapshot is restored or a damaged file is rebuilt. The tests
 * start from one running run and its work, which a shared helper admits to a newly opened store.
 * They take a snapshot, restore it, and break rows with plain SQL before or after, depending on
 * whether the snapshot or the live store is to be damaged. The results show which runs go on,
 * which are blocked, and that broken evidence is refused instead of being given out as good.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { makeEffect, makeEpisode, makeWork } from '../../../test/support/supervisedWork.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { readEffects } from '../../supervision/effects/readEffects.ts'
import { rebuildDatabase } from './rebuildDatabase.ts'

const workspaceId = 'workspace-1'
/**
 * A running run whose routine changes memory is one that a restore has to settle: it comes back
 * either queued or blocked.
 */
const run = makeOccurrence({
  routineIds: ['task-capture'],
  state: 'running',
  startedAt: '2030-05-01T08:00:00.000Z',
  dispatch: { queuedAt: '2030-05-01T08:00:00.000Z', startedAt: null, turn: 1 },
})
const { occurrenceId } = run
/**
 * These fields meet what resumesWithoutReconcile asks for: an early stage, a memory journal at '1'
 * and no publication. A test that wants the opposite needs to change only one of them, such as the
 * stage.
 */
const work = makeWork({
  generation: 0,
  stage: 'analysis',
  state: 'pending',
  expectedRevisions: { memoryJournal: '1' },
  checkpoint: { occurrenceId, dispatchTurn: 1, executionToken: 'turn-1' },
})

async function openWith(fields: Partial<WorkRecord> = {}) {
  const open = await openRoutineStore()
  // The snapshot gets a folder of its own, so that a listing of that folder shows exactly what
  // taking or restoring it leaves behind.
  const snapshot = join(await makeTestFolder(), 'operations.sqlite')
  await open.store.initializePreferences(workspaceId, [])
  await open.store.admitWork(run, [{ ...work, ...fields }])
  return { ...open, snapshot }
}

test('a run that was cancelled since goes on after a restore, with its work', async () => {
  const { store, snapshot } = await openWith()
  await store.snapshot(snapshot)
  // One name in the list means that no -wal or -shm file is needed beside the snapshot, so it can
  // be moved as a single file.
  expect(await readdir(dirname(snapshot))).toEqual(['operations.sqlite'])

  const cancelled = { ...run, state: 'cancelled' as const, completedAt: run.startedAt }
  await store.recordOccurrence(cancelled)
  const revision = await store.revision()
  await store.restore(snapshot, workspaceId)
  expect(await readdir(dirname(snapshot))).toEqual(['operations.sqlite'])
  // The restored config holds the older count of the snapshot. The revision must still go up from
  // the live one, or readers could take the restored state for one they already know.
  expect(await store.revision()).toBe(revision + 1)

  // Cancelling had raised the generation of the work, but not that of the workspace.
  const generation = await store.generation(workspaceId)
  // The snapshot has the work at generation 0 and the live store has it at 1, so the next one
  // beyond both is 2.
  expect(generation).toBe(2)
  const restored = await store.occurrence(occurrenceId)
  // The run was saved in turn 1, and settling it adds one, so that the old turn can't pass for the
  // new one.
  expect(restored).toMatchObject({ state: 'queued', generation, dispatch: { turn: 2 } })
  const [goingOn] = await store.pendingWork(workspaceId)
  expect(goingOn).toMatchObject({ state: 'pending', generation, stage: 'analysis' })
  // The run from before the restore lacks the new generation and is refused, while the same run as
  // the store now gives it is accepted.
  await expect(store.recordOccurrence(run)).rejects.toMatchObject({ code: 'cancelled' })
  await store.recordOccurrence({ ...restored!, state: 'running' })
})

test('a run that may have changed documents is blocked, and a notice says so', async () => {
  // A work at the stage 'commit' may have written already, so it has to be reconciled, and a run
  // with such a work can't be queued again.
  const { store, database, snapshot } = await openWith({ stage: 'commit' })
  const episode = makeEpisode({ dependencyKey: 'admitted:work-1' })
  database.transaction(() => database.supervision.save('episode', episode))
  await store.snapshot(snapshot)
  await store.restore(snapshot, workspaceId)
  expect(await store.occurrence(occurrenceId)).toMatchObject({ state: 'blocked' })
  expect(await store.latestResults()).toHaveLength(1)
  expect(await store.issues(workspaceId)).toMatchObject([{ occurrenceId }])
  // The episode is saved under the new generation of its work. That was 0 in the snapshot and in
  // the store, hence the 1 at the end of the id.
  expect(await store.readSupervision('episode', 'work-1:1')).toMatchObject({ state: 'reconcile' })
})

test('a store that is damaged beyond repair is mended by a restore, also on a new computer', async () => {
  const { store, database, snapshot } = await openWith()
  await store.snapshot(snapshot)
  // This breaks the records together with the digests of their copies, so that neither can mend
  // the other. The write scope is left alone, as a restore keeps that of the live store.
  database.sql.exec(`
    UPDATE config SET payload = 'x' WHERE key <> 'supervision-write-scope';
    UPDATE routine_record_committed SET digest = '';
    UPDATE supervision SET payload = 'x'; UPDATE supervision_committed SET digest = ''`)
  // Makes sure that the damage is real: without this, the restore below would prove nothing.
  await expect(store.revision()).rejects.toMatchObject({ code: 'uncertain-outcome' })
  await store.restore(snapshot, workspaceId)
  expect(await store.activeOccurrences(workspaceId)).toHaveLength(1)

  const fresh = await openRoutineStore()
  const empty = join(await makeTestFolder(), 'previous.sqlite')
  // Taken before the other snapshot is restored, while this store still knows nothing of the
  // workspace.
  await fresh.store.snapshot(empty)
  await store.snapshot(snapshot)
  await fresh.store.restore(snapshot, workspaceId)
  expect(await fresh.store.pendingWork(workspaceId)).toHaveLength(1)
  await fresh.store.restore(empty, workspaceId)
  expect(await fresh.store.preferencesInitialized(workspaceId)).toBe(false)
  // The first restore gave at least 1, and the second goes beyond that although its snapshot has
  // no generation to offer. Otherwise a writer from between the two could still write.
  expect(await fresh.store.generation(workspaceId)).toBeGreaterThan(1)
  await fresh.store.initializePreferences(workspaceId, [])
})

test('a run and a work that are damaged beyond repair do not cost all others', async () => {
  const { store, database, snapshot } = await openWith()
  const others = ['done', 'next'].map((id) => makeOccurrence({ occurrenceId: id }))
  await store.recordOccurrence({ ...others[0]!, state: 'completed', completedAt: run.startedAt })
  await store.recordOccurrence(others[1]!)
  // Here the damage comes before the snapshot, so the snapshot itself carries it and the restore
  // has to work around it.
  database.sql.exec(`
    UPDATE runs SET payload = 'x' WHERE id = 'done';
    UPDATE routine_record_committed SET digest = '' WHERE id = 'done';
    UPDATE supervision SET payload = 'x'; UPDATE supervision_committed SET digest = ''`)
  await store.snapshot(snapshot)
  await store.restore(snapshot, workspaceId)
  expect(await store.activeOccurrences(workspaceId)).toMatchObject([{ occurrenceId: 'next' }])
  // The run can be read but its work can't. With no work found for its routine, it is blocked
  // instead of queued.
  expect(await store.occurrence(occurrenceId)).toMatchObject({ state: 'blocked' })
  expect(await store.latestResults()).toMatchObject([{ occurrenceId }])
  await expect(store.readSupervision('work', work.id)).rejects.toMatchObject({
    code: 'uncertain-outcome',
  })
  // Pruning must also get through a store in this condition; the test fails if it throws.
  await store.prune('2020-01-01T00:00:00.000Z')
})

test('damaged evidence is still refused after a restore, and all else is back', async () => {
  const { store, database, snapshot } = await openWith({ state: 'active' })
  const receipt = makeStepReceipt('task-capture')
  const proof = { workId: work.id, workspaceId, generation: 0, receipt }
  const first = await store.saveReceiptProof(proof, 0)
  // The second proof names the first as its prior one, which makes a chain with one link to break
  // and one to keep.
  const next = { ...proof, receipt: { ...receipt, priorProof: first } }
  const second = await store.saveReceiptProof(next, 0)
  await store.commitSupervision({
    work: { ...work, state: 'active', revision: 1 },
    expectedRevisions: { [`work:${work.id}`]: 0 },
    effectChange: { action: 'prepare', effect: makeEffect('one') },
  })
  await store.recordOccurrence({ ...run, stepReceipts: [{ ...receipt, priorProof: second }] })
  // Both payload and copy are overwritten, since a single sound one could be enough to restore the
  // other.
  database.sql.exec(`UPDATE effect_intents SET payload = 'x', copy = 'x'`)
  database.sql
    .prepare(`UPDATE receipt_proofs SET payload = 'x', copy = 'x' WHERE id = ?`)
    .run(first.id)

  await store.snapshot(snapshot)
  await store.restore(snapshot, workspaceId)
  const isUnproven = { code: 'uncertain-outcome' }
  await expect(store.readReceiptProof(first.id)).rejects.toMatchObject(isUnproven)
  expect(await store.readReceiptProof(second.id)).toEqual(next)
  const restored = (await store.readSupervision('work', work.id)) as WorkRecord
  // The count of effects is in the work itself and outlives the broken effect row. As it isn't 0,
  // the work can't simply resume.
  expect(restored).toMatchObject({ state: 'reconcile', effectSummary: { count: 1 } })
  const { generation, revision } = restored
  const page = store.effectPage({ workId: work.id, generation, revision })
  await expect(page).rejects.toMatchObject(isUnproven)
})

test('a lost effect record costs no backup; its work is known to be incomplete', async () => {
  const { store, database, snapshot } = await openWith({ state: 'active' })
  for (const [revision, name] of ['one', 'two'].entries()) {
    // Each commit must build on the work as last stored, because its effect summary grows with the
    // effects. Round one goes from revision 0 to 1, round two from 1 to 2.
    const stored = (await store.readSupervision('work', work.id)) as WorkRecord
    await store.commitSupervision({
      work: { ...stored, revision: revision + 1 },
      expectedRevisions: { [`work:${work.id}`]: revision },
      effectChange: { action: 'prepare', effect: makeEffect(name) },
    })
  }
  database.sql.exec(`DELETE FROM effect_intents WHERE mutation_id = 'one'`)
  await store.snapshot(snapshot)
  await store.restore(snapshot, workspaceId)
  const restored = (await store.readSupervision('work', work.id)) as WorkRecord
  // The work still counts 2 effects while one row is left. This difference is what lets
  // readEffects notice the loss.
  expect(restored).toMatchObject({ state: 'reconcile', effectSummary: { count: 2 } })
  await expect(readEffects(store, restored)).rejects.toMatchObject({ code: 'uncertain-outcome' })
})

test('when mending a file loses the work behind a half-done change, the user is told of the document', async () => {
  const { store, database, path } = await openWith({ state: 'active' })
  await store.commitSupervision({
    work: { ...work, state: 'active', revision: 1 },
    expectedRevisions: { [`work:${work.id}`]: 0 },
    effectChange: { action: 'prepare', effect: makeEffect('one') },
  })
  // The effect row stays behind without its work, so it is the only trace that a document was
  // being changed.
  database.sql.exec('DELETE FROM supervision; DELETE FROM supervision_committed')
  // Rebuilding switches the journal mode, which needs the file to itself, so this connection has
  // to be closed first.
  database.close()
  rebuildDatabase(path)
  const mended = await openRoutineStore(path)
  const [issue, ...others] = await mended.store.issues(workspaceId)
  expect(others).toEqual([])
  expect(issue).toMatchObject({
    stepId: 'storage-integrity',
    routineId: 'task-capture',
    problem: { code: 'integrity', resolution: expect.stringContaining('“Tasks/a.md”') },
  })
  const { id: issueId, occurrenceId, lastSeenAt } = issue!
  await mended.store.dismissIssue(workspaceId, { issueId, occurrenceId, lastSeenAt })
  // A dismissed issue stays in the list and is only marked.
  expect(await mended.store.issues(workspaceId)).toMatchObject([{ dismissed: true }])
})

test('a snapshot that is damaged or of another workspace changes nothing', async () => {
  const { store, snapshot } = await openWith()
  await store.snapshot(snapshot)
  const revision = await store.revision()
  await expect(store.restore(snapshot, 'workspace-2')).rejects.toThrow('another workspace')
  // Plain text in place of a database has to end in the store's own error, not in one from SQLite.
  await writeFile(snapshot, 'x'.repeat(10_000))
  await expect(store.restore(snapshot, workspaceId)).rejects.toMatchObject({
    code: 'validation-failed',
    message: 'Routine snapshot is damaged.',
  })
  // Neither refusal may have touched the store, and an unchanged revision shows that no write went
  // through.
  expect(await store.revision()).toBe(revision)
})
