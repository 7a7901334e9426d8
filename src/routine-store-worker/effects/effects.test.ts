/*
 * Runs the effect evidence of one supervised work against a real store: effects that are prepared,
 * committed, settled, rolled back, restored and pruned. `openWithWork` admits a running occurrence
 * with its work and hands out `read` and `commit`, which the tests use to move that work forward
 * one revision at a time. The small builders below give the parts of such a commit, and `readerOf`
 * the generation and revision that a page of evidence is asked for with. Two tests also reach into
 * the tables with SQL, to damage evidence or to count what is left of it.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { makeEffect, makeWork } from '../../../test/support/supervisedWork.ts'
import type { SupervisionCommit } from '../../shared/node/routineStore/supervisionCommit.ts'
import type { EffectRollback } from '../../shared/node/supervision/effectRecovery.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { pruneEvidence } from '../proofs/pruneEvidence.ts'
import { restoredEffects } from './restoredEffects.ts'

const hex = (digit: string) => digit.repeat(64)
const run = makeOccurrence({ routineIds: ['task-capture'], state: 'running' })
const admitted = makeWork({
  generation: 0,
  checkpoint: { occurrenceId: run.occurrenceId, dispatchTurn: 0, executionToken: 'turn-0' },
})

/** A run's work in the store, and a way to change it as its owner does. */
async function openWithWork(path?: string) {
  const open = await openRoutineStore(path)
  const { store } = open
  // A store opened from a given path is taken to hold the work already, so it is not admitted a
  // second time.
  if (!path) await store.admitWork(run, [admitted])
  const read = async () => (await store.readSupervision('work', admitted.id)) as WorkRecord
  const commit = async (
    parts: Partial<SupervisionCommit>,
    fields: Partial<WorkRecord> = {},
    checkpoint: object = {},
  ) => {
    // The work is read anew for each commit, so calls can follow one another without passing a
    // revision along. The first commit after revision 0, for example, expects 0 and writes 1.
    // `parts` is spread last and could replace the work or the expected revisions.
    const work = await read()
    const { revision } = work
    return store.commitSupervision({
      work: {
        ...work,
        ...fields,
        revision: revision + 1,
        checkpoint: { ...work.checkpoint, ...checkpoint },
      },
      expectedRevisions: { [`work:${work.id}`]: revision },
      ...parts,
    })
  }
  return { ...open, read, commit }
}

const prepare = (name: string) => ({
  effectChange: { action: 'prepare' as const, effect: makeEffect(name) },
})
const rolledBack = (id: string) => ({
  ids: [id],
  phase: 'rolled-back' as const,
  retainedIds: [],
})
const readerOf = ({ id, generation, revision }: WorkRecord) => ({
  workId: id,
  generation,
  revision,
})

test('effects are counted with their work, and read in pages while it stays the same', async () => {
  const { store, read, commit } = await openWithWork()
  for (const name of ['one', 'two', 'three']) await commit(prepare(name))
  await commit({ effectChange: { action: 'commit', mutation: makeEffect('two').mutation } })
  const work = await read()
  // A commit changes the phase of an effect but settles nothing: all three still count as
  // unsettled and undoable, though "two" is committed.
  expect(work.effectSummary).toEqual({ count: 3, unsettled: 3, undoable: 3 })

  // In reverse, `after` is an upper bound: below 4 come the sequences 3 and 2. The limit of 2
  // leaves sequence 1 unread, so `next` is 2, the last one given.
  const last = await store.effectPage({ ...readerOf(work), after: 4, reverse: true, limit: 2 })
  expect(last.records.map(({ sequence, effect }) => [sequence, effect.phase])).toEqual([
    [3, 'prepared'],
    [2, 'committed'],
  ])
  expect(last.next).toBe(2)
  // This raises the revision of the work, while `work` still holds the one from before. A reader
  // that goes on with it is refused rather than given pages of two different states.
  await commit(prepare('four'))
  await expect(store.effectPage(readerOf(work))).rejects.toThrow('evidence changed')
})

test('a turn that was stopped records no more effects', async () => {
  const { read, commit } = await openWithWork()
  await commit(prepare('one'))
  // The checkpoint of the work was admitted with the token "turn-0". Another token stands for
  // another turn, whose effects are not taken.
  await expect(commit(prepare('two'), {}, { executionToken: 'another' })).rejects.toThrow(
    'Routine mutation admission has stopped.',
  )
  // The counts can't be set by hand either: zeros contradict the one effect that is recorded.
  await expect(
    commit({}, { effectSummary: { count: 0, unsettled: 0, undoable: 0 } }),
  ).rejects.toThrow('unavailable or inconsistent')
  expect((await read()).effectSummary.count).toBe(1)
})

