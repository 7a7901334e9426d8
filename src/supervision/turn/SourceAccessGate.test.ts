/*
 * Checks when a known failure of a mailbox keeps a run from reading it. Both tests store an
 * incident, an episode and a work that belong together, since the gate goes from the incident to
 * the episode and on to the work. The table covers single states of an incident. The last test
 * feeds the gate's own answer back into failure recording, to see that the waiting comes to an
 * end.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { makeEpisode, makeIncident, makeWork } from '../../../test/support/supervisedWork.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import { problemForFailureCode } from '../../shared/routines/problemForFailureCode.ts'
import {
  accountScope,
  incidentId,
  routeOfProfile,
  sourceDependencyKey,
} from '../recovery/dependencyKeys.ts'
import { recordFailure } from '../recovery/recordFailure.ts'
import { SourceAccessGate } from './SourceAccessGate.ts'

/**
 * The run and the stored keys have to share this profile: the gate derives the incident's id from
 * the run's profile, and would find nothing under another.
 */
const profile = defaultRunProfile('anthropic')
const run = makeOccurrence({ requestedProfile: profile })
/**
 * One minute after and one minute before 08:00, the time for which the user's run in the first
 * test is scheduled.
 */
const soon = '2030-05-01T08:01:00.000Z'
const earlier = '2030-05-01T07:59:00.000Z'

interface Case {
  name: string
  incident: Parameters<typeof makeIncident>[0]
  code?: string
  isAuthorization?: boolean
  isBlocked: boolean
}

// A named retry time blocks even when the incident is resolved. A failure of the output alone
// doesn't block, though its incident is open. An obsolete incident blocks only where authorization
// was never found to be back.
test.each<Case>([
  { name: 'while it recovers', incident: { state: 'open', nextProbeAt: soon }, isBlocked: true },
  { name: 'not once it is back', incident: { state: 'resolved' }, isBlocked: false },
  {
    name: 'until the time that it has named',
    incident: { state: 'resolved', retryNotBefore: soon },
    isBlocked: true,
  },
  {
    name: 'not for a bad result of the AI',
    incident: { state: 'open', nextProbeAt: soon },
    code: 'incomplete-coverage',
    isBlocked: false,
  },
  {
    name: 'while access is missing',
    incident: { state: 'obsolete' },
    isAuthorization: true,
    isBlocked: true,
  },
])('a failing mailbox is left alone $name', async ({ incident, isBlocked, ...failure }) => {
  const { isAuthorization = false, code = 'network' } = failure
  const { store, database } = await openRoutineStore()
  const route = routeOfProfile('workspace-1', profile)
  // Authorization is part of the key. The gate looks under both keys, and each case stores its
  // incident under one of them.
  const dependencyKey = sourceDependencyKey(route, 'mail', accountScope('ada'), isAuthorization)
  const id = incidentId('workspace-1', dependencyKey)
  const problem = problemForFailureCode('email-triage', code)
  // Workspace, profile, resource and account must all fit the read. A blocker that doesn't fit
  // makes the gate throw instead of answering null.
  const work = makeWork({
    routineId: 'email-triage',
    accountKey: 'ada',
    effect: 'read-only',
    state: 'waiting',
    checkpoint: { recoveryTarget: 'ada', recoveryProblem: problem },
  })
  const failures = [{ at: earlier, shape: 'network', strategy: 'resume' }]
  database.transaction(() => {
    database.bindWorkspace('workspace-1')
    database.supervision.save('work', work)
    database.supervision.save('episode', makeEpisode({ dependencyKey, failures }))
    database.supervision.save('incident', makeIncident({ ...incident, id, dependencyKey }))
  })

  const gate = new SourceAccessGate(store, new TestClock()).forOccurrence(run)
  const answer = await gate.beforeRead({ resource: 'mail', accountId: 'ada' })
  // `observedAt` is the time of the episode's last failure, not of the question.
  const deferredFrom = { workId: 'work-1', incidentId: id, observedAt: earlier }
  if (!isBlocked) expect(answer).toBeNull()
  else expect(answer).toMatchObject({ automaticRetry: !isAuthorization, deferredFrom })
  // Asked for at 08:00, after the failure at 07:59, so a refusal of access no longer holds the run
  // back. Other failures still do, even for the user.
  const asked = { ...run, trigger: 'manual' as const, scheduledFor: '2030-05-01T08:00:00.000Z' }
  const forUser = new SourceAccessGate(store, new TestClock()).forOccurrence(asked)
  const isTried = (await forUser.beforeRead({ resource: 'mail', accountId: 'ada' })) === null
  expect(isTried).toBe(isAuthorization || !isBlocked)
  // Another account and the discovery of accounts have keys of their own, under which no incident
  // is stored.
  expect(await gate.beforeRead({ resource: 'mail', accountId: 'bob' })).toBeNull()
  expect(await gate.beforeDiscovery('mail')).toBeNull()
})

test('two routines that share a failing mailbox never keep each other from it for good', async () => {
  const { store, database } = await openRoutineStore()
  const clock = new TestClock()
  const route = routeOfProfile('workspace-1', profile)
  const dependencyKey = sourceDependencyKey(route, 'mail', accountScope('ada'), false)
  const id = incidentId('workspace-1', dependencyKey)
  const recoveryProblem = problemForFailureCode('email-triage', 'network')
  const work = makeWork({
    routineId: 'email-triage',
    accountKey: 'ada',
    effect: 'read-only',
    state: 'waiting',
    checkpoint: { recoveryTarget: 'ada', recoveryProblem },
  })
  const failures = [{ at: earlier, shape: 'network', strategy: 'resume' }]
  const nextEligibleAt = '2030-05-01T08:00:10.000Z'
  database.transaction(() => {
    database.bindWorkspace('workspace-1')
    // Both works wait for the same mailbox, but the episode points to 'work-1', so 'work-2' can
    // report a failure that it only got from the gate.
    for (const id of ['work-1', 'work-2']) database.supervision.save('work', { ...work, id })
    const episode = makeEpisode({ dependencyKey, failures, nextEligibleAt })
    database.supervision.save('episode', episode)
    database.supervision.save('incident', makeIncident({ id, dependencyKey, state: 'recovering' }))
  })
  const capture: RoutineOccurrence = { ...run, routineIds: ['task-capture'] }
  const gate = new SourceAccessGate(store, clock).forOccurrence(capture)
  const mailbox = { resource: 'mail' as const, accountId: 'ada' }
  const problem = (await gate.beforeRead(mailbox))!
  expect(problem).toMatchObject({ deferredFrom: { workId: 'work-1' } })
  // The stored problem was made for email triage; the gate puts the title of the asking routine in
  // its place.
  expect(problem.summary).toMatch(/^Task Capture /)
  const evidence = { revision: '1', shape: 'network', evidenceRevision: '1', dependencyKey }
  // Carries the gate's answer, with its `deferredFrom`, under the same dependency key. If this
  // counted as a fresh failure, each waiting routine could put off the other's next try.
  const report = { workId: 'work-2', cause: 'transient' as const, problem, ...evidence }
  await recordFailure({ store, clock }, report)
  // Ten seconds lead to `nextEligibleAt`. The null below shows that the report of 'work-2' hasn't
  // moved that time.
  await clock.advance(10_000)
  expect(await gate.beforeRead(mailbox)).toBeNull()
})
