/*
 * Checks how `MainProcess` pairs requests with replies, without a second process: a fake port
 * collects what is posted, and the tests hand replies to `settle` themselves. A request's id is
 * made at random, so `lastId` reads it from the message sent last. The cases cover deadlines,
 * replies that come after them, replies of the wrong kind and the filter for connector tool names.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AgentWorkerOutboundMessage } from '../shared/records/agentWorkerProtocol.ts'
import { MainProcess } from './MainProcess.ts'

// With a real clock, the longest deadline below would take two hours and ten seconds.
beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

function connect() {
  const sent: AgentWorkerOutboundMessage[] = []
  const main = new MainProcess()
  main.connect({ post: (message) => sent.push(message as AgentWorkerOutboundMessage) })
  const lastId = () => (sent.at(-1) as { requestId: string }).requestId
  return { main, sent, lastId }
}

// `memory_read` has no entry among the tool deadlines and so gets the general one; the others
// stand for the three longer classes.
test.each([
  ['memory_read', 30_000],
  ['obligation_complete', 300_000],
  ['connector_tool_call', 300_000],
  ['obligation_create', 120_000],
  ['command_execute', 7_210_000],
])(
  'a call of %s waits %i ms for its reply, and a late one changes nothing',
  async (tool, limit) => {
    const { main, lastId } = connect()
    const outcome = vi.fn()
    main.requestProductTool('run', tool, {}).then(outcome, outcome)

    await vi.advanceTimersByTimeAsync(limit - 1)
    expect(outcome).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1)
    // The deadline has just replaced the waiting entry by one for late replies, so `settle` still
    // finds the id but can't resolve the call any more.
    main.settle({ type: 'tool-response', requestId: lastId(), result: 1, error: null })
    await vi.runAllTimersAsync()
    // Exactly one outcome, the deadline's error: the late result 1 must not show up as a second.
    expect(outcome.mock.calls).toEqual([[expect.any(Error)]])
  },
)

test('a call that was allowed too late is reported as not made', async () => {
  const { main, sent, lastId } = connect()
  const ask = async () => {
    // `catch` is attached before the clock moves, so the rejection at 30 seconds is already
    // handled when it comes.
    const asked = main.requestPolicyDecision('run', 'call', 'mcp__mail__send', {}).catch(String)
    await vi.advanceTimersByTimeAsync(30_000)
    // Words that would make a failed call uncertain, and bar it for good.
    expect(await asked).not.toMatch(/time|network/i)
  }
  const answer = {
    type: 'policy-response',
    policyVersion: 'v',
    intent: null,
    receipt: null,
  } as const
  await ask()
  main.settle({ ...answer, requestId: lastId(), allowed: false, rule: 'no', error: null })
  await ask()
  // Counted after the second question, so the slice below holds just what the late permission sets
  // off. That message is posted within `settle` itself, hence no waiting.
  const asked = sent.length
  main.settle({ ...answer, requestId: lastId(), allowed: true, rule: 'yes', error: null })
  expect(sent.slice(asked)).toMatchObject([
    {
      type: 'action-outcome-request',
      runId: 'run',
      toolCallId: 'call',
      error: 'The call was not made.',
    },
  ])
})

test('a reply of another kind never allows a call, records an outcome or counts as a result', async () => {
  const { main, lastId } = connect()
  // `settle` finds a waiting request by its id alone, so a reply of any kind reaches it. The
  // method that asked has to check the kind; `allowed: true` inside a tool result must not pass
  // for a decision.
  const answer = (type: 'tool-response' | 'action-outcome-response') => {
    const reply = { requestId: lastId(), error: null }
    if (type === 'tool-response') main.settle({ ...reply, type, result: { allowed: true } })
    else main.settle({ ...reply, type, receipt: null })
  }

  const decision = main.requestPolicyDecision('run', 'call', 'mcp__mail__send', {})
  answer('tool-response')
  await expect(decision).rejects.toThrow('Invalid policy response from the main process')

  const receipt = main.requestActionOutcome({
    runId: 'run',
    toolCallId: 'call',
    toolName: 'mcp__mail__send',
    output: 'sent',
    error: null,
  })
  // The kind is right here, but the receipt is `null`, which proves no record and is rejected as
  // well.
  answer('action-outcome-response')
  await expect(receipt).rejects.toThrow('Invalid action receipt from the main process')

  const result = main.requestProductTool('run', 'memory_read', {})
  answer('action-outcome-response')
  await expect(result).rejects.toThrow('Invalid tool response from the main process')
})

test('a run that sees no connector tools reports none; the others each usual name once', () => {
  const { main, sent } = connect()
  const endless = `mcp__a__${'x'.repeat(1000)}`
  main.reportConnectorObservation('run', 'session-init', [endless])
  const names = ['mcp__a__b', endless, 'mcp__a__c', 'mcp__a__b']
  main.reportConnectorObservation('run', 'tool-search', names)
  // The first message sent is `worker-ready`, so the slice leaves it out. One remaining message
  // shows that the first report, with the overlong name alone, posted nothing; in the second, four
  // names shrink to two, in their order.
  expect(sent.slice(1)).toMatchObject([
    { observation: { source: 'tool-search', toolNames: ['mcp__a__b', 'mcp__a__c'] } },
  ])
})
