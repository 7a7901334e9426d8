/*
 * Checks against a real store, holding one failed run, how IssueReader narrows notices for
 * recovery and where a dismissal ends up. The evidence and the supervised recovery are fakes, so
 * that the tests can see when they are asked and with what.
 */
import { expect, test, vi } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { type IssueEvidence, IssueReader } from './IssueReader.ts'

const workspaceId = 'workspace-1'
/**
 * One calendar run with two failed targets; the tests expect a single notice from it.
 */
const failed = makeOccurrence({
  state: 'failed',
  completedAt: '2030-05-01T08:01:00.000Z',
  stepReceipts: [
    makeStepReceipt('calendar-refresh', { outcome: 'failed', failedTargetIds: ['a', 'b'] }),
  ],
})

async function openWithFailure(evidence: IssueEvidence = {}) {
  const { store } = await openRoutineStore()
  await store.initializePreferences(workspaceId, [])
  await store.recordOccurrence(failed)
  return { store, issues: new IssueReader(store, evidence) }
}

test('recoveries are planned for what is still undone, and all of it when nobody can tell', async () => {
  // Reports target a of the first notice as done, which leaves b.
  const completedTargets = vi.fn(async ([issue]: RoutineIssue[]) => [
    { workspaceId, issueId: issue!.id, targetId: 'a', completedAt: '2030-05-01T09:00:00.000Z' },
  ])
  const { issues } = await openWithFailure({ recoveryEvidence: { completedTargets } })
  // The stored notice belongs to calendar-refresh, so the filter leaves nothing, and the evidence
  // must not be asked at all.
  expect(await issues.listForRecovery(workspaceId, ['email-triage'])).toEqual([])
  expect(completedTargets).not.toHaveBeenCalled()
  expect(await issues.listForRecovery(workspaceId)).toMatchObject([{ targetIds: ['b'] }])
  expect(completedTargets).toHaveBeenCalledWith(expect.anything(), [failed])

  // The call before has already settled a in the store. When the evidence now fails, the reader
  // falls back to the stored notice, which therefore names b and not both.
  completedTargets.mockRejectedValue(new Error('The mail can not be read.'))
  expect(await issues.listForRecovery(workspaceId)).toMatchObject([{ targetIds: ['b'] }])
})

test('a notice that recovery has given up to the user is acknowledged there, as it was seen', async () => {
  const { issues } = await openWithFailure()
  const acknowledge = vi.fn(async () => {})
  const supervision = {
    incidentIds: ['incident-1'],
    status: 'escalated' as const,
    userActionRequired: true,
    materialImpact: 'integrity' as const,
  }
  // Marks each notice as supervised, and it is this mark that makes dismiss turn to recovery
  // instead of the store.
  const project = async (found: RoutineIssue[]) =>
    found.map((issue) => ({
      ...issue,
      problem: issue.problem && { ...issue.problem, supervision },
    }))
  issues.recovery = { project, recoveryEvidence: async (found) => found, acknowledge }
  const [issue] = await issues.list(workspaceId)
  const { id: issueId, occurrenceId, lastSeenAt } = issue!
  const dismissal = { issueId, occurrenceId, lastSeenAt }

  await issues.dismiss(workspaceId, dismissal)
  expect(acknowledge).toHaveBeenCalledWith(['incident-1'])
  // The store was told nothing, so the notice stays undismissed until recovery itself shows it
  // otherwise.
  expect((await issues.list(workspaceId))[0]?.dismissed).not.toBe(true)
  // An hour before the run ended, so this no longer matches the listed notice. The check rejects
  // it before recovery is reached, and the count of acknowledgements stays at one.
  const older = { ...dismissal, lastSeenAt: '2030-05-01T07:00:00.000Z' }
  await expect(issues.dismiss(workspaceId, older)).rejects.toThrow('This notice has changed.')
  expect(acknowledge).toHaveBeenCalledTimes(1)
})
