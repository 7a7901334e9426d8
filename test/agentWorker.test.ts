/*
 * Drives the agent worker as a process of its own, against scripted agents, and checks what it
 * reports and what it leaves behind. A test posts messages through the host, sets `host.answer`
 * where the worker needs a reply, and reads the events of a run as well as the notes that the
 * scripted agent kept. Most of the tests share one host, so they select events by run or work with
 * their own `StartedRun`. Tests that end the worker start another one for themselves.
 */
import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { ControlledToolFailureRecord } from '../src/shared/errors/controlledToolFailure.ts'
import { isProcessAlive } from '../src/shared/node/storage/isProcessAlive.ts'
import type { ActionReceipt } from '../src/shared/records/actionPolicy.ts'
import type { RunAttachment, RunRequest } from '../src/shared/records/runRequests.ts'
import type { RunEvent } from '../src/shared/records/runs.ts'
import type { Step } from './agents/model/Model.ts'
import { AgentWorkerHost, type StartedRun } from './support/AgentWorkerHost.ts'
import { makeTestFolder } from './support/makeTestFolder.ts'

let host: AgentWorkerHost
// One worker serves the whole file, and its list of messages goes on growing. The first test
// compares that list as a whole and therefore has to stay first.
beforeAll(async () => {
  host = await AgentWorkerHost.start()
})
afterAll(() => host.stop())
// Tests put their own function here, which must not go on answering for the next one.
beforeEach(() => {
  host.answer = () => null
})

const gmail = 'mcp__claude_ai_Gmail__search_threads'
/**
 * Has no content, because each test adds its own path. With the encoding `path`, the content says
 * where the file lies and is not the file itself.
 */
const recording: Omit<RunAttachment, 'content'> = {
  id: 'call',
  kind: 'file',
  label: 'Call',
  detail: 'Recording',
  mediaType: 'audio/mpeg',
  encoding: 'path',
  truncated: false,
}
/**
 * The plain end of a run. Tests spread it and change single fields to get other ends.
 */
const success = { type: 'result', subtype: 'success', is_error: false, result: 'Done' }
const finish: Step = { message: success }
const text = (text: string) => ({
  message: { type: 'assistant', message: { role: 'assistant', content: [{ type: 'text', text }] } },
})

/** The run's events without what all have in common, which must tell one whole story. */
async function story(run: StartedRun) {
  const events = await run.ended()
  // The keys of the array are 0, 1, 2 and so on, so this fails if a number is skipped, repeated or
  // out of order.
  expect(events.map(({ sequence }) => sequence)).toEqual([...events.keys()])
  const ends = events.filter(({ type }) => type === 'completed' || type === 'failed')
  // Comparing with a list of just the last event proves two things at once: there is exactly one
  // end, and nothing comes after it. A run without any events fails here too.
  expect(ends).toEqual([events.at(-1)])
  // Takes out the fields that differ from run to run or are the same throughout, so that tests can
  // compare the rest literally.
  return events.map(
    ({
      schemaVersion: _,
      runId: __,
      mode: ___,
      sequence: ____,
      occurredAt,
      parentRunId,
      ...rest
    }) => rest,
  )
}

test('the process is ready, answers pings and drops what it does not understand', async () => {
  // Neither this ping, which has no nonce, nor the incomplete start may get a reply or stop the
  // worker.
  host.post({ type: 'ping' })
  host.post({ type: 'start', request: { runId: 'blank' }, executablePath: '/nowhere' })
  host.post({ type: 'cancel', runId: 'never started' })
  // The only valid message, sent last. Once its pong is there, the earlier ones have had their
  // turn, and the list below shows that they produced nothing.
  host.post({ type: 'ping', nonce: 'n1' })
  await host.next('pong')
  expect(host.messages).toEqual([
    { type: 'worker-ready', occurredAt: expect.any(String) },
    { type: 'pong', nonce: 'n1' },
  ])
})

