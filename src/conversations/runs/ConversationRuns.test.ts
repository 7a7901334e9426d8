import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { StandInAgents } from '../../../test/agents/StandInAgents.ts'
import { startTalking } from '../../../test/support/startTalking.ts'

let agents: StandInAgents
beforeAll(async () => {
  agents = await StandInAgents.start()
  // Speaks once and then never finishes, so a run with this prompt stays active until it is
  // stopped. Tests use it to keep a conversation busy or to fill the places.
  agents.when('think', async (model) => {
    await model.say('Well')
    await new Promise(() => {})
  })
})
afterAll(() => agents.close())

type Talk = Awaited<ReturnType<typeof startTalking>>

/** What the model was asked last. */
const lastAsked = () =>
  agents
    .starts('codex')
    .flatMap(({ asked }) => asked)
    .at(-1)!

test('a conversation goes on in its session, and with its words where there is none', async () => {
  const talk = await startTalking(agents)
  // Blank space and a second line surround the title on purpose: only the first line with words
  // becomes the title, trimmed.
  const first = await talk.send('  \n The harbour plan\nin short')
  const { conversationId } = first
  expect(await talk.endOf(first.runId)).toMatchObject({ type: 'completed' })
  const { summary, runProfile } = await talk.read(conversationId)
  expect(summary).toMatchObject({ title: 'The harbour plan', status: 'completed' })

  const second = await talk.send('And the costs?', { conversationId })
  await talk.endOf(second.runId)
  // A resumed session knows what was said, so the prompt is the new message alone.
  expect(lastAsked()).toMatchObject({ prompt: 'And the costs?', resumed: true })

  talk.services.runtime.registry.dispose()
  // Without its stored threads the agent cannot resume the session, and the run falls back to a
  // new one that is given the history.
  await rm(join(talk.home, 'runtimes/codex/threads'), { recursive: true })
  const third = await talk.send('Who decides?', { conversationId, runProfile })
  expect(await talk.endOf(third.runId)).toMatchObject({ type: 'completed' })
  expect(lastAsked().resumed).toBe(false)
  // The message comes first and the history behind it. The s flag lets the pattern reach across
  // line breaks.
  expect(lastAsked().prompt).toMatch(
    /^Who decides\?.*READ-ONLY CONVERSATION HISTORY.*USER:\nAnd the costs\?/s,
  )
  // The model was told, but the transcript shows what the user wrote.
  expect((await talk.read(conversationId)).events).toContainEqual(
    expect.objectContaining({ type: 'user', text: 'Who decides?', contexts: [] }),
  )
  const history = await talk.request('runtime.conversations.promptHistory', {})
  expect(history.items.slice(1)).toEqual(['And the costs?', 'Who decides?'])
})

test('a conversation goes on with the next account of the user, which is told what was said', async () => {
  const talk = await startTalking(agents)
  const { runId, conversationId } = await talk.send('The harbour plan')
  await talk.endOf(runId)
  // The account changes at the agent without the application being told, so sending is refused
  // until the user authenticates again.
  agents.signIn('codex', 'somebody.else@northwind.example')
  await expect(talk.send('And the costs?', { conversationId })).rejects.toThrow(
    'The provider account changed.',
  )
  await talk.request('runtime.setup.authenticate', { providerId: 'openai' })
  const next = await talk.send('And the costs?', { conversationId })
  expect(await talk.endOf(next.runId)).toMatchObject({ type: 'completed' })
  // The conversation stays the same, but the session belonged to the former account, so a new one
  // begins with the earlier words in its prompt.
  expect(lastAsked()).toMatchObject({
    prompt: expect.stringContaining('The harbour plan'),
    resumed: false,
  })
})

