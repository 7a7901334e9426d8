/*
 * Feeds one hand-made conversation of three runs through the normalizer and compares the result in
 * three steps: the new run ids and sequences, then the other fields of the events, then the JSON
 * text after a second pass. The events come from a small builder that gives them all the same
 * sequence, time and parent run, so the numbering in the result can come from the normalizer
 * alone.
 */
import { expect, test } from 'vitest'
import type { RunEvent } from '../records/runs.ts'
import { normalizeHistoryEvents } from './normalizeHistoryEvents.ts'

// The run `left-out` holds just a session event, so it must not take a number: run `a` becomes
// `history-1`. Of the seven events of `a`, the session and nothing else goes, which leaves
// sequences 0 to 4.
test('a history keeps what was said and done, and nothing of this computer', () => {
  const question = { id: 'q', title: 'Which one?', options: ['This'] }
  const events = [
    event('left-out', { type: 'session', sessionId: 's', resumed: false }),
    event('a', {
      type: 'user',
      text: 'Look at this',
      contexts: [
        {
          id: 'x',
          kind: 'memory',
          label: 'Plan',
          detail: '/home/ana/Plan.md',
          presentation: 'text',
        },
        { id: 'y', kind: 'folder', label: 'Work', detail: '/home/ana/Work' },
      ],
    }),
    event('a', { type: 'tool', toolCallId: 't', toolName: 'Read', phase: 'started' }),
    event('a', { type: 'session', sessionId: 's', resumed: false }),
    event('a', {
      type: 'tool',
      toolCallId: 't',
      toolName: 'Read',
      phase: 'completed',
      targetLabel: 'Plan',
    }),
    event('a', { type: 'interaction', requestId: 'r', state: 'pending', questions: [question] }),
    event('a', { type: 'failed', code: 'cancelled', message: 'Stopped.', recoverable: true }),
    event('b', { type: 'user', text: 'Again' }),
    event('b', { type: 'tool', toolCallId: 't', toolName: 'Read', phase: 'completed' }),
    event('b', {
      type: 'assistant',
      text: 'Done.',
      partial: false,
      itemId: 'i',
      assistantPhase: 'final',
    }),
    event('b', { type: 'completed', sessionId: 's' }),
  ]

  const history = normalizeHistoryEvents(events)
  const detail = 'Attachment reference only; original file is not stored in conversation history.'
  expect(history.map(({ runId, sequence }) => `${runId}:${sequence}`)).toEqual([
    ...[0, 1, 2, 3, 4].map((sequence) => `history-1:${sequence}`),
    ...[0, 1, 2, 3].map((sequence) => `history-2:${sequence}`),
  ])
  // Run and sequence were compared above, so they are taken off here with the rest of the head.
  // The time stays, and is added to the expected events at the end. The question is the fourth
  // event kept of its run, hence `historical-question-3`, while the tool call of run `b` starts
  // again at 1.
  expect(
    history.map(({ schemaVersion, mode, runId, sequence, parentRunId, ...own }) => own),
  ).toEqual(
    [
      {
        type: 'user',
        text: 'Look at this',
        contexts: [
          { id: 'attachment-1', kind: 'file', label: 'Plan', detail, presentation: 'text' },
          { id: 'attachment-2', kind: 'file', label: 'Work', detail },
        ],
      },
      { type: 'tool', toolCallId: 'historical-tool-1', toolName: 'Read', phase: 'started' },
      { type: 'tool', toolCallId: 'historical-tool-1', toolName: 'Read', phase: 'completed' },
      {
        type: 'interaction',
        requestId: 'historical-question-3',
        state: 'cancelled',
        questions: [question],
      },
      { type: 'failed', code: 'cancelled', message: 'Stopped.', recoverable: false },
      { type: 'user', text: 'Again', contexts: [] },
      { type: 'tool', toolCallId: 'historical-tool-1', toolName: 'Read', phase: 'completed' },
      { type: 'assistant', text: 'Done.', partial: false, assistantPhase: 'final' },
      { type: 'completed', sessionId: null },
    ].map((own) => ({ ...own, occurredAt })),
  )
  // Fingerprints compare texts, so also the order of the keys must be the same.
  expect(JSON.stringify(normalizeHistoryEvents(history))).toBe(JSON.stringify(history))
})

const occurredAt = '2030-05-01T08:00:00.000Z'

/**
 * Distributes over the union of events, so that the fields of each type survive. A plain `Omit` on
 * the union would keep just the keys that all of them share.
 */
type OwnFields<Event> = Event extends RunEvent ? Omit<Event, keyof typeof head | 'runId'> : never
const head = {
  schemaVersion: 1,
  mode: 'interactive',
  sequence: 7,
  occurredAt,
  parentRunId: 'parent',
} as const

/**
 * The own fields are spread last, so they would win over the head.
 */
function event(runId: string, own: OwnFields<RunEvent>) {
  return { ...head, runId, ...own } as RunEvent
}
