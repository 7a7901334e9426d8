/*
 * Checks `buildConversationTurn` as a whole: runs are written as short lists of events, and the
 * turn made of them is compared by its answer, steps, cards, questions and activity label. The
 * small helpers build the events. Order matters throughout, as the code compares sequences to tell
 * what was said before or after the work.
 */
import { expect, test } from 'vitest'
import { makeRun } from '../../../../../test/support/conversations.ts'
import { buildConversationTurn } from './buildConversationTurn.ts'

/**
 * With 0 fragments `partialUpdateCount` stays 0, so cases about streamed updates call
 * `buildConversationTurn` themselves.
 */
const turn = (...events: Parameters<typeof makeRun>[1]) =>
  buildConversationTurn(makeRun('run', events), 0)
const say = (text: string, facts = {}) => ({
  type: 'assistant' as const,
  text,
  partial: false,
  ...facts,
})
/**
 * Without an `itemId` a fragment never grows in the answer, and it counts as whole once any final
 * message follows it.
 */
const write = (text: string, itemId?: string) => say(text, { partial: true, itemId })
const use = (toolCallId: string, phase: string, targetLabel?: string) =>
  ({ type: 'tool', toolCallId, toolName: 'mcp__tav__memory_read', phase, targetLabel }) as const
const end = { type: 'completed', sessionId: null } as const

// The last tool, policy, action or receipt event divides the answers. In "Plan.", tool, "Saved."
// the later message wins; without one after the work, "Plan." stays. Fragments join without a gap
// ("Tw" and "o" give "Two") but stand a blank line below the finished texts, and need such a text
// above them to be seen at all.
test.each([
  {
    name: 'all final messages',
    events: [say('One.'), say(' '), say('Two.\n')],
    text: 'One.\n\nTwo.',
  },
  {
    name: 'what follows the work',
    events: [say('Plan.'), use('a', 'started'), say('Saved.')],
    text: 'Saved.',
  },
  { name: 'what came before the work', events: [say('Plan.'), use('a', 'started')], text: 'Plan.' },
  {
    name: 'no commentary',
    events: [say('Let me look.', { assistantPhase: 'commentary' })],
    text: '',
  },
  { name: 'nothing that is still written', events: [write('The le', 'a')], text: '' },
  {
    name: 'what grows below an answer',
    events: [say('One.'), write('Tw', 'a'), write('o', 'a')],
    text: 'One.\n\nTwo',
  },
  {
    name: 'a whole message once',
    events: [say('One.'), write('Tw', 'a'), say('Two.', { itemId: 'a' })],
    text: 'One.\n\nTwo.',
  },
  {
    name: 'no rest of a stopped answer',
    events: [say('One.'), write('Tw', 'a'), end],
    text: 'One.',
  },
])('an answer shows $name', ({ events, text }) => {
  expect(turn(...events).assistantText).toBe(text)
})

// The end of the run is itself a step, hence the closing `completed`. In the last case "On" and
// "e." share the item of the final "One." and vanish with it, while "Tw" has no final message and
// remains as a step.
test.each([
  {
    name: 'what gave way to a later answer',
    events: [say('Plan.'), use('a', 'completed'), say('Saved.'), end],
    steps: ['Plan.', 'tool', 'completed'],
  },
  {
    name: 'commentary',
    events: [say('Let me look.', { assistantPhase: 'commentary' }), say('Found.'), end],
    steps: ['Let me look.', 'completed'],
  },
  {
    name: 'the rest of a stopped answer',
    events: [write('On', 'a'), write('e.', 'a'), say('One.', { itemId: 'a' }), write('Tw'), end],
    steps: ['Tw', 'completed'],
  },
])('the work holds $name', ({ events, steps }) => {
  const { detailEvents } = turn(...events)
  // Messages are compared by their text, other steps by their type.
  expect(detailEvents.map((event) => ('text' in event ? event.text : event.type))).toEqual(steps)
})

