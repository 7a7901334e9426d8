/*
 * Checks how messages become run events: where runs begin and end, and that a conversation cut off
 * before a question has as many events as the whole one has until there. The helper convert
 * supplies just the candidate fields that the conversion reads, and message fills in an answer
 * without any work.
 */
import { expect, test } from 'vitest'
import type {
  ExtractedConversation,
  ExtractedMessage,
} from '../../shared/conversations/importProtocol.ts'
import { runEventSchema } from '../../shared/records/runs.ts'
import { importedMessagesToEvents } from './importedMessagesToEvents.ts'

/**
 * Gives an answer six events: one progress text, two thinking steps, two tools and the answer
 * itself. The second tool exceeds the limits of 200 for ids and 500 for names, so the schema check
 * covers the shortened forms.
 */
const work = {
  progressText: ['Let me look'],
  thinkingStepCount: 2,
  tools: [
    { toolCallId: 'short', toolName: 'Read' },
    { toolCallId: 'x'.repeat(201), toolName: 'N'.repeat(600) },
  ],
}

test('each question begins a run, which ends with its last answer', () => {
  const { events, latestRunId } = convert([
    message('assistant', 'Hello', 0),
    message('user', 'Q', 1),
    message('assistant', 'A', 2, work),
    message('assistant', 'B', 3),
    message('user', 'R', 4),
  ])
  for (const event of events) expect(runEventSchema.safeParse(event).success).toBe(true)
  const runs = [...new Set(events.map(({ runId }) => runId))]
  expect(runs.at(-1)).toBe(latestRunId)
  const told = events.map((event) => {
    const { runId, sequence, occurredAt, type } = event
    const text =
      'text' in event ? `${event.text}${'partial' in event && event.partial ? '…' : ''}` : type
    // Reads as run, sequence, second and text, with an ellipsis after partial texts.
    return `${runs.indexOf(runId)}.${sequence} ${occurredAt.slice(17, 19)} ${text}`
  })
  // Run 1 completes at 03, the time of its last answer. Run 2 has no answer and takes
  // lastActivityAt, so 59.
  expect(told).toEqual([
    '0.0 00 Hello',
    '0.1 00 completed',
    '1.0 01 Q',
    '1.1 02 Let me look…',
    '1.2 02 …',
    '1.3 02 …',
    '1.4 02 tool',
    '1.5 02 tool',
    '1.6 02 A',
    '1.7 03 B',
    '1.8 03 completed',
    '2.0 04 R',
    '2.1 59 completed',
  ])
})

test('before each question there are as many events as a conversation that ended there had', () => {
  const roles = [
    'assistant',
    'user',
    'assistant',
    'assistant',
    'user',
    'user',
    'assistant',
  ] as const
  const messages = roles.map((role, index) =>
    message(role, `${index}`, index, role === 'assistant' ? work : {}),
  )
  const { events } = convert(messages)
  roles.forEach((role, index) => {
    if (role !== 'user' || index === 0) return
    // Each text is its message's index, which makes the question easy to find. Before question 1
    // stand six events of the answer and a completion, so both counts are 7.
    const question = events.findIndex((event) => 'text' in event && event.text === `${index}`)
    expect(convert(messages.slice(0, index)).events).toHaveLength(question)
  })
})

function convert(messages: ExtractedMessage[]) {
  const candidate = {
    externalConversationId: 'conversation',
    lastActivityAt: '2030-05-01T08:00:59.000Z',
  }
  return importedMessagesToEvents({ candidate, messages } as ExtractedConversation)
}

function message(
  role: ExtractedMessage['role'],
  text: string,
  second: number,
  more: Partial<ExtractedMessage> = {},
): ExtractedMessage {
  // The fixed 0 leaves room for one digit, so seconds must stay from 0 to 9.
  const occurredAt = `2030-05-01T08:00:0${second}.000Z`
  const nothing = { contexts: [], progressText: [], thinkingStepCount: 0, tools: [] }
  return { role, text, occurredAt, ...nothing, ...more }
}
