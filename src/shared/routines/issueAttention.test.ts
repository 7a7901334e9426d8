/*
 * Checks what the user is shown of an issue, and what becomes of it when targets drop out.
 * userActionIssue decides whether an issue needs the user; grouping and dismissal build on its
 * answer. narrowIssueTargets and expireBriefingTargets then reduce issues to the targets that are
 * left. The cases start from makeIssue, whose default is an escalated problem, and change only the
 * fields that matter to them.
 */
import { expect, test } from 'vitest'
import type { IssueTargetRecovery, RoutineIssue } from '../records/routineOverview.ts'
import type { ProblemSupervision, RoutineProblem } from '../records/routineProgress.ts'
import { groupIssuesByIncident, userActionIssue, validateIssueDismissal } from './issueAttention.ts'
import { expireBriefingTargets, narrowIssueTargets } from './narrowIssueTargets.ts'

/**
 * Meets every condition for asking the user: escalated, with an incident, a material impact, an
 * action required and no acknowledgement. Changing one of them is enough to silence the notice.
 */
const supervision: ProblemSupervision = {
  incidentIds: ['incident-1'],
  status: 'escalated',
  userActionRequired: true,
  materialImpact: 'authorization',
}
const problem: RoutineProblem = {
  code: 'permission-blocked',
  summary: 'Sign in again',
  resolution: 'Open the settings.',
  action: 'ai-settings',
}
const escalated = { ...problem, supervision }
const recovering = {
  ...problem,
  supervision: { ...supervision, status: 'recovering' as const, userActionRequired: false },
}
const recoveryOf = (problem: RoutineProblem): IssueTargetRecovery => ({
  attempts: 0,
  problem,
  occurrenceIds: ['run-1'],
  sourceOccurrenceId: 'run-1',
})
const makeIssue = (fields: Partial<RoutineIssue> = {}): RoutineIssue => ({
  id: 'issue-1',
  workspaceId: 'workspace-1',
  routineId: 'email-triage',
  stepId: 'email-triage',
  occurrenceId: 'run-1',
  code: 'policy-blocked',
  summary: 'Sign in again',
  targetIds: ['b', 'a'],
  retryable: true,
  firstSeenAt: '2030-05-01T08:00:00Z',
  lastSeenAt: '2030-05-01T08:00:00Z',
  occurrenceCount: 1,
  recovering: true,
  automaticRetryAt: null,
  problem: escalated,
  ...fields,
})

// The last column holds the targets that the user is asked about; undefined stands for no notice
// at all. Without targetRecovery the problem of the issue speaks for all its targets. Once a
// target has a supervised problem of its own, only escalated targets count, so a single recovering
// one is enough to hide the issue if none is escalated.
test.each<[string, Partial<RoutineIssue>, string[] | undefined]>([
  ['an escalated problem', {}, ['b', 'a']],
  [
    'the escalated targets only',
    { targetRecovery: { a: recoveryOf(escalated), b: recoveryOf(recovering) } },
    ['a'],
  ],
  [
    'nothing while every target recovers',
    { targetRecovery: { a: recoveryOf(recovering) } },
    undefined,
  ],
  [
    'nothing that the user has acknowledged',
    { problem: { ...problem, supervision: { ...supervision, acknowledged: true } } },
    undefined,
  ],
  ['nothing dismissed', { dismissed: true }, undefined],
  ['nothing that may still pass', { problem }, undefined],
  ['damaged work', { problem: { ...problem, code: 'integrity' }, recovering: false }, ['b', 'a']],
])('the user is asked to look at %s', (_name, fields, targetIds) => {
  expect(userActionIssue(makeIssue(fields))?.targetIds).toEqual(targetIds)
})

test('issues of one incident are one matter', () => {
  const other = { ...escalated, supervision: { ...supervision, incidentIds: ['incident-2'] } }
  const issues = [
    makeIssue(),
    makeIssue({ id: 'issue-2', problem: other }),
    makeIssue({ id: 'issue-3' }),
    makeIssue({ id: 'issue-4', problem }),
  ]
  // issue-1 and issue-3 share incident-1 and form one group. issue-4 has no supervision and isn't
  // an integrity problem, so it appears in no group.
  const groups = groupIssuesByIncident(issues)
  expect(groups.map(({ issues }) => issues.map(({ id }) => id))).toEqual([
    ['issue-1', 'issue-3'],
    ['issue-2'],
  ])
})

test('only the notice that the user saw is dismissed', () => {
  const issue = makeIssue()
  const { occurrenceId, lastSeenAt } = issue
  const dismissal = { issueId: issue.id, occurrenceId, lastSeenAt }
  // The targets are kept in sorted order: ['b', 'a'] of the issue becomes ['a', 'b'].
  expect(validateIssueDismissal([issue], 'workspace-1', dismissal)).toEqual({
    ...dismissal,
    workspaceId: 'workspace-1',
    targetIds: ['a', 'b'],
  })
  // The issue and the run are the same, but a later lastSeenAt means that it has failed again
  // since the user looked.
  const seenAgain = { ...issue, lastSeenAt: '2030-05-01T09:00:00Z' }
  expect(() => validateIssueDismissal([seenAgain], 'workspace-1', dismissal)).toThrow(
    'This notice has changed. Refresh and try again.',
  )
})

test('work of several targets is counted, but email that was cut off says so', () => {
  expect(narrowIssueTargets(makeIssue({ targetIds: ['a', 'b', 'c'] }), ['a', 'b'])).toMatchObject({
    summary: 'Email triage: 2 email recovery items remain unfinished.',
  })
  const cutOff = makeIssue({
    problem: {
      ...problem,
      code: 'incomplete-coverage',
      diagnostics: [
        { accountId: 'account-1', provider: 'gmail', stage: 'runtime', code: 'timeout', count: 1 },
      ],
    },
  })
  // The timeout among the diagnostics turns 'incomplete-coverage' into 'timeout'. The problem then
  // keeps its own words, although one of two targets has gone and a count would otherwise replace
  // them.
  expect(narrowIssueTargets(cutOff, ['a']).problem).toMatchObject({
    code: 'timeout',
    summary: 'Gmail: AI email work timed out. Saved results are kept.',
  })
})

test('briefings of past days are given up', () => {
  const issue = makeIssue({
    routineId: 'daily-briefing',
    targetIds: ['2030-05-01', `calendar-account:2030-05-02:2030-05-03:${'a'.repeat(64)}`, 'other'],
  })
  const expire = (today: string, targetIds = issue.targetIds) =>
    expireBriefingTargets([{ ...issue, targetIds }], today)[0]
  // A briefing of today isn't past yet, and the range begins tomorrow, so the issue stays as it
  // was.
  expect(expire('2030-05-01')).toEqual(issue)
  // A range is judged by its first day: the one from 2030-05-02 to 2030-05-03 is past on
  // 2030-05-03. 'other' is no date and never expires.
  expect(expire('2030-05-03')).toMatchObject({
    targetIds: ['other'],
    expiredTargetIds: issue.targetIds.slice(0, 2),
  })
  // When no target is left, the issue keeps its targets and is marked expired instead of being
  // emptied.
  expect(expire('2030-05-03', ['2030-05-01'])).toMatchObject({
    targetIds: ['2030-05-01'],
    recoveryState: 'expired',
    recovering: false,
  })
})
