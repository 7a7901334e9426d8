/*
 * Runs the store against real databases to check how works are admitted, committed, found and
 * mended. Most tests admit the same run and work first and then try a change that must go through
 * or be refused. Where a refusal is expected, the revision of the store or the saved run often
 * shows that nothing was written. The last tests damage stored data directly, and ask SQLite for
 * its query plans.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { makeEpisode, makeWork } from '../../../test/support/supervisedWork.ts'
import type { SupervisionCommit } from '../../shared/node/routineStore/supervisionCommit.ts'
import { queuedDemandFingerprint } from '../../shared/node/supervision/queuedDemand.ts'

const run = makeOccurrence({ routineIds: ['task-capture'], state: 'running' })
/**
 * Tests spread this work and change single fields, so its generation, turn and token are the base
 * that the others differ from.
 */
const work = makeWork({
  generation: 0,
  checkpoint: { occurrenceId: run.occurrenceId, dispatchTurn: 0, executionToken: 'turn-0' },
})
const { workspaceId, occurrenceId } = run

test('a run takes its work over for the next turn, and a stale one saves nothing', async () => {
  const { store, database } = await openRoutineStore()
  await store.admitWork(run, [work])
  expect(await store.workForOccurrence(workspaceId, occurrenceId)).toEqual([work])

  const revision = await store.revision()
  const checkpoint = { ...work.checkpoint, dispatchTurn: 1, executionToken: 'turn-1' }
  const nextRun = { ...run, dispatch: { queuedAt: run.scheduledFor, startedAt: null, turn: 1 } }
  await store.admitWork(nextRun, [{ ...work, checkpoint }])
  // The caller hands the work in with revision 0, and the store itself raises it to 1.
  expect(await store.pendingWork(workspaceId)).toEqual([{ ...work, checkpoint, revision: 1 }])
  // The run and its work are saved together, which raises the revision of the store by one.
  expect(await store.revision()).toBe(revision + 1)

  // This work still has the token of turn 0, while turn 1 is stored.
  await expect(store.admitWork({ ...nextRun, message: 'Late' }, [work])).rejects.toThrow(
    'Routine work changed before admission.',
  )
  // The message shows that the run was not saved either, though only its work was stale.
  expect(database.readTrackedRun(occurrenceId)?.message).toBe('')
})

// The first three cases change the work, the last one only the provider that the run asks for.
test.each([
  ['no work for a routine', {}, { routineId: 'daily-briefing' }, 'does not match'],
  ['finished work', {}, { state: 'complete' }, 'cannot be replayed'],
  ['another generation', {}, { generation: 1 }, 'current admission generation'],
  [
    'another account',
    { requestedProfile: { providerId: 'openai', modelId: null, reasoningOptionId: null } },
    {},
    'provider or account has changed',
  ],
] as const)('a run is not admitted with %s', async (_, runFields, workFields, message) => {
  const { store } = await openRoutineStore()
  await expect(
    store.admitWork({ ...run, ...runFields }, [{ ...work, ...workFields }]),
  ).rejects.toThrow(message)
  // A refused admission leaves even a new store at revision 0.
  expect(await store.revision()).toBe(0)
})

test('a commit writes only what follows from what its caller has read', async () => {
  const { store } = await openRoutineStore()
  await store.admitWork(run, [work])
  const episode = makeEpisode({})
  const waiting = { ...work, state: 'waiting' as const, revision: 1 }
  // A guard names a record by its kind and id, with the revision that the caller has read; null
  // means that it must not exist yet. The id of an episode is that of its work followed by the
  // generation, here work-1:0.
  const guards = { 'work:work-1': 0, 'episode:work-1:0': null } as const
  expect(await store.commitSupervision({ work: waiting, episode, expectedRevisions: guards })).toBe(
    true,
  )

  const revision = await store.revision()
  // In turn: guards that were used up by the first commit, no guard for the work, a revision that
  // doesn't rise above the one read, another account, and an episode of generation 1 whose guard
  // expects revision 1 while 0 is stored.
  const stale: SupervisionCommit[] = [
    { work: waiting, expectedRevisions: guards },
    { work: { ...waiting, revision: 2 }, expectedRevisions: {} },
    { work: { ...waiting, revision: 1 }, expectedRevisions: { 'work:work-1': 1 } },
    { work: { ...waiting, revision: 2, accountKey: 'b' }, expectedRevisions: { 'work:work-1': 1 } },
    {
      episode: makeEpisode({ revision: 1, state: 'cancelled', generation: 1 }),
      expectedRevisions: { 'episode:work-1:0': 1 },
    },
  ]
  for (const commit of stale) {
    expect(await store.commitSupervision(commit)).toBe(false)
  }
  expect(await store.revision()).toBe(revision)

  // A work that is cancelled closes the episode of its last generation with it.
  expect(
    await store.commitSupervision({
      work: { ...waiting, revision: 2, generation: 1, state: 'cancelled' },
      episode: makeEpisode({ revision: 1, state: 'cancelled' }),
      expectedRevisions: { 'work:work-1': 1, 'episode:work-1:0': 0 },
    }),
  ).toBe(true)
  // Neither cancelled works nor cancelled episodes are in the states that these two lists ask for.
  expect(await store.pendingWork(workspaceId)).toEqual([])
  expect(await store.activeDependencyEpisodes(workspaceId, 'mail')).toEqual([])
})

