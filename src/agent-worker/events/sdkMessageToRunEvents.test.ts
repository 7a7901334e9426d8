/*
 * Checks what `sdkMessageToRunEvents` makes of whole answers, of streamed pieces and of messages
 * that it must pass over. Malformed input has to give an empty list instead of an exception.
 */
import { expect, test } from 'vitest'
import { sdkMessageToRunEvents } from './sdkMessageToRunEvents.ts'

test('an answer gives its texts and the tools it starts, in order, and nothing of the thoughts', () => {
  // The last block has neither id nor name and still gives an event, with the fallbacks
  // `unknown-tool` and `unknown`. For the file that is read, the label is the bare file name,
  // without its folder.
  const content = [
    { type: 'thinking', thinking: 'Hm.' },
    { type: 'text', text: 'Let me look.' },
    { type: 'tool_use', id: 'call-1', name: 'ToolSearch', input: { query: 'mail' } },
    { type: 'tool_use', id: 'call-2', name: 'Read', input: { file_path: '/tmp/staged/01-a.mp3' } },
    { type: 'tool_use' },
  ]
  expect(sdkMessageToRunEvents({ type: 'assistant', message: { content } })).toEqual([
    { type: 'assistant', text: 'Let me look.', partial: false },
    {
      type: 'tool',
      toolCallId: 'call-1',
      toolName: 'ToolSearch',
      phase: 'started',
      evidenceRole: 'control',
    },
    {
      type: 'tool',
      toolCallId: 'call-2',
      toolName: 'Read',
      phase: 'started',
      targetLabel: '01-a.mp3',
    },
    { type: 'tool', toolCallId: 'unknown-tool', toolName: 'unknown', phase: 'started' },
  ])
})

test.each([
  [{ type: 'stream_event', event: delta({ type: 'text_delta', text: 'Hi' }) }, 'Hi'],
  [{ type: 'stream_event', event: delta({ type: 'thinking_delta', thinking: 'Hm' }) }, undefined],
  [{ type: 'stream_event' }, undefined],
  [{ type: 'assistant', message: null }, undefined],
  [{ type: 'user', message: { content: [{ type: 'text', text: 'A tool result' }] } }, undefined],
  // It may come from the hook that refused the call.
  [{ type: 'system', subtype: 'hook_response', hook_name: 'PreToolUse:read_page' }, undefined],
  ['rubbish', undefined],
])('%j streams %j', (message, text) => {
  // Streamed text is marked as partial, unlike the text of a whole answer above. A message without
  // text to show must give no event at all, not one with an empty text.
  const expected = text === undefined ? [] : [{ type: 'assistant', text, partial: true }]
  expect(sdkMessageToRunEvents(message)).toEqual(expected)
})

function delta(content: object) {
  return { type: 'content_block_delta', delta: content }
}
