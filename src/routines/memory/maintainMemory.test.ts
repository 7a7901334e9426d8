/*
 * Runs the memory routines with scripted passes in place of the maintenance, and checks the turns,
 * receipts and limits that come of them. `openMaintenance` hands each call of `maintain` the next
 * pass and keeps its request, so the number of requests is the number of passes begun. A pass
 * names only the fields that matter to its test, and `makeMaintenanceResult` makes a whole result
 * of them. A call beyond the given passes rejects, so a test has to list one for each turn it
 * expects.
 */
import { expect, test } from 'vitest'
import { makeMaintenanceResult } from '../../../test/support/makeMaintenanceResult.ts'
import { openExecutor } from '../../../test/support/openExecutor.ts'
import type { HealthMaintenanceResult } from '../../shared/records/memoryHealth.ts'
import type { MaintenanceRequest, MemoryMaintenance } from './MemoryMaintenance.ts'
import type { MemoryReviews } from './MemoryReviews.ts'

const second = 1000
const minute = 60 * second
const fingerprints = ['a', 'b', 'c'].map((letter) => letter.repeat(64))

type Pass = (request: MaintenanceRequest) => Promise<Partial<HealthMaintenanceResult>>

/** The memory routines over real documents; each turn makes the next of the given passes. */
async function openMaintenance(passes: Pass[], reviews?: MemoryReviews) {
  const requests: MaintenanceRequest[] = []
  const maintenance: MemoryMaintenance = {
    async maintain(request) {
      // Noted before the pass runs: the index below relies on it, and a pass that throws is
      // counted as well.
      requests.push(request)
      return makeMaintenanceResult(await passes[requests.length - 1]!(request))
    },
  }
  const opened = await openExecutor({
    documents: { 'Notes/a.md': 'One.', 'Notes/b.md': 'Two.' },
    maintenance,
    ...(reviews && { reviews }),
  })
  const { memory, store, scheduler, clock } = opened
  // Makes a change through the memory itself, so that the id a pass gives as its repair receipt
  // belongs to a mutation that took place. It reads the document first because the patch names the
  // revision it expects.
  const repair = async (path: string) => {
    const { id, revision, markdown } = await memory.readByPath(path)
    const text = `${markdown} Repaired.`
    const change = { documentId: id, expectedRevision: revision, markdown: text }
    return (await memory.patch(change)).mutationId
  }
  // The occurrence is read again after the ten seconds, since the record from `runNow` is older
  // than the work. All turns that a test waits for here have to fit into that time.
  const ended = async (occurrenceId: string) => {
    scheduler.start()
    await clock.advance(10 * second)
    return (await store.occurrence(occurrenceId))!
  }
  const runNow = async (routineId: 'memory-tidy-daily' | 'memory-reconcile-weekly') =>
    ended((await scheduler.runNow(routineId)).occurrenceId)
  // Looks at the first work of the occurrence and one page of its effects, which is enough for two
  // documents.
  const effectsOf = async (occurrenceId: string) => {
    const [work] = await store.workForOccurrence('workspace-1', occurrenceId)
    const { id: workId, generation, revision } = work!
    const { records } = await store.effectPage({ workId, generation, revision })
    return records.map(({ effect }) => [effect.afterPath, effect.phase])
  }
  return { ...opened, requests, repair, ended, runNow, effectsOf }
}

test('a tidy goes on after a repair that failed, and what succeeded before stays proved', async () => {
  const opened = await openMaintenance([
    async ({ onProgress }) => {
      onProgress({ adjudicated: 0, repaired: 1, judgedHarmless: 0 })
      const repairReceiptIds = [await opened.repair('Notes/a.md')]
      // A failed repair doesn't keep the run from going on: one repair is progress, and
      // `moreRepairs` is work left.
      return { repaired: 1, repairReceiptIds, repairFailed: 1, moreRepairs: true, yielded: true }
    },
    async () => ({ repaired: 1, repairReceiptIds: [await opened.repair('Notes/b.md')] }),
  ])
  const run = await opened.runNow('memory-tidy-daily')
  // Repaired is 1 + 1 and failed is 1 + 0, so the step stays partial although the second turn had
  // no failure.
  expect(run).toMatchObject({
    state: 'partial',
    attention: 'partial',
    message: 'Completed with issues.',
    dispatch: { turn: 2 },
    stepReceipts: [
      {
        stepId: 'maintenance-checkpoint',
        outcome: 'partial',
        issueCode: 'repair-failed',
        counts: { repaired: 2, repairFailed: 1 },
        priorProof: { pages: 1 },
      },
      { stepId: 'trash-retention', outcome: 'completed', counts: { purged: 0 } },
    ],
  })
  // The second receipt has taken the place of the first, whose proof is still found by its id. It
  // tells only of the repair that succeeded, hence 'completed'.
  const { receipt } = await opened.store.readReceiptProof(run.stepReceipts[0]!.priorProof!.id)
  expect(receipt).toMatchObject({ outcome: 'completed', repairReceiptIds: [expect.any(String)] })
  expect(await opened.effectsOf(run.occurrenceId)).toEqual([
    ['Notes/a.md', 'committed'],
    ['Notes/b.md', 'committed'],
  ])
})

