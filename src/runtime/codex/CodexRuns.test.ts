/*
 * Plays whole runs against a scripted agent and checks the events, errors and side effects that
 * come out. A test registers a script with `host.agents.when` under a phrase that occurs in its
 * prompt, starts a run and reads the events to their end. What the script returns becomes the
 * model's answer, so a script can hand back what it saw for the test to inspect. One host serves
 * all tests; those that need their own ports, or dispose of a runtime, open a separate one with
 * `host.openRuntime`.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import * as z from 'zod'
import type { Model } from '../../../test/agents/model/Model.ts'
import { CodexHost, readAll } from '../../../test/support/CodexHost.ts'
import { runProviderFree } from '../../shared/node/runProviderFree.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import type { RunEvent } from '../../shared/records/runs.ts'

let host: CodexHost
beforeAll(async () => {
  host = await CodexHost.start()
})
afterAll(() => host.close())

/**
 * Each type once, in the order of its first appearance, so that the number of streamed pieces does
 * not matter.
 */
const types = (events: RunEvent[]) => [...new Set(events.map(({ type }) => type))]
/**
 * Never settles, so a turn with this script can end only from outside.
 */
const hang = () => new Promise(() => {})

test('a conversation streams its answer, and its tools are those of Tavrin', async () => {
  const calls: unknown[] = []
  const runtime = host.openRuntime({
    dispatchProductTool: async (...call) => {
      calls.push(call)
      return { title: 'Budget' }
    },
  })
  host.agents.when('the budget note', async (model) => {
    await model.say('Let me look.')
    // The call id is fixed on purpose. Taken twice with the same input, it must give the stored
    // answer; taken with another input, it must be refused.
    const step = { use: 'memory_read', id: 'call', input: { documentId: 'budget' } }
    const notes = [await model.take(step), await model.take(step)]
    const changed = await model.take({ ...step, input: { documentId: 'other' } }).catch(String)
    const unknown = await model.use('Bash', {}).catch(String)
    const invalid = await model.use('memory_read', { documentId: '' }).catch(String)
    // The agent's own request to run a command, which is declined whatever the run.
    const approved = await model.take({ approve: 'commandExecution' })
    return JSON.stringify({ notes, changed, unknown, invalid, approved })
  })
  const requested = { providerId: 'openai', modelId: 'gpt-5.4-mini', reasoningOptionId: null }
  const request = host.request('Show the budget note', {
    requiredCapabilities: ['local.files'],
    runConfiguration: { requested, effective: requested, fallbackReason: null },
  })
  const events = await readAll(await runtime.start(request))

  const { runId, requiredCapabilities } = request
  const context = { runId, mode: 'interactive', requiredCapabilities, transientRoots: [] }
  // Once, though the agent asked twice.
  expect(calls).toEqual([['memory_read', { documentId: 'budget' }, context]])
  // The streamed pieces are left out; only whole messages carry a phase.
  const texts = events.filter((event) => event.type === 'assistant' && !event.partial)
  expect(texts).toMatchObject([
    { text: 'Let me look.', assistantPhase: 'commentary' },
    { assistantPhase: 'final' },
  ])
  // A reused id and an unknown tool get the same general text, while invalid input gets one that
  // names the faulty field.
  const refusal = expect.stringContaining('Tavrin could not complete this request.')
  expect(JSON.parse((texts[1] as { text: string }).text)).toEqual({
    notes: [{ title: 'Budget' }, { title: 'Budget' }],
    changed: refusal,
    unknown: refusal,
    invalid: expect.stringContaining('documentId'),
    approved: { decision: 'decline' },
  })
  expect(types(events)).toEqual([
    'user',
    'session',
    'run-profile',
    'assistant',
    'tool',
    'token-usage',
    'completed',
  ])
  // Five tool calls leave two pairs of events, one that succeeded and one that failed; the
  // repeated call adds none.
  expect(events.filter(({ type }) => type === 'tool')).toMatchObject([
    { phase: 'started', toolName: 'memory_read', targetLabel: 'budget' },
    { phase: 'completed' },
    { phase: 'started' },
    { phase: 'failed' },
  ])
})

test('a background run gives its result in the form that was asked for', async () => {
  // An optional field that the model leaves out and a field of free JSON: both have to survive the
  // way into the strict schema and back.
  const schema = z.object({ title: z.string(), due: z.string().optional(), tags: z.json() })
  host.agents.when('next task', { title: 'Call Ada', tags: { a: [1] } })
  const outputSchema = z.toJSONSchema(schema)
  const request = host.request('The next task?', { mode: 'obligation-intent', outputSchema })
  const events = await readAll(await host.runtime.start(request))
  // There is no `user` event, because that one belongs to conversations.
  expect(types(events)).toEqual([
    'session',
    'assistant',
    'structured-output',
    'token-usage',
    'completed',
  ])
  const value = { title: 'Call Ada', tags: { a: [1] } }
  expect(events).toContainEqual(expect.objectContaining({ type: 'structured-output', value }))
})

