/*
 * Runs a registry from openRegistry against one CodexHost that all tests share, and checks which
 * account a run is bound to, how it ends and which work is refused. Each test opens its own
 * registry, but sign-ins and ordered delays are made on the shared host, so what one test does
 * there can reach the next. A run goes through start, which binds the account, narrows the sources
 * and starts the runtime. Its events must then be read to the end, cancelled or abandoned before
 * the registry forgets it.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { CodexHost, readAll } from '../../../test/support/CodexHost.ts'
import { openRegistry } from '../../../test/support/openRegistry.ts'
import { runProviderFree } from '../../shared/node/runProviderFree.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'

let host: CodexHost
beforeAll(async () => {
  host = await CodexHost.start()
  host.agents.when('forever', async (model) => {
    await model.say('I think')
    // Never settles, so a run prompted with "Think forever" doesn't complete by itself: the tests
    // below see it end only through cancellation.
    await new Promise(() => {})
  })
})
afterAll(() => host.close())
// Tests sign out or switch to another account on the shared host, so each one starts again from
// the default sign-in.
beforeEach(() => host.agents.signIn('codex'))

/**
 * Matches both forms of a cancellation: the error that start rejects with and the failed event
 * that ends a stream carry the same code and message.
 */
const cancelled = { code: 'cancelled', message: 'Run cancelled.' }
/**
 * Only the beginning of the real message, which is enough because toThrow looks for a substring.
 */
const accountChanged = 'The provider account changed.'

test('a run is bound to the account that is signed in, and known until it ends', async () => {
  const { registry, settings } = await openRegistry(host)
  const request = host.request('Hello')
  const handle = await registry.start(request)
  // Taken while the run is active, since signalForRun finds nothing once the run has been removed.
  const signal = registry.signalForRun(request.runId)
  const { effective } = registry.requestForRun(request.runId)!.runConfiguration
  expect(effective).toEqual({
    ...defaultRunProfile('openai'),
    connectionId: 'openai-codex',
    accountScope: expect.any(String),
  })
  expect(await settings.selectedRuntimeAccount(effective)).toMatchObject({
    accountScope: effective.accountScope,
  })
  // The duplicate is refused while registering, before start reaches the code that ends a failed
  // run, so the first run goes on undisturbed.
  await expect(registry.start(request)).rejects.toThrow('This run is already active.')

  const events = await readAll(handle)
  expect(events.at(-1)).toMatchObject({ type: 'completed' })
  // The signal means ended, not failed: it is aborted after a normal completion too.
  expect(signal?.aborted).toBe(true)
  expect(registry.requestForRun(request.runId)).toBeUndefined()
})

test('a sign-in elsewhere is noticed by the next work, and told once', async () => {
  const { registry, signedIn } = await openRegistry(host)
  const bind = () => registry.bindProfile(defaultRunProfile('openai'))
  await bind()
  host.agents.signOut('codex')
  await expect(bind()).rejects.toThrow()
  await expect(bind()).rejects.toThrow()
  expect(signedIn).toEqual([])

  host.agents.signIn('codex')
  // The first bind after the new sign-in reports it and the second adds nothing, hence a single
  // entry.
  await bind()
  await bind()
  expect(signedIn).toEqual(['openai'])
})

test('a switch of accounts in Tavrin is not told again by the next work', async () => {
  const { registry, accounts, connection, signedIn } = await openRegistry(host)
  await registry.bindProfile(defaultRunProfile('openai'))
  const change = await accounts.begin(connection, 'switch-account')
  host.agents.signIn('codex', 'somebody.else@northwind.example')
  await accounts.verify(connection, change)
  await registry.bindProfile(defaultRunProfile('openai'))
  expect(signedIn).toEqual([])
})

test('a request that no agent can read is refused, and the next one is not', async () => {
  const { registry } = await openRegistry(host)
  const request = host.request(' ')
  await expect(registry.start(request)).rejects.toMatchObject({ code: 'validation-failed' })
  // Reuses the same runId, which works only because the refused start has removed its run;
  // otherwise this would be a conflict.
  const handle = await registry.start({ ...request, prompt: 'Hello' })
  expect((await readAll(handle)).at(-1)).toMatchObject({ type: 'completed' })
})

