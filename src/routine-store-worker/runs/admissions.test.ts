/*
 * Checks against a real store when runs are let in by themselves and what a tracking reset leaves
 * behind. The first two tests repeat one request with a single thing changed, so that each refusal
 * has one cause. The calls within a test build on each other: an admission moves the saved limit
 * or the known ids for those that follow.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makePreference } from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'

const workspaceId = 'workspace-1'

test('memory maintenance that waits for an idle computer starts beside the user once per half hour', async () => {
  const { store } = await openRoutineStore()
  for (const occurrenceId of ['first', 'second', 'third']) {
    await store.recordOccurrence(
      makeOccurrence({
        occurrenceId,
        routineIds: ['memory-tidy-daily'],
        state: 'waiting-for-idle',
      }),
    )
  }
  // The turn defaults to 0, that of a run which was never dispatched.
  const admit = (occurrenceId: string, time: string, turn = 0) =>
    store.admitActiveMaintenance({
      workspaceId,
      occurrenceId,
      generation: 0,
      turn,
      at: `2030-05-01T${time}:00.000Z`,
    })
  // This request differs from the granted one below only by its time: a minute earlier the run has
  // not waited long enough.
  expect(await admit('first', '08:29')).toBe(null)
  // The time is right here, but the saved run is still at turn 0.
  expect(await admit('first', '08:30', 1)).toBe(null)
  // Three recorded runs make three revisions; the two refusals added none.
  expect(await store.revision()).toBe(3)
  expect(await admit('first', '08:30')).toMatchObject({
    state: 'waiting-for-idle',
    dispatch: { turn: 1, maintenance: 'active', startedAt: '2030-05-01T08:30:00.000Z' },
  })
  // The first start at 08:30 set the limit to 09:00, which is still a minute away.
  expect(await admit('second', '08:59')).toBe(null)
  // This start moves the limit to 09:30. Seen from 08:30 that is 60 minutes ahead, more than the
  // 30 that a right clock could have asked for, so the third run need not wait.
  expect(await admit('second', '09:00')).toMatchObject({ occurrenceId: 'second' })
  // The clock was an hour ahead until now.
  expect(await admit('third', '08:30')).toMatchObject({ occurrenceId: 'third' })
})

test('new evidence starts a routine once, and only as its settings allow', async () => {
  const { store } = await openRoutineStore()
  const run = makeOccurrence({
    trigger: 'catch-up',
    sourceRevision: 'a'.repeat(64),
    sourceControls: { runProfile: null },
  })
  // No settings are saved yet, and a routine without a preference does not count as enabled.
  expect(await store.admitEvidence(run)).toBe(false)
  await store.initializePreferences(workspaceId, [makePreference()])
  expect(await store.admitEvidence(run)).toBe(true)
  expect(await store.admitEvidence(run)).toBe(false)
  await store.changePreference({ defaults: makePreference(), patch: { enabled: false } })
  // The new id matters: with the old one the run would be refused as known, whatever the settings
  // say.
  expect(await store.admitEvidence({ ...run, occurrenceId: 'run-2' })).toBe(false)
  // Work of the wrong kind is an error of the caller, so it throws where a refusal would answer
  // false.
  await expect(store.admitEvidence({ ...run, trigger: 'manual' })).rejects.toThrow(
    'Evidence admission requires automatic source work.',
  )
})

test('a tracking reset forgets all but what runs or is about to, and nothing brings it back', async () => {
  const { store } = await openRoutineStore()
  const { initializedAt } = makePreference()
  await store.initializePreferences(workspaceId, [makePreference()])
  const failed = makeOccurrence({
    occurrenceId: 'failed',
    state: 'failed',
    completedAt: '2030-05-01T08:10:00.000Z',
  })
  const waiting = makeOccurrence({ occurrenceId: 'waiting' })
  await store.recordOccurrence(failed)
  await store.admitWork(waiting, [
    makeWork({
      routineId: 'calendar-refresh',
      generation: 0,
      checkpoint: { occurrenceId: 'waiting' },
    }),
  ])
  // It is queued just like the waiting run; only its place in the list given to the reset saves
  // it.
  await store.recordOccurrence({ ...waiting, occurrenceId: 'starting' })
  await store.recordOccurrence({ ...waiting, occurrenceId: 'running', state: 'running' })
  expect(await store.issues(workspaceId)).toHaveLength(1)

  const resetAt = '2030-05-01T09:00:00.000Z'
  // Cleared are the failed and the waiting run, and of these only the waiting one still had to be
  // cancelled.
  expect(await store.resetTracking(workspaceId, resetAt, ['starting'])).toEqual({
    clearedCount: 2,
    cancelledCount: 1,
    resetAt,
  })
  const { items } = await store.query({})
  // Both are due at the same time, so the descending order of ids puts 'starting' first.
  expect(items.map(({ occurrenceId }) => occurrenceId)).toEqual(['starting', 'running'])
  expect(await store.issues(workspaceId)).toEqual([])
  expect(await store.latestResults()).toEqual([])
  expect(await store.occurrence('waiting')).toBe(null)
  expect(await store.workForOccurrence(workspaceId, 'waiting')).toMatchObject([
    { state: 'superseded' },
  ])
  expect(await store.preferences(workspaceId)).toMatchObject([{ initializedAt: resetAt }])
  // Were both times equal, the check above would pass without any reset.
  expect(initializedAt).not.toBe(resetAt)
  await expect(store.recordOccurrence(failed)).rejects.toThrow('This routine work has stopped.')
})
