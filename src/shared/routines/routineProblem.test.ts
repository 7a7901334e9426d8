/*
 * Pins the words, actions and retry flags that failures lead to, in three tables: failure codes,
 * thrown errors, and finished problems that may or may not be retried by themselves. The first two
 * look only at the fields that a row names, then pass the whole problem through the record schema,
 * so a row can stay short while the rest is still checked.
 */
import { expect, test } from 'vitest'
import * as z from 'zod'
import { ProductError, WorkspaceBusyError } from '../errors/ProductError.ts'
import type { SourceFailure } from '../errors/sourceFailure.ts'
import { WorkspaceSaveError } from '../errors/storageErrors.ts'
import { type RoutineProblem, routineProblemSchema } from '../records/routineProgress.ts'
import type { SourceAccess } from '../records/sources.ts'
import { allowsAutomaticRetry } from './allowsAutomaticRetry.ts'
import { routineProblem, routineProblemForFailure } from './routineProblem.ts'

/**
 * One day ahead in milliseconds (24 × 60 × 60 × 1000), so that the time still lies in the future
 * while the tests run.
 */
const tomorrow = new Date(Date.now() + 86_400_000).toISOString()

// Arguments that a row leaves out take their defaults, `retryable` false and 'anthropic', which is
// why 'rate-limited' speaks of Claude. That row goes through both lookups: the table doesn't know
// the code, the source codes turn it into 'rate-limit', and this returns to the table as
// 'usage-exhausted' with the problem code 'run-limit'. 'constructor' guards against a lookup in a
// plain object, which would find an inherited member.
test.each<[string, Parameters<typeof routineProblemForFailure>, Partial<RoutineProblem>]>([
  [
    'work that can go on',
    ['email-triage', 'timeout', true],
    { code: 'timeout', summary: 'Email triage ran out of time', action: 'retry' },
  ],
  ['work that must begin anew', ['email-triage', 'timeout'], { action: 'run-again' }],
  [
    'a code that only memory routines explain',
    ['task-capture', 'repair-failed'],
    { code: 'unknown', summary: 'Task Capture could not finish' },
  ],
  [
    'a result without proof, without words of a memory review',
    ['daily-briefing', 'review-evidence-invalid'],
    { summary: 'The result of Daily Briefing could not be verified' },
  ],
  [
    'the same code where it has a meaning',
    ['memory-tidy-daily', 'repair-failed'],
    { code: 'repair-failed', action: 'memory-health' },
  ],
  [
    'a source with settings of its own',
    ['linkedin-messages', 'source-unavailable'],
    { summary: 'LinkedIn Messages needs browser access', connectorSection: 'linkedin-messages' },
  ],
  [
    'the code of a source read',
    ['email-triage', 'rate-limited'],
    {
      code: 'run-limit',
      summary: "Email triage reached Claude's usage limit",
      automaticRetry: true,
      cause: { stage: 'runtime', code: 'rate-limit', count: 1 },
    },
  ],
  [
    'another AI provider',
    ['task-capture', 'invalid-output', false, 'openai'],
    { summary: 'ChatGPT returned an unusable task list' },
  ],
  ['no code', ['daily-briefing', null], { code: 'unknown' }],
  ['a code that is a word of the language', ['daily-briefing', 'constructor'], { code: 'unknown' }],
])('a failure code tells of %s', (_name, failure, expected) => {
  const problem = routineProblemForFailure(...failure)
  expect(problem).toMatchObject(expected)
  // Parsing throws on a field with a wrong value, and the comparison fails if the schema drops or
  // changes a field that the problem has.
  expect(routineProblemSchema.parse(problem)).toEqual(problem)
})

/**
 * Has to satisfy `sourceAccessSchema`: the code under test parses it, and a value that the schema
 * refuses would count as absent.
 */
const mailAccess: SourceAccess = {
  providerId: 'anthropic',
  connectorId: 'gmail',
  resource: 'mail',
  accountId: 'account-1',
  identityRevision: null,
}
/**
 * Shaped like the `detail` of an error, so a row can pass it as it is or spread it beside other
 * fields.
 */
