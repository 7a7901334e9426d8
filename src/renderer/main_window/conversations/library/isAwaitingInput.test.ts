/*
 * Checks that a run counts as waiting while one of its requests is still pending, and that other
 * runs don't affect it.
 */
import { expect, test } from 'vitest'
import { makeRun } from '../../../../../test/support/conversations.ts'
import { isAwaitingInput } from './isAwaitingInput.ts'

test('whoever has left a conversation learns that it asks something, until they have answered', () => {
  const ask = (requestId: string, state: string) =>
    ({ type: 'interaction', requestId, state }) as const
  const events = [ask('one', 'pending'), ask('two', 'pending'), ask('one', 'answered')]
  // The first three events answer 'one' but leave 'two' pending; a count of 0 gives a run without
  // questions.
  const run = (runId: string, count: number) => makeRun(runId, events.slice(0, count))
  expect(isAwaitingInput([...run('lease', 3), ...run('other', 0)], 'lease')).toBe(true)
  expect(isAwaitingInput(run('lease', 3), 'other')).toBe(false)
  const answered = makeRun('lease', [...events, ask('two', 'answered')])
  expect(isAwaitingInput(answered, 'lease')).toBe(false)
})
