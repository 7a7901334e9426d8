/*
 * Feeds a run to one long-lived `TurnBuilder` event by event and compares its turn, after each
 * event, with what a fresh builder makes of the same input. Fragments go to `streamedMessages` and
 * the rest to `runEvents`, the two lists that `build` puts together again. Whatever the growing
 * builder keeps between calls must therefore never show in its result.
 */
import { expect, test } from 'vitest'
import { makeRun } from '../../../../../test/support/conversations.ts'
import { isFragment } from '../../../../shared/conversations/joinFragments.ts'
import type { RunEvent } from '../../../../shared/records/runs.ts'
import { addFragment, type StreamedMessage } from '../../shell/state/streamedMessages.ts'
import { TurnBuilder } from './TurnBuilder.ts'

test('a turn that grows event by event is the one that all its events would make at once', () => {
  const use = (toolCallId: string, phase: string, targetLabel?: string) =>
    ({ type: 'tool', toolCallId, toolName: 'mcp__tav__memory_read', phase, targetLabel }) as const
  const write = (text: string, partial = true) =>
    ({ type: 'assistant', text, partial, itemId: 'answer' }) as const
  const events = makeRun('live', [
    { type: 'user', text: 'Go on.' },
    use('a', 'started', 'Lease.md'),
    use('b', 'started'),
    write('It '),
    use('a', 'completed'),
    write('ends.'),
    write('It ends.', false),
    use('c', 'started'),
    { type: 'completed', sessionId: null },
  ])
  // These stand first in `runEvents` but their run is not in the list of live runs, so `build` has
  // to pass over them.
  const others = makeRun('other', [{ type: 'user', text: 'Something else.' }])
  const growing = new TurnBuilder()
  let runEvents: RunEvent[] = others
  let streamedMessages: StreamedMessage[] = []
  for (const event of events) {
    if (isFragment(event)) streamedMessages = addFragment(streamedMessages, event)
    else runEvents = [...runEvents, event]
    const heard = { runEvents, streamedMessages }
    // The application keeps the events, too, and the window reads them now and then.
    for (const stored of [[], [{ runId: 'live', events: events.slice(0, 3) }]])
      expect(growing.build(stored, ['live'], heard)).toEqual(
        new TurnBuilder().build(stored, ['live'], heard),
      )
  }
  // The window keeps only the latest events of all runs.
  const [turn] = growing.build([], ['live'], { runEvents: runEvents.slice(-2), streamedMessages })
  // The two events still in the list are the start of `c` and the end of the run. The steps `a`
  // and `b` and the user's message come from what the builder kept; a fresh one would lack them.
  expect(turn!.detailEvents).toHaveLength(4)
  expect(turn!.userEvents).toHaveLength(1)
})
