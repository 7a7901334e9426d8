import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import * as z from 'zod'
import { StandInAgents } from '../../../test/agents/StandInAgents.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import type { RunHandle } from '../ProviderRuntime.ts'
import type { RuntimePorts } from '../RuntimePorts.ts'
import { CodexRuntime } from './CodexRuntime.ts'

let agents: StandInAgents
let workspacePath: string
let runCount = 0
beforeAll(async () => {
  agents = await StandInAgents.start()
})
afterAll(() => agents.close())
beforeEach(async () => {
  workspacePath = (await openMemory()).root
  agents.signIn('codex')
})

function openRuntime(ports: RuntimePorts = {}) {
  const opened: string[] = []
  const runtime = new CodexRuntime({
    stateDirectory: join(agents.folder, `codex-${++runCount}`),
    configuredExecutablePath: () => agents.codex,
    openLink: async (url) => void opened.push(url),
    writeText: async () => {},
    ports,
  })
  onTestFinished(() => runtime.dispose())
  return { runtime, opened }
}

function makeRequest(prompt: string, changes: Partial<RunRequest> = {}): RunRequest {
  return { runId: `run-${++runCount}`, workspaceId: 'workspace', workspacePath, prompt, ...changes }
}

async function readAll({ events }: RunHandle) {
  const read: RunEvent[] = []
  for await (const event of events) read.push(event)
  expect(read.map(({ sequence }) => sequence)).toEqual(read.map((_, index) => index))
  return read
}

const types = (events: RunEvent[]) => events.map(({ type }) => type)

test('a conversation streams its answer, and its tools are those of Tavrin', async () => {
  const calls: unknown[] = []
  const { runtime } = openRuntime({
    dispatchProductTool: async (...call) => {
      calls.push(call)
      return { title: 'Budget' }
    },
  })
  agents.when('the budget note', async (model) => {
    await model.say('Let me look.')
    const step = { use: 'memory_read', id: 'call', input: { documentId: 'budget' } }
    const notes = [await model.take(step), await model.take(step)]
    const refused = await model.take({ ...step, input: { documentId: 'other' } }).catch(String)
    const unknown = await model.use('Bash', {}).catch(String)
    const invalid = await model.use('memory_read', { documentId: '' }).catch(String)
    await model.take({ approve: 'commandExecution' })
    return JSON.stringify([notes, refused, unknown, invalid])
  })
  const requested = { providerId: 'openai', modelId: 'gpt-5.4-mini', reasoningOptionId: null }
  const request = makeRequest('Show the budget note', {
    requiredCapabilities: ['local.files'],
    runConfiguration: { requested, effective: requested, fallbackReason: null },
  })
  const events = await readAll(await runtime.start(request))

  // Once, though the agent asked twice; the changed call under the same id was refused.
  const context = { mode: 'interactive', requiredCapabilities: ['local.files'], transientRoots: [] }
  const { runId } = request
  expect(calls).toEqual([['memory_read', { documentId: 'budget' }, { runId, ...context }]])
  const texts = events.filter((event) => event.type === 'assistant' && !event.partial)
  expect(texts).toMatchObject([
    { text: 'Let me look.', assistantPhase: 'commentary' },
    { assistantPhase: 'final' },
  ])
  expect(JSON.parse((texts[1] as { text: string }).text)).toEqual([
    [{ title: 'Budget' }, { title: 'Budget' }],
    expect.stringContaining('Tavrin could not complete this request.'),
    expect.stringContaining('Tavrin could not complete this request.'),
    expect.stringContaining('documentId'),
  ])
  expect([...new Set(types(events))]).toEqual([
    'user',
    'session',
    'run-profile',
    'assistant',
    'tool',
    'token-usage',
    'completed',
  ])
  expect(events).toContainEqual(
    expect.objectContaining({ type: 'run-profile', effective: requested }),
  )
})

test('a structured result comes in the form that was asked for', async () => {
  const { runtime } = openRuntime()
  const schema = z.object({ title: z.string(), due: z.string().optional(), tags: z.json() })
  agents.when('next task', () => ({ title: 'Call Ada', tags: { a: [1] } }))
  const outputSchema = z.toJSONSchema(schema)
  const request = makeRequest('The next task?', { mode: 'obligation-intent', outputSchema })
  const events = await readAll(await runtime.start(request))
  expect(events).toContainEqual(
    expect.objectContaining({
      type: 'structured-output',
      value: { title: 'Call Ada', tags: { a: [1] } },
    }),
  )
  expect(types(events)).not.toContain('user')
})