test('of two messages sent at once one is answered, and four conversations at a time', async () => {
  const talk = await startTalking(agents)
  const { runId, conversationId } = await talk.send('Hello')
  await talk.endOf(runId)
  // One of the two must fail, which Promise.all would throw. Either may win, hence the sorted
  // comparison.
  const both = await Promise.allSettled(
    ['think one', 'think two'].map((prompt) => talk.send(prompt, { conversationId })),
  )
  expect(both.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  await expect(talk.send('think again', { conversationId })).rejects.toThrow(
    'Wait for or stop the current response before sending another message in this conversation.',
  )
  // One run is already thinking, so three more make four, and the fifth message is refused.
  await Promise.all([1, 2, 3].map(() => talk.send('think')))
  await expect(talk.send('think')).rejects.toThrow('Up to 4 conversations can run at once.')

  const { runs, capacity } = await talk.request('runtime.activeRuns', {})
  expect([runs.length, capacity]).toEqual([4, 4])
  // The second press of a double click must not part the run from its end.
  const stop = () => talk.request('runtime.cancel', { runId: runs[0]!.runId })
  await stop()
  // The run may have ended by now, in which case this second stop is allowed to fail.
  await stop().catch(() => {})
  expect(await talk.endOf(runs[0]!.runId)).toMatchObject({ type: 'failed', code: 'cancelled' })
  await expect(talk.request('runtime.cancel', { runId: runs[0]!.runId })).rejects.toThrow(
    'Active conversation run not found',
  )
  // The stopped run gave its place back, so a new conversation fits in again.
  await talk.send('think')
})

test('the AI asks, and the user’s answer is kept with its question', async () => {
  const talk = await startTalking(agents)
  agents.when('which', async (model) => {
    const answers = await model.ask([{ id: 'day', question: 'Which day?' }])
    return `On ${answers.day}.`
  })
  const { runId } = await talk.send('Ask me which day')
  // The question reaches the test as an event of the run, and the model's reply waits for the
  // answer to it.
  const question = () => talk.eventsOf(runId).find((event) => event.type === 'interaction')
  await expect.poll(question).toBeDefined()
  const { requestId, questions } = question()!
  const answers = { [questions[0]!.id]: ['Monday'] }
  await talk.request('runtime.interaction.respond', { runId, requestId, answers })
  // Read before the end is awaited, because a run's statements go when it is ended.
  const said = talk.services.conversations.activeRuns.statements(runId)
  expect(said.at(-1)).toEqual({ question: 'Which day?', text: 'Monday' })
  await talk.endOf(runId)
  expect(talk.eventsOf(runId)).toContainEqual(expect.objectContaining({ text: 'On Monday.' }))
})

test.each([
  {
    name: 'the user',
    stop: (talk: Talk, runId: string) => talk.request('runtime.cancel', { runId }),
  },
  { name: 'the end of the application', stop: (talk: Talk) => talk.quit() },
])('what was stopped by $name while it began is not lost', async ({ stop }) => {
  const talk = await startTalking(agents)
  // Holds the run between its first event and the answer to send, the time in which the stop has
  // to arrive.
  agents.order('turn/start', { delay: 25_000 })
  const starting = talk.send('Think this over')
  const first = () =>
    talk.events.flatMap(({ channel, payload }) => (channel === 'runtime.event' ? [payload] : []))[0]
  await expect.poll(first).toBeDefined()
  const { event, conversationId } = first()!
  await stop(talk, event.runId)
  // The start is fulfilled, not rejected: the user's message was already recorded, so the run
  // stands and tells its end as an event.
  expect(await starting).toMatchObject({ runId: event.runId, conversationId })
  const { store } = talk.services.conversations
  const said = async () =>
    (await store.load(talk.shell.workspace.opening!.manifest.workspaceId, conversationId!))!.events
  // The end is stored some time after the stop, so it is polled for.
  await expect.poll(async () => (await said()).at(-1)).toMatchObject({ code: 'cancelled' })
  expect((await said())[0]).toMatchObject({ type: 'user', text: 'Think this over' })
})

test('an agent that hangs at a start keeps nobody else waiting, and the start can be stopped', async () => {
  const talk = await startTalking(agents)
  const active = async () => (await talk.request('runtime.activeRuns', {})).runs
  const stopStart = async (isReached: () => Promise<unknown>) => {
    agents.order('thread/start', { delay: 25_000 })
    // The test picks the id itself, since send does not answer before the start is over and the
    // cancel needs the id earlier.
    const runId = randomUUID()
    // The expectation is attached before the cancel, so the rejection has a handler when it comes.
    const stopped = expect(talk.send('Hello?', { runId })).rejects.toThrow('Run cancelled.')
    await isReached()
    await talk.request('runtime.cancel', { runId })
    await stopped
    expect(await active()).toEqual([])
    // A start that did not get so far leaves it to the next one.
    agents.world.change('orders', (orders) => void orders.splice(0))
  }
  // The first message also asks the agent which accounts it may use.
  await stopStart(async () => {})
  const first = await talk.send('Hello')
  await talk.endOf(first.runId)
  await stopStart(async () => {
    // Here the run has been admitted and hangs at the agent. Another conversation is answered from
    // start to end in the meantime.
    await expect.poll(active).toHaveLength(1)
    const other = await talk.send('Hello')
    expect(await talk.endOf(other.runId)).toMatchObject({ type: 'completed' })
  })
  // The two are the first greeting and the one sent during the wait. Neither stopped start left a
  // conversation.
  expect(await talk.request('runtime.conversations.list', {})).toMatchObject({ total: 2 })
})

test('a message that could not be sent leaves nothing behind', async () => {
  const talk = await startTalking(agents)
  const { runId, conversationId } = await talk.send('Hello')
  await talk.endOf(runId)
  agents.order('thread/start', { error: 'No room' })
  await expect(talk.send('A new one')).rejects.toThrow()
  // This error does not mean that the session is gone, so no new session is tried and the message
  // fails.
  agents.order('thread/resume', { error: 'No room' })
  await expect(talk.send('An old one', { conversationId })).rejects.toThrow()
  // The failed new conversation was taken back, which leaves the first one.
  expect(await talk.request('runtime.conversations.list', {})).toMatchObject({ total: 1 })
  expect(await talk.request('runtime.activeRuns', {})).toMatchObject({ runs: [] })
  const next = await talk.send('Once more', { conversationId })
  await talk.endOf(next.runId)
  // The failed attempt did not cost the conversation its session.
  expect(lastAsked()).toMatchObject({ prompt: 'Once more', resumed: true })
})

test('a conversation that is put away before an answer begins gets none', async () => {
  const talk = await startTalking(agents)
  const { runId, conversationId } = await talk.send('Hello')
  await talk.endOf(runId)
  // Resolving attachments is part of preparing a run, before it counts as active. Trashing at this
  // moment is therefore not refused, and the run must notice it later.
  talk.services.conversations.ports.attachments = {
    authorizedRoots: () => [],
    release: () => 0,
    async resolve() {
      await talk.request('runtime.conversations.trash', { conversationId })
      return []
    },
  }
  await expect(talk.send('Pay the bill', { conversationId })).rejects.toThrow(/Restore this/)
  // The model was not asked about the bill: its last prompt is still the first message.
  expect(lastAsked().prompt).toBe('Hello')
  expect(await talk.request('runtime.activeRuns', {})).toMatchObject({ runs: [] })
})