test('an answer streams to the host and ends with its use of tokens', async () => {
  // Wraps one piece of a streamed answer in the form in which the agent sends it.
  const delta = (delta: object) => ({
    message: { type: 'stream_event', event: { type: 'content_block_delta', delta } },
  })
  // The reported input is the sum of all three kinds, 10 + 5 + 0 = 15, while the 5 tokens from the
  // cache are also listed by themselves.
  const usage = { inputTokens: 10, cacheReadInputTokens: 5, cacheCreationInputTokens: 0 }
  const run = await host.startRun([
    delta({ type: 'thinking_delta', thinking: 'Hm' }),
    delta({ type: 'text_delta', text: 'Good ' }),
    delta({ type: 'text_delta', text: 'morning' }),
    text('Good morning'),
    { message: { ...success, modelUsage: { m: { ...usage, outputTokens: 3 } } } },
  ])

  // The finished text comes once more as a whole after its pieces, told apart by `partial`. The
  // thinking leaves no event.
  expect(await story(run)).toEqual([
    { type: 'user', text: 'Hello', contexts: [] },
    { type: 'session', sessionId: expect.any(String), resumed: false },
    expect.objectContaining({ type: 'run-profile' }),
    { type: 'assistant', text: 'Good ', partial: true },
    { type: 'assistant', text: 'morning', partial: true },
    { type: 'assistant', text: 'Good morning', partial: false },
    {
      type: 'token-usage',
      usage: {
        inputTokens: 15,
        cachedInputTokens: 5,
        cacheWriteInputTokens: 0,
        outputTokens: 3,
        reasoningTokens: null,
        scope: 'query',
        coverage: 'complete',
      },
    },
    { type: 'completed', sessionId: expect.any(String) },
  ])
})

test('tools: the host answers one, the rules deny one, the policy judges the others', async () => {
  // Has to reach the agent as the error of the call, with its code intact.
  const refusal: ControlledToolFailureRecord = {
    code: 'conflict',
    message: 'Changed.',
    recovery: 'Read it.',
    issues: [],
  }
  // Plays the three parts of the host: it runs controlled tools, judges connector calls, and gives
  // a receipt for the outcome of those that were made.
  host.answer = (request) => {
    switch (request.type) {
      case 'tool-request':
        return request.toolName === 'memory_trash'
          ? { type: 'tool-response', result: null, error: refusal }
          : { type: 'tool-response', result: { is: 'note' }, error: null }
      case 'policy-request': {
        // Only this one tool is allowed, so the other connector call in the script is refused by
        // the policy and not by the fixed rules.
        const allowed = request.toolName === gmail
        const rule = allowed ? 'read-allowed' : 'not-authorized'
        const nothing = { intent: null, receipt: null, error: null }
        return { type: 'policy-response', allowed, rule, policyVersion: 'p1', ...nothing }
      }
      case 'action-outcome-request': {
        const receipt = makeReceipt(request.error ? 'blocked' : 'succeeded')
        return { type: 'action-outcome-response', receipt, error: null }
      }
    }
  }
  // Any text of this length will do, since the host refuses the call without comparing it.
  const expectedRevision = 'a'.repeat(64)
  const run = await host.startRun(
    [
      { use: 'mcp__tav__memory_read', input: { documentId: 'note-1' } },
      { use: 'mcp__tav__memory_trash', input: { documentId: 'note-1', expectedRevision } },
      { use: 'mcp__tav__memory_read', input: {} },
      { use: 'Bash', input: { command: 'rm -r /' } },
      { use: gmail, input: { query: 'invoice' }, response: 'Two threads' },
      { use: 'mcp__claude_ai_Gmail__send', input: {} },
      finish,
    ],
    { allowedConnectorTools: [gmail] },
  )
  // Waits for the end and checks the order of events; the notes are complete only then.
  await story(run)

  const { calls } = run.notes()
  // Permission and success are separate. The second and the third call are allowed and fail
  // afterwards, one by the host's refusal and the other because its input has no `documentId`.
  expect(calls.map(({ decision }) => decision!.permissionDecision)).toEqual([
    'allow',
    'allow',
    'allow',
    'deny',
    'allow',
    'deny',
  ])
  expect(calls[0]!.result).toEqual({ content: [{ type: 'text', text: '{"is":"note"}' }] })
  expect(calls[1]!.error).toContain('"code":"conflict"')
  expect(calls[2]!.error).toContain('documentId')
  // The denial of the shell names a controlled tool, so the agent learns what it can use instead.
  expect(calls[3]!.error).toContain('mcp__tav__command_execute')
  expect(calls[5]!.error).toBe('not-authorized')
  // One receipt for six calls: the controlled tools get none, and neither does a connector call
  // that was denied before it was made.
  const receipts = host.eventsOf(run.runId).filter(({ type }) => type === 'receipt')
  expect(receipts).toMatchObject([{ receipt: { status: 'succeeded' } }])
  // Only events about tools are kept, each as its name and phase in one text, which makes the
  // whole order comparable at a glance.
  const phases = host
    .eventsOf(run.runId)
    .flatMap((event) => (event.type === 'tool' ? [`${event.toolName} ${event.phase}`] : []))
  expect(phases).toEqual([
    'mcp__tav__memory_read started',
    'mcp__tav__memory_read completed',
    'mcp__tav__memory_trash started',
    'mcp__tav__memory_trash failed',
    'mcp__tav__memory_read started',
    'mcp__tav__memory_read failed',
    'Bash started',
    'Bash failed',
    // Its receipt tells the end.
    `${gmail} started`,
    'mcp__claude_ai_Gmail__send started',
    'mcp__claude_ai_Gmail__send failed',
  ])
})