// Each row is a way for the agent to fail and the end expected of the run. They cover refusals by
// the model, an answer in the wrong form and the loss of the process itself.
test.each<{ name: string; does: (model: Model) => unknown; end: object }>([
  {
    name: 'refuses the request',
    // `invalid-request` is the one code that makes a failure unrecoverable.
    does: (model) => model.fail({ status: 400 }),
    end: { code: 'invalid-request', recoverable: false },
  },
  {
    name: 'has no allowance left',
    does: (model) => model.fail({ status: 429 }),
    end: { code: 'usage-exhausted' },
  },
  {
    name: 'fails without a word',
    does: (model) => model.fail({}),
    end: { code: 'provider', recoverable: true },
  },
  {
    name: 'forgets the form',
    // Plain text fails to parse as JSON, although the turn itself completes.
    does: () => 'No idea.',
    end: { code: 'structured-output-missing' },
  },
  {
    name: 'crashes',
    does: (model) => model.take({ exit: 3 }),
    end: { code: 'runtime-unavailable', recoverable: true },
  },
  {
    name: 'talks nonsense',
    // A line outside the protocol costs the whole connection, so the run ends with the same code
    // as after a crash.
    does: (model) => model.take({ write: 'Oops!\n' }),
    end: { code: 'runtime-unavailable' },
  },
])('a run whose agent $name ends once, and the next one works', async ({ name, does, end }) => {
  host.agents.when(`agent ${name}`, does)
  const outputSchema = z.toJSONSchema(z.object({ title: z.string() }))
  const request = host.request(`An agent ${name}`, { outputSchema })
  const events = await readAll(await host.runtime.start(request))
  // Comparing the whole filtered list also shows that there is no second end.
  expect(events.filter(({ type }) => type === 'completed' || type === 'failed')).toEqual([
    expect.objectContaining({ type: 'failed', ...end }),
  ])
  // After a crash this needs a new process, so it also proves that the dead connection was given
  // up.
  const next = await readAll(await host.runtime.start(host.request('Hello')))
  expect(next.at(-1)?.type).toBe('completed')
})

test('a conversation goes on after a restart, and a vanished one says so', async () => {
  const told: RunEvent[] = []
  const runtime = host.openRuntime({ onEvent: (event) => told.push(event) })
  const first = await runtime.start(host.request('Hello'))
  await readAll(first)
  // The second run has to continue the conversation by its session id, with a newly started agent.
  runtime.dispose()
  const resumeSessionId = first.sessionId!
  const second = await readAll(await runtime.start(host.request('Go on', { resumeSessionId })))
  expect(second).toContainEqual(expect.objectContaining({ type: 'session', resumed: true }))

  // Emptied so that the check below sees the events of the failing run alone.
  told.length = 0
  const gone = host.request('Go on', { resumeSessionId: crypto.randomUUID() })
  // The thread is opened before a run exists, so this failure rejects `start` and not even a
  // `user` event is told.
  await expect(runtime.start(gone)).rejects.toMatchObject({ code: 'not-found' })
  expect(told).toEqual([])
})

// Cancels at three moments: before a thread is open, while the agent is still answering
// `turn/start`, and in the middle of the stream. The first rejects `start`; the other two end with
// a `failed` event.
test('a run can be cancelled at any time', async () => {
  const stopped: string[] = []
  const runtime = host.openRuntime({
    localWork: {
      inspectExecutionEnvironment: () => ({ platform: 'linux', shell: 'bash' }),
      cancelRun: (runId) => stopped.push(runId),
    },
  })
  host.agents.when('never ends', async (model) => {
    await model.say('Well')
    await hang()
  })
  const early = host.request('This never ends')
  const start = runtime.start(early)
  // The first start is still under way, and its run id is already taken.
  await expect(runtime.start(early)).rejects.toThrow('This run is already active.')
  await runtime.cancel(early.runId)
  await expect(start).rejects.toMatchObject({ code: 'cancelled', message: 'Run cancelled.' })

  // The late answer leaves time to cancel while the turn has no id yet and so cannot be
  // interrupted.
  host.agents.order('turn/start', { delay: 300 })
  const starting = host.request('This never ends')
  const opening = runtime.start(starting)
  // The last message that the newest agent process has received.
  const lastRequest = () => host.agents.starts('codex').at(-1)?.received.at(-1)
  await expect.poll(lastRequest).toMatchObject({ method: 'turn/start' })
  await runtime.cancel(starting.runId)
  const cancelled = { type: 'failed', code: 'cancelled', message: 'Run cancelled.' }
  expect((await readAll(await opening)).at(-1)).toMatchObject(cancelled)

  const streaming = await runtime.start(host.request('This never ends'))
  const first = await streaming.events[Symbol.asyncIterator]().next()
  expect(first.value).toMatchObject({ type: 'user' })
  await streaming.cancel()
  const rest: RunEvent[] = []
  for await (const event of streaming.events) rest.push(event)
  expect(rest.at(-1)).toMatchObject(cancelled)
  // The early run is missing because it was cancelled before there was any local work to stop. The
  // sets allow for repeats: `cancelRun` is called on the cancel and again when the run ends.
  expect(new Set(stopped)).toEqual(new Set([starting.runId, streaming.runId]))
})

