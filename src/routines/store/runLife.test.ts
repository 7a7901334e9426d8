/*
 * Follows one run with one work from admission to its final result and kills the store's process
 * after two of the writes. Each step builds on the records that the step before left, so their
 * order matters: the binding needs the admitted work, and completion needs the revision that the
 * binding made.
 */
import { expect, test, vi } from 'vitest'
import { openStoreClient } from '../../../test/support/openStoreClient.ts'
import {
  makeOccurrence,
  makePreference,
  makeStepReceipt,
} from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'

const at = (minute: number) => new Date(Date.UTC(2030, 4, 1, 8, minute)).toISOString()
const selection = {
  providerId: 'anthropic',
  connectionId: 'connection-1',
  modelId: null,
  reasoningOptionId: null,
}
const profile = { ...selection, accountScope: 'ann' }

test('a run is admitted, bound, saved on its way and finished, though its store is killed twice', async () => {
  const { store, crash } = await openStoreClient()
  /** Kills the process; the next call starts it again. */
  const restart = async () => {
    // Read before the kill, because the same revision afterwards shows that the store still counts
    // the writes made so far.
    const revision = await store.revision()
    crash()
    await vi.waitFor(async () => expect(await store.revision()).toBe(revision))
  }
  const setting = makePreference({ routineId: 'task-capture' })
  const { workspaceId } = setting
  await store.initializePreferences(workspaceId, [setting])
  const run = makeOccurrence({
    routineIds: ['task-capture'],
    state: 'running',
    requestedProfile: selection,
    startedAt: at(0),
  })
  const { occurrenceId } = run
  const work = makeWork({
    generation: 0,
    stage: 'acquisition',
    expectedRevisions: { runtimeConnection: 'connection-1' },
    checkpoint: { occurrenceId, executionToken: 'turn', runtimePreparation: 'pending' },
  })
  await store.admitWork(run, [work])
  await restart()

  // The owner is named with revision 0, as admitted, and with the same token as in the work's
  // checkpoint.
  const bound = await store.bindRuntimeAdmission({
    workspaceId,
    occurrenceId,
    profile,
    generation: 0,
    turn: 0,
    executionToken: 'turn',
    observedAt: at(0),
    owners: [{ id: work.id, generation: 0, revision: 0 }],
  })
  const halfDone = { ...bound, message: 'Half done' }
  await store.recordOccurrence(halfDone)
  await restart()
  expect(await store.activeOccurrences(workspaceId)).toEqual([halfDone])

  const [owned] = await store.workForOccurrence(workspaceId, occurrenceId)
  // Admitted as revision 0, the work was raised to 1 by the binding; this makes it 2, and the
  // commit expects to find 1.
  const complete = { ...owned!, state: 'complete' as const, settledAt: at(1), revision: 2 }
  const expectedRevisions = { 'work:work-1': 1 } as const
  expect(await store.commitSupervision({ work: complete, expectedRevisions })).toBe(true)
  const done = {
    ...halfDone,
    state: 'completed' as const,
    completedAt: at(1),
    stepReceipts: [makeStepReceipt('task-capture')],
  }
  await store.recordOccurrence(done)

  // The finished run must have left the active list and stand once in the latest results and once
  // in the history.
  expect(await store.activeOccurrences(workspaceId)).toEqual([])
  expect(await store.latestResults()).toEqual([done])
  expect((await store.history(workspaceId, {})).items).toEqual([done])
  expect(await store.workForOccurrence(workspaceId, occurrenceId)).toEqual([complete])
  expect(await store.preferences(workspaceId)).toEqual([setting])
})
