/*
 * Checks how fragments are joined into messages: by item id where there is one, otherwise by
 * unbroken sequence numbers.
 */
import { expect, test } from 'vitest'
import type { AssistantEvent } from '../../../../shared/conversations/messageEvents.ts'
import { addFragment, type StreamedMessage } from './streamedMessages.ts'

const fragment = (sequence: number, text: string, itemId?: string) =>
  ({ type: 'assistant', partial: true, runId: 'run', sequence, text, itemId }) as AssistantEvent

test('fragments become the messages that they are parts of', () => {
  const fragments = [
    fragment(3, 'The ', 'a'),
    fragment(4, 'Mean', 'b'),
    fragment(5, 'lease', 'a'),
    fragment(6, 'while', 'b'),
    fragment(7, 'One'),
    fragment(8, ' thought'),
    fragment(10, 'Another'),
  ]
  // Passing `addFragment` itself would hand it the index of `reduce` as its `count`.
  const messages = fragments.reduce<StreamedMessage[]>((known, one) => addFragment(known, one), [])
  // The messages `a` and `b` grow side by side. Without an id, 8 continues 7, but 10 begins a new
  // message because 9 is missing.
  expect(
    messages.map(({ event, firstSequence }) => [firstSequence, event.sequence, event.text]),
  ).toEqual([
    [3, 5, 'The lease'],
    [4, 6, 'Meanwhile'],
    [7, 8, 'One thought'],
    [10, 10, 'Another'],
  ])
})

test('fragments that come joined go on where the last ones ended', () => {
  // Four joined fragments ending at 7 begin at 7 - 4 + 1 = 4, right after 3, so the total is 1 + 4
  // = 5.
  const [joined, ...others] = addFragment(
    [...addFragment([], fragment(3, 'The '))],
    fragment(7, 'lease', undefined),
    4,
  )
  expect(others).toEqual([])
  expect(joined).toMatchObject({ firstSequence: 3, fragments: 5, event: { text: 'The lease' } })
})
