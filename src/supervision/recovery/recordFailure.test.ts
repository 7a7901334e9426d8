/*
 * Checks when a new refusal may overturn an earlier finding that access is back. Each case stores
 * a waiting work and an incident whose check has passed, reports one authorization failure through
 * recordFailure, and reads the incident again. What varies is the access revision the work has
 * known and whether it was deferred rather than refused.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeIncident, makeWork } from '../../../test/support/supervisedWork.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { problemForFailureCode } from '../../shared/routines/problemForFailureCode.ts'
import { incidentId } from './dependencyKeys.ts'
import { recordFailure } from './recordFailure.ts'

const dependencyKey = 'calendar-authorization'
const id = incidentId('workspace-1', dependencyKey)

/**
 * Only the presence of this record matters to the result; its episode is not stored here, so there
 * is no turn of another work to wait for.
 */
const deferredFrom = {
  accountId: 'ada',
  resource: 'calendar' as const,
  workId: 'work-2',
  generation: 0,
  episodeId: 'episode-2',
  incidentId: id,
  incidentRevision: 0,
  observedAt: '2030-05-01T08:00:00.000Z',
}

test.each([
  { name: 'who was refused after it', known: 'access-1', deferral: {}, isBack: false },
  {
    name: 'who was only kept from trying',
    known: 'access-1',
    deferral: { deferredFrom },
    isBack: true,
  },
  { name: 'who was refused before it', known: '', deferral: {}, isBack: true },
])('a check that has found access to be back: $name', async ({ known, deferral, isBack }) => {
  const { store, database } = await openRoutineStore()
  database.transaction(() => {
    database.bindWorkspace('workspace-1')
    // recordFailure compares this revision with the incident's authorizationRevision. When both
    // are `access-1`, the work was refused with the very access that had passed, and
    // authorizationPassed must fall to false.
    const expectedRevisions = { authorization: known }
    const work = makeWork({ routineId: 'task-capture', state: 'waiting', expectedRevisions })
    database.supervision.save('work', work)
    const checked = {
      authorizationChecked: true,
      authorizationPassed: true,
      authorizationRevision: 'access-1',
    }
    database.supervision.save('incident', makeIncident({ id, dependencyKey, ...checked }))
  })
  await recordFailure(
    { store, clock: new TestClock() },
    {
      workId: 'work-1',
      revision: 'failure-1',
      dependencyKey,
      cause: 'authorization',
      shape: 'permission',
      evidenceRevision: 'evidence-1',
      problem: { ...problemForFailureCode('task-capture', 'permission'), ...deferral },
    },
  )
  const incident = await store.readSupervision('incident', id)
  expect(incident?.authorizationPassed).toBe(isBack)
})
