/*
 * Puts two provider runtimes through the same tests, so that both keep one contract for events,
 * errors, sessions and cancelling. The tests of a provider share one host and its runtime, and the
 * scripts registered on that host stay there, so each script needs a phrase of its own. Tests that
 * need their own ports or event listener open another runtime on the same host. Most outcomes are
 * read from the last event of a run, but a run that cannot begin rejects at its start instead.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import * as z from 'zod'
import type { ProviderRuntime } from '../src/runtime/ProviderRuntime.ts'
import type { RunEvent } from '../src/shared/records/runs.ts'
import { ClaudeHost } from './support/ClaudeHost.ts'
import { CodexHost, readAll } from './support/CodexHost.ts'

/**
 * Reduces events to their distinct types, as the number of text pieces or usage reports does not
 * matter.
 */
const types = (events: RunEvent[]) => [...new Set(events.map(({ type }) => type))]

describe.each([
  { name: 'Claude', agent: 'claude', Host: ClaudeHost },
  { name: 'ChatGPT', agent: 'codex', Host: CodexHost },
] as const)('a run with $name', ({ agent, Host }) => {
  let host: ClaudeHost | CodexHost
  let runtime: ProviderRuntime
  beforeAll(async () => {
    host = await Host.start()
    runtime = host.runtime
  })
  afterAll(() => host.close())
  // Starts a run and reads it to its end. A refused start rejects here, before there are any
  // events.
  const run = async (...request: Parameters<ClaudeHost['request']>) =>
    readAll(await runtime.start(host.request(...request)))

  test('streams its text and calls the tools of Tavrin', async () => {
    const calls: unknown[] = []
    // Gathers the arguments of a call into one array, so that the name, the input and the context
    // can be compared at once. The tool's result is what push returns, here 1.
    const ports = { dispatchProductTool: async (...call: unknown[]) => calls.push(call) }
    host.agents.when('budget', async (model) => {
      await model.use('memory_read', { documentId: 'budget' })
      return 'It is done.'
    })
    const request = host.request('Read the budget')
    const events = await readAll(await host.openRuntime(ports).start(request))
    const { runId } = request
    const context = { runId, mode: 'interactive', requiredCapabilities: [], transientRoots: [] }
    expect(calls).toEqual([['memory_read', { documentId: 'budget' }, context]])
    expect(types(events)).toEqual(
      expect.arrayContaining(['user', 'session', 'tool', 'token-usage']),
    )
    // The text comes twice: in partial pieces that add up to the whole, and once more as a
    // complete event. Joining all of them would double it.
    const texts = events.filter((event) => event.type === 'assistant')
    expect(
      texts
        .filter(({ partial }) => partial)
        .map(({ text }) => text)
        .join(''),
    ).toBe('It is done.')
    expect(texts.at(-1)).toMatchObject({ text: 'It is done.', partial: false })
    expect(events.at(-1)).toMatchObject({ type: 'completed', sessionId: expect.any(String) })
  })

  test('gives the structured result that was asked for', async () => {
    host.agents.when('next task', { title: 'Call Ada' })
    // The due date is optional, so a value with the title alone fits the schema.
    const outputSchema = z.toJSONSchema(z.object({ title: z.string(), due: z.string().optional() }))
    const events = await run('The next task?', { mode: 'obligation-intent', outputSchema })
    const value = { title: 'Call Ada' }
    expect(events).toContainEqual(expect.objectContaining({ type: 'structured-output', value }))
  })

  test('goes on with its session, and says when that is gone before anybody hears of it', async () => {
    const told: RunEvent[] = []
    const runtime = host.openRuntime({ onEvent: (event) => told.push(event) })
    const first = await readAll(await runtime.start(host.request('Hello')))
    const { sessionId: resumeSessionId } = first.at(-1) as { sessionId: string }
    const second = await runtime.start(host.request('Go on', { resumeSessionId }))
    expect(second.sessionId).toBe(resumeSessionId)
    expect(await readAll(second)).toContainEqual(
      expect.objectContaining({ type: 'session', sessionId: resumeSessionId, resumed: true }),
    )
    // Emptied in place, because the listener above holds on to this very array.
    told.length = 0
    const gone = host.request('Go on', { resumeSessionId: crypto.randomUUID() })
    // The error comes from the start itself, and the listener must not have heard even a failed
    // event by then.
    await expect(runtime.start(gone)).rejects.toMatchObject({ code: 'not-found' })
    expect(told).toEqual([])
  })

  test('is cancelled while it starts and while it speaks', async () => {
    host.agents.when('never ends', async (model) => {
      await model.say('Well')
      await model.take({ hang: true })
    })
    const early = host.request('This never ends')
    // Not awaited, so that the second start with the same run ID and the cancelling both meet a
    // run that is still starting.
    const starting = runtime.start(early)
    await expect(runtime.start(early)).rejects.toThrow('This run is already active.')
    await runtime.cancel(early.runId)
    await expect(starting).rejects.toMatchObject({ code: 'cancelled', message: 'Run cancelled.' })

    const speaking = await runtime.start(host.request('This never ends'))
    const read: RunEvent[] = []
    // Cancels at the complete message and reads on until the events end by themselves. The one
    // failed event must also be the last one.
    for await (const event of speaking.events) {
      read.push(event)
      if (event.type === 'assistant' && !event.partial) await speaking.cancel()
    }
    expect(read.filter(({ type }) => type === 'failed')).toEqual([read.at(-1)])
    expect(read.at(-1)).toMatchObject({ code: 'cancelled', recoverable: true })
  })

  test.each([
    { name: 'limit', failure: { status: 429 }, code: 'usage-exhausted' },
    { name: 'account', failure: { status: 401 }, code: 'authentication' },
  ])('ends when the provider refuses it: $name', async ({ name, failure, code }) => {
    // The name is part of the phrase because both cases register their script on the same host.
    host.agents.when(`refused for its ${name}`, (model) => model.fail(failure))
    const events = await run(`This is refused for its ${name}`)
    expect(events.at(-1)).toMatchObject({ type: 'failed', code })
  })

  test('ends when its program is killed, and the next one works', async () => {
    host.agents.when('crash', async (model) => {
      await model.say('Oh')
      await model.take({ exit: 3 })
    })
    // The first run fails with an event instead of a rejection, and the same runtime must then
    // complete another.
    expect((await run('Let it crash')).at(-1)).toMatchObject({ type: 'failed', recoverable: true })
    expect((await run('Hello')).at(-1)).toMatchObject({ type: 'completed' })
  })

  test('begins only with the account that it is bound to', async () => {
    const accountScope = (await runtime.inspectAccountScope())!
    const profile = { providerId: 'any', modelId: null, reasoningOptionId: null, accountScope }
    // Requested and effective profile are the same, so nothing but the account decides whether the
    // run may begin.
    const runConfiguration = { requested: profile, effective: profile, fallbackReason: null }
    expect((await run('Hello', { runConfiguration })).at(-1)).toMatchObject({ type: 'completed' })
    host.agents.signOut(agent)
    // Unlike the refusal with status 401 above, which ends a run that has begun, a missing account
    // makes the start itself reject.
    await expect(run('Hello', { runConfiguration })).rejects.toMatchObject({
      code: 'runtime-unavailable',
      detail: { failure: { code: 'authentication' }, runtimeInspection: 'installation' },
    })
    // The host is shared, so the account is put back.
    host.agents.signIn(agent)
  })
})