test.each([
  { name: 'imported', runId: 'import-1' },
  { name: 'imported and then restored', runId: 'transfer-1' },
])('an answer that was $name tells in its work what was said on the way', ({ runId }) => {
  const events = [
    write('I look first.'),
    use('a', 'completed'),
    write('Fou'),
    write('nd.'),
    say('Found.'),
    end,
  ]
  // The 3 fragments would be counted for a run of the application's own, because "Found." follows
  // the partial messages. The run id alone brings the count to 0.
  const { detailEvents, partialUpdateCount } = buildConversationTurn(makeRun(runId, events), 3)
  expect(partialUpdateCount).toBe(0)
  expect(detailEvents).toMatchObject([
    { text: 'I look first.' },
    { type: 'tool' },
    { type: 'completed' },
  ])
})

// Later events replace earlier ones about the same thing but keep the first one's place.
test('a turn has one step for each tool call, one card for each document, and the open questions', () => {
  const artifact = (artifactId: string, revision: string) =>
    ({ type: 'artifact', artifact: { artifactKind: 'file', artifactId, revision } }) as const
  const ask = (requestId: string, state: string) =>
    ({ type: 'interaction', requestId, state }) as const
  const events = [
    { type: 'user', text: 'Go' } as const,
    use('a', 'started', 'Lease.md'),
    artifact('report', '1'),
    use('b', 'started'),
    use('a', 'completed'),
    artifact('table', '1'),
    artifact('report', '2'),
    ask('one', 'pending'),
    ask('two', 'pending'),
    ask('one', 'answered'),
  ]
  const { detailEvents, artifacts, interactions, ...rest } = turn(...events)
  // The end of `a` takes the place of its start, ahead of `b`, and inherits the label it lacks
  // itself. The slice leaves out the interactions, which are steps too.
  expect(detailEvents.slice(0, 2)).toMatchObject([
    { toolCallId: 'a', phase: 'completed', targetLabel: 'Lease.md' },
    { toolCallId: 'b', phase: 'started' },
  ])
  // Revision 2 of the report stands before the table because its key was first seen there.
  expect(artifacts).toMatchObject([
    { artifact: { artifactId: 'report', revision: '2' } },
    { artifact: { artifactId: 'table' } },
  ])
  // `one` was answered last, so `two` alone is still pending.
  expect(interactions).toMatchObject([{ requestId: 'two' }])
  expect(rest).toMatchObject({ active: true, activityLabel: 'Thinking…' })

  // A redirected run is finished, yet its end is shown as a step and not as a failure. The
  // question `two` is dropped although nobody answered it.
  const stopped = { type: 'failed', code: 'redirected', message: 'Guided.' } as const
  expect(turn(...events, stopped)).toMatchObject({
    interactions: [],
    failureEvents: [],
    active: false,
    activityLabel: 'View work',
  })
  expect(turn(...events, stopped).detailEvents.at(-1)).toMatchObject(stopped)
})

// A path is cut to its last two parts, and of a label with 57 characters 53 remain. Without a
// label, the wording comes from the tool or the capability.
test.each([
  [use('a', 'started', 'C:\\Users\\ada\\vault\\Notes\\Lease.md'), 'Reading Notes/Lease.md…'],
  [use('a', 'started'), 'Reading memory…'],
  [use('a', 'started', 'x'.repeat(57)), `Reading ${'x'.repeat(53)}…`],
  [{ ...use('a', 'started'), toolName: 'mcp__mail__sendReply' }, 'Sending message…'],
  [{ type: 'action', intent: { capability: 'calendar.update' } } as const, 'Updating calendar…'],
  [
    { type: 'action', intent: { capability: 'email.search' } } as const,
    'Searching connected services…',
  ],
  [write('The'), 'Drafting response…'],
])('what the assistant does now', (event, label) => {
  expect(turn({ type: 'user' }, event).activityLabel).toBe(label)
  if (event.type !== 'tool') return
  // The end of a call does not say again what it was about.
  const ended = { ...event, phase: 'completed', targetLabel: undefined }
  // The last event has no label now, so it must come from the step, where `SortedEvents` carried
  // it over from the start.
  expect(turn({ type: 'user' }, event, ended).activityLabel).toBe(label)
})
