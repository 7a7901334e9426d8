import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import type { SourceAccess } from '../../shared/records/sources.ts'
import { problemForFailureCode } from '../../shared/routines/problemForFailureCode.ts'

const workspaceId = 'workspace-1'
const at = (time: string) => `2030-05-01T${time}:00.000Z`

/** A run of the e-mail triage that ended at a time, with what its one step tells. */
const makeRun = (
  occurrenceId: string,
  time: string,
  receipt: Partial<StepReceipt>,
  fields: Partial<RoutineOccurrence> = {},
) =>
  makeOccurrence({
    occurrenceId,
    routineIds: ['email-triage'],
    state: receipt.outcome === 'partial' ? 'partial' : 'completed',
    startedAt: at(time),
    completedAt: at(time),
    stepReceipts: [makeStepReceipt('email-triage', { completedAt: at(time), ...receipt })],
    ...fields,
  })

const access: SourceAccess = {
  providerId: 'google',
  connectorId: 'gmail',
  resource: 'mail',
  accountId: 'ann',
  identityRevision: null,
}
const integrity = problemForFailureCode('email-triage', 'integrity', false)
const failure: Partial<StepReceipt> = {
  outcome: 'partial',
  failedTargetIds: ['inbox', 'sent'],
  issueCode: 'operation-failed',
  problem: { ...integrity, sourceAccess: access },
}
const verification = {
  workId: 'work-1',
  generation: 0,
  evidenceRevision: '1',
  checkedAt: at('09:00'),
  status: 'verified' as const,
}
const seenAt = (time: string) => ({
  verification,
  sourceObservations: [{ access, observedAt: at(time) }],
})

test('a notice that the user dismissed stays away until it is seen again', async () => {
  const { store } = await openRoutineStore()
  await store.recordOccurrence(makeRun('first', '08:00', failure))
  const [issue] = await store.issues(workspaceId)
  expect(issue).toMatchObject({ targetIds: ['inbox', 'sent'], dismissed: false })
  const { id: issueId, occurrenceId, lastSeenAt } = issue!
  await store.dismissIssue(workspaceId, { issueId, occurrenceId, lastSeenAt })
  expect(await store.issues(workspaceId)).toMatchObject([{ id: issueId, dismissed: true }])

  await store.recordOccurrence(makeRun('second', '09:00', failure))
  expect(await store.issues(workspaceId)).toMatchObject([{ id: issueId, dismissed: false }])
  await expect(
    store.dismissIssue(workspaceId, { issueId, occurrenceId, lastSeenAt }),
  ).rejects.toThrow('This notice has changed.')
})

test.each<[string, Partial<StepReceipt>, Partial<RoutineOccurrence>, string[]]>([
  ['one of its targets done', { completedTargetIds: ['inbox'], ...seenAt('09:00') }, {}, ['sent']],
  ['all done', { completedTargetIds: ['sent', 'inbox'], ...seenAt('09:00') }, {}, []],
  ['a claim without proof', { completedTargetIds: ['inbox'] }, {}, ['inbox', 'sent']],
])('a later run leaves of a notice: %s', async (_, receipt, fields, expected) => {
  const { store } = await openRoutineStore()
  await store.recordOccurrence(makeRun('first', '08:00', failure))
  await store.recordOccurrence(makeRun('second', '09:00', receipt, fields))
  const issues = await store.issues(workspaceId)
  expect(issues.flatMap(({ targetIds }) => targetIds)).toEqual(expected)
})
