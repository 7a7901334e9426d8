/*
 * Checks how routine settings are stored and what switching a routine off does to work under way.
 * The first test follows the two revision counters through a chain of changes, each building on
 * the one before. The second sets up a queued run, a failed run with recovery under way and an
 * open incident, and then shows that only the change of the right setting ends them.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import {
  makeOccurrence,
  makePreference,
  makeStepReceipt,
} from '../../../test/support/routineRuns.ts'
import { makeEpisode, makeWork } from '../../../test/support/supervisedWork.ts'
import { dependencyIncidentSchema } from '../../shared/node/supervision/dependencyIncident.ts'
import { problemForFailureCode } from '../../shared/routines/problemForFailureCode.ts'

const workspaceId = 'workspace-1'
const defaults = makePreference({
  routineId: 'email-triage',
  updatedAt: '2030-05-01T10:00:00.000Z',
})

test('settings are seeded once, and counted when they change who may run a routine', async () => {
  const { store } = await openRoutineStore()
  const other = makePreference({ routineId: 'calendar-refresh' })
  await store.initializePreferences(workspaceId, [other])
  // The second seeding brings another routine, so a store that replaced or merged its settings
  // would show it.
  await store.initializePreferences(workspaceId, [defaults])
  expect(await store.preferences(workspaceId)).toEqual([other])
  expect(await store.revision()).toBe(1)

  const change = (patch: object) => store.changePreference({ defaults, patch })
  // An empty patch still saves the defaults when the routine has no preference yet. With nothing
  // to compare, no counter starts.
  expect(await change({})).toEqual({ previous: null, current: defaults })
  expect(await change({ enabled: false })).toMatchObject({ current: { controlRevision: 1 } })
  const runProfile = { providerId: 'openai', modelId: null, reasoningOptionId: null }
  // Another profile raises both counters, control from 1 to 2 and profile from 0 to 1. The startup
  // setting in the same patch raises neither.
  const { current } = await change({ runProfile, catchUpOnStartup: false })
  expect(current).toMatchObject({ controlRevision: 2, profileRevision: 1 })

  const revision = await store.revision()
  // The values asked for are already saved, so the same preference comes back as both sides and
  // the revision stays.
  expect(await change({ runProfile })).toEqual({ previous: current, current })
  expect(await store.revision()).toBe(revision)
  expect(await store.preferences(workspaceId)).toEqual([other, current])

  // The run was admitted at revision 0, while the settings have reached 2.
  const run = makeOccurrence({ routineIds: ['email-triage'], admittedPreferenceRevision: 0 })
  await expect(store.recordOccurrence(run)).rejects.toThrow('Routine settings changed')
})

test('switching a routine off ends its waiting runs, and recovery that waits for a sign-in', async () => {
  const { store, database } = await openRoutineStore()
  await store.initializePreferences(workspaceId, [defaults])
  const failed = makeOccurrence({
    occurrenceId: 'failed',
    routineIds: ['email-triage'],
    state: 'partial',
    completedAt: '2030-05-01T09:00:00.000Z',
    stepReceipts: [
      makeStepReceipt('email-triage', {
        outcome: 'partial',
        failedTargetIds: ['inbox'],
        issueCode: 'policy-blocked',
        problem: problemForFailureCode('email-triage', 'policy-blocked', false),
        completedAt: '2030-05-01T09:00:00.000Z',
      }),
    ],
  })
  await store.recordOccurrence(failed)
  // The issue exists only once the failed run is recorded; the recovery work below refers to it by
  // id.
  const [issue] = await store.issues(workspaceId)
  const waiting = makeOccurrence({ occurrenceId: 'waiting', routineIds: ['email-triage'] })
  const work = makeWork({ routineId: 'email-triage', generation: 0, effect: 'read-only' })
  await store.admitWork(waiting, [
    { ...work, id: 'damaged', checkpoint: { occurrenceId: 'waiting' } },
  ])
  // This spoils all the works stored so far, so it must come before the next ones are saved, which
  // have to stay readable.
  database.sql.exec(
    `UPDATE supervision SET payload = 'x'; UPDATE supervision_committed SET payload = 'y'`,
  )
  // Recovery points at the failed run as its source, and at the one target that failed there. The
  // root work names the same run as its own occurrence.
  const checkpoint = {
    sourceOccurrenceId: 'failed',
    recoveryTarget: 'inbox',
    issueId: issue?.id,
    stepId: 'email-triage',
    failureObservedAt: '2030-05-01T09:00:00.000Z',
  }
  database.transaction(() => {
    const { supervision } = database
    supervision.save('work', {
      ...work,
      id: 'root',
      state: 'waiting',
      checkpoint: { occurrenceId: 'failed' },
    })
    supervision.save('work', { ...work, id: 'recovery', state: 'waiting', checkpoint })
    // The episode waits for a sign-in, and so does the incident below; both must end although
    // nobody signs in.
    supervision.save(
      'episode',
      makeEpisode({ id: 'recovery:0', workId: 'recovery', state: 'authorization' }),
    )
    supervision.save(
      'incident',
      dependencyIncidentSchema.parse({
        id: `${workspaceId}:mail`,
        workspaceId,
        dependencyKey: 'mail',
        revision: 0,
        state: 'open',
        openedAt: work.admittedAt,
        failureTimes: [],
        probeCount: 0,
        nextProbeAt: work.admittedAt,
        probeLeaseUntil: null,
        authorizationChecked: false,
        escalation: 'authorization',
        acknowledgedEscalation: null,
        notifiedEscalation: null,
      }),
    )
  })
  await store.linkWork(workspaceId, 'failed', ['root', 'recovery'])

  // This setting has no say in whether or with which profile the routine runs, so the issue stays.
  await store.changePreference({ defaults, patch: { catchUpOnStartup: false } })
  expect(await store.issues(workspaceId)).toHaveLength(1)
  await store.changePreference({ defaults, patch: { enabled: false } })
  // The run is cancelled although its only work can't be read.
  expect(await store.occurrence('waiting')).toMatchObject({
    state: 'cancelled',
    message: 'Stopped because routine settings changed.',
  })
  expect(await store.issues(workspaceId)).toEqual([])
  // Both works of the failed run are ended, and the generation of the recovery goes from 0 to 1.
  expect(await store.workForOccurrence(workspaceId, 'failed')).toMatchObject([
    { id: 'recovery', state: 'superseded', generation: 1 },
    { id: 'root', state: 'superseded', checkpoint: { supersededReason: 'disabled' } },
  ])
  expect(await store.readSupervision('episode', 'recovery:0')).toMatchObject({ state: 'cancelled' })
  // With the escalation gone too, the incident no longer asks for a sign-in that no enabled
  // routine needs.
  expect(await store.readSupervision('incident', `${workspaceId}:mail`)).toMatchObject({
    state: 'obsolete',
    escalation: 'none',
  })
})
