/*
 * Follows one overdue need from a queued run to a failed one and checks that the user is notified
 * a single time. The clock is moved by hand, and each call to updateDemand stands for one pass
 * over what is needed at that moment. The order matters, as later passes build on the incident
 * that earlier ones recorded.
 */
import { expect, test } from 'vitest'
import { openRecovery } from '../../../test/support/openRecovery.ts'
import { failFor } from '../../../test/support/ScriptedHandler.ts'
import type { FailedDemand, QueuedDemand } from '../../routines/DemandImpact.ts'
import { queuedDemandFingerprint } from '../../shared/node/supervision/queuedDemand.ts'

const workspaceId = 'workspace-1'
const minute = 60_000
/**
 * The first pass, half a minute in, must come before this deadline, and the next, a minute later,
 * must not.
 */
const need = {
  kind: 'freshness' as const,
  deadlineAt: '2030-05-01T08:01:00.000Z',
  evidenceRevision: 'e'.repeat(64),
  identity: 'a'.repeat(64),
}

test('an overdue result is told once, be it that its run waits or that it has failed', async () => {
  const opened = await openRecovery()
  const { scheduler, clock, store, handler, places, recovery, told } = opened
  // Reads occurrenceId, which is declared further down, so it may be called only after runNow has
  // returned.
  const runOf = async () => (await store.occurrence(occurrenceId))!
  const summaries = async () =>
    (await recovery.project([], workspaceId)).map(({ summary }) => summary)
  handler.script = failFor('inbox')
  // With no free place the run stays queued until one is given below.
  places.free = 0
  scheduler.start()
  const { occurrenceId } = await scheduler.runNow('email-triage')
  const waiting = async (): Promise<QueuedDemand> => ({
    ...need,
    occurrenceId,
    targetIds: [],
    routineId: 'email-triage',
    fingerprint: queuedDemandFingerprint(await runOf()),
  })
  await clock.advance(minute / 2)
  await recovery.updateDemand(workspaceId, [await waiting()])
  expect(told).toEqual([])

  await clock.advance(minute)
  // The second round shows that a repeated pass keeps the notice but doesn't notify again.
  for (let pass = 0; pass < 2; pass++) {
    await recovery.updateDemand(workspaceId, [await waiting()])
    expect(told).toEqual([occurrenceId])
    expect(await summaries()).toEqual(['Email updates are delayed'])
    expect((await runOf()).dispatch?.demand).toMatchObject({ kind: 'freshness' })
  }

  places.free = 1
  await clock.advance(minute)
  const [issue] = await store.issues(workspaceId)
  const failed: FailedDemand = { ...need, issueId: issue!.id, targetIds: ['inbox'] }
  await recovery.updateDemand(workspaceId, [failed])
  expect(told).toEqual([occurrenceId])
  const problem = async () => {
    const [shown] = await recovery.project(await store.issues(workspaceId), workspaceId)
    return shown?.problem
  }
  expect(await problem()).toMatchObject({
    summary: 'Email updates are delayed',
    supervision: { materialImpact: 'material-service-loss' },
  })
  // Once the need is gone, the notice gets its own summary back.
  await recovery.updateDemand(workspaceId, [])
  expect(await problem()).toMatchObject({
    summary: issue!.problem!.summary,
    supervision: { materialImpact: 'none' },
  })
})
