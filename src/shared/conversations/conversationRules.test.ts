/*
 * Checks the rules that derive a conversation's state from its events: what needs attention, the
 * running statistics, whether an answer is unread, and which runs a page holds. The cases feed
 * small event lists or numbers to these functions and compare the results, with no storage
 * involved.
 */
import { describe, expect, test } from 'vitest'
import {
  makeConversationRecord,
  makeExchange,
  makeRun,
} from '../../../test/support/conversations.ts'
import type { ConversationPageRequest } from '../records/conversations.ts'
import type { RunEvent } from '../records/runs.ts'
import { conversationAttention } from './conversationAttention.ts'
import { advanceConversationStatistics, conversationStatistics } from './conversationStatistics.ts'
import { applyEventToRecord, isConversationUnread, readStateUpdate } from './readState.ts'
import { runPageWindow } from './runPageWindow.ts'

describe('what an answer leaves for the user', () => {
  const user = { type: 'user', text: 'Send it' } as const
  const completed = { type: 'completed', sessionId: null } as const
  const blocked = { type: 'policy', decision: 'blocked' } as const
  const allowed = { type: 'policy', decision: 'allowed', toolCallId: 'call' } as const
  // Recoverable by default, so 'cancelled' reads as stopped by the user; the same code with false
  // stands for a crash.
  const failed = (code: string, recoverable = true) =>
    ({ type: 'failed', code, recoverable }) as const
  // The tool call id matches the one in allowed, so a change that follows it counts as under way
  // until its receipt. Connector and account are the same throughout, so two mail.read actions
  // have the same read scope and differ only by fingerprint.
  const action = (fingerprint: string, capability = 'mail.read') => ({
    type: 'action' as const,
    intent: {
      idempotencyFingerprint: fingerprint,
      toolCallId: 'call',
      capability,
      connectorId: 'c',
      accountId: 'a',
    },
  })
  const receipt = (intentFingerprint: string, status: string) => ({
    type: 'receipt' as const,
    receipt: { intentFingerprint, status },
  })
  // The second read makes up for the first, but that counts only if the run completes without
  // failing. The same four events therefore give 'none' with completed after them and 'failed'
  // without it.
  const failedRead = [action('1'), receipt('1', 'failed'), action('2'), receipt('2', 'succeeded')]

  // Each row begins with a user event, so the fallback plays no part here. The outcomes rank
  // uncertain over failed over blocked, which is why a failure beside an uncertain receipt still
  // gives 'uncertain'.
  test.each([
    { name: 'nothing after a good end', events: [user, completed], expected: 'none' },
    { name: 'a failure', events: [user, failed('provider')], expected: 'failed' },
    { name: 'nothing when redirected', events: [user, failed('redirected')], expected: 'none' },
    { name: 'nothing when stopped', events: [user, failed('cancelled')], expected: 'none' },
    { name: 'a crash', events: [user, failed('cancelled', false)], expected: 'failed' },
    { name: 'a block', events: [user, blocked, completed], expected: 'blocked' },
    {
      name: 'nothing when the action succeeds after a block',
      events: [user, action('1'), blocked, receipt('1', 'succeeded')],
      expected: 'none',
    },
    {
      name: 'an uncertain outcome, also beside a failure',
      events: [user, receipt('1', 'uncertain'), failed('provider')],
      expected: 'uncertain',
    },
    {
      name: 'a change that was cut off, of which nobody knows whether it was made',
      events: [user, allowed, action('1', 'email.draft.update'), failed('cancelled', false)],
      expected: 'uncertain',
    },
    {
      name: 'nothing when stopped after a change, or while it reads',
      events: [
        user,
        allowed,
        action('1', 'email.draft.update'),
        receipt('1', 'succeeded'),
        allowed,
        action('2', 'email.read'),
        failed('cancelled'),
      ],
      expected: 'none',
    },
    {
      name: 'nothing once the uncertain action is known to be done',
      events: [user, receipt('1', 'uncertain'), receipt('1', 'compensated'), completed],
      expected: 'none',
    },
    {
      name: 'nothing when a later read made up for a failed one',
      events: [user, ...failedRead, completed],
      expected: 'none',
    },
    { name: 'a failed read before the end', events: [user, ...failedRead], expected: 'failed' },
    {
      name: 'a failed change that another change does not make up for',
      events: [
        user,
        action('1', 'mail.send'),
        receipt('1', 'failed'),
        action('2', 'mail.send'),
        receipt('2', 'succeeded'),
        completed,
      ],
      expected: 'failed',
    },
  ])('$name', ({ events, expected }) => {
    // This failure lies before the last user event and must not show in any result.
    const earlier = makeRun('earlier', [user, failed('provider')])
    expect(conversationAttention([...earlier, ...makeRun('run', events)])).toBe(expected)
  })
})