test.each([
  { when: 'its account is checked', order: 'account/read' },
  { when: 'the runtime starts it', order: 'turn/start' },
])('a run that is cancelled while $when never begins', async ({ order }) => {
  const { registry, runtime } = await openRegistry(host)
  // Connecting comes before the delay is ordered, so the delay can't hold up the connection
  // itself.
  await runtime.connect()
  host.agents.order(order, { delay: 20_000 })
  const request = host.request('Think forever')
  // The expectation is attached before the cancellation, so the rejection has a handler when it
  // comes.
  const starting = expect(registry.start(request)).rejects.toMatchObject(cancelled)
  const lastRequest = () => host.agents.starts('codex').at(-1)?.received.at(-1)
  // Waits until the agent has received the delayed request, so that the cancellation lands in
  // exactly that step.
  await expect.poll(lastRequest).toMatchObject({ method: order })
  await registry.cancel(request.runId)
  await starting
  expect(registry.signalForRun(request.runId)).toBeUndefined()
})

test('what a run has started ends with it, and each stream ends once', async () => {
  const { registry } = await openRegistry(host)
  const request = host.request('Think forever')
  const parentRunId = request.runId
  const parent = await registry.start(request)
  const child = await registry.start({ ...host.request('Think forever'), parentRunId })
  // Both streams are being read before the cancellation, so each one sees its own ending.
  const streams = [readAll(parent), readAll(child)]
  // The second call finds the run still registered and shares its pending cancellation, so the
  // runtime is asked only once and no stream gets a second failure.
  await Promise.all([registry.cancel(parentRunId), registry.cancel(parentRunId)])
  for (const events of await Promise.all(streams)) {
    expect(events.filter(({ type }) => type === 'failed')).toMatchObject([cancelled])
    expect(events.at(-1)).toMatchObject(cancelled)
  }
  await expect(registry.start({ ...host.request('Hello'), parentRunId })).rejects.toThrow(
    'The parent work stopped.',
  )
})

test('a run that nobody reads any more is stopped', async () => {
  const { registry } = await openRegistry(host)
  const request = host.request('Think forever')
  for await (const event of (await registry.start(request)).events) {
    // Breaking off closes the event generator, whose finally block cancels a run that isn't over.
    if (event.type === 'assistant') break
  }
  const interrupted = () =>
    host.agents.starts('codex').flatMap(({ received }) => received.map(({ method }) => method))
  // Polled because that cancellation goes on in the background after the loop has been left.
  await expect.poll(interrupted).toContain('turn/interrupt')
  expect(registry.signalForRun(request.runId)).toBeUndefined()
})

test('no run reaches another account than the one that the user has chosen', async () => {
  const { registry, accounts, connection, completedLate } = await openRegistry(host)
  // Keeps the first account's scope in the profile, for the last refusal below.
  const before = await registry.bindProfile(defaultRunProfile('openai'))
  host.agents.signIn('codex', 'somebody.else@northwind.example')
  await expect(registry.start(host.request('Hello'))).rejects.toThrow(accountChanged)

  const change = await accounts.begin(connection, 'sign-in')
  const unverified = 'The previous AI account change needs verification.'
  await expect(registry.start(host.request('Hello'))).rejects.toThrow(unverified)
  // Capturing tolerates the unverified change and leaves accountScope out, whereas starting a run
  // fails on it.
  expect(await registry.captureProfile(defaultRunProfile('openai'))).toEqual({
    ...defaultRunProfile('openai'),
    connectionId: 'openai-codex',
  })
  await accounts.verify(connection, change)
  expect((await readAll(await registry.start(host.request('Hello')))).at(-1)).toMatchObject({
    type: 'completed',
  })
  // Work that was admitted under the first account doesn't go on under the second.
  await expect(registry.bindProfile(before)).rejects.toThrow(accountChanged)
  expect(completedLate).toEqual([])
})

test.each([
  {
    name: 'local work',
    // The access check is the first step of start, so no run is registered.
    start: ({ registry }: Registry) => runProviderFree(() => registry.start(host.request('Hello'))),
    message: 'Saved work requires provider access to continue.',
  },
  {
    name: 'work for an unknown provider',
    start: ({ registry }: Registry) => registry.bindProfile(defaultRunProfile('anthropic')),
    message: 'The selected provider is unavailable. Choose an available provider to continue.',
  },
  {
    name: 'the answer to a question of a run that has ended',
    start: ({ registry }: Registry) => registry.respondToInteraction('run', 'question', {}),
    message: 'This question is no longer active.',
  },
  {
    name: 'a planned read of a source that the user does not allow',
    // The planned tool must match a pattern left after narrowing, and none covers gmail.search
    // here.
    start: ({ registry }: Registry) =>
      registry.start({
        ...host.request('Hello'),
        connectorReadPlan: [{ toolName: 'gmail.search', input: {} }],
      }),
    message: 'This source is not available through the selected AI provider.',
  },
])('refused is $name', async ({ start, message }) => {
  await expect(start(await openRegistry(host))).rejects.toThrow(message)
})

type Registry = Awaited<ReturnType<typeof openRegistry>>