/**
 * `resetsAt` counts seconds, not the milliseconds of a JavaScript date.
 */
const limit = (status: string, resetsAt: number) => ({
  message: { type: 'rate_limit_event', rate_limit_info: { status, resetsAt } },
})
interface Ending {
  name: string
  steps: Step[]
  request?: Partial<RunRequest>
  /**
   * The last events of the run, as many as are listed here. Each needs only the fields that matter
   * to the case.
   */
  ending: object[]
}
/** In seconds since 1970. */
const nextHour = Math.ceil(Date.now() / 3_600_000 + 1) * 3600
const structured = { outputSchema: { type: 'object' } }
/**
 * Allows the mail tool without calling it. The two cases that use it differ in whether the agent's
 * opening message offers any tools.
 */
const mailRun: Partial<RunRequest> = { mode: 'email-triage', allowedConnectorTools: [gmail] }
// Two cases depend on their order. After the turn limit the agent still sends a text, which must
// not show up behind the failure. For the usage limit the later of two reset times is reported
// first and is the one expected, so simply taking the last report would be wrong.
test.each<Ending>([
  {
    name: 'a structured result',
    steps: [{ message: { ...success, structured_output: { answer: 42 } } }],
    request: structured,
    ending: [{ type: 'structured-output', value: { answer: 42 } }, { type: 'completed' }],
  },
  {
    name: 'a missing structured result',
    steps: [finish],
    request: structured,
    ending: [{ type: 'failed', code: 'structured-output-missing', recoverable: true }],
  },
  {
    name: 'the turn limit',
    steps: [
      { message: { type: 'result', subtype: 'error_max_turns', is_error: true } },
      text('More'),
    ],
    ending: [{ type: 'failed', code: 'budget-reached', recoverable: true }],
  },
  {
    name: 'a usage limit, with the time of its end',
    steps: [
      limit('rejected', nextHour + 3600),
      limit('rejected', nextHour),
      { message: { ...success, is_error: true, api_error_status: 429, result: 'Limit reached' } },
    ],
    ending: [
      {
        type: 'failed',
        code: 'usage-exhausted',
        retryNotBefore: new Date((nextHour + 3600) * 1000).toISOString(),
      },
    ],
  },
  {
    name: 'a crash in the middle of an answer',
    steps: [text('Well'), { exit: 3 }],
    ending: [
      { type: 'assistant', text: 'Well' },
      { type: 'failed', code: 'provider', message: 'Claude Code process exited with code 3' },
    ],
  },
  {
    name: 'rubbish in place of a result',
    steps: [{ write: 'Segmentation fault\n{"type":\n{}\n[1]\n' }, { exit: 0 }],
    ending: [
      {
        type: 'failed',
        code: 'provider',
        message: "Claude's response ended before a final result was received.",
      },
    ],
  },
  {
    name: 'an attached file that is gone, whatever its name',
    steps: [finish],
    request: { contexts: [{ ...recording, content: '/nowhere/Login limits.mp3' }] },
    ending: [{ type: 'user' }, { type: 'failed', code: 'provider', recoverable: true }],
  },
  {
    name: 'a mail run that never looked for its mail',
    steps: [finish],
    request: mailRun,
    ending: [{ type: 'failed', code: 'incomplete-coverage' }],
  },
  {
    name: 'a mail run that could not look for its mail',
    steps: [{ message: { type: 'system', subtype: 'init', tools: [] } }, finish],
    request: mailRun,
    ending: [{ type: 'failed', code: 'connector-unavailable' }],
  },
])('a run ends once: $name', async ({ steps, request, ending }) => {
  const run = await host.startRun(steps, request)
  const events = await story(run)
  // Compares the tail only, since earlier events such as the session are covered by other tests.
  // `story` has already made sure that there is a single end.
  expect(events.slice(-ending.length)).toMatchObject(ending)
})

