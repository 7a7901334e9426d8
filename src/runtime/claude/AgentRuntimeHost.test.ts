/*
 * Drives the Claude runtime from start to end against real child processes and a scripted Claude
 * program, and checks what happens to runs and inquiries when the process dies, hangs, rests or is
 * disposed. One host serves the whole file and is signed in before each test, while most tests
 * open a runtime of their own from it. Because the list of program starts grows across tests, they
 * compare it with an earlier length. Tests about time fake just the timers they need, so that the
 * child processes go on in real time, and real timers come back after each test.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { ClaudeHost } from '../../../test/support/ClaudeHost.ts'
import { readAll } from '../../../test/support/CodexHost.ts'
import { findProcesses } from '../../../test/support/findProcesses.ts'
import { runProviderFree } from '../../shared/node/runProviderFree.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import type { ProviderRuntime, RunHandle } from '../ProviderRuntime.ts'
import type { ConnectorGovernor } from '../RuntimePorts.ts'

let host: ClaudeHost
beforeAll(async () => {
  host = await ClaudeHost.start()
})
afterAll(() => host.close())
beforeEach(() => host.agents.signIn('claude'))
afterEach(() => vi.useRealTimers())

/** What Claude's program was started for during a work. */
async function startsDuring(work: () => Promise<unknown>) {
  // The host's list also holds the starts of earlier tests, so only what was added after this
  // length counts.
  const before = host.agents.starts('claude').length
  await work()
  const starts = host.agents.starts('claude').slice(before)
  // A start with the arguments auth and status is told as 'status', while a model session is told
  // by its first argument, '--output-format'.
  return starts.map(({ arguments: [first, second] }) => (first === 'auth' ? second : first))
}

const isSession = (command?: string) => command === '--output-format'

/** Each has said its first words, and goes on when the test lets it. */
async function startFourRuns(runtime: ProviderRuntime) {
  // The same random text selects the script and is the prompt of the four requests, so the
  // repeated cases of the test below can't pick up each other's script.
  const name = crypto.randomUUID()
  let goOn!: () => void
  // The executor runs at once, so goOn is set before anything can call it. Until then all four
  // models hang after their first words.
  const mayGoOn = new Promise<void>((resolve) => {
    goOn = resolve
  })
  host.agents.when(name, async (model) => {
    await model.say('Well')
    await mayGoOn
    return 'Done'
  })
  const runs = await Promise.all([1, 2, 3, 4].map(() => runtime.start(host.request(name))))
  // Waiting for the first words proves that every run is open and in the middle of its answer
  // before the test disturbs the process.
  const begun = await Promise.all(runs.map(readFirstWords))
  return { goOn, begun }
}

/**
 * The iterator is advanced by hand because leaving a for await loop early would call its return
 * method and could close the stream. With nothing read yet, at(-1) gives undefined and the loop
 * goes on.
 */
async function readFirstWords({ events }: RunHandle) {
  const read: RunEvent[] = []
  const iterator = events[Symbol.asyncIterator]()
  const isSaid = (event?: RunEvent) => event?.type === 'assistant' && !event.partial
  while (!isSaid(read.at(-1))) read.push((await iterator.next()).value)
  // Handing out the same iterator lets a later loop continue after the events in read, without
  // losing or repeating one.
  return { read, events: { [Symbol.asyncIterator]: () => iterator } }
}

/**
 * One step is the 5000 ms between two heartbeats of AgentProcess, so a count of 4 stands for 20
 * seconds.
 */
const probes = (count: number) => vi.advanceTimersByTimeAsync(count * 5000)

test.each<{ name: string; happens(processId: number): Promise<void>; ends: object }>([
  {
    name: 'is killed',
    happens: async (processId) => void process.kill(processId, 'SIGKILL'),
    ends: { type: 'failed', code: 'sdk-crash', recoverable: true },
  },
  {
    name: 'stands still for 20 seconds',
    async happens(processId) {
      // A stopped process still exists but answers nothing. Three probes raise the count of silent
      // ones to 3, and the fourth finds the limit reached and ends the process as timed out, which
      // the runs see as a crash.
      process.kill(processId, 'SIGSTOP')
      await probes(4)
    },
    ends: { type: 'failed', code: 'sdk-crash', recoverable: true },
  },
  {
    name: 'sleeps together with the application',
    async happens(processId) {
      process.kill(processId, 'SIGSTOP')
      // Timers that were due meanwhile ring once, and the clock is hours ahead.
      vi.setSystemTime(Date.now() + 8 * 3_600_000)
      // A single tick makes one silent probe out of the three allowed, although the clock moved by
      // eight hours. Once continued, the process can answer, and the runs complete.
      await probes(1)
      process.kill(processId, 'SIGCONT')
    },
    ends: { type: 'completed' },
  },
])('four runs at once whose process $name', async ({ happens, ends }) => {
  // This has to come before the agent process reports ready, since its heartbeat is set then.
  // setTimeout stays real.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  const runtime = host.openRuntime()
  const { goOn, begun } = await startFourRuns(runtime)
  await happens(host.processes.at(-1)!.pid!)
  goOn()
  for (const { read, events } of begun) {
    for await (const event of events) read.push(event)
    expect(read.at(-1)).toMatchObject(ends)
    // Sequence numbers must equal the positions in the list, also for the failure that the host
    // adds itself: after events 0, 1 and 2 it has to carry 3.
    expect(read.map(({ sequence }) => sequence)).toEqual([...read.keys()])
  }
  // The runtime must stay usable in each case, whether it has to start another process or still
  // has the old one.
  const next = await readAll(await runtime.start(host.request('Hello')))
  expect(next.at(-1)).toMatchObject({ type: 'completed' })
})

