/*
 * Checks when a settled target counts as proof that a recovery work is done. Three works wait for
 * the same target but differ in the time of their failure or in their step, and two notices are
 * settled one after the other to see which work each settlement completes.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'

const workspaceId = 'workspace-1'
const at = (time: string) => `2030-05-01T${time}:00.000Z`
const makeFailure = (occurrenceId: string, time: string, issueCode: StepReceipt['issueCode']) =>
  makeOccurrence({
    occurrenceId,
    routineIds: ['email-triage'],
    state: 'partial',
    completedAt: at(time),
    stepReceipts: [
      makeStepReceipt('email-triage', {
        completedAt: at(time),
        outcome: 'partial',
        failedTargetIds: ['inbox'],
        issueCode,
      }),
    ],
  })

test('a recovery is done once its notice is settled, or another one of the same target', async () => {
  const { store, database } = await openRoutineStore()
  await store.recordOccurrence(makeFailure('first', '08:00', 'operation-failed'))
  const [issue] = await store.issues(workspaceId)
  // By default a work points at the first notice and its failure at 08:00; the fields given
  // replace parts of that.
  const recover = (id: string, fields: object = {}) =>
    makeWork({
      id,
      routineId: 'email-triage',
      generation: 0,
      checkpoint: {
        issueId: issue?.id,
        stepId: 'email-triage',
        recoveryTarget: 'inbox',
        sourceOccurrenceId: 'first',
        failureObservedAt: at('08:00'),
        ...fields,
      },
    })
  database.transaction(() => {
    database.supervision.save('work', recover('work-1'))
    // This failure was seen after the first notice is settled at 08:10, so that settlement cannot
    // prove its recovery.
    const since = { failureObservedAt: at('08:20') }
    database.supervision.save('work', recover('later', since))
    // The time fits the second settlement here, but the step does not.
    database.supervision.save('work', recover('another', { ...since, stepId: 'another' }))
  })
  const evidenceOf = async (workId: string) =>
    (await store.completionEvidenceBatch([workId])).entries[0]?.evidence
  expect(await evidenceOf('work-1')).toBe(null)
  const settle = (issueId: string | undefined, time: string) =>
    store.settleTargets([
      { workspaceId, issueId: issueId ?? '', targetId: 'inbox', completedAt: at(time) },
    ])
  await settle(issue?.id, '08:10')
  expect(await evidenceOf('work-1')).toMatchObject({ completedAt: at('08:10') })
  expect(await evidenceOf('later')).toBe(null)

  // Another issue code gives a notice with another id, though step and target are the same.
  await store.recordOccurrence(makeFailure('second', '08:30', 'runtime-unavailable'))
  const [other] = await store.issues(workspaceId)
  expect(other?.id).not.toBe(issue?.id)
  await settle(other?.id, '09:00')
  // The revision names the failed run, the time of settling and the target. The target is JSON
  // within JSON, hence its inner quotes.
  const evidence = {
    revision: JSON.stringify(['second', at('09:00'), '"inbox"']),
    completedAt: at('09:00'),
  }
  // The entries keep the order of the request, and an unknown id gets one without evidence instead
  // of being left out.
  expect(await store.completionEvidenceBatch(['later', 'another', 'none'])).toEqual({
    revision: await store.revision(),
    entries: [
      { workId: 'later', evidence },
      { workId: 'another', evidence: null },
      { workId: 'none', evidence: null },
    ],
  })
})