test('a conversation goes on, also when the agent gives its session another id', async () => {
  // The same script serves both runs: a fresh agent answers with a text, a resumed one ends under
  // a new session id.
  const run = await host.startRun((model) =>
    model.resumed ? model.take({ message: { ...success, session_id: 'another' } }) : 'Hello',
  )
  const { sessionId } = (await story(run)).at(-1) as { sessionId: string }
  // The second run gets the folder of the first, because it is to continue a session that was held
  // there.
  const { folder: workspacePath } = run.notes()
  const next = await host.startRun('', { workspacePath, resumeSessionId: sessionId })
  // The id that was asked for is reported first and the new one as soon as the agent names it. The
  // end must carry the new id, as this is the one to resume next time.
  expect(await story(next)).toMatchObject([
    { type: 'user' },
    { type: 'session', sessionId, resumed: true },
    { type: 'run-profile' },
    { type: 'session', sessionId: 'another', resumed: true },
    { type: 'completed', sessionId: 'another' },
  ])
})

test('a conversation that the agent has swept away says nothing else', async () => {
  // A random id belongs to no session. The failure has to be the whole story, without even the
  // user's message before it.
  const run = await host.startRun('', { resumeSessionId: crypto.randomUUID() })
  expect(await story(run)).toMatchObject([{ type: 'failed', code: 'not-found' }])
})

test('a cancelled run ends its agent, even one that does not listen, and leaves no file', async () => {
  const content = join(await makeTestFolder(), 'recording.mp3')
  await writeFile(content, 'sound')
  // A deaf agent ignores requests to end, so the worker has to use force.
  const run = await host.startRun([text('Listening'), { hang: 'deaf' }], {
    contexts: [{ ...recording, content }],
  })
  // The answer proves that the agent is running and has been given its file. Cancelling earlier
  // could pass without testing either.
  await host.next(
    'run-event',
    ({ event }) => event.runId === run.runId && event.type === 'assistant',
  )
  const { pid, asked } = run.notes()
  // The agent is told of a copy, whose path is found in its prompt.
  const staged = stagedPath(asked[0]!.prompt)
  expect(existsSync(staged)).toBe(true)

  host.post({ type: 'cancel', runId: run.runId })
  expect((await story(run)).at(-1)).toMatchObject({ code: 'cancelled', recoverable: true })
  // The run may be reported as ended before the process is gone, hence the polling.
  await expect.poll(() => isProcessAlive(pid)).toBe(false)
  // The folder around the copy has to go too, not just the file in it.
  await expect.poll(() => existsSync(dirname(staged))).toBe(false)
})

test('no agent outlives the process that drives it, whatever it ignores', async () => {
  // A worker of its own, as the shared one must survive for the tests that follow.
  const other = await AgentWorkerHost.start()
  const run = await other.startRun([text('Listening'), { hang: 'deaf' }])
  await other.next('run-event', ({ event }) => event.type === 'assistant')
  const { pid } = run.notes()
  // Listens before the kill, because an exit that came first would be missed and the test would
  // wait without end.
  const ended = new Promise((resolve) => other.process.on('exit', resolve))
  other.process.kill()
  await ended
  await expect.poll(() => isProcessAlive(pid)).toBe(false)
  // The worker was killed and not stopped through its host, so the agents' side is closed here.
  await other.agents.close()
})

