/*
 * Checks that the list of active runs follows single events, and that merging in an answer that
 * was asked for keeps what the events have already settled.
 */
import { expect, test } from 'vitest'
import type { RunEvent } from '../../../../shared/records/runs.ts'
import { applyRunEventToActiveRuns, mergeActiveConversationRuns } from './activeConversationRuns.ts'

/**
 * `minute` must be a single digit, since it goes behind a fixed zero.
 */
const run = (runId: string, conversationId: string, minute: number) => ({
  runId,
  conversationId,
  startedAt: `2030-05-01T08:0${minute}:00Z`,
})
const event = (type: string, runId: string, mode = 'interactive') =>
  ({ type, runId, mode, occurredAt: '2030-05-01T08:09:00Z' }) as RunEvent

test('a run is listed from its first event to its end', () => {
  const others = [run('a', 'one', 1)]
  const apply = (runs: typeof others, happened: RunEvent, conversationId: string | null = 'two') =>
    applyRunEventToActiveRuns(runs, { event: happened, conversationId })

  const started = apply(others, event('session', 'b'))
  expect(started).toEqual([...others, run('b', 'two', 9)])
  // `toBe` asks for the very same array: an event that changes nothing must not give a new list.
  expect(apply(started, event('assistant', 'b'))).toBe(started)
  expect(apply(started, event('failed', 'b'))).toEqual(others)
  // An end is matched by its run id alone, so a null conversation still removes the run.
  expect(apply(started, event('failed', 'b'), null)).toEqual(others)
  expect(apply(others, event('session', 'c', 'background'))).toBe(others)
  expect(apply(others, event('session', 'c'), null)).toBe(others)
})

test('an answer that is older than the events neither revives nor doubles a run', () => {
  const current = [run('b', 'two', 2)]
  // Incoming runs go in first: `c` is replaced when the current `b` of the same conversation
  // follows, and `d` is skipped as ended. Sorting by start then puts `a` before `b`.
  const incoming = [run('c', 'two', 3), run('a', 'one', 1), run('d', 'four', 0)]
  expect(mergeActiveConversationRuns(current, incoming, [event('completed', 'd')])).toEqual([
    run('a', 'one', 1),
    run('b', 'two', 2),
  ])
})
