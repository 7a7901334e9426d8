/*
 * Checks the reliability report through an opened store: one test records samples and then damages
 * their rows, the other saves works with their recovery episodes. Both use a window of 600 seconds
 * from a fixed moment, so the expected durations can be worked out from the second offsets. Sample
 * ids are derived from the helpers' arguments, which lets a test send a known id with other
 * content. The first test is a sequence in which later expectations build on rows that earlier
 * steps damaged or pruned.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeEpisode, makeWork } from '../../../test/support/supervisedWork.ts'
import type { OperatingMetricSample } from '../../shared/node/routineStore/operatingMetrics.ts'
import {
  type EpisodeMeasurement,
  episodeMeasurement,
} from '../../shared/node/supervision/recoveryEpisode.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'

const workspaceId = 'workspace-1'
const held = 'a'.repeat(64)
const at = (seconds: number) => new Date(Date.UTC(2030, 4, 1, 8, 0, seconds)).toISOString()
const query = { workspaceId, from: at(0), to: at(600) }
const common = { workspaceId, buildVersion: '1.0.0', policyVersion: 1 }

function observed(from: number, to: number, fields: object = {}): OperatingMetricSample {
  return {
    ...common,
    id: `observed ${from} to ${to}`,
    kind: 'availability',
    from: at(from),
    at: at(to),
    runnable: ['email-triage'],
    excludedScopes: [],
    cpuSeconds: 1,
    residentBytes: 1000 + from,
    processes: 3,
    lostSamples: 0,
    ...fields,
  }
}

function dispatched(queued: number, started: number, scope: string): OperatingMetricSample {
  const times = { queuedAt: at(queued), dueAt: at(queued), at: at(started) }
  const id = `dispatched ${scope}`
  return { ...common, id, kind: 'dispatch', routineId: 'email-triage', scope, ...times }
}

function read(seconds: number, age: number | null): OperatingMetricSample {
  const observedAt = age === null ? null : at(seconds - age)
  // Pads the age to 64 characters and turns the letters of `null` into `f`, so each age used here
  // gives its own scope of hexadecimal digits: 60 ends in `0060`, `null` in `ffff`.
  const scope = String(age).padStart(64, '0').replaceAll(/\D/g, 'f')
  const id = `read ${scope}`
  return {
    ...common,
    id,
    kind: 'freshness',
    routineId: 'email-triage',
    scope,
    at: at(seconds),
    observedAt,
  }
}

test('waits are told by whether the routine could run, and lost or damaged samples are not hidden', async () => {
  const { store, database } = await openRoutineStore()
  const samples = [
    observed(0, 40),
    observed(30, 60, { excludedScopes: [held] }),
    observed(60, 90, { runnable: [], lostSamples: 2 }),
    dispatched(-10, 100, 'b'.repeat(64)),
    dispatched(20, 80, held),
    read(100, 60),
    read(100, 20 * 60),
    read(100, null),
  ]
  await store.recordOperatingMetrics(samples)
  await store.recordOperatingMetrics(samples.slice(0, 3))
  expect(await store.revision()).toBe(0)
  await expect(store.recordOperatingMetrics([observed(0, 40, { processes: 4 })])).rejects.toThrow(
    'A measurement identity was already used.',
  )
  const { operating } = await store.reliability(query)
  // The intervals cover 0 to 90, and their overlap from 30 to 40 counts once. The routine is
  // runnable until 60, and 600 - 90 leaves 510 seconds unknown.
  expect(operating.availability.find(({ routineId }) => routineId === 'email-triage')).toEqual({
    routineId: 'email-triage',
    observedMs: 90_000,
    runnableMs: 60_000,
    unknownMs: 510_000,
  })
  // The first dispatch waits through 60 runnable and 30 non-runnable seconds. The held one waits
  // from 20 to 80: runnable until 40, where the first interval ends, then 20 seconds excluded and
  // 20 with nothing runnable.
  expect(operating.queue).toEqual({
    dispatches: 2,
    runnableWaitMs: 60_000 + 20_000,
    notRunnableWaitMs: 30_000 + 40_000,
    unknownWaitMs: 10_000,
    maxObservedRunnableWaitMs: 60_000,
  })
  expect(operating.resources).toMatchObject({
    intervals: 3,
    cpuSeconds: 2,
    peakResidentBytes: 1060,
  })
  expect(operating.freshness[1]).toMatchObject({
    accountsObserved: 3,
    withinSoftTarget: 1,
    softStale: 1,
    unknown: 1,
  })
  // Both come from `lostSamples: 2`; no stored row is damaged yet.
  expect(operating.unverifiableSamples).toBe(2)

  const eligibilities = () =>
    database.sql.prepare('SELECT count(*) FROM routine_metric_eligibility').pluck().get()
  expect(eligibilities()).toBe(3)
  await store.prune(at(0))
  expect(await store.reliability(query)).toMatchObject({ operating })
  database.sql.exec(`UPDATE routine_operating_metrics SET payload = '' WHERE kind = 'dispatch'`)
  // The second text, `copy`, is still whole, so emptying `payload` alone changes nothing in the
  // report.
  expect((await store.reliability(query)).operating).toEqual(operating)
  database.sql.exec(`UPDATE routine_metric_eligibility SET payload = '', copy = ''`)
  // Now none of the three availability samples can be completed. The two lost samples no longer
  // add to the count, as the sample that told of them is one of the three.
  expect((await store.reliability(query)).operating.unverifiableSamples).toBe(3)
  await store.prune(at(70))
  // Pruning takes the samples that ended at 40 and 60 along with their eligibilities; the one that
  // ended at 90 still needs its own.
  expect(eligibilities()).toBe(1)
})

test('recoveries count as free of help only when they ended well and the user did nothing', async () => {
  const { store, database } = await openRoutineStore()
  const settled = { state: 'complete', settledAt: at(60), expectedRevisions: { completion: 'x' } }
  const save = (
    id: string,
    fields: Partial<WorkRecord>,
    measured: Partial<EpisodeMeasurement> = {},
  ) => {
    const work = makeWork({ id, workspaceId, admittedAt: at(10), ...fields })
    const { generation } = work
    const measurement = { ...episodeMeasurement(work, new Date(at(20))), ...measured }
    const isResolved = work.state === 'complete'
    const episode = makeEpisode({
      id: `${id}:${generation}`,
      workId: id,
      generation,
      measurement,
      state: isResolved ? 'resolved' : 'recovering',
      completedAt: isResolved ? at(60) : null,
    })
    database.transaction(() => {
      database.bindWorkspace(workspaceId)
      database.supervision.save('work', work)
      database.supervision.save('episode', episode)
    })
  }
  const claims = episodeMeasurement(makeWork(), new Date()).strategyClaims
  save('free', settled as Partial<WorkRecord>, { strategyClaims: { ...claims, resume: 2 } })
  save('helped', settled as Partial<WorkRecord>, { manualIntervention: true })
  save('parent', { state: 'waiting' })
  const report = await store.reliability(query)
  // One of the two finished recoveries was free of help, hence 0.5. The target stays undecided
  // while `parent` is pending.
  expect(report).toMatchObject({ eligiblePending: 1, interventionFreeRate: 0.5, targetMet: null })

  const origin = { stageOrigin: { workId: 'parent', generation: 2 }, recoveryTarget: 'a' }
  // The finished child stands in for its waiting parent: four episodes are saved, but three are
  // observed and none is pending. Two of the three were free of help.
  save('child', { ...(settled as Partial<WorkRecord>), checkpoint: origin })
  const { operating, ...counts } = await store.reliability(query)
  expect(counts).toMatchObject({
    observedEpisodes: 3,
    interventionFreeResolved: 2,
    manuallyResolved: 1,
    eligiblePending: 0,
    delegatedLocalAllowances: 1,
    targetMet: false,
  })
  expect(counts.strategies[0]).toEqual({
    strategy: 'resume',
    claims: 2,
    verifiedCompletionsFollowing: 1,
  })
  expect(operating.delivery).toMatchObject({ admittedUnits: 3, delegatedParents: 1, coverage: 1 })
})
