/*
 * Builds short histories of runs and compares the notices that buildRoutineIssues leaves open
 * after them. A run is named after its hour, so run-2 is due at 02:00 and the expected times can
 * be read off the run ids. The cases cover how failures join, what later runs clear, how an active
 * retry shows and what a retirement hides. Built notices also go through the check for automatic
 * retries, and the stored form of the access scope key is pinned.
 */
import { expect, test } from 'vitest'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import { type RoutineIssue, routineIssueSchema } from '../records/routineOverview.ts'
import type { RoutineProblem, StepReceipt } from '../records/routineProgress.ts'
import { defaultRunProfile } from '../records/runProfiles.ts'
import type { SourceAccess } from '../records/sources.ts'
import { isAutomaticallyRetryable } from './automaticRetries.ts'
import { buildRoutineIssues } from './buildRoutineIssues.ts'
import { accessScopeKey } from './issueKeys.ts'

const timeout: RoutineProblem = {
  code: 'timeout',
  summary: 'The calendar took too long',
  resolution: 'Retry.',
  action: 'retry',
}
const access: SourceAccess = {
  providerId: 'anthropic',
  connectorId: 'google-calendar',
  resource: 'calendar',
  accountId: 'account-1',
  identityRevision: null,
}
const at = (hour: number) => `2030-05-01T${String(hour).padStart(2, '0')}:00:00.000Z`

/** The run of an hour, named after it, whose main step ended as the run did. */
function runAt(
  hour: number,
  receipt: Partial<StepReceipt>,
  fields: Partial<RoutineOccurrence> = {},
) {
  const { routineIds: [routineId = 'calendar-refresh'] = [] } = fields
  const outcome = receipt.outcome ?? 'completed'
  // The fields come last and win over the values derived from the hour, so an interrupted run can
  // empty its step receipts and a running one can clear its completion time.
  return makeOccurrence({
    occurrenceId: `run-${hour}`,
    scheduledFor: at(hour),
    completedAt: at(hour),
    state: outcome,
    stepReceipts: [
      makeStepReceipt(routineId, { completedAt: at(hour), retryable: true, outcome, ...receipt }),
    ],
    ...fields,
  })
}
const failing = (...targetIds: string[]): Partial<StepReceipt> => ({
  outcome: 'partial',
  summary: 'Some targets failed.',
  issueCode: 'unknown',
  failedTargetIds: targetIds,
  targetProblems: Object.fromEntries(targetIds.map((id) => [id, timeout])),
})
const completing = (...completedTargetIds: string[]) => ({ completedTargetIds })
/**
 * Stands for the second automatic attempt at run-1. Without arguments the target list is empty, as
 * in the case that searches for the targets.
 */
const retryOf = (...targetIds: string[]) => ({
  sourceOccurrenceId: 'run-1',
  stepId: 'calendar-refresh',
  targetIds,
  automatic: true,
  attempt: 2,
})
const build = (...runs: RoutineOccurrence[]) => {
  const issues = buildRoutineIssues(runs, 'workspace-1')
  // A notice must pass its schema and come back unchanged, so the tests that use build also check
  // the shape of the record.
  for (const issue of issues) expect(routineIssueSchema.parse(issue)).toEqual(issue)
  return issues
}

test('failures of one target in several runs are one notice', () => {
  // The later run is passed first, as the order of the input must not matter. Target a failed in
  // both runs and b only in run-1: three failures, but two runs to count.
  const runs = [runAt(2, failing('a')), runAt(1, failing('a', 'b'))]
  expect(build(...runs)).toMatchObject([
    {
      occurrenceId: 'run-2',
      targetIds: ['a', 'b'],
      firstSeenAt: at(1),
      lastSeenAt: at(2),
      occurrenceCount: 2,
      targetLastSeenAt: { a: at(2), b: at(1) },
      targetRecovery: {
        a: { occurrenceIds: ['run-1', 'run-2'], sourceOccurrenceId: 'run-2', automaticRetry: true },
        b: { occurrenceIds: ['run-1'], sourceOccurrenceId: 'run-1' },
      },
      problem: { code: 'timeout', automaticRetry: true, automaticRetryTargetIds: ['a', 'b'] },
    },
  ])
})

test('a calendar that fails for another reason stays in its notice', () => {
  const denied = { ...failing('b'), issueCode: 'policy-blocked' as const }
  // The expected array has one element, so a differing issue code must not split the two targets
  // into separate notices.
  expect(build(runAt(1, failing('a')), runAt(2, denied))).toMatchObject([{ targetIds: ['a', 'b'] }])
})