// The last event returns to run-1 without a message from the user, so the last run and the latest
// run with a user message have to be kept apart.
test('statistics grow with the events as if all were counted anew', () => {
  const [a, b] = [makeExchange(1), makeExchange(2)]
  const events: RunEvent[] = [...a, ...b, ...makeRun('run-1', [{ type: 'failed', code: 'x' }])]
  const whole = conversationStatistics(events, 'latest')
  expect(whole).toEqual({
    eventCount: 7,
    messageCount: 4,
    runCount: 3,
    latestUserRunId: 'run-2',
    lastRunId: 'run-1',
    status: 'failed',
  })
  // Starts from the statistics of no events and adds one at a time, as happens when a conversation
  // grows. A field that only the full count gets right would show up as a difference.
  const grown = events.reduce(
    (statistics, event) => advanceConversationStatistics(statistics, [event]),
    conversationStatistics([], 'latest'),
  )
  expect(grown).toEqual(whole)
})

test('an answer is unread until the user looks, writes again, or says otherwise', () => {
  const now = '2030-05-02T08:00:00Z'
  const [question, answer] = makeExchange(1)
  const answered = [question!, answer!].reduce(applyEventToRecord, makeConversationRecord())
  const seen = { ...answered, ...readStateUpdate(answered, true, now) }
  // The later time must leave no trace: marking as unread keeps the time of the last real look.
  const setBack = { ...seen, ...readStateUpdate(seen, false, '2031-01-01T00:00:00Z') }
  // Only the question of the next exchange is applied. That the user writes again is enough to
  // clear the unread mark set by hand.
  const goneOn = applyEventToRecord(setBack, makeExchange(2)[0]!)
  const records = [answered, seen, setBack, goneOn]
  expect(records.map(isConversationUnread)).toEqual([true, false, true, false])
  expect(setBack.lastViewedAt).toBe(now)
})

// The end is exclusive, so [10, 30] holds 20 runs. Near the end, a page around a run shifts back
// to stay full: around 88 of 90 it is [70, 90]. The last two rows hold the limit within bounds: 80
// is cut to 50 runs, and 0 still gives one.
test.each<[number, Partial<ConversationPageRequest>, [number, number]]>([
  [30, { direction: 'latest', limit: 20 }, [10, 30]],
  [30, { direction: 'older', cursor: 10, limit: 20 }, [0, 10]],
  [30, { direction: 'newer', cursor: 25, limit: 20 }, [25, 30]],
  [3, { direction: 'around', cursor: 2, limit: 20 }, [0, 3]],
  [90, { direction: 'around', cursor: 88, limit: 20 }, [70, 90]],
  [90, { direction: 'latest', limit: 80 }, [40, 90]],
  [90, { direction: 'latest', limit: 0 }, [89, 90]],
])('of %i runs, a page %o holds %o', (totalRuns, page, [startRun, endRun]) => {
  // The row's values come last and so override the defaults; rows that name no cursor go in with
  // null.
  const request = { direction: 'latest', cursor: null, limit: 20, ...page } as const
  expect(runPageWindow(totalRuns, request)).toEqual({ startRun, endRun })
})
