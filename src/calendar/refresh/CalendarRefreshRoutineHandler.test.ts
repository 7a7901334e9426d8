/*
 * Runs the routine handler on a calendar service whose tool answers each test supplies as a
 * function, which may return a page or throw. The tests follow a turn from its targets to its
 * result: accounts that fail, a turn that yields and is continued, a refresh without a usable
 * account, and targets that are refused outright. `openHandler` builds the handler once per test,
 * so several runs share the same service and its saved progress.
 */
import { expect, test } from 'vitest'
import { makeCalendarAccount, openCalendar } from '../../../test/support/openCalendar.ts'
import type {
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../../routines/handlers/RoutineHandler.ts'
import { RetryAllowance } from '../../runtime/stages/RetryAllowance.ts'
import { CalendarRefreshRoutineHandler } from './CalendarRefreshRoutineHandler.ts'
import { calendarAccountTarget } from './calendarTarget.ts'

const range = { from: '2030-05-01', to: '2030-05-08' }
const google = calendarAccountTarget(range, 'google')
const outlook = calendarAccountTarget(range, 'outlook')

async function openHandler(...given: Parameters<typeof openCalendar>) {
  const opened = await openCalendar(...given)
  const { service, clock, runProfile } = opened
  const handler = new CalendarRefreshRoutineHandler({ calendar: service, clock })
  return {
    ...opened,
    run(request: Partial<RoutineHandlerRequest> = {}): Promise<RoutineHandlerResult> {
      // Worked out anew for each run, so a second turn has its full ten minutes again, and a new
      // retry allowance with them.
      const deadlineAt = clock.now().getTime() + 600_000
      const execution = { deadlineAt, now: () => clock.now(), retries: new RetryAllowance() }
      return handler.run({
        targetIds: [range.from, range.to],
        runProfile,
        onProgress() {},
        signal: new AbortController().signal,
        ...request,
        execution,
      } as unknown as RoutineHandlerRequest)
    },
  }
}

const bothAccounts = [makeCalendarAccount('google'), makeCalendarAccount('outlook')]

test('each account that fails is told with its reason, and tried again if that may help', async () => {
  // The two accounts fail in different ways on purpose: a 401 needs the user to sign in, so only
  // the timeout is put up for an automatic retry.
  const { run } = await openHandler((_, toolName) => {
    throw new Error(toolName.includes('google') ? 'Status 401' : 'The request timed out')
  }, bothAccounts)
  const result = await run()
  expect(result).toMatchObject({
    outcome: 'failed',
    summary:
      'Google Calendar: needs ChatGPT sign-in. Microsoft Calendar: calendar read timed out. 0 of 2 accounts completed.',
    failedTargetIds: [google, outlook],
    problem: { automaticRetry: true, automaticRetryTargetIds: [outlook] },
  })
})

test('a turn goes on with the accounts that the last one has left', async () => {
  const { run, asked } = await openHandler((input) => {
    if ('query' in input) return { events: [] }
    // Pages run from 0 to 24 with one event each, a minute apart, which makes the 25 events
    // expected below.
    const page = Number(input.next_page_token ?? 0)
    const start = new Date(Date.parse('2030-05-01T08:00:00Z') + page * 60_000).toISOString()
    const event = { id: `${page}`, start, end: start }
    return { events: [event], next_page_token: page < 24 ? `${page + 1}` : null }
  }, bothAccounts)
  const first = await run()
  expect(first).toMatchObject({
    outcome: 'yielded',
    summary: 'Calendar progress saved.',
    completedTargetIds: [outlook],
    continuation: { targetIds: [google], batch: 1 },
  })
  // The result covers both turns: the account completed in the first one is listed and counted
  // again.
  expect(await run({ continuation: first.continuation })).toMatchObject({
    outcome: 'completed',
    summary: 'Calendar updated · 25 events.',
    completedTargetIds: [outlook, google],
    counts: { accounts: 2, events: 25 },
    problem: null,
  })
  // One call for the empty account and 25 for the pages, so the second turn has repeated none of
  // them.
  expect(asked).toHaveLength(26)
})

test.each([
  {
    name: 'no account',
    targetIds: [],
    accounts: [],
    outcome: 'blocked',
    summary: /^No authorized/,
  },
  {
    name: 'an account that is gone',
    targetIds: [outlook],
    accounts: [makeCalendarAccount('google')],
    outcome: 'failed',
    summary: /account was unavailable for this check\. 0 of 1 accounts completed\.$/,
  },
])('a refresh of $name', async ({ targetIds, accounts, outcome, summary }) => {
  const { run } = await openHandler(() => ({ events: [] }), accounts)
  expect(await run({ targetIds })).toMatchObject({
    outcome,
    summary: expect.stringMatching(summary),
  })
})

// Refusals reject the run instead of giving a failed result. The second row mixes ranges that end
// on 8 and 9 May; the third spans 63 days, one more than allowed.
test.each([
  [[google.replace(/.$/, 'x')], 'Invalid calendar retry target.'],
  [[google, calendarAccountTarget({ ...range, to: '2030-05-09' }, 'google')], 'ranges must match'],
  [['2030-05-01', '2030-07-03'], 'at most 62 days'],
])('the targets %j are refused', async (targetIds, message) => {
  const { run } = await openHandler(() => ({ events: [] }))
  await expect(run({ targetIds })).rejects.toThrow(message)
})
