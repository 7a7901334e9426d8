/*
 * Tests the run operations through a store opened for each test, mostly by recording runs and
 * reading them back as active runs, latest results, history or issues. Some tests reach past the
 * store into its SQL tables, to damage saved lists or to look at a column. The runs lie hours
 * apart on one fixed day, so the order expected follows from the hours given.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import type { RoutineHistoryQuery } from '../../shared/records/routineOverview.ts'

const workspaceId = 'workspace-1'
/**
 * Pads the hour to two digits: at(8) gives 2030-05-01T08:00:00.000Z.
 */
const at = (hour: number) => `2030-05-01T${String(hour).padStart(2, '0')}:00:00.000Z`

/** A run that was due at an hour and done within it. */
const finished = (
  occurrenceId: string,
  hour: number,
  fields: Parameters<typeof makeOccurrence>[0] = {},
) =>
  makeOccurrence({
    occurrenceId,
    scheduledFor: at(hour),
    startedAt: at(hour),
    completedAt: at(hour),
    state: 'completed',
    ...fields,
  })

test('a run is in the active list until it ends, and then the latest result of its routine', async () => {
  const { store } = await openRoutineStore()
  const run = makeOccurrence({
    state: 'running',
    dispatch: { queuedAt: at(8), startedAt: at(8), turn: 1 },
  })
  await store.recordOccurrence(run)
  expect(await store.activeOccurrences(workspaceId)).toEqual([run])
  expect(await store.latestResults()).toEqual([])

  const done = { ...run, state: 'completed' as const, completedAt: at(9) }
  await store.recordOccurrence(done)
  expect(await store.activeOccurrences(workspaceId)).toEqual([])
  expect(await store.latestResults('scheduled')).toEqual([done])
  expect(await store.occurrence(run.occurrenceId)).toEqual(done)

  // Without a dispatch the run counts as turn 0, which is below the stored turn 1.
  await expect(store.recordOccurrence({ ...done, dispatch: undefined })).rejects.toThrow(
    'This routine dispatch has ended.',
  )
  // The new store has no generation saved, which counts as 0, so 1 doesn't match.
  await expect(store.recordOccurrence({ ...done, generation: 1 })).rejects.toThrow(
    'This routine belongs to an earlier workspace state.',
  )
  // A run that becomes active again gives up its place among the latest results, and no older run
  // is put there.
  await store.recordOccurrence({ ...done, state: 'queued' })
  expect(await store.latestResults()).toEqual([])
})

test('a run that was skipped is the latest result only where no other has ended', async () => {
  const { store, database } = await openRoutineStore()
  const results = async (order?: 'scheduled') =>
    (await store.latestResults(order)).map(({ occurrenceId }) => occurrenceId)
  const retry = finished('retry', 9, { state: 'queued' })
  await store.recordOccurrence(finished('missed', 7, { state: 'skipped' }))
  expect(await results()).toEqual(['missed'])
  await store.recordOccurrence(finished('done', 8))
  await store.recordOccurrence(retry)
  // By result, a skipped run can't displace 'done', which really ended. By due time it can, as
  // 9:00 is later than 8:00.
  await store.recordOccurrence({ ...retry, state: 'skipped' })
  expect(await results()).toEqual(['done'])
  expect(await results('scheduled')).toEqual(['retry'])

  // Damages both the saved lists and their committed records, so that reading has to fall back to
  // a search through the runs.
  database.sql.exec(`UPDATE config SET payload = 'x' WHERE key LIKE 'result-heads%';
    UPDATE routine_record_committed SET record = '' WHERE id LIKE 'result-heads%'`)
  expect(await results()).toEqual(['done'])
  // Recording also starts from the lists found anew, so damage doesn't keep a later run from
  // taking its place.
  await store.recordOccurrence(finished('next', 10))
  expect(await results()).toEqual(['next'])
})

test('damaged latest results are found anew in the runs, also in a backup', async () => {
  const { store, database, path } = await openRoutineStore()
  await store.recordOccurrence(finished('first', 8))
  await store.recordOccurrence(finished('second', 9))
  // A second routine has its own latest result, though it ended before the others. That makes two
  // results from three runs.
  await store.recordOccurrence(finished('other', 7, { routineIds: ['daily-briefing'] }))
  const latest = await store.latestResults()
  expect(latest).toHaveLength(2)
  database.sql.exec(`UPDATE config SET payload = 'x' WHERE key LIKE 'result-heads%';
    UPDATE routine_record_committed SET record = '' WHERE id LIKE 'result-heads%'`)
  expect(await store.latestResults()).toEqual(latest)
  // The backup is taken while the lists are still damaged, so the restored store has to find them
  // anew as well.
  await store.snapshot(`${path}-snapshot`)
  await store.recordOccurrence(finished('third', 10))
  // Saving the third run has written a readable list again, still with one entry for each of the
  // two routines.
  expect(database.config(`result-heads:scheduled:${workspaceId}`)?.heads).toHaveLength(2)
  // The third run came after the backup, so 'second' is the latest of its routine again.
  await store.restore(`${path}-snapshot`, workspaceId)
  expect((await store.latestResults()).map((run) => run.occurrenceId)).toEqual(
    latest.map((run) => run.occurrenceId),
  )
})

