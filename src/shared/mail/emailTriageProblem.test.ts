/*
 * Checks what the user is told about failed mail work: which failure wins when several come
 * together, how the sentences are ordered and shortened, and when a retry may run by itself. Each
 * case states only the fields that matter to it. Every problem must also pass the schema that
 * routine problems are stored with.
 */
import { expect, test } from 'vitest'
import type { MailSourceFailure } from '../errors/sourceFailure.ts'
import { routineProblemSchema } from '../records/routineProgress.ts'
import { emailTriageProblem } from './emailTriageProblem.ts'

/**
 * One failure of one Gmail account, unless `more` overrides some of it.
 */
const failed = (
  stage: MailSourceFailure['stage'],
  code: MailSourceFailure['code'],
  more: Partial<MailSourceFailure> = {},
): MailSourceFailure => ({
  accountId: 'account-1',
  provider: 'gmail',
  count: 1,
  stage,
  code,
  ...more,
})
const outlook = { provider: 'microsoft-mail' } as const
/**
 * Marks work that is merely left for the next batch, which is told after real failures.
 */
const waiting = { issue: 'batch-incomplete' } as const

// Several cases differ in the stage alone: a timeout of the runtime is a cut-off run, while one in
// classification is just unfinished work, and a denied permission blames the mailbox when reading
// but not when saving. In the case with three failures, the app error comes last in the input and
// first in the summary. Twenty sentences of 37 characters pass the limit of 500, so the first
// stays and a general remark replaces the others.
test.each<[string, MailSourceFailure[], object]>([
  [
    'a mailbox that may not be read',
    [failed('read', 'permission', { count: 3 })],
    {
      code: 'source-unavailable',
      summary: 'Gmail: Mail Read was denied.',
      resolution:
        'Check Gmail Mail Read access in Tools & Connectors, then retry the unfinished work.',
      action: 'connector-settings',
      automaticRetry: false,
    },
  ],
  [
    'an AI account that is signed out, by the name of the one in use',
    [failed('runtime', 'authentication')],
    {
      code: 'ai-unavailable',
      summary: 'Gmail: ChatGPT sign-in is required.',
      resolution: 'Sign in to ChatGPT in AI Settings, then retry.',
      action: 'ai-settings',
    },
  ],
  [
    'AI work that was cut off for two mailboxes',
    [failed('runtime', 'timeout', outlook), failed('runtime', 'run-limit')],
    {
      code: 'run-limit',
      summary:
        'Microsoft 365 and Gmail: AI email work timed out and reached its retry limit. Saved results are kept.',
      resolution: 'Saved results are kept. Retry the unfinished work in another run.',
      automaticRetry: false,
    },
  ],
  [
    'a slow classification, which is no cut-off run',
    [failed('classification', 'timeout')],
    {
      code: 'incomplete-coverage',
      summary: 'Gmail: 1 email thread needs AI review.',
      resolution: 'Retry the unfinished work.',
      automaticRetry: true,
    },
  ],
  [
    'the fault of the application before all else, and what only waits last',
    [
      failed('read', 'incomplete', { ...waiting, count: 2 }),
      failed('read', 'timeout', outlook),
      failed('read', 'internal-error'),
    ],
    {
      code: 'unknown',
      summary:
        'Tavrin could not process Gmail email because of an app error. Microsoft 365: 1 email read failed (request timed out). Gmail: 2 email reads are pending in the next batch.',
      action: 'retry',
      automaticRetry: false,
    },
  ],
  [
    'a file that could not be written, which is no denied mailbox',
    [failed('storage', 'permission')],
    {
      code: 'incomplete-coverage',
      summary: 'Gmail: results could not be saved.',
      resolution:
        'The email results could not be saved. Check that the workspace is writable, then run again.',
    },
  ],
  [
    'more than fits',
    Array.from({ length: 20 }, () => failed('scan', 'incomplete')),
    {
      summary:
        "Gmail: the email scan did not finish. Additional issues and pending work are recorded in this run's details.",
    },
  ],
])('tells of %s', (_name, failures, expected) => {
  // The state `ready` must not matter here, since there are failures. The provider id `openai` is
  // what makes the texts speak of ChatGPT.
  const problem = emailTriageProblem(failures, 'ready', 'openai')
  // The diagnostics keep all failures in the order they came, even where the summary sorts or
  // shortens them.
  expect(problem).toMatchObject({ ...expected, diagnostics: failures })
  // The schema has to accept the problem and give it back unchanged, so a field it does not know
  // would show up here.
  expect(routineProblemSchema.parse(problem)).toEqual(problem)
})

// The first time is 08:00 in UTC and so the earlier one, though as text it would sort last. The
// result is written in UTC.
test('a retry waits for the last of the times that were asked for', () => {
  const failures = ['2025-03-01T10:00:00+02:00', '2025-03-01T08:30:00Z'].map((retryNotBefore) =>
    failed('read', 'rate-limit', { retryNotBefore }),
  )
  expect(emailTriageProblem(failures, 'ready', 'openai').retryNotBefore).toBe(
    '2025-03-01T08:30:00.000Z',
  )
})

// A missing connection needs the user, so it leads to the settings. With `ready` there is nothing
// to set up, and the search for accounts is simply run again.
test('without failures, the state of the mailboxes is the problem', () => {
  expect(emailTriageProblem([], 'not-connected', 'openai')).toMatchObject({
    summary: 'No email account is connected',
    resolution: 'Connect an email account in Tools & Connectors, then run again.',
  })
  expect(emailTriageProblem([], 'ready', 'openai')).toMatchObject({
    action: 'run-again',
    automaticRetry: true,
  })
})