test('a turn that fails keeps what the one before has repaired', async () => {
  const opened = await openMaintenance([
    async () => ({
      repaired: 1,
      repairReceiptIds: [await opened.repair('Notes/a.md')],
      remainingCandidates: 2,
    }),
    async () => {
      // Thrown before a second receipt is made, so the one saved by the first turn stays, and the
      // failure gets the step 'run' beside it.
      throw new Error('The scan broke.')
    },
  ])
  expect(await opened.runNow('memory-tidy-daily')).toMatchObject({
    state: 'failed',
    stepReceipts: [
      { stepId: 'maintenance-checkpoint', repairReceiptIds: [expect.any(String)] },
      { stepId: 'run', outcome: 'failed', retryable: false },
    ],
  })
})

test('a stop during a review leaves the repairs before it in the run', async () => {
  const opened = await openMaintenance(
    [async () => ({ repaired: 1, repairReceiptIds: [await opened.repair('Notes/a.md')] })],
    {
      // Cancels from within the review, when the check has already saved its receipt. The review
      // itself answers no end, so the state must come from the cancelling.
      review: async ({ turn }) => {
        await opened.scheduler.cancel(turn.occurrence.occurrenceId)
        return undefined
      },
    },
  )
  expect(await opened.runNow('memory-reconcile-weekly')).toMatchObject({
    state: 'cancelled',
    stepReceipts: [{ stepId: 'maintenance-checkpoint', repairReceiptIds: [expect.any(String)] }],
  })
})

// Each row after the first breaks one condition of `goesOn`: no progress, a failed judgment, or a
// mode other than 'autonomous'. Candidates are left in all of them, so that alone never brings a
// second turn.
test.each([
  { name: 'candidates are left', result: { adjudicated: 1, remainingCandidates: 3 }, turns: 2 },
  { name: 'it got no further', result: { remainingCandidates: 3 }, turns: 1 },
  {
    name: 'a judgment has failed',
    result: { adjudicated: 1, adjudicationFailed: 1, remainingCandidates: 3 },
    turns: 1,
  },
  {
    name: 'the user wants repairs only',
    result: { repaired: 1, remainingCandidates: 3 },
    mode: 'maintain',
    turns: 1,
  },
] as const)('a tidy takes $turns turns when $name', async ({ result, turns, mode }) => {
  // The second pass leaves nothing to do. A turn too many would show as a third request.
  const opened = await openMaintenance([async () => result, async () => ({})])
  opened.policy.memoryMaintenance.mode = mode ?? 'autonomous'
  await opened.runNow('memory-tidy-daily')
  expect(opened.requests).toHaveLength(turns)
})

test('beside the user one thing is repaired each half hour, all the rest once nobody is there', async () => {
  // Progress and work left at once, so the run is queued again after each of these passes.
  const left = { repaired: 1, moreRepairs: true, yielded: true }
  const { clock, scheduler, surroundings, requests } = await openMaintenance([
    async () => left,
    async () => left,
    async () => ({ repaired: 5 }),
  ])
  // Here 48 only marks a request that came without a `repairLimit`.
  const limits = () => requests.map(({ repairLimit = 48 }) => repairLimit)
  Object.assign(surroundings, { activity: 'active' })
  await scheduler.prepareSettings()
  clock.set('2030-05-02T00:00:00Z')
  scheduler.start()
  // The first pass left work, yet 35 minutes see no second one; it comes within the 30 minutes
  // after.
  await clock.advance(35 * minute)
  expect(limits()).toEqual([1])
  await clock.advance(30 * minute)
  expect(limits()).toEqual([1, 1])
  // With the user gone the limit of one is dropped, and the rest is done within a minute instead
  // of the next half hour.
  Object.assign(surroundings, { activity: 'idle' })
  await clock.advance(minute)
  expect(limits()).toEqual([1, 1, 48])
})

test('a pause during the check keeps the run for later', async () => {
  const { runNow, store } = await openMaintenance([
    async () => ({ deferred: true }),
    async () => ({ repaired: 1 }),
  ])
  // The first pass names neither repairs nor judgments, so `deferred` alone has queued the run.
  // Both turns fit into the ten seconds of `runNow`.
  const { occurrenceId, dispatch } = await runNow('memory-tidy-daily')
  expect(await store.occurrence(occurrenceId)).toMatchObject({ state: 'completed' })
  expect(dispatch?.turn).toBe(2)
})

test('a retry judges only what has failed, and leaves the rest to the next tidy', async () => {
  const { scheduler, store, requests, ended } = await openMaintenance([
    async () => ({ adjudicated: 2, completedAdjudicationFingerprints: fingerprints.slice(0, 2) }),
  ])
  const waiting = await scheduler.runNow('memory-tidy-daily')
  const targetIds = fingerprints.slice(0, 2)
  const retry = { sourceOccurrenceId: 'run-1', stepId: 'memory-tidy-daily', targetIds }
  // The waiting run is written again as a retry before `ended` starts the scheduler, so its first
  // turn is already the retry.
  await store.recordOccurrence({ ...waiting, retry: { ...retry, automatic: false } })
  // The step has the tidy's own name instead of 'maintenance-checkpoint'. It is also the only one,
  // as a retried step leaves the trash alone.
  expect(await ended(waiting.occurrenceId)).toMatchObject({
    state: 'completed',
    stepReceipts: [
      {
        stepId: 'memory-tidy-daily',
        completedTargetIds: targetIds,
        counts: { healthCheckpoint: 1 },
      },
    ],
  })
  // Two targets set the limit to 2 in place of the tidy's 48, and the single request shows that no
  // other turn followed.
  expect(requests).toMatchObject([
    { candidateFingerprints: targetIds, candidateLimit: 2, skipRepairs: true },
  ])
})