test('a waiting run gets its place in the queue only while its demand still holds', async () => {
  const { store, database } = await openRoutineStore()
  const waiting = { ...run, state: 'queued' as const }
  await store.admitWork(waiting, [work])
  const time = '2030-05-01T09:00:00.000Z'
  const demand = { kind: 'freshness' as const, deadlineAt: time, expiresAt: time }
  // No record is guarded here; only the fingerprint ties the change to the demand of the queued
  // run. The second call computes it from the run as admitted, so that one matches.
  const change = (fingerprint: string) => ({
    expectedRevisions: {},
    expectedDemand: { [occurrenceId]: fingerprint },
    dispatchDemand: { occurrenceId, demand },
  })
  expect(await store.commitSupervision(change('0'.repeat(64)))).toBe(false)
  expect(await store.commitSupervision(change(queuedDemandFingerprint(waiting)))).toBe(true)
  expect(database.readTrackedRun(occurrenceId)?.dispatch?.demand).toEqual(demand)
})

test('a damaged latest failure is never replaced by an older one', async () => {
  const { store, database } = await openRoutineStore()
  await store.admitWork(run, [work])
  const failedAt = (at: string) => ({ failures: [{ at, shape: '', strategy: 'resume' }] })
  database.transaction(() => {
    for (const [id, at] of [
      ['older', '2030-05-01T08:00:00.000Z'],
      ['latest', '2030-05-01T09:00:00.000Z'],
    ] as const) {
      database.supervision.save('episode', makeEpisode({ id, ...failedAt(at) }))
    }
  })
  expect(await store.dependencyEvidence(workspaceId, 'mail')).toMatchObject({ id: 'latest' })
  // Only the live row is changed, so it no longer agrees with its copy and 'latest' can't be
  // verified.
  database.sql.exec(`UPDATE supervision SET revision = 9 WHERE id = 'latest'`)
  await expect(store.dependencyEvidence(workspaceId, 'mail')).rejects.toThrow(
    'Saved dependency evidence could not be verified.',
  )
  // The list leaves the damaged episode out, which is why it can't serve as evidence of the latest
  // failure.
  expect(await store.activeDependencyEpisodes(workspaceId, 'mail')).toMatchObject([{ id: 'older' }])
})

test.each([
  ['record', 0],
  ['copy', 1],
])('a work is still found, and mended, after bytes of its %s have changed', async (_, side) => {
  const { path, store, database } = await openRoutineStore()
  // The mark makes the bytes of this work easy to find in the file, apart from those of work-2.
  const marked = { ...work, sourceScope: 'marked' }
  await store.admitWork(run, [marked, { ...work, id: 'work-2' }])
  // Moves what is still in the write-ahead log into the main file, since only that file is read
  // and changed below.
  database.sql.pragma('wal_checkpoint(TRUNCATE)')
  database.close()
  const bytes = await readFile(path)
  const first = bytes.indexOf('"marked"')
  // The mark is stored twice, so its second place is searched for from just after the first.
  const place = side ? bytes.indexOf('"marked"', first + 1) : first
  // Its state is in the indexes, which still tell the old one.
  bytes.write('"garble"', bytes.indexOf('"active"', place))
  // The new text is as long as the old one, 8 bytes with its quotes, so nothing in the file has
  // shifted.
  await writeFile(path, bytes)

  const reopened = await openRoutineStore(path)
  expect(await reopened.store.pendingWork(workspaceId)).toHaveLength(2)
  // The guard expects revision 0, so mending must not have raised the revision of the work.
  const commit = { work: { ...marked, revision: 1 }, expectedRevisions: { 'work:work-1': 0 } }
  expect(await reopened.store.commitSupervision(commit)).toBe(true)
})

test('nothing is looked for by going through all records', async () => {
  const { store, database } = await openRoutineStore()
  await store.admitWork(run, [work])
  // The spy still calls the real method, so the queries run as usual while their text is
  // collected.
  const prepared = vi.spyOn(database.sql, 'prepare')
  await store.activeDependencyEpisodes(workspaceId, 'mail')
  await store.dependencyEvidence(workspaceId, 'mail')
  await store.queuedIncidents(workspaceId)
  await store.activeRuntimeAccounts(workspaceId, 'anthropic', 'connection-1')
  await store.pendingWork(workspaceId)
  await store.workForOccurrence(workspaceId, occurrenceId)
  const queries = prepared.mock.calls.map(([sql]) => sql).filter((sql) => /^\s*SELECT/.test(sql))
  prepared.mockRestore()
  // Each placeholder becomes a literal text, so that the plan can be asked for without binding
  // values.
  const steps = queries.flatMap((sql) =>
    database.sql
      .prepare(`EXPLAIN QUERY PLAN ${sql.replaceAll('?', "'any'")}`)
      .all()
      .map((step) => (step as { detail: string }).detail),
  )
  // A scan is allowed only over json_each. A search by kind alone counts as a failure too, as it
  // goes through all records of that kind: (kind=?) is caught, while an index that narrows by a
  // further column is not.
  expect(steps.filter((step) => /^SCAN (?!json_each)|\(kind=\?\)/.test(step))).toEqual([])
})