// Sends the end of the first turn by hand, just after the second run on the same thread has told
// its session and before its own turn has an id. It must be recognised by the id of the previous
// turn and dropped.
test('the late end of a cancelled turn leaves the next one alone', async () => {
  const turnIds: unknown[] = []
  let onSession = () => {}
  const runtime = host.openRuntime({ onEvent: ({ type }) => type === 'session' && onSession() })
  const client = await runtime.connect()
  // Collects the turn ids, which the run events do not show.
  client.on('notification', (method, { turnId }) => {
    if (method === 'turn/started') turnIds.push(turnId)
  })
  host.agents.when('take your time', hang)
  const first = await runtime.start(host.request('Take your time'))
  await first.cancel()
  await readAll(first)

  const resumeSessionId = first.sessionId!
  // Replaced only now, so that the first run's session event does nothing.
  onSession = () => {
    const turn = { id: turnIds[0], status: 'interrupted' }
    client.emit('notification', 'turn/completed', { threadId: resumeSessionId, turn })
  }
  const second = await runtime.start(host.request('Hello again', { resumeSessionId }))
  expect((await readAll(second)).at(-1)?.type).toBe('completed')
})

test('the user answers what the model asks, in a conversation only', async () => {
  host.agents.when('which day', async (model) => {
    // A secret question is refused outright, and the script goes on to ask an ordinary one.
    const secret = { id: 'key', question: 'Your password?', isSecret: true }
    const refused = await model.ask([secret]).catch(String)
    const options = [{ label: 'Monday' }, { label: 'Friday' }]
    const answers = await model.ask([{ id: 'day', question: 'Which day?', options }])
    return JSON.stringify([refused, answers])
  })
  const run = await host.runtime.start(host.request('Ask me which day'))
  const events: RunEvent[] = []
  for await (const event of run.events) {
    events.push(event)
    // The answered question comes by as an event too and must not be answered again.
    if (event.type !== 'interaction' || event.state !== 'pending') continue
    const answer = (requestId: string, day: string) =>
      host.runtime.respondToInteraction(run.runId, requestId, { day: [day] })
    // Neither a blank answer nor a wrong request id uses up the question: the proper answer after
    // them is still accepted.
    await expect(answer(event.requestId, ' ')).rejects.toThrow('Answer each question to continue.')
    await expect(answer('another', 'Friday')).rejects.toThrow('This question is no longer active.')
    await answer(event.requestId, 'Friday')
  }
  const questions = [{ id: 'day', title: 'Which day?', options: ['Monday', 'Friday'] }]
  expect(events.filter(({ type }) => type === 'interaction')).toMatchObject([
    { state: 'pending', questions },
    { state: 'answered', questions },
  ])
  expect(events).toContainEqual(
    expect.objectContaining({ text: expect.stringContaining('{"day":["Friday"]}') }),
  )

  // The same script in a routine: its questions are refused before any event tells of them.
  const background = host.request('Ask me which day', { mode: 'routine' })
  const refused = await readAll(await host.runtime.start(background))
  expect(types(refused)).not.toContain('interaction')
})

test('a reader that falls behind ends its own run alone', async () => {
  // More pieces than the backlog of 20,000 can hold while nobody reads.
  host.agents.when('everything', 'word '.repeat(20_100))
  const slow = await host.runtime.start(host.request('Tell me everything'))
  // Shares the agent with the run that is stuck, and must complete before anyone reads that one.
  const other = await host.runtime.start(host.request('Hello'))
  expect((await readAll(other)).at(-1)?.type).toBe('completed')
  const events = await readAll(slow)
  // The 20,000 events that waited, and the failure that closed the run.
  expect(events).toHaveLength(20_001)
  expect(events.at(-1)).toMatchObject({ type: 'failed', code: 'provider' })
})