test('a message starts the program three times: to bind the account, to check it, and for the answer', async () => {
  // What is known of the account counts for two seconds, in which a busy computer may not be done.
  vi.useFakeTimers({ toFake: ['performance'] })
  const runtime = host.openRuntime()
  await runtime.inspectHealth()
  // Disposing makes the program forget the account just read, so the count below begins with
  // nothing known. The runtime can be used again afterwards.
  runtime.dispose()
  const starts = await startsDuring(async () => {
    // Two questions at the same time share one 'status' start, and the third is answered from what
    // is known. The run then asks anew, which is the second 'status', before its session starts.
    const [scope] = await Promise.all([runtime.inspectAccountScope(), runtime.inspectHealth()])
    expect(await runtime.inspectAccountScope()).toBe(scope)
    await readAll(await runtime.start(host.request('Hello')))
  })
  expect(starts).toEqual(['status', 'status', '--output-format'])
})

test('models, skills and usage start the program once each, and their answers are kept', async () => {
  const runtime = host.openRuntime()
  const { workspacePath } = host
  const askAll = () =>
    Promise.all([
      runtime.inspectModelCatalog(workspacePath),
      runtime.inspectSkillCatalog(workspacePath),
      runtime.inspectUsage(workspacePath),
      runtime.inspectModelCatalog(workspacePath),
      runtime.inspectUsage(workspacePath, true),
    ])
  const asked = await startsDuring(async () => {
    const answers = await askAll()
    expect(answers.map(({ status }) => status)).toEqual(Array(5).fill('ready'))
    // The first four answers must be the kept ones. The fifth question passes refresh, so its
    // answer may differ.
    expect(await askAll()).toEqual([...answers.slice(0, 4), expect.anything()])
  })
  // The last question wanted a new answer.
  expect(asked.filter(isSession)).toHaveLength(4)

  // A run that ends makes the host forget the usage, so even a question without refresh needs a
  // new session.
  await readAll(await runtime.start(host.request('Hello')))
  const again = await startsDuring(() => runtime.inspectUsage(workspacePath))
  expect(again.filter(isSession)).toHaveLength(1)
})

test('a process without work ends, its answers are kept, and the next run starts another one', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const runtime = host.openRuntime()
  const ask = () => runtime.inspectModelCatalog(host.workspacePath)
  const answer = await ask()
  const { pid } = host.processes.at(-1)!
  // Signal 0 only tests whether the process exists, and throws when it is gone. It ends after
  // twelve idle probes in a row, and some real time after the last, so each attempt adds one probe
  // and looks again.
  const rest = async () => {
    await probes(1)
    expect(() => process.kill(pid!, 0)).toThrow()
  }
  await vi.waitFor(rest, { interval: 50, timeout: 300_000 })
  // Sessions are filtered because the inquiry may still ask for the account's status, which needs
  // no agent process.
  const asked = await startsDuring(async () => expect(await ask()).toBe(answer))
  expect(asked.filter(isSession)).toEqual([])
  const next = await readAll(await runtime.start(host.request('Hello')))
  expect(next.at(-1)).toMatchObject({ type: 'completed' })
})