test('a stopped answer frees the user at once, and its conversation when the agent has left', async () => {
  // This agent hangs but, unlike a deaf one, leaves when asked. That gives a span in which the run
  // is over and the process still lives.
  const run = await host.startRun((model) => (model.resumed ? 'Again' : model.take({ hang: true })))
  const isSession = ({ event }: { event: RunEvent }) => event.type === 'session'
  const isOwn = ({ event }: { event: RunEvent }) => event.runId === run.runId
  // Other runs have sent session events through the same host, so the run has to match as well.
  const { event } = await host.next('run-event', (sent) => isOwn(sent) && isSession(sent))
  const { pid, folder: workspacePath } = run.notes()
  host.post({ type: 'cancel', runId: run.runId })
  await story(run)
  // The user has the end of the run already, although the agent has not left yet.
  expect(isProcessAlive(pid)).toBe(true)

  const { sessionId: resumeSessionId } = event as { sessionId: string }
  // Resumes the session while its former agent may still be leaving. Two agents must not work on
  // one conversation at the same time.
  const next = await host.startRun('', { workspacePath, resumeSessionId })
  expect((await story(next)).at(-1)).toMatchObject({ type: 'completed' })
  const [first, second] = host.agents.starts().filter(({ folder }) => folder === workspacePath)
  // Three facts in one comparison: the first start is the cancelled agent, that agent is now gone,
  // and the second start resumed the session.
  expect([first!.pid, isProcessAlive(pid), second!.asked[0]!.resumed]).toEqual([pid, false, true])
})

test('a call that is being judged when the user stops the run is not made', async () => {
  const run = await host.startRun([{ use: gmail, response: 'Threads' }, finish], {
    allowedConnectorTools: [gmail],
  })
  // Cancels as soon as the worker asks for a verdict, which is the moment between the agent's wish
  // and the call itself.
  await host.next('policy-request', ({ runId }) => runId === run.runId)
  host.post({ type: 'cancel', runId: run.runId })
  expect((await story(run)).at(-1)).toMatchObject({ code: 'cancelled' })
  const { pid, calls } = run.notes()
  await expect.poll(() => isProcessAlive(pid)).toBe(false)
  // The agent has noted no call at all, not even one that was refused.
  expect(calls).toEqual([])
})

test('a call that nobody is left to judge is not made', async () => {
  const killed = await AgentWorkerHost.start()
  // The tool is on the run's list, so only the verdict stands between the agent and the call.
  const draft = 'mcp__claude_ai_Gmail__create_draft'
  const run = await killed.startRun([{ use: draft, response: 'Saved' }, finish], {
    allowedConnectorTools: [draft],
  })
  await killed.next('policy-request')
  // This signal cannot be caught, so the worker gets no chance to clean up or to answer. The
  // agent's side has to treat the silence as a denial.
  process.kill(killed.process.pid!, 'SIGKILL')
  const refused = { tool: draft, error: expect.stringContaining('denied') }
  // The agent notes the refusal in its own time, after the worker is dead.
  await expect.poll(() => run.notes().calls).toMatchObject([refused])
  await killed.agents.close()
})

test('no agent and no copy of a file outlives the process', async () => {
  const ending = await AgentWorkerHost.start()
  const content = join(await makeTestFolder(), 'recording.mp3')
  await writeFile(content, 'sound')
  const run = await ending.startRun([text('Listening'), { hang: true }], {
    contexts: [{ ...recording, content }],
  })
  await ending.next('run-event', ({ event }) => event.type === 'assistant')
  const { pid, asked } = run.notes()
  // An orderly stop, in contrast to the kills above, with an agent still at work and a copied file
  // in place.
  await ending.stop()
  await expect.poll(() => isProcessAlive(pid)).toBe(false)
  // Looked at once and without polling: by now the copy has to be gone.
  expect(existsSync(dirname(stagedPath(asked[0]!.prompt)))).toBe(false)
})