test('a run that ended late, but looked early, adds only itself to what is known', () => {
  // Run-3 ended at 03:00 but looked at the target at 01:00, so its failure counts as seen then.
  // Run-2 stays the source and the last sighting, while the first sighting moves back to 01:00.
  const late = { ...failing('a'), targetObservedAt: { a: at(1) } }
  expect(build(runAt(2, failing('a')), runAt(3, late))).toMatchObject([
    { occurrenceId: 'run-2', firstSeenAt: at(1), lastSeenAt: at(2), occurrenceCount: 2 },
  ])
})

/**
 * Names no failed targets, so its notice has an empty target list.
 */
const wholeStep = { outcome: 'failed', issueCode: 'unknown', problem: timeout } as const
const otherProfile = { requestedProfile: defaultRunProfile('openai') }
const ofSource = { ...failing('a'), targetProblems: { a: { ...timeout, sourceAccess: access } } }
const interrupted: Partial<RoutineOccurrence> = {
  state: 'failed',
  stepReceipts: [],
  message: 'The computer slept.',
}
/**
 * A receipt for the checkpoint step instead of the routine's own. Its count of remaining repairs
 * decides: 0 clears the notice, 1 keeps it.
 */
const checkpoint = (issueCode: StepReceipt['issueCode'], counts: Record<string, number>) => ({
  stepId: 'maintenance-checkpoint',
  issueCode,
  counts,
})
const memory = { routineIds: ['memory-tidy-daily' as const] }

// The third column lists the targets of each notice left: [] means no notice at all, while [[]]
// means one notice that names no targets, such as a failed whole step.
test.each<[string, RoutineOccurrence[], string[][]]>([
  [
    'a target once it is completed',
    [runAt(1, failing('a', 'b')), runAt(2, completing('a'))],
    [['b']],
  ],
  [
    'no target that failed again since',
    [runAt(1, completing('a')), runAt(2, failing('a'))],
    [['a']],
  ],
  [
    'a target that was completed after it was looked at, though its run ended later',
    [runAt(2, completing('a')), runAt(3, { ...failing('a'), targetObservedAt: { a: at(1) } })],
    [],
  ],
  [
    'no target that another AI account completed',
    [runAt(1, failing('a')), runAt(2, completing('a'), otherProfile)],
    [['a']],
  ],
  [
    'no failed read of a source, which needs better proof',
    [runAt(1, ofSource), runAt(2, completing('a'))],
    [['a']],
  ],
  ['a failed step after a whole run', [runAt(1, wholeStep), runAt(2, {})], []],
  [
    'no failed step after a run of a few targets',
    [runAt(1, wholeStep), runAt(2, completing('a'), { targetIds: ['a'] })],
    [[]],
  ],
  ['an interrupted run after a whole one', [runAt(1, {}, interrupted), runAt(2, {})], []],
  [
    'an interrupted run not after one of a few targets',
    [runAt(1, {}, interrupted), runAt(2, completing('a'), { targetIds: ['a'] })],
    [[]],
  ],
  [
    'an interrupted run of a few targets once they are completed',
    [
      runAt(1, {}, { ...interrupted, targetIds: ['a', 'b'] }),
      runAt(2, completing('a'), { targetIds: ['a'] }),
      runAt(3, completing('b'), { targetIds: ['b'] }),
    ],
    [],
  ],
  [
    'an interrupted run of a few targets not before',
    [
      runAt(1, {}, { ...interrupted, targetIds: ['a', 'b'] }),
      runAt(2, completing('a'), { targetIds: ['a'] }),
    ],
    [[]],
  ],
  [
    'an interrupted run once a search for its targets tells which fail',
    [
      runAt(1, {}, { ...interrupted, targetIds: ['a', 'b'] }),
      runAt(2, failing('a'), { retry: { ...retryOf(), discovery: true } }),
    ],
    [['a']],
  ],
  [
    'failed repairs once none is left',
    [
      runAt(1, { ...checkpoint('repair-failed', {}), outcome: 'partial' }, memory),
      runAt(2, checkpoint(null, { repairFailuresRemaining: 0 }), memory),
    ],
    [],
  ],
  [
    'failed repairs not while some are left',
    [
      runAt(1, { ...checkpoint('repair-failed', {}), outcome: 'partial' }, memory),
      runAt(2, checkpoint(null, { repairFailuresRemaining: 1, remainingCandidates: 0 }), memory),
    ],
    [[]],
  ],
])('later runs clear %s', (_name, runs, targetsOfIssues) => {
  expect(build(...runs).map(({ targetIds }) => targetIds)).toEqual(targetsOfIssues)
})