const failure = (
  stage: SourceFailure['stage'],
  code: SourceFailure['code'],
): { failure: SourceFailure } => ({ failure: { stage, code, count: 1 } })
/**
 * `failureCode` is set on the error itself and not in `detail`, because that is where it is read.
 * The error's own code stays 'internal', so a row shows that the stage's code is preferred.
 */
const stageError = (failureCode: string, detail: Record<string, unknown>) =>
  Object.assign(new ProductError('internal', 'The stage ended.', detail), { failureCode })

// These rows all run for 'email-triage' with 'openai' and `retryable` true; that flag is what lets
// the busy workspace be retried although its table entry says false. In the row with 'permission',
// the failure of a read first gives 'source-unavailable', and then the source access turns this
// into 'permission-blocked' and names Mail. 'HTTP 503' comes with a code that no table knows, so
// its text has to decide.
test.each<[string, unknown, Partial<RoutineProblem>]>([
  [
    'a busy workspace',
    new WorkspaceBusyError(),
    { code: 'storage-busy', action: 'retry', automaticRetry: true },
  ],
  [
    'a full disk',
    new WorkspaceSaveError(Object.assign(new Error(), { code: 'ENOSPC' })),
    { code: 'storage-full', automaticRetry: false },
  ],
  ['an invalid record', z.string().safeParse(1).error, { code: 'invalid-output' }],
  [
    'AI work that ended with a code of its own',
    stageError('budget-reached', failure('runtime', 'unknown')),
    { code: 'run-limit', cause: { stage: 'runtime', code: 'unknown', count: 1 } },
  ],
  [
    'AI work whose failure says more than its code',
    stageError('permission', { ...failure('read', 'permission'), sourceAccess: mailAccess }),
    {
      code: 'permission-blocked',
      summary: 'Mail read access needs attention',
      resolution:
        'Check Read access and paused connections for the affected account in Tools & Connectors.',
      action: 'connector-settings',
      automaticRetry: false,
      sourceAccess: mailAccess,
    },
  ],
  [
    'a runtime that may not be inspected',
    new ProductError('runtime-unavailable', '', {
      ...failure('runtime', 'permission'),
      runtimeInspection: 'installation',
    }),
    { code: 'ai-unavailable', summary: 'The selected AI runtime needs attention' },
  ],
  [
    'a process of Tavrin that has crashed',
    new ProductError('runtime-unavailable', 'It crashed.', { process: 'documents' }),
    { code: 'unknown', automaticRetry: true },
  ],
  ['a product error', new ProductError('cancelled', ''), { code: 'interrupted' }],
  [
    'an error that only its text explains',
    new ProductError('internal', 'HTTP 503'),
    { code: 'interrupted', summary: 'Email triage lost its connection to ChatGPT' },
  ],
  [
    'a time before which nothing may be tried',
    { message: 'Too many requests', retryNotBefore: tomorrow },
    { code: 'run-limit', retryNotBefore: tomorrow },
  ],
])('an error tells of %s', (_name, error, expected) => {
  const problem = routineProblem('email-triage', error, { retryable: true, providerId: 'openai' })
  expect(problem).toMatchObject(expected)
  expect(routineProblemSchema.parse(problem)).toEqual(problem)
})

// A list of targets outweighs the code both ways: an empty one forbids the retry of a 'timeout',
// and ['a'] allows that of an 'unknown'. A code that needs the user outweighs even
// `automaticRetry: true`.
test.each<[string, Partial<RoutineProblem>, boolean]>([
  ['has a code that may pass', { code: 'timeout' }, true],
  ['has a code that needs the user', { code: 'permission-blocked', automaticRetry: true }, false],
  ['forbids it', { code: 'timeout', automaticRetry: false }, false],
  ['names no target for it', { code: 'timeout', automaticRetryTargetIds: [] }, false],
  ['names a target for it', { code: 'unknown', automaticRetryTargetIds: ['a'] }, true],
  ['says nothing of it', { code: 'unknown' }, false],
])('whether a problem is retried by itself when it %s', (_name, problem, expected) => {
  const shown = { summary: 'Failed', resolution: 'Retry', action: 'retry' } as const
  // The row is spread last, so its code replaces the 'unknown' that stands in for it.
  expect(allowsAutomaticRetry({ code: 'unknown', ...shown, ...problem })).toBe(expected)
})
