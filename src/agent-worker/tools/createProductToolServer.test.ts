/*
 * Drives the product tool server with the messages a client would send, and checks what the main
 * process is asked, what the model reads and which events the run emits. `startServer` joins a
 * main process that only records and answers, a real `AgentRun` and a transport held in memory,
 * then makes the opening handshake. Each call to it gives a new server with its own `requests` and
 * `events`, so the tests share just the loaded SDK and the constants.
 */
import { beforeAll, expect, test } from 'vitest'
import { ControlledToolFailure } from '../../shared/errors/controlledToolFailure.ts'
import type { ActionReceipt } from '../../shared/records/actionPolicy.ts'
import { LocalToolArguments, type LocalToolName } from '../../shared/records/localTools.ts'
import type { RunMode } from '../../shared/records/runProfiles.ts'
import { buildToolList } from '../../shared/runtime/buildToolList.ts'
import { loadAgentSdk } from '../agentSdk.ts'
import { AgentRun } from '../run/AgentRun.ts'
import { createProductToolServer } from './createProductToolServer.ts'

/**
 * Filled before the tests run, so it may be read inside a test or `startServer`, but not in the
 * tables of `test.each`, which are built earlier.
 */
let sdk: Awaited<ReturnType<typeof loadAgentSdk>>
beforeAll(async () => {
  sdk = await loadAgentSdk()
})

/**
 * Routine runs below get this interactive list too, so their missing artifact event comes from the
 * run's mode and not from the tools.
 */
const tools = buildToolList('interactive', Object.keys(LocalToolArguments) as LocalToolName[])
const digest = 'a'.repeat(64)
const receipt: ActionReceipt = {
  schemaVersion: 1,
  receiptId: 'receipt',
  intentFingerprint: digest,
  status: 'succeeded',
  providerOperationId: null,
  evidenceHash: null,
  reconciliationState: 'not-needed',
  policyVersion: 'v1',
  occurredAt: '2030-05-01T08:00:00.000Z',
  message: 'Done.',
}
const report = {
  artifactKind: 'file',
  artifactId: digest,
  revision: digest,
  displayName: 'report.pdf',
  relativePath: 'report.pdf',
  mediaType: 'application/pdf',
  operation: 'created',
} as const

test('the agent accepts the input of every tool', async () => {
  // The SDK leaves out a tool whose input it cannot describe, and only warns.
  const { call } = await startServer()
  const { tools: offered } = (await call('tools/list')) as { tools: { name: string }[] }
  expect(offered.map(({ name }) => name)).toEqual(tools.map(({ name }) => name))
})

test('the main process gets a call with its defaults filled in, and never an invalid one', async () => {
  const { callTool, requests } = await startServer()
  await callTool('memory_related', { documentId: 'budget' })
  expect(requests).toEqual([
    ['run', 'memory_related', { documentId: 'budget', direction: 'both', offset: 0, limit: 20 }],
  ])
  expect(await callTool('memory_related', { documentId: '' })).toMatchObject({ isError: true })
  // With the unknown name left out, nothing would be changed and the call would succeed.
  const misnamed = { selector: 'Invoice', date: '2030-05-01' }
  expect(await callTool('obligation_reschedule', misnamed)).toMatchObject({ isError: true })
  // `max` is no field here. Dropped in silence, it would leave the model with the default limit of
  // 20 where it asked for 5.
  expect(await callTool('memory_related', { documentId: 'd', max: 5 })).toMatchObject({
    isError: true,
  })
  // Still the one valid call: the three refused ones ended before `requestProductTool`.
  expect(requests).toHaveLength(1)
})

test.each<{ name: string; tool: string; input?: object; result: unknown; shown: unknown }>([
  { name: 'a whole record', tool: 'memory_read', result: { id: 'd' }, shown: { id: 'd' } },
  { name: 'no result', tool: 'memory_read', result: undefined, shown: null },
  {
    name: 'the answer beside a receipt',
    tool: 'obligation_complete',
    result: { result: { items: [] }, actionReceipt: receipt },
    shown: { items: [] },
  },
  {
    name: 'all, when what stands beside the answer is no receipt',
    tool: 'connector_status',
    result: { result: 1, actionReceipt: { status: 'succeeded' } },
    shown: { result: 1, actionReceipt: { status: 'succeeded' } },
  },
  {
    name: 'only the answer of a local tool',
    tool: 'file_undo',
    result: { result: { path: 'a.md' }, receipt: {} },
    shown: { path: 'a.md' },
  },
])('the model gets $name', async ({ tool, result, shown }) => {
  const { callTool } = await startServer(() => result)
  // `connector_status` has no entry in `inputs`; the `undefined` lets `callTool` fall back to an
  // empty object.
  expect(textOf(await callTool(tool, inputs[tool]))).toEqual(shown)
})