test('an answer that comes too late is there for the next who asks', async () => {
  const runtime = host.openRuntime()
  const sessions = () =>
    host.agents.starts('claude').filter(({ arguments: [first] }) => isSession(first)).length
  const before = sessions()
  host.agents.order('claude initialize', { delay: 4000 })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const asked = await startsDuring(async () => {
    const late = runtime.inspectModelCatalog(host.workspacePath)
    // Time is moved only after the session has begun, so that the question is already with the
    // program when its patience ends.
    await vi.waitUntil(() => sessions() > before)
    await vi.advanceTimersByTimeAsync(15_000)
    expect(await late).toMatchObject({
      status: 'unavailable',
      message: 'Claude model discovery timed out. Automatic selection remains available.',
    })
    vi.useRealTimers()
    // The first question gave up, but its session went on. The second gets that session's answer,
    // which is why one session is counted for both.
    const next = await runtime.inspectModelCatalog(host.workspacePath)
    expect(next).toMatchObject({ status: 'ready', models: [{ id: 'default' }, { id: 'haiku' }] })
  })
  expect(asked.filter(isSession)).toHaveLength(1)
})

test('what began before the runtime was disposed starts no process and ends as cancelled', async () => {
  const runtime = host.openRuntime()
  host.agents.order('auth status', { delay: 200 })
  const before = host.processes.length
  const run = runtime.start(host.request('Hello'))
  const models = runtime.inspectModelCatalog(host.workspacePath)
  // Both calls are still waiting for the delayed account check here. The run rejects, whereas the
  // inquiry resolves to an unavailable report.
  runtime.dispose()
  await expect(run).rejects.toMatchObject({ code: 'cancelled' })
  expect((await models).status).toBe('unavailable')
  expect(host.processes).toHaveLength(before)

  host.agents.when('stay', (model) => model.take({ hang: true }))
  // The same runtime works again after being disposed. This time the run is already open, so it
  // ends through its event stream instead of a rejected start.
  const open = await runtime.start(host.request('Please stay'))
  const waiting = runtime.inspectUsage(host.workspacePath)
  runtime.dispose()
  expect((await readAll(open)).at(-1)).toMatchObject({ type: 'failed', code: 'cancelled' })
  expect((await waiting).status).toBe('unavailable')
  await expect.poll(() => findProcesses(host.agents.folder)).toEqual([])
})

test('a run that may not reach the provider says so at once', async () => {
  // The access check is the first thing in start, and as start is async, its error arrives as a
  // rejection.
  const local = runProviderFree(() => host.runtime.start(host.request('Hello')))
  await expect(local).rejects.toThrow('Saved work requires provider access')
})

test('half an emoji at the cut of a text does not reach the provider', async () => {
  const runtime = host.openRuntime({ dispatchProductTool: async () => ({ text: 'Hi \ud83d' }) })
  host.agents.when('Cut', async (model) => {
    const { text } = await model.use<{ text: string }>('memory_read', { documentId: 'note' })
    // The model answers 'true' only if both texts arrived well formed, so the final event carries
    // the verdict out of the program.
    return String(model.prompt.isWellFormed() && text.isWellFormed())
  })
  const events = await readAll(await runtime.start(host.request('Cut \ud83d')))
  expect(events).toContainEqual(expect.objectContaining({ text: 'true', partial: false }))
})

test('the connectors are judged by the application, also when it can not', async () => {
  const search = 'mcp__claude_ai_Gmail__search_threads'
  const heard: unknown[] = []
  const connectors: ConnectorGovernor = {
    async preflight(call) {
      heard.push(call)
      // A policy check that throws must count as a refusal, with its message passed on to the
      // model.
      if (call.toolName !== search) throw new Error('The policy is damaged.')
      const rule = 'standing-authority'
      return { allowed: true, rule, policyVersion: '1', intent: null, receipt: null }
    },
    async complete(outcome) {
      heard.push(outcome)
      // The tool has already run by then, so a failing record must not take its result from the
      // model.
      throw new Error('No receipt')
    },
    observeConnectorTools: (observation) => void heard.push(observation.toolNames),
  }
  const outcomes: unknown[] = []
  host.agents.when('mail', async (model) => {
    await model.use('ToolSearch', { query: 'mail' }, `Found ${search}`)
    outcomes.push(await model.use(search, { query: 'is:unread' }, 'Two threads'))
    // The refusal rejects, and String turns it into a text that can be compared below.
    outcomes.push(await model.use('mcp__claude_ai_Gmail__create_draft').catch(String))
  })
  const request = host.request('Any mail?', { allowedConnectorTools: [search] })
  await readAll(await host.openRuntime({ connectors }).start(request))
  const { runId } = request
  const call = { runId, toolName: search, toolCallId: expect.any(String) }
  // The array must match in length too: the refused draft has a policy check but no outcome after
  // it.
  expect(heard).toMatchObject([
    [search],
    { ...call, runtimeProviderId: 'anthropic', mode: 'interactive', input: { query: 'is:unread' } },
    { ...call, output: expect.anything(), error: null },
    { toolName: 'mcp__claude_ai_Gmail__create_draft', input: {} },
  ])
  expect(outcomes).toEqual(['Two threads', expect.stringContaining('The policy is damaged.')])
})
