/*
 * Makes source calls in a started application, where a scripted agent asks for them while its run
 * is active. `startSources` opens the permissions and lets a test put in its own sources, and
 * `during` hands the test a function for calls and returns what came of them. The first two tests
 * cover the two routes: a source without `call` is read by a run of its own, one with `call` is
 * asked at once. The last follows a draft whose connection breaks after the change was made.
 */
import { expect, test } from 'vitest'
import { startAgents } from '../../../test/agents/startAgents.ts'
import { startAiShell } from '../../../test/support/startAiShell.ts'
import { startTalking } from '../../../test/support/startTalking.ts'
import type { ReadWatcher } from '../policy/connectorPorts.ts'
import type { SourceToolDefinition } from './sourcePorts.ts'

const gmail = 'mcp__claude_ai_Gmail__search_threads'
const codexGmail = 'mcp__codex_gmail__'

const define = (name: string, readOnly = true): SourceToolDefinition => ({
  name,
  description: '',
  inputSchema: {},
  connectorId: 'gmail',
  runtimeProviderId: name.includes('codex') ? 'openai' : 'anthropic',
  readOnly,
})

/** The application with sources that the user allows, and a way to call them while a run goes on. */
async function startSources(allowed: string[]) {
  const shell = await startAiShell()
  const { workspace } = shell.shell
  const { calls } = workspace.require('sources')
  const { sources, connected } = workspace.require('connectors')
  // Replaced before a run starts: the tools under test count as allowed, and the account check
  // lets them pass.
  shell.services.runtime.ports.allowedSources = async () => ({ tools: allowed, accountIds: [] })
  connected.authorizeAccount = async () => ({ allowed: true, account: null })
  return {
    ...shell,
    sources,
    governor: workspace.require('policy').governor,
    async during(
      providerId: string,
      work: (call: (toolName: string, input?: object) => Promise<unknown>) => unknown,
    ) {
      const call = (toolName: string, input: object = {}) =>
        calls.executeConnectorToolCall({
          runId: 'run-1',
          mode: 'interactive',
          toolName,
          input: { ...input },
        })
      let done: unknown
      // The calls are made inside the agent's answer, because `executeConnectorToolCall` looks for
      // an active run.
      shell.agents.when('mail?', async () => {
        done = await work(call)
      })
      await shell.run(providerId, 'Any mail?', { allowedConnectorTools: allowed })
      return done
    },
  }
}

test('what only an agent reaches is read by a run of its own, for the run that asked', async () => {
  const { during, sources, governor } = await startSources([
    `${gmail}`,
    'mcp__claude_ai_Gmail__create_draft',
  ])
  // Without `call`, a read goes through an agent. The added `pageSize` shows below that the
  // validated arguments are used, not the ones asked for.
  sources.anthropic = {
    tools: async () => [define(gmail), define('mcp__claude_ai_Gmail__create_draft', false)],
    validateSourceArguments: (_, input) => ({ ...input, pageSize: 1 }),
  }
  const reads: object[] = []
  const watcher: ReadWatcher = {
    // `callerRunId` is the run that made the call, `runId` the one it was made for.
    readSucceeded: ({ runId, callerRunId, input }) =>
      void reads.push({ runId, isOwnCall: callerRunId === runId, input }),
  }
  governor.watchReads(watcher)
  // The second tool is allowed but changes something, the third isn't allowed at all, so they fail
  // for different reasons.
  const answers = await during('anthropic', async (call) => [
    await call(gmail, { query: 'contract' }),
    await call('mcp__claude_ai_Gmail__create_draft').catch(String),
    await call('mcp__claude_ai_Gmail__get_thread').catch(String),
  ])
  expect(answers).toEqual([
    { result: expect.anything() },
    expect.stringContaining('requires its native action adapter'),
    expect.stringContaining('not enabled for this work'),
  ])
  expect(JSON.stringify(answers)).toContain('Contract for the new office')
  expect(reads).toEqual([
    { runId: 'run-1', isOwnCall: false, input: { query: 'contract', pageSize: 1 } },
  ])
})

test('other sources are called at once, as far as the user allows it, and leave a receipt', async () => {
  // The star lets the draft tool through as well, so its refusal below comes from the governor.
  const { during, sources } = await startSources([`${codexGmail}*`])
  const called: unknown[] = []
  sources.openai = {
    tools: async () => [
      define(`${codexGmail}search_email_ids`),
      define(`${codexGmail}create_draft`, false),
    ],
    async call(toolName, input) {
      // Noted before the failure, so the list also shows a call that reached the source and
      // failed.
      called.push(input)
      if (called.length > 1) throw new Error('Mailbox offline')
      // A source may say what it wants.
      return { result: toolName, actionReceipt: { status: 'succeeded' } }
    },
  }
  const answers = await during('openai', async (call) => [
    await call(`${codexGmail}search_email_ids`, { query: 'a' }),
    await call(`${codexGmail}search_email_ids`, { query: 'b' }).catch(String),
    await call(`${codexGmail}create_draft`).catch(String),
  ])
  // The source's own `actionReceipt` stays inside `result`, apart from the real one beside it. The
  // offline read is thrown on, since its outcome isn't uncertain.
  expect(answers).toEqual([
    {
      result: { result: `${codexGmail}search_email_ids`, actionReceipt: { status: 'succeeded' } },
      actionReceipt: expect.objectContaining({ message: 'Connector read completed.' }),
    },
    'Error: Mailbox offline',
    expect.stringContaining('Write access is turned off'),
  ])
  // The draft is missing here: it was refused before the source was asked.
  expect(called).toEqual([{ query: 'a' }, { query: 'b' }])
})

test('a change that may have been made is no failure to the AI, and the user hears of it', async () => {
  const agents = await startAgents()
  const { request, send, endOf, read } = await startTalking(agents)
  const allowed = { enabled: true, readEnabled: true, writeEnabled: true }
  // Without write access the draft would be refused before it reached the source, and no doubt
  // could arise.
  await request('connectors.authority.update', { connectorId: 'gmail', ...allowed })
  await request('connectors.catalog', { refresh: true, providerId: 'openai' })
  // The draft is made first and then the connection breaks, so the error alone can't tell what
  // happened.
  agents.order('create_draft', { error: 'socket hang up', actsFirst: true })
  let answer: unknown
  agents.when('draft', async (model) => {
    const input = { subject: 'Plan', payload: { body: { content: 'One' } } }
    answer = await model.use('connector_tool_call', {
      toolName: `${codexGmail}create_draft`,
      input,
    })
    return 'Saved, I hope.'
  })
  const { runId, conversationId } = await send('Write a draft')
  await endOf(runId)
  expect(answer).toMatchObject({ code: 'uncertain-outcome' })
  await expect.poll(async () => (await read(conversationId)).summary.attention).toBe('uncertain')
})