test('a result from a clock that was years ahead makes room for the next one', async () => {
  const { store } = await openRoutineStore()
  const time = '2032-05-01T08:00:00.000Z'
  await store.recordOccurrence(finished('ahead', 8, { scheduledFor: time, completedAt: time }))
  // Saved as running first, so that the next save is one that ends the run. Only then may it
  // displace a head that lies more than an hour ahead of it; a run first saved as completed would
  // leave 'ahead' in place.
  await store.recordOccurrence(finished('next', 9, { state: 'running' }))
  const next = finished('next', 9)
  await store.recordOccurrence(next)
  expect(await store.latestResults()).toEqual([next])
  expect(await store.latestResults('scheduled')).toEqual([next])
})

// Each row has a title, a query and the ids expected, latest first. The text ' 100% READ ' has to
// match '100% read' despite its spaces and capitals, while '_00' must find nothing: as an SQL
// wildcard, the underscore would match the 1 of '100'. The dates carry an offset of two hours, so
// 11:00 to 11:30 means 09:00 to 09:30 in UTC, when only 'second' was due.
test.each<[string, Partial<RoutineHistoryQuery>, string[]]>([
  ['all, the latest first', {}, ['third', 'second', 'first']],
  ['one routine', { routineIds: ['email-triage'] }, ['second']],
  ['states', { states: ['failed'] }, ['third']],
  ['words of a message, in any case', { text: ' 100% READ ' }, ['first']],
  ['signs that stand for themselves', { text: '_00' }, []],
  ['the name of a routine', { text: 'triage' }, ['second']],
  [
    'a time in the zone of the user',
    { dateFrom: '2030-05-01T11:00:00+02:00', dateTo: '2030-05-01T11:30:00+02:00' },
    ['second'],
  ],
])('the history shows %s', async (_, query, expected) => {
  const { store } = await openRoutineStore()
  await store.recordOccurrence(finished('first', 8, { message: '100% read' }))
  // The routine searched for is the second of the two, so a match on the first alone would miss
  // this run.
  await store.recordOccurrence(
    finished('second', 9, { routineIds: ['calendar-refresh', 'email-triage'] }),
  )
  await store.recordOccurrence(finished('third', 10, { state: 'failed' }))
  const { items } = await store.history(workspaceId, query)
  expect(items.map(({ occurrenceId }) => occurrenceId)).toEqual(expected)
})

test('the history comes in pages; cleared, it still shows what runs', async () => {
  const { store } = await openRoutineStore()
  for (const [id, hour] of [
    ['first', 8],
    ['second', 9],
    ['third', 10],
  ] as const) {
    await store.recordOccurrence(finished(id, hour))
  }
  // Due before the others, this run comes last and falls onto the second page.
  await store.recordOccurrence(makeOccurrence({ occurrenceId: 'waiting', scheduledFor: at(7) }))
  const page = async (cursor: string | null) => {
    const { items, nextCursor } = await store.history(workspaceId, { limit: 3, cursor })
    return [...items.map(({ occurrenceId }) => occurrenceId), nextCursor]
  }
  expect(await page(null)).toEqual(['third', 'second', 'first', '3'])
  expect(await page('3')).toEqual(['waiting', null])
  // A negative cursor gives the first page instead of an error.
  expect(await page('-1')).toEqual(await page(null))

  expect(await store.clearHistory(workspaceId)).toEqual({ clearedCount: 3 })
  expect(await page(null)).toEqual(['waiting', null])
  // Clearing takes the three ended runs out of the history only: a query still finds all four, and
  // the latest result remains.
  expect((await store.query({})).items).toHaveLength(4)
  expect(await store.latestResults()).toHaveLength(1)
})

test('a failure becomes a notice, whose run stays at hand', async () => {
  const { store, database } = await openRoutineStore()
  const fail = (occurrenceId: string, hour: number) =>
    store.recordOccurrence(
      finished(occurrenceId, hour, {
        state: 'failed',
        stepReceipts: [
          makeStepReceipt('calendar-refresh', {
            outcome: 'failed',
            completedAt: at(hour),
            issueCode: 'operation-failed',
          }),
        ],
      }),
    )
  await fail('first', 8)
  const [issue] = await store.issues(workspaceId)
  expect(issue).toMatchObject({ occurrenceId: 'first', dismissed: false, lastSeenAt: at(8) })
  // The run is marked hot because its failure may change the issues.
  expect(database.sql.prepare('SELECT id FROM runs WHERE hot = 1').pluck().all()).toEqual(['first'])
})

test('a run is saved though its message was cut in the middle of a character', async () => {
  const { store } = await openRoutineStore()
  // The emoji takes two UTF-16 units, at positions 5 and 6. The slice keeps the first of them
  // alone, which is no valid character, and the run must still come back exactly as it was.
  const run = makeOccurrence({ message: 'Done 👍'.slice(0, 6) })
  await store.recordOccurrence(run)
  expect(await store.activeOccurrences(run.workspaceId)).toEqual([run])
})