test('a run that ended without a word is told as such', () => {
  expect(build(runAt(1, {}, interrupted))).toMatchObject([
    { stepId: 'run', summary: 'The computer slept.', retryable: false },
  ])
})

test('the summary counts what is left', () => {
  // Run-1 lists three failed targets and run-2 completes two of them, so both summaries must say
  // 1, not 3. Run-1 was no retry, hence 0 attempts for b.
  const [issue] = build(runAt(1, failing('a', 'b', 'c')), runAt(2, completing('a', 'c')))
  expect(issue).toMatchObject({
    summary: 'Calendar Refresh: 1 item remains unfinished.',
    problem: { summary: 'Calendar Refresh: 1 item remains unfinished.' },
    targetIds: ['b'],
    targetRecovery: { b: { attempts: 0 } },
  })
})

test('an active retry shows which targets it works on', () => {
  const retry = runAt(
    2,
    {},
    { state: 'running', completedAt: null, stepReceipts: [], origin: 'retry', retry: retryOf('a') },
  )
  // The retry covers a but not b, so the notice is recovering while only a is listed. As the retry
  // is automatic, its due time of 02:00 is shown.
  expect(build(runAt(1, failing('a', 'b')), retry)).toMatchObject([
    {
      recovering: true,
      recoveryRunning: true,
      recoveringTargetIds: ['a'],
      automaticRetryAt: at(2),
    },
  ])
  // The same retry under another provider has a different access scope and doesn't count as
  // recovery.
  const elsewhere = { ...retry, ...otherProfile }
  expect(build(runAt(1, failing('a', 'b')), elsewhere)).toMatchObject([{ recovering: false }])
})

test('a retired failure is shown again only when it is seen later', () => {
  const runs = [runAt(1, failing('a')), runAt(2, failing('b'))]
  const retirement = {
    workspaceId: 'workspace-1',
    routineId: 'calendar-refresh' as const,
    scope: accessScopeKey(makeOccurrence()),
    stepId: 'calendar-refresh',
    through: at(1),
  }
  // Both targets are retired through 01:00. The failure of a at 01:00 falls within that limit and
  // is hidden; b failed at 02:00 and stays.
  const issues = buildRoutineIssues(runs, 'workspace-1', [
    { ...retirement, targetId: 'a' },
    { ...retirement, targetId: 'b' },
  ])
  expect(issues.map(({ targetIds }) => targetIds)).toEqual([['b']])
})

// The third column changes the built notice just before the check, for states such as a dismissal.
// Three attempts reach the length of RetrySchedule, so none is left. A whole step has no targets
// to retry and needs automaticRetry set to true on its problem; the timeout code alone isn't
// enough.
test.each<[string, RoutineOccurrence, Partial<RoutineIssue>, boolean]>([
  ['failed for a while', runAt(1, failing('a')), {}, true],
  ['was retried three times', runAt(1, failing('a')), { automaticRetryAttempts: 3 }, false],
  [
    'was retried three times for its only target',
    runAt(1, failing('a'), { retry: { ...retryOf('a'), attempt: 3 } }),
    {},
    false,
  ],
  ['changed something', runAt(1, { ...failing('a'), actionReceiptIds: ['action-1'] }), {}, false],
  ['failed as a whole step', runAt(1, wholeStep), {}, false],
  [
    'failed as a whole step that says that a retry helps',
    runAt(1, { ...wholeStep, problem: { ...timeout, automaticRetry: true } }),
    {},
    true,
  ],
  ['was dismissed', runAt(1, failing('a')), { dismissed: true }, false],
])('whether work is retried by itself that %s', (_name, run, change, expected) => {
  const [issue] = build(run)
  expect(issue && isAutomaticallyRetryable({ ...issue, ...change })).toBe(expected)
})

test('the key of an access scope is stored and must not change', () => {
  const occurrence = makeOccurrence({
    requestedProfile: { ...defaultRunProfile('anthropic'), connectionId: 'claude' },
    effectiveProfile: { ...defaultRunProfile('anthropic'), accountScope: 'account-1' },
    historyRange: { from: '1970-01-01T00:00:00Z', through: '1970-01-01T00:00:01Z' },
  })
  // Retirements are matched by this text, so another format would leave stored ones without
  // effect. The history range appears in milliseconds since 1970: its first second gives [0,1000].
  expect(accessScopeKey(occurrence)).toBe(
    '["access-1",["anthropic","claude",null],["anthropic","claude","account-1"],null,[0,1000]]:',
  )
})
