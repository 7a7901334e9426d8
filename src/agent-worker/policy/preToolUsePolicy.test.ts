/*
 * Puts tool calls before the hook that judges them and checks the decision, its reason and the
 * input that the call will be made with. Some calls are settled by the run's own rules; the others
 * go to the main process, whose messages are collected in `asked`. A table covers the simple
 * rules, and separate tests cover those that depend on order, time, cancellation or the main
 * process's answer.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { startHookedRun } from '../../../test/support/startHookedRun.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'

const search = 'mcp__claude_ai_Gmail__search_threads'
const draft = 'mcp__claude_ai_Gmail__create_draft'
const navigate = 'mcp__claude-in-chrome__navigate'

// Restores the real clock even when a test with fake timers fails halfway.
afterEach(() => vi.useRealTimers())

/** What decides a call: the reason of the run's own rules, or the main process's. */
async function judge(request: Partial<RunRequest>, toolName: string, input: unknown = {}) {
  const { run, before, asked } = startHookedRun(request)
  // Set before the call is judged, because the hook takes the run's product tools from this list.
  run.productTools = ['file_read', 'file_patch', 'command_execute', 'connector_status'].map(
    (name) => `mcp__tav__${name}`,
  )
  const { decision, reason } = await before(toolName, input)
  // Checked for each row of the table: the main process is asked exactly when the reason is its
  // own `standing-authority`. A local refusal that still asked would fail here.
  expect(asked.length > 0).toBe(reason === 'standing-authority')
  // Joined into one string so that a single pattern can check both the decision and its reason.
  return `${decision}: ${reason}`
}

const briefing: Partial<RunRequest> = {
  mode: 'daily-briefing',
  allowedConnectorTools: [search],
}
const linkedIn: Partial<RunRequest> = {
  mode: 'linkedin-review',
  allowedConnectorTools: [navigate],
}
const policy = /^allow: standing-authority$/
/**
 * The refusal has to name the selected tools, so that the model can turn to one of them.
 */
const isolated =
  /^deny: daily-briefing-source-isolation: .*Gmail__search_threads"\]\. Account routing: \[\]/