test('what the model reads is whole: large attachments, and no half characters', async () => {
  // Three of these make one request of 18 million characters.
  const picture = (id: string) => ({
    id,
    kind: 'file' as const,
    label: 'page.png',
    detail: 'Page',
    content: 'A'.repeat(6_000_000),
    mediaType: 'image/png' as const,
    encoding: 'base64' as const,
    truncated: false,
  })
  host.agents.when('three pages', ({ attachments, prompt }) =>
    JSON.stringify([attachments, prompt.isWellFormed()]),
  )
  const contexts = ['1', '2', '3'].map(picture)
  // The prompt ends in the first half of a surrogate pair. The model has to receive well-formed
  // text, so the lone half cannot arrive as it is.
  const request = host.request('Read the three pages \ud83d', { contexts })
  const [events, other] = await Promise.all(
    [request, host.request('Hello')].map(async (each) => readAll(await host.runtime.start(each))),
  )
  expect(events).toContainEqual(expect.objectContaining({ partial: false, text: '[3,true]' }))
  expect(other!.at(-1)?.type).toBe('completed')
})

// `tools` is matched against the tool names joined by commas, so `/^$/` means none at all; `told`
// is a passage that the instructions must contain.
test.each<{ asks?: string; changes: Partial<RunRequest>; tools: RegExp; told: string }>([
  { changes: {}, tools: /^memory_read,.*command_execute$/, told: '## protocol.md' },
  { changes: { mode: 'routine' }, tools: /^memory_read,/, told: '## protocol.md' },
  {
    changes: { mode: 'routine', routineExecution: { maxTurns: 1, toolFree: true } },
    tools: /^$/,
    told: 'Use only product-supplied evidence',
  },
  {
    changes: { mode: 'calendar-refresh', allowedConnectorTools: ['calendar'] },
    tools: /^(connector_\w+,?){4}$/,
    told: 'do not make external changes.',
  },
  {
    asks: 'a customer wants an extra feature',
    changes: { mode: 'communication-preview' },
    tools: /^$/,
    told: 'fictional scenario',
  },
])('a run with $changes gets its own tools and instructions', async (expected) => {
  // The random prompt keeps the script of one row from answering another.
  const { asks = `Sample ${crypto.randomUUID()}`, changes, tools, told } = expected
  let asked: Model | undefined
  // Keeps the model so that its tools and instructions can be checked after the run.
  host.agents.when(asks, (model) => {
    asked = model
    return 'Done.'
  })
  await readAll(await host.runtime.start(host.request(asks, changes)))
  expect(asked?.tools.join(',')).toMatch(tools)
  expect(asked?.instructions).toContain(told)
})

test('no tool is called once the time for research is over', async () => {
  const runtime = host.openRuntime({
    // Fails with a text of its own, so a call that got through would not give the answer expected
    // below.
    dispatchProductTool: () => Promise.reject(new Error('called')),
  })
  host.agents.when('review', async (model) => model.use('memory_read', { documentId: 'a' }))
  // The deadline has passed by a millisecond when the run begins, although tools are still
  // offered.
  const routineExecution = { maxTurns: 4, toolFree: false, researchDeadlineAt: Date.now() - 1 }
  const request = host.request('Review this', { mode: 'routine', routineExecution })
  const events = await readAll(await runtime.start(request))
  expect(events).toContainEqual(
    expect.objectContaining({ type: 'policy', rule: 'routine-review-finalization' }),
  )
  expect(events).toContainEqual(
    expect.objectContaining({
      text: expect.stringContaining('The review research window has ended.'),
    }),
  )
})

test('nothing starts for work without provider access, or for another account', async () => {
  const request = host.request('Hello')
  // The refusal comes from the surrounding `runProviderFree`, not from anything in the request.
  await expect(runProviderFree(() => host.runtime.start(request))).rejects.toThrow(
    'provider access',
  )
  const profile = { providerId: 'openai', modelId: null, reasoningOptionId: null }
  // Only the effective profile names an account, and that is the one compared with the account
  // signed in.
  const effective = { ...profile, accountScope: 'another' }
  const runConfiguration = { requested: profile, effective, fallbackReason: null }
  await expect(host.runtime.start({ ...request, runConfiguration })).rejects.toMatchObject({
    message: 'The selected provider account changed.',
    detail: { failure: { code: 'authentication' } },
  })
})
