/*
 * Feeds run events by hand into a sink with real stores and real active runs, while the window and
 * the listener for ended runs only record what they get. The tests compare three outcomes of the
 * same events: what the window was sent, what the store kept, and what the listener was told. A
 * run counts as a conversation's only after it was begun among the active runs, so tests that skip
 * this step see events without a conversation.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  makeActiveRun,
  makeConversationRecord,
  makeRun,
} from '../../../test/support/conversations.ts'
import { makeConversationStores } from '../../../test/support/makeConversationStores.ts'
import type { RunMode } from '../../shared/records/runProfiles.ts'
import type { RunEventNotice } from '../../shared/records/runs.ts'
import { ConversationOperations } from '../ConversationOperations.ts'
import { ActiveConversationRuns } from './ActiveConversationRuns.ts'
import { RunEventSink } from './RunEventSink.ts'

const user = { type: 'user', text: 'Plan my day' } as const
const question = { id: 'which', title: 'Which day?', options: [] }
const completed = { type: 'completed', sessionId: 'session-2' } as const
/**
 * Not constant like the others, so its type is wider and the test that uses it needs a cast.
 */
const stopped = { type: 'failed', code: 'cancelled', message: 'Run cancelled.', recoverable: true }

/**
 * Hands out the sink's own store and active runs too, so that a test can prepare a run and look at
 * the results.
 */
async function openSink() {
  const { store } = await makeConversationStores()
  const sent: RunEventNotice[] = []
  const needs = {
    store,
    operations: new ConversationOperations(),
    activeRuns: new ActiveConversationRuns(),
    sendToWindow: (notice: RunEventNotice) => void sent.push(notice),
  }
  const sink = new RunEventSink(needs)
  const ended = vi.fn()
  sink.notices.on('ended', ended)
  return { ...needs, sink, sent, ended }
}

test('what is said in a conversation is shown, kept, and frees the way for the next run', async () => {
  const { store, activeRuns, operations, sink, sent, ended } = await openSink()
  // Same provider and connection as the run below, so its session must be replaced, while the one
  // of the other provider stays.
  const earlier = { providerId: 'anthropic', connectionId: 'anthropic-claude', sessionId: 'old' }
  const other = { providerId: 'openai', sessionId: 'other' }
  await store.create(makeConversationRecord({ providerSessions: [earlier, other] }))
  const lease = { release: vi.fn() }
  const profile = {
    providerId: 'anthropic',
    connectionId: 'anthropic-claude',
    accountScope: 'ada',
    modelId: null,
    reasoningOptionId: null,
  }
  activeRuns.begin(makeActiveRun({ profile, lease }), user.text)
  // Two sessions in one run: the later one, 'session-2', must be what remains.
  const events = makeRun('run-1', [
    user,
    { type: 'session', sessionId: 'session-1', resumed: false },
    { type: 'session', sessionId: 'session-2', resumed: false },
    { type: 'interaction', requestId: 'ask', state: 'pending', questions: [question] },
    { type: 'assistant', text: 'Done.', partial: false },
    completed,
  ])
  // The end is held back, because the question can only be answered while the run is active.
  for (const event of events.slice(0, -1)) sink.handleRunEvent(event)
  // Works only because the sink passed the pending question on to the active runs. The answer is
  // then kept with the question's title.
  activeRuns.answer('run-1', 'ask', { which: ['Monday'] })
  expect(activeRuns.statements('run-1').at(-1)).toEqual({ question: 'Which day?', text: 'Monday' })
  sink.handleRunEvent(events.at(-1)!)
  // The same end once more: the run is no longer active, so nothing is released, announced or
  // stored again. The window does get it, hence the slice below.
  sink.handleRunEvent(events.at(-1)!)

  expect(sent.slice(0, events.length)).toEqual(
    events.map((event) => ({ event, conversationId: 'talk' })),
  )
  expect(lease.release).toHaveBeenCalledOnce()
  expect(ended).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ runId: 'run-1' }),
    events.at(-1),
    null,
  )
  // Sessions are written in an operation that handling an event doesn't wait for.
  await operations.waitForConversationOperations('home')
  const stored = (await store.load('home', 'talk'))!
  expect(stored.events).toEqual(events)
  expect(stored.metadata.providerSessions).toEqual([
    other,
    {
      providerId: 'anthropic',
      connectionId: 'anthropic-claude',
      accountScope: 'ada',
      sessionId: 'session-2',
      historyRunId: 'run-1',
    },
  ])
})

