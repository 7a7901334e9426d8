/*
 * Tests pruning against a store opened for each test, filled with runs and works that ended before
 * the boundary plus one recent run. What remains is read straight from the tables, so that the
 * committed copies are checked along with the records. The cases cover what holds an old record
 * back, the order in which a recovery is released, and damaged leftovers.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { makeEpisode, makeIncident, makeWork } from '../../../test/support/supervisedWork.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'

const workspaceId = 'workspace-1'
const past = '2030-01-01T08:00:00.000Z'
const boundary = '2030-02-01T00:00:00.000Z'
const recent = '2030-05-01T08:00:00.000Z'

/**
 * Each work is complete and old unless its fields say otherwise. `run` isn't part of the record:
 * it is split off and becomes a row in `work_links`.
 */
async function openWith(runIds: string[], works: (Partial<WorkRecord> & { run?: string })[] = []) {
  const open = await openRoutineStore()
  const { store, database } = open
  // A newer result of the same routine, so that no old run is the latest.
  for (const [id, completedAt] of [...runIds.map((id) => [id, past]), ['recent', recent]]) {
    const times = { scheduledFor: completedAt, startedAt: completedAt, completedAt }
    const receipt = makeStepReceipt('calendar-refresh', {
      ...(id === 'undoable' && { repairReceiptIds: ['receipt-1'] }),
    })
    await store.recordOccurrence(
      makeOccurrence({ occurrenceId: id, state: 'completed', ...times, stepReceipts: [receipt] }),
    )
  }
  database.transaction(() => {
    for (const { run, ...fields } of works) {
      const work = makeWork({ state: 'complete', settledAt: past, admittedAt: past, ...fields })
      database.supervision.save('work', work)
      if (run) {
        database.sql
          .prepare('INSERT INTO work_links VALUES (?, ?, ?)')
          .run(workspaceId, run, work.id)
      }
    }
  })
  // Sorted by id, so the expected lists below are alphabetical.
  const idsOf = (table: string) =>
    database.sql.prepare(`SELECT id FROM ${table} ORDER BY id`).pluck().all()
  return { ...open, idsOf }
}

// Only 'done' has nothing to hold it. 'undoable' carries a repair receipt, 'pending' has a work
// that hasn't ended, and 'published' is linked to 'parent', which the pinned work names as what it
// was published upon.
test('old runs go with all that belongs to them, except what is still needed', async () => {
  const { store, database, idsOf } = await openWith(
    ['done', 'undoable', 'pending', 'published', 'fenced'],
    [
      { id: 'of done', run: 'done' },
      { id: 'pending', run: 'pending', state: 'pending', settledAt: null },
      {
        id: 'pinned',
        retentionPinned: true,
        checkpoint: { publicationParents: [{ workId: 'parent' }] },
      },
      { id: 'parent', run: 'published' },
    ],
  )
  // Both the row and its committed copy are spoiled, so neither can stand in for the other. A
  // payload that isn't valid JSON keeps its run.
  database.sql.exec(`UPDATE runs SET payload = 'x' WHERE id = 'fenced';
    UPDATE routine_record_committed SET record = '' WHERE id = 'fenced'`)
  const revision = await store.revision()
  expect(await store.prune(boundary)).toBe(1)
  expect(idsOf('runs')).toEqual(['fenced', 'pending', 'published', 'recent', 'undoable'])
  expect(idsOf('supervision')).toEqual(['parent', 'pending', 'pinned'])
  expect(idsOf('supervision_committed')).toEqual(['parent', 'pending', 'pinned'])
  expect(await store.workForOccurrence(workspaceId, 'done')).toEqual([])

  expect(await store.prune(boundary)).toBe(0)
  // Two prunes raise the revision by two, although the second removed no run.
  expect(await store.revision()).toBe(revision + 2)
  await expect(store.prune('soon')).rejects.toThrow('Invalid routine retention boundary.')
})

test('a recovery stays while its dependency fails, then goes with its work and incident', async () => {
  const { store, database, idsOf } = await openWith([], [{ id: 'work-1', generation: 0 }])
  const incident = makeIncident()
  const episode = makeEpisode({ state: 'resolved', completedAt: past })
  database.transaction(() => {
    database.supervision.save('episode', episode)
    database.supervision.save('incident', incident)
  })
  await store.prune(boundary)
  // The open incident keeps the resolved episode, which in turn keeps its work and the incident:
  // three records.
  expect(idsOf('supervision')).toHaveLength(3)
  database.transaction(() => {
    const settled = { ...incident, state: 'resolved' as const, settledAt: past, revision: 1 }
    database.supervision.save('incident', settled)
  })
  // With the incident resolved, one prune is enough for all three, as the episode is deleted
  // before the two that it held back.
  await store.prune(boundary)
  expect(idsOf('supervision')).toEqual([])
})

test('what is left of a damaged work whose row is lost is kept', async () => {
  const { store, database, idsOf } = await openWith([], [{ id: 'lost' }])
  // The row is gone and the copy can't be read, so the copy is the last trace of the work.
  // Cleaning up copies without a row must pass over it.
  database.sql.exec(`DELETE FROM supervision; UPDATE supervision_committed SET payload = 'x'`)
  await store.prune(boundary)
  expect(idsOf('supervision_committed')).toEqual(['lost'])
  expect(idsOf('supervision_faults')).toEqual(['lost'])
})
