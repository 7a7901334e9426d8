/*
 * Checks when a task capture bound to one account may go on from what a capture of all accounts
 * has saved. The rows share one partly failed run, one origin and one earlier work; each changes
 * the recovery, or overrides a field of the earlier work, to break a single condition.
 */
import { expect, test } from 'vitest'
import { makeOccurrence, makeStepReceipt } from '../../../../test/support/routineRuns.ts'
import { makeWork } from '../../../../test/support/supervisedWork.ts'
import type { SourceAccess } from '../../records/sources.ts'
import { problemForFailureCode } from '../../routines/problemForFailureCode.ts'
import { canReuseStageSnapshot } from './stageReuse.ts'
import type { WorkRecord } from './workRecord.ts'

const access: SourceAccess = {
  providerId: 'anthropic',
  connectorId: 'gmail',
  resource: 'mail',
  accountId: 'ann',
  identityRevision: null,
}
const problem = {
  ...problemForFailureCode('task-capture', 'source-unavailable', true),
  sourceAccess: access,
}
/**
 * The failed target and its problem must both be here: a recovery's target is looked up in
 * `failedTargetIds` first, and only then is its source access compared.
 */
const source = makeOccurrence({
  routineIds: ['task-capture'],
  state: 'partial',
  stepReceipts: [
    makeStepReceipt('task-capture', {
      outcome: 'partial',
      failedTargetIds: ['inbox'],
      targetProblems: { inbox: problem },
    }),
  ],
})
const origin = { workId: 'work-1', generation: 2 }
/**
 * Has no `recoveryTarget`: a work that carries one, even null, is not accepted as an origin.
 */
const all = makeWork({ stage: 'analysis', checkpoint: { occurrenceId: source.occurrenceId } })
const makeRecovery = (accountKey: string, recoveryTarget: string | null) =>
  makeWork({
    id: 'work-2',
    accountKey,
    checkpoint: {
      sourceOccurrenceId: source.occurrenceId,
      stepId: 'task-capture',
      recoveryProblem: problem,
      recoveryTarget,
    },
  })

// `bob` differs from the `ann` of the recorded problem, `sent` is not among the failed targets,
// `commit` is past the stages that change nothing, and generation 3 is not the 2 that the origin
// names.
test.each<[string, boolean, WorkRecord, Partial<WorkRecord>]>([
  ['the account that it recovers', true, makeRecovery('ann', 'inbox'), {}],
  ['another account', false, makeRecovery('bob', 'inbox'), {}],
  ['a target that had not failed', false, makeRecovery('ann', 'sent'), {}],
  ['work that had changed something', false, makeRecovery('ann', 'inbox'), { stage: 'commit' }],
  ['work that has been replaced', false, makeRecovery('ann', 'inbox'), { generation: 3 }],
])('a capture of one account takes over what was saved for all, for %s: %s', (...row) => {
  const [, expected, recovery, fields] = row
  expect(canReuseStageSnapshot(recovery, source, { ...all, ...fields }, origin)).toBe(expected)
})