test('the model sees the pixels of an image; without them the call fails', async () => {
  const image = { data: 'AAAA', mimeType: 'image/png', width: 1, height: 1 }
  let result: unknown = { result: { image } }
  const { callTool } = await startServer(() => result)
  expect(await callTool('file_view_image', { path: 'a.png' })).toMatchObject({
    content: [{ type: 'image', data: 'AAAA', mimeType: 'image/png' }],
  })
  // Now there is an answer but no image. `readToolResult` runs outside the handler's `try`, so
  // what it throws reaches the SDK, which makes an error result of it.
  result = { result: { path: 'a.png' }, actionReceipt: receipt }
  expect(await callTool('file_view_image', { path: 'a.png' })).toMatchObject({ isError: true })
})

test.each<[RunMode, string[]]>([
  ['interactive', ['artifact', 'receipt']],
  ['routine', ['receipt']],
])('a written file in a run of mode %s gives the events %j', async (mode, types) => {
  const result = { result: {}, actionReceipt: receipt, artifacts: [report] }
  const { callTool, events } = await startServer(() => result, mode)
  await callTool('file_write', { path: 'report.pdf', content: '' })
  // The order is checked too: the handler reports artifacts before the receipt. In a routine run
  // `onArtifact` is still called but emits nothing.
  expect(events.map(({ type }) => type)).toEqual(types)
})

test('the model reads why a call was refused, but nothing of an internal failure', async () => {
  const failure = {
    code: 'policy-blocked' as const,
    message: 'That task change was not directly authorized by the current message.',
    recovery: 'Ask.',
    issues: [],
    authorizationReason: 'not-requested' as const,
  }
  let thrown: Error = new ControlledToolFailure(failure)
  const { callTool, events } = await startServer(() => {
    throw thrown
  })
  const refused = await callTool('memory_read', { documentId: 'd' })
  expect(refused).toMatchObject({ isError: true })
  expect(textOf(refused)).toEqual(failure)

  thrown = new Error('Tavrin gave no answer to this request.')
  expect(textOf(await callTool('memory_read', { documentId: 'd' }))).toMatchObject({
    code: 'internal',
    message: 'The controlled tool failed.',
  })
  // The handler returns from its `catch` before artifacts or a receipt are read, so neither
  // failure may leave an event.
  expect(events).toEqual([])
})

const inputs: Record<string, object> = {
  memory_read: { documentId: 'd' },
  obligation_complete: { selectors: ['Invoice'] },
  file_undo: { undoToken: '7d444840-9dc0-41d1-b245-5ffdce74fad2' },
}

/** The server as the agent sees it, and what it asks of the main process. */
async function startServer(answer: () => unknown = () => null, mode: RunMode = 'interactive') {
  const requests: unknown[][] = []
  const events: { type: string }[] = []
  const main = {
    async requestProductTool(...request: unknown[]) {
      requests.push(request)
      return answer()
    },
  }
  const request = { runId: 'run', workspaceId: 'w', workspacePath: '/w', prompt: 'Hello', mode }
  const run = new AgentRun(request, (event) => events.push(event))
  const { instance } = createProductToolServer(sdk, main, run, tools)

  // Answered calls stay in the map, because the next id is its size plus one; removing them would
  // give an id out twice.
  const replies = new Map<number, (result: unknown) => void>()
  type Transport = Parameters<typeof instance.connect>[0]
  const transport: Transport = {
    async start() {},
    async close() {},
    async send(message) {
      // Only `result` is read: a protocol error would resolve the call with `undefined`. A message
      // whose id nobody waits for is passed over.
      const { id, result } = message as { id: number; result: unknown }
      replies.get(id)?.(result)
    },
  }
  // Connecting sets `onmessage` on the transport. A call made earlier would go nowhere and its
  // promise would never settle.
  await instance.connect(transport)
  const call = (method: string, params: Record<string, unknown> = {}) => {
    const id = replies.size + 1
    return new Promise<unknown>((resolve) => {
      // Registered before the message goes out, so that an answer finds its waiting call however
      // soon it comes.
      replies.set(id, resolve)
      transport.onmessage?.({ jsonrpc: '2.0', id, method, params })
    })
  }
  const clientInfo = { name: 'test', version: '1.0.0' }
  await call('initialize', { protocolVersion: '2025-06-18', capabilities: {}, clientInfo })
  const callTool = (name: string, input: object = {}) =>
    call('tools/call', { name, arguments: input })
  return { call, callTool, requests, events }
}

function textOf(result: unknown) {
  return JSON.parse((result as { content: [{ text: string }] }).content[0].text)
}
