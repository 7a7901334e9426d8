/*
 * Checks the binding of runs to an AI account through the store's own calls: admit the works, bind
 * them, then ask again. The first test covers a plain run, including a late token, a repeated
 * request and another account. The second lets a run fail before it was bound and expects its
 * retry to record where it came from.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RuntimeAdmissionBinding } from '../../shared/records/runProfiles.ts'

const selection = {
  providerId: 'anthropic',
  connectionId: 'connection-1',
  modelId: null,
  reasoningOptionId: null,
}
const profile = { ...selection, accountScope: 'ann' }
const run = makeOccurrence({
  routineIds: ['task-capture'],
  state: 'running',
  requestedProfile: selection,
})
/**
 * The given checkpoint is spread last, so it can replace the token or the pending mark.
 */
const makeUnbound = (id: string, checkpoint: object) =>
  makeWork({
    id,
    generation: 0,
    stage: 'acquisition',
    expectedRevisions: { runtimeConnection: 'connection-1' },
    checkpoint: { executionToken: 'turn', runtimePreparation: 'pending', ...checkpoint },
  })
const root = makeUnbound('work-1', { occurrenceId: run.occurrenceId })

/**
 * The owners carry the revisions of the works as they were handed in, so a binding made once keeps
 * naming revision 0 after the works have moved on.
 */
const bindingOf = (
  { occurrenceId, workspaceId }: RoutineOccurrence,
  works: WorkRecord[],
): RuntimeAdmissionBinding => ({
  workspaceId,
  occurrenceId,
  generation: 0,
  turn: 0,
  executionToken: 'turn',
  profile,
  observedAt: '2030-05-01T08:00:00.000Z',
  owners: works.map(({ id, generation, revision }) => ({ id, generation, revision })),
})

test('a run and its work are bound to one AI account for good', async () => {
  const { store } = await openRoutineStore()
  await store.admitWork(run, [root])
  const binding = bindingOf(run, [root])
  await expect(store.bindRuntimeAdmission({ ...binding, executionToken: 'late' })).rejects.toThrow(
    'no longer owns this work',
  )
  const bound = await store.bindRuntimeAdmission(binding)
  expect(bound).toMatchObject({ requestedProfile: profile, runtimeBinding: { selection, profile } })
  const [work] = await store.workForOccurrence(run.workspaceId, run.occurrenceId)
  expect(work).toMatchObject({
    revision: 1,
    expectedRevisions: { runtimeAccount: 'ann' },
    checkpoint: { runtimePreparation: 'bound', runtimeBinding: bound.runtimeBinding },
  })

  // The work is at revision 1 by now while the request still names 0. The repeat passes because a
  // bound run is compared by its account and time of observation, and nothing is written.
  const revision = await store.revision()
  expect(await store.bindRuntimeAdmission(binding)).toEqual(bound)
  expect(await store.revision()).toBe(revision)
  await expect(
    store.bindRuntimeAdmission({ ...binding, profile: { ...profile, accountScope: 'bob' } }),
  ).rejects.toThrow('changed before its identity was saved')
})

test('a retry of a run that never had an account remembers whose work it is', async () => {
  const { store } = await openRoutineStore()
  // This work belongs to the same routine as the root, which admission allows, and names the
  // failed run as its source.
  const recovery = makeUnbound('recovery', {
    occurrenceId: run.occurrenceId,
    recoveryTarget: null,
    sourceOccurrenceId: run.occurrenceId,
  })
  await store.admitWork(run, [root, recovery])
  await store.recordOccurrence({ ...run, state: 'failed' })
  const retry: RoutineOccurrence = {
    ...run,
    occurrenceId: 'run-2',
    retry: {
      sourceOccurrenceId: run.occurrenceId,
      stepId: 'task-capture',
      targetIds: [],
      discovery: true,
      automatic: true,
      supervision: { workIds: ['recovery'], strategy: 'resume' },
    },
  }
  const next = makeUnbound('work-2', {
    occurrenceId: 'run-2',
    recoveryGenerations: { recovery: 0 },
  })
  // The recovered work comes with the same turn and token, so it is linked to the second run but
  // stays at revision 0, as the binding below expects.
  await store.admitWork(retry, [next, recovery])
  const binding = bindingOf(retry, [next, recovery])
  // The turn has two works, its root and the recovered one, so naming one owner is too few.
  await expect(
    store.bindRuntimeAdmission({ ...binding, owners: binding.owners.slice(0, 1) }),
  ).rejects.toThrow('no longer owns this work')
  // The root named here is that of the failed run, found through its links, and not the retry's
  // own work-2.
  expect(await store.bindRuntimeAdmission(binding)).toMatchObject({
    runtimeBinding: {
      recoverySource: {
        occurrenceId: run.occurrenceId,
        workIds: ['recovery'],
        roots: [{ id: 'work-1', generation: 0 }],
      },
    },
  })
})