test.each([
  { name: 'refused', does: { status: 400 }, end: { code: 'invalid-request', recoverable: false } },
  { name: 'out of allowance', does: { status: 429 }, end: { code: 'usage-exhausted' } },
  { name: 'signed out', does: { status: 401 }, end: { code: 'authentication' } },
  { name: 'broken', does: {}, end: { code: 'provider', recoverable: true } },
  { name: 'formless', does: 'No idea.', end: { code: 'structured-output-missing' } },
  { name: 'gone', does: null, end: { code: 'runtime-unavailable', recoverable: true } },
])('a run whose agent is $name ends once, as $end.code', async ({ name, does, end }) => {
  const { runtime } = openRuntime()
  agents.when(`agent is ${name}`, (model) => {
    if (does === null) return model.take({ exit: 3 })
    return typeof does === 'string' ? model.take({ say: does }) : model.fail(does)
  })
  const outputSchema = z.toJSONSchema(z.object({ title: z.string() }))
  const request = makeRequest(`The agent is ${name}`, { outputSchema })
  const events = await readAll(await runtime.start(request))
  expect(events.at(-1)).toMatchObject({ type: 'failed', ...end })
  expect(types(events).filter((type) => type === 'completed' || type === 'failed')).toHaveLength(1)

  const next = await readAll(await runtime.start(makeRequest('Hello')))
  expect(next.at(-1)?.type).toBe('completed')
})

test('a conversation goes on after a restart, and a vanished one says so', async () => {
  const told: RunEvent[] = []
  const { runtime } = openRuntime({ onEvent: (event) => told.push(event) })
  const first = await runtime.start(makeRequest('Hello'))
  await readAll(first)
  runtime.dispose()
  const resumeSessionId = first.sessionId!
  const second = await readAll(await runtime.resume(makeRequest('Go on', { resumeSessionId })))
  expect(second).toContainEqual(expect.objectContaining({ type: 'session', resumed: true }))

  told.length = 0
  const gone = makeRequest('Go on', { resumeSessionId: crypto.randomUUID() })
  await expect(runtime.resume(gone)).rejects.toMatchObject({ code: 'not-found' })
  expect(told).toEqual([])
})

test('a late end of a cancelled turn leaves the next one alone', async () => {
  const turns: string[] = []
  let onSession = () => {}
  const { runtime } = openRuntime({ onEvent: ({ type }) => type === 'session' && onSession() })
  const client = await runtime.connect()
  client.on('notification', (method, { turn }) => {
    if (method === 'turn/started') turns.push((turn as { id: string }).id)
  })
  agents.when('take your time', async (model) => {
    await model.say('Well')
    await new Promise(() => {})
  })
  const first = await runtime.start(makeRequest('Take your time'))
  for await (const { type } of first.events) if (type === 'assistant') break
  await first.cancel()

  const threadId = first.sessionId!
  onSession = () =>
    void client.emit('notification', 'turn/completed', {
      threadId,
      turn: { id: turns[0], status: 'interrupted' },
    })
  const second = await runtime.resume(makeRequest('Hello again', { resumeSessionId: threadId }))
  expect((await readAll(second)).at(-1)?.type).toBe('completed')
})

test('a run is cancelled before, while and after its turn begins', async () => {
  const { runtime } = openRuntime()
  agents.when('never ends', () => new Promise(() => {}))
  const early = makeRequest('This never ends')
  const start = runtime.start(early)
  await expect(runtime.start(early)).rejects.toThrow('This run is already active.')
  await runtime.cancel(early.runId)
  await expect(start).rejects.toMatchObject({ code: 'cancelled', message: 'Run cancelled.' })

  agents.order('turn/start', { delay: 200 })
  const request = makeRequest('This never ends')
  const starting = runtime.start(request)
  await expect
    .poll(() => agents.starts('codex').at(-1)?.received.at(-1))
    .toMatchObject({ method: 'turn/start' })
  await runtime.cancel(request.runId)
  const last = { type: 'failed', code: 'cancelled', message: 'Run cancelled.' }
  expect((await readAll(await starting)).at(-1)).toMatchObject(last)
})