/**
 * An undo runs from revision 1 back to revision 0. The first of the wrong rollbacks below leaves
 * these two out and is refused for it.
 */
const makeRollback = (fields: object = {}): EffectRollback => ({
  workId: admitted.id,
  workspaceId: admitted.workspaceId,
  generation: 0,
  sequence: 1,
  attempt: 1,
  originalMutationId: 'one',
  effect: makeEffect('undo-one', { beforeRevision: hex('1'), afterRevision: hex('0') }),
  status: 'prepared',
  ...fields,
})

test('only the recovery that holds a work takes its effects back, each by its exact reverse', async () => {
  const { store, database, read, commit } = await openWithWork()
  await commit(prepare('one'))
  await commit({}, { state: 'reconcile' })
  const prepared = { effectRollback: makeRollback() }
  // To be in reconciliation is not enough, as no recovery holds the lease yet.
  await expect(commit(prepared)).rejects.toThrow('no longer owns this work')
  await commit({}, {}, { effectLease: 'lease-1', effectLeaseUntil: '2030-05-01T09:00:00.000Z' })
  // The lease is held now, but a commit under another lease id is refused just the same.
  await expect(commit(prepared, {}, { effectLease: 'lease-2' })).rejects.toThrow('no longer owns')

  const { effect } = makeRollback()
  const verified = makeRollback({ status: 'verified', effect: { ...effect, phase: 'committed' } })
  const isInconsistent = 'evidence is inconsistent'
  // In turn: an undo that isn't the reverse of the effect, a second attempt without a first, and a
  // verified one that was never prepared.
  for (const wrong of [
    makeRollback({ effect: makeEffect('undo-one') }),
    makeRollback({ attempt: 2 }),
    verified,
  ]) {
    await expect(commit({ effectRollback: wrong })).rejects.toThrow(isInconsistent)
  }
  await commit(prepared)
  // The rollback is verified, the effect settled and the lease given up in a single commit, so no
  // state in between can be read.
  await commit(
    { effectRollback: verified, effectChange: { action: 'settle-page', ...rolledBack('one') } },
    {},
    { effectLease: null, effectLeaseUntil: null },
  )
  const work = await read()
  // The effect stays counted as evidence, but nothing is left to settle or to undo.
  expect(work.effectSummary).toEqual({ count: 1, unsettled: 0, undoable: 0 })
  expect(await store.effectRollbackPage({ ...readerOf(work), reverse: true })).toEqual({
    records: [{ ordinal: 1, value: verified }],
    next: null,
  })
  expect(await store.effectRollback({ ...readerOf(work), sequence: 1 })).toEqual(verified)

  // The restored rows come from generators, which must be run through before they can be counted.
  const countRestored = (works: Map<string, WorkRecord>) =>
    Object.values(restoredEffects(database.sql, works)).map((rows) => [...rows].length)
  expect(countRestored(new Map([[admitted.id, work]]))).toEqual([1, 1])
  // Intact evidence whose work is not in the snapshot is dropped from both tables.
  expect(countRestored(new Map())).toEqual([0, 0])
})

test('evidence is read from its intact text, and goes with its work unless nothing tells whose it is', async () => {
  const { store, database, read, commit } = await openWithWork()
  await commit(prepare('one'))
  await commit(prepare('two'))
  const damage = (column: string) =>
    database.sql.exec(`UPDATE effect_intents SET ${column} = 'garbled' WHERE mutation_id = 'one'`)
  damage('payload')
  database.sql.exec(`UPDATE effect_intents SET digest = 'x' WHERE mutation_id = 'two'`)
  // Each effect has lost just one part, the payload of "one" and the digest of "two", and both can
  // still be read.
  expect((await store.effectPage(readerOf(await read()))).records).toHaveLength(2)
  damage('copy')
  // With payload and copy both garbled, "one" can't be proven, and the whole page is refused
  // instead of leaving it out silently.
  await expect(store.effectPage(readerOf(await read()))).rejects.toThrow('could not be verified')

  const left = () => {
    pruneEvidence(database)
    return database.sql.prepare('SELECT mutation_id FROM effect_intents').pluck().all()
  }
  expect(left()).toEqual(['one', 'two'])
  database.sql.exec('DELETE FROM supervision')
  // "two" still tells that it belonged to the deleted work and goes with it. "one" tells nothing
  // readable any more, so it is kept.
  expect(left()).toEqual(['one'])
})