// A row without an input is judged with `{}`, the default of `judge`. The same tools come back
// under different requests: the draft tool is refused in a briefing that selected only the search,
// but goes to the main process in a conversation.
test.each<[string, Partial<RunRequest>, string, RegExp, unknown?]>([
  ['a result that was asked for', { outputSchema: {} }, 'StructuredOutput', /^allow/],
  ['a result that was not', {}, 'StructuredOutput', /^deny: This run did not request/],
  ['a search without discovery', { connectorDiscoveryEnabled: false }, 'ToolSearch', /^deny: Conn/],
  ['any search in a conversation', {}, 'ToolSearch', /^allow/, { query: `select:${draft}` }],
  ['a search for a selected tool', briefing, 'ToolSearch', /^allow/, { query: `Find ${search}.` }],
  ['a search for another tool', briefing, 'ToolSearch', isolated, { query: `select:${draft}` }],
  ['a selected source', briefing, search, policy],
  ['another source', briefing, draft, isolated],
  ['another source in a conversation', {}, draft, policy],
  ['the web in a conversation', {}, 'WebSearch', /^allow/],
  ['the web in mail triage', { mode: 'email-triage' }, 'WebFetch', /^deny: This background task/],
  ['a skill in a conversation', {}, 'Skill', /^allow/],
  ['a skill in a routine', { mode: 'routine' }, 'Skill', /^deny: Use the available/],
  ["one of Tavrin's tools", {}, 'mcp__tav__file_read', /^allow: controlled-memory-tool$/],
  ['a picture for the user', {}, 'Visualize', policy],
  ['a command line of its own', {}, 'Bash', /^deny: Use mcp__tav__command_execute for this/],
  ['an edit', {}, 'Edit', /^deny: Use mcp__tav__file_read and mcp__tav__file_patch for this/],
  ['a form for questions', {}, 'AskUserQuestion', /^deny: Ask the user directly/],
  ['mail in a LinkedIn review', linkedIn, search, /^deny: LinkedIn review is limited/],
  ["Tavrin's tool in a LinkedIn review", linkedIn, 'mcp__tav__connector_status', /^allow/],
  ['the browser', linkedIn, navigate, policy, { url: 'https://linkedin.example' }],
  ['the browser, misused', linkedIn, navigate, /^deny: \{"code":"validation-failed".*"url"/, {}],
])('%s', async (_, request, toolName, answer, input) => {
  expect(await judge(request, toolName, input)).toMatch(answer)
})

test('only attached files are read with the native tool', async () => {
  const { run, before } = startHookedRun({})
  const read = async (file_path?: unknown) => (await before('Read', { file_path })).decision
  // Refused at first, since the run has neither the native tool nor attachments yet.
  expect(await read('/tmp/media/01-film.mp4')).toBe('deny')
  run.nativeTools = ['Read']
  run.attachments = {
    directory: '/tmp/media',
    paths: new Map(),
    allowedPaths: new Set(['/tmp/media/01-film.mp4']),
  }
  // The path is spelled differently from the one in `allowedPaths` but leads to the same file, so
  // it must be normalized before it is compared.
  expect(await read('/tmp/media/../media/01-film.mp4')).toBe('allow')
  expect(await read('/tmp/media/02-film.mp4')).toBe('deny')
  // A relative path isn't taken for the attached file, though it differs by just the leading
  // slash.
  expect(await read('tmp/media/01-film.mp4')).toBe('deny')
  expect(await read()).toBe('deny')
})

test('planned reads run in their order, each once, with the planned input', async () => {
  const { before, asked } = startHookedRun({
    mode: 'account-identity',
    connectorReadPlan: [
      { toolName: search, input: { query: 'in:sent' } },
      { toolName: draft, input: { limit: 1 } },
    ],
  })
  const refused = {
    decision: 'deny',
    reason: expect.stringMatching(/^Only the next product-planned/),
  }
  // The draft is second in the plan, so it is refused while the search is still due. The refusal
  // must not use up its place, as it is allowed below.
  expect(await before(draft)).toEqual(refused)
  // The model's own input is replaced by the planned one.
  expect(await before(search, { query: 'all' })).toMatchObject({
    updatedInput: { query: 'in:sent' },
  })
  // The plan has moved on, so a repeat of the first read is refused.
  expect(await before(search)).toEqual(refused)
  // A tool search takes no place in the plan: the draft is still next.
  expect(await before('ToolSearch')).toMatchObject({ decision: 'allow' })
  // Even an input that is no object does no harm to a planned call, because the plan supplies the
  // input.
  expect(await before(draft, 'nonsense')).toMatchObject({ updatedInput: { limit: 1 } })
  expect(await before(draft)).toEqual(refused)
  expect(asked).toMatchObject([
    { toolName: search, input: { query: 'in:sent' } },
    { toolName: draft, input: { limit: 1 } },
  ])
})

test('one draft is saved, as the user saw it', async () => {
  const saved = { to: 'ada@example.com', body: 'Yes.' }
  const { before, asked } = startHookedRun({
    mode: 'email-draft-save',
    allowedConnectorTools: [search, draft],
    connectorMutation: { toolName: draft, input: saved },
  })
  // The search is refused although it is among the allowed connector tools: in this mode the
  // planned mutation alone counts.
  const refused = { decision: 'deny', reason: 'Only the selected draft save is authorized.' }
  expect(await before(search)).toEqual(refused)
  expect(await before('ToolSearch', { query: draft })).toMatchObject({ decision: 'allow' })
  // Both calls start before either is answered, so the single save has to be claimed before the
  // main process is awaited. The first one wins and gets the saved input in place of its own; the
  // second is refused although its input is the right one.
  const both = await Promise.all([before(draft, { to: 'eve@example.com' }), before(draft, saved)])
  expect(both).toEqual([
    { decision: 'allow', reason: 'standing-authority', updatedInput: saved },
    refused,
  ])
  expect(asked).toMatchObject([{ toolName: draft, input: saved }])
})

test.each<[string, Partial<RunRequest>, string, RegExp]>([
  [
    'a briefing',
    {
      mode: 'daily-briefing',
      briefingExecution: {
        stage: 'research',
        maxTurns: 8,
        recoveryScope: 'a',
        researchDeadlineAt: 9,
      },
    },
    'briefing-finalization',
    /^The research window has ended\./,
  ],
  [
    'a review',
    { routineExecution: { maxTurns: 8, toolFree: false, researchDeadlineAt: 9 } },
    'routine-review-finalization',
    /^The review research window has ended\./,
  ],
])('when its time is over, %s can only give its result', async (_, request, rule, reason) => {
  // The deadline is 9. At 8 a search is still allowed, and at 9 the time is already over.
  vi.useFakeTimers({ now: 8 })
  const { before, failed, events, asked } = startHookedRun({ ...request, outputSchema: {} })
  expect(await before('ToolSearch')).toMatchObject({ decision: 'allow' })
  vi.setSystemTime(9)
  for (const tool of ['ToolSearch', search]) {
    expect(await before(tool, {}, tool)).toEqual({
      decision: 'deny',
      reason: expect.stringMatching(reason),
    })
    // The refusal has already told the end of the call. The failure that follows must not add a
    // second `failed` event, so the list below has two events for each tool.
    await failed(tool, 'Denied', tool)
  }
  // Giving the result stays possible after the deadline, or the run could not finish with what it
  // has.
  expect(await before('StructuredOutput')).toMatchObject({ decision: 'allow' })
  expect(events).toMatchObject([
    { type: 'policy', toolCallId: 'ToolSearch', decision: 'blocked', rule },
    { type: 'tool', toolCallId: 'ToolSearch', phase: 'failed' },
    { type: 'policy', toolCallId: search, decision: 'blocked', rule },
    { type: 'tool', toolCallId: search, phase: 'failed' },
  ])
  expect(asked).toEqual([])
})

test('once a run was stopped, its calls are refused and nobody is asked', async () => {
  const { run, before, asked } = startHookedRun({})
  run.productTools = ['mcp__tav__memory_trash']
  run.cancel()
  // One connector, one product tool and one native tool: the stop comes before the rules for each
  // kind.
  for (const tool of [draft, 'mcp__tav__memory_trash', 'WebSearch']) {
    const reason = 'This run is no longer active.'
    expect(await before(tool)).toEqual({ decision: 'deny', reason })
  }
  expect(asked).toEqual([])
})

test('a call that was allowed while the run was stopped is reported as not made', async () => {
  const { run, before, asked } = startHookedRun({})
  // Not awaited yet, so that the run is stopped while the judgement is still under way.
  const judged = before(draft)
  run.cancel()
  expect(await judged).toMatchObject({ decision: 'deny' })
  // The main process has already been asked about the call, so it is also told that nothing came
  // of it.
  expect(asked).toMatchObject([
    { type: 'policy-request' },
    { type: 'action-outcome-request', error: 'The call was not made.' },
  ])
})

// The model's input lacks the `url` and would be refused by itself. It passes because the planned
// input takes its place before the browser check.
test('a planned browser call is checked as it will be made', async () => {
  const input = { url: 'https://linkedin.example' }
  const { before } = startHookedRun({
    ...linkedIn,
    connectorReadPlan: [{ toolName: navigate, input }],
  })
  expect(await before(navigate, { nonsense: true })).toEqual({
    decision: 'allow',
    reason: 'standing-authority',
    updatedInput: input,
  })
})

test('the main process refuses a call in its own words', async () => {
  const { before, events } = startHookedRun(
    {},
    {
      policy: {
        allowed: false,
        rule: 'connector-write-disabled',
        denialMessage: 'Writes are off.',
      },
    },
  )
  // The model gets the denial message, while the rule and the policy version go into the event for
  // those who follow the run.
  expect(await before(draft)).toEqual({ decision: 'deny', reason: 'Writes are off.' })
  expect(events).toMatchObject([
    {
      type: 'policy',
      decision: 'blocked',
      rule: 'connector-write-disabled',
      policyVersion: 'policy-1',
    },
    { type: 'tool', toolName: draft, phase: 'failed' },
  ])
})

// An error in place of a verdict counts as a refusal. Its text becomes the reason, and the event
// names a rule of its own, so that it can be told from a real denial.
test('no answer about a call refuses it', async () => {
  const { before, events } = startHookedRun({}, { policy: { error: 'The policy is damaged.' } })
  expect(await before(draft)).toEqual({ decision: 'deny', reason: 'The policy is damaged.' })
  expect(events).toMatchObject([
    { type: 'policy', decision: 'blocked', rule: 'policy-service-unavailable' },
    { type: 'tool', phase: 'failed' },
  ])
})