test('a run cancelled at its start leaves no agent behind', async () => {
  const run = await host.startRun([{ hang: true }])
  // Sent without waiting for any event, so it may arrive before the agent has started or just
  // after.
  host.post({ type: 'cancel', runId: run.runId })
  expect((await story(run)).at(-1)).toMatchObject({ code: 'cancelled' })
  // Covers each agent that the shared host has started so far. If this run never got as far as
  // starting one, there is nothing to find, and the check holds as well.
  await expect.poll(() => host.agents.starts().some(({ pid }) => isProcessAlive(pid))).toBe(false)
})

test('four runs at once do not notice that one of them fails', async () => {
  // Sends the requested id back, so that an answer delivered to the wrong run would show.
  host.answer = (request) =>
    request.type === 'tool-request'
      ? { type: 'tool-response', result: { read: request.input.documentId }, error: null }
      : null
  const read = (documentId: string) => ({ use: 'mcp__tav__memory_read', input: { documentId } })
  const names = ['a', 'b', 'c', 'd']
  const runs = await Promise.all(
    names.map((name) =>
      host.startRun([read(name), text(name), name === 'c' ? { exit: 1 } : finish]),
    ),
  )
  const stories = await Promise.all(runs.map(story))

  expect(stories.map((events) => events.at(-1)!.type)).toEqual([
    'completed',
    'completed',
    'failed',
    'completed',
  ])
  for (const [index, name] of names.entries()) {
    // Run "c" also has its text, because it fails only after saying it.
    expect(stories[index]).toContainEqual({ type: 'assistant', text: name, partial: false })
    const { calls } = runs[index]!.notes()
    expect(calls[0]!.result).toEqual({ content: [{ type: 'text', text: `{"read":"${name}"}` }] })
  }
})

test('the agent is asked about its models, skills and usage, and closed again', async () => {
  // Prepares a folder and a program without starting a run, since these questions are asked
  // outside of any conversation.
  const { workspacePath, executablePath, notes } = await host.prepareWorkspace('')
  // Sets what the scripted agent will report, in the agent's own field names. The results below
  // show the worker's names for the same things.
  host.agents.world.change('claude', (claude) => {
    claude.models = [{ value: 'small', displayName: 'Small', description: 'Quick' }]
    claude.skills = [{ name: 'tidy', description: 'Tidies', argumentHint: '' }]
    claude.usage = { rate_limits_available: false, subscription_type: 'pro', rate_limits: null }
  })
  // The type doubles as the request id, which is unique here because each question is asked once.
  const ask = (type: string) => host.post({ type, requestId: type, workspacePath, executablePath })

  ask('model-catalog')
  expect(await host.next('model-catalog-result')).toMatchObject({
    catalog: { models: [{ id: 'small', displayName: 'Small' }] },
    error: null,
  })
  ask('skill-catalog')
  expect(await host.next('skill-catalog-result')).toMatchObject({
    catalog: { skills: [{ id: 'tidy' }] },
    error: null,
  })
  ask('usage')
  // Without rate limits the status is `unsupported`, but the subscription is still named: "pro"
  // becomes "Claude Pro".
  expect(await host.next('usage-result')).toMatchObject({
    usage: { status: 'unsupported', subscriptionLabel: 'Claude Pro' },
    error: null,
  })
  const { pid } = await notes()
  await expect.poll(() => isProcessAlive(pid)).toBe(false)
})

/**
 * Only the status matters to the test; the rest fills the record.
 */
function makeReceipt(status: ActionReceipt['status']): ActionReceipt {
  return {
    schemaVersion: 1,
    receiptId: crypto.randomUUID(),
    intentFingerprint: 'a'.repeat(64),
    status,
    providerOperationId: null,
    evidenceHash: null,
    reconciliationState: 'not-needed',
    policyVersion: 'p1',
    occurredAt: '2030-05-01T08:00:00Z',
    message: '',
  }
}

/** Where the attached file lies that the model was told of. */
function stagedPath(prompt: string) {
  // Takes what stands between the quotes: ` path="/tmp/x/a.mp3"` gives /tmp/x/a.mp3. A prompt
  // without a path makes this throw, which fails the test that asked.
  return / path="([^"]+)"/.exec(prompt)![1]!
}