test.each([
  { name: 'stopped in time', end: stopped, kept: { type: 'failed', code: 'redirected' } },
  { name: 'complete already', end: completed, kept: completed },
])('a guided message takes over from a response that is $name', async ({ end, kept }) => {
  const { store, activeRuns, sink, sent, ended } = await openSink()
  await store.create(makeConversationRecord())
  activeRuns.begin(makeActiveRun(), user.text)
  // Marks the run as giving way to the queued message, before its end arrives.
  activeRuns.guide('run-1', 'message')
  for (const event of makeRun('run-1', [user, end as typeof completed])) sink.handleRunEvent(event)
  // The message takes over in both cases, but only a failure is renamed; a completed answer stays
  // completed.
  expect(ended).toHaveBeenCalledWith(expect.anything(), expect.objectContaining(kept), 'message')
  expect(sent.at(-1)!.event).toMatchObject(kept)
  expect((await store.load('home', 'talk'))!.events.at(-1)).toMatchObject(kept)
})

test.each<{ mode: RunMode; shown: string[] }>([
  { mode: 'interactive', shown: ['assistant', 'completed'] },
  { mode: 'daily-briefing', shown: ['completed'] },
  { mode: 'communication-preview', shown: [] },
  { mode: 'routine', shown: [] },
])('a $mode run of no conversation shows $shown', async ({ mode, shown }) => {
  // No run is begun here, so the sink finds no conversation for these events.
  const { sink, sent } = await openSink()
  const answer = { type: 'assistant', text: 'Done.', partial: false } as const
  // The mode decides alone: 'interactive' shows both events, 'daily-briefing' only the end, the
  // last two nothing.
  for (const event of makeRun('run-1', [answer, completed])) sink.handleRunEvent({ ...event, mode })
  expect(sent.map(({ event }) => event.type)).toEqual(shown)
  expect(sent.every(({ conversationId }) => conversationId === null)).toBe(true)
})

test('a stream without end reaches the window in few pieces, and never without bound', async () => {
  // Only the timers are faked, so that the pace of the stream can be set by hand.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { store, activeRuns, sink, sent } = await openSink()
  // Keeps thousands of events from being written to disk; only the window matters here.
  vi.spyOn(store, 'appendRunEvent').mockResolvedValue(undefined as never)
  activeRuns.begin(makeActiveRun(), user.text)
  const fragment = { type: 'assistant', text: 'x'.repeat(400), partial: true } as const
  const answer = { ...fragment, text: 'All of it.', partial: false }
  // 5,002 events: the user's message, 5,000 fragments of 400 characters, and the whole answer.
  const events = makeRun('run-1', [user, ...Array(5000).fill(fragment), answer])
  for (const [index, event] of events.entries()) {
    // Ten milliseconds pass for every ten events, so the stream lasts about five seconds.
    sink.handleRunEvent(event)
    // A thousand a second.
    if (index % 10 === 0) vi.advanceTimersByTime(10)
  }
  // Without the user's message and the whole answer, only the joined fragments are left.
  const pieces = sent.slice(1, -1)
  expect(pieces.length).toBeLessThan(110)
  // Each piece says how many fragments it stands for, and together they account for all 5,000.
  expect(pieces.reduce((sum, { fragments }) => sum + fragments!, 0)).toBe(5000)
  const text = pieces.map(({ event }) => (event.type === 'assistant' ? event.text : '')).join('')
  // Of 5,000 × 400 = 2,000,000 characters only a tenth is sent: the text is cut off while the
  // counting goes on.
  expect(text).toHaveLength(200_000)
  // The whole answer still arrives last, and uncut.
  expect(sent.at(-1)!.event).toEqual(events.at(-1))
})
