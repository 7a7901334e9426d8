/*
 * Tests the Codex agent over its own line protocol: each test starts the agents, spawns the app
 * server and exchanges one JSON message per line with it. connect keeps what arrives until a test
 * asks for it, by method or by request id, and openThread does the handshake that comes before a
 * turn. The tests cover tool calls, resumed threads, sign-in, interruption and the tools of the
 * apps.
 */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, onTestFinished, test } from 'vitest'
import type { StandInAgents } from './StandInAgents.ts'
import { startAgents } from './startAgents.ts'

/** Those that these tests read. */
interface Params {
  turn?: { status: string }
  item?: object
}
interface Result {
  thread: { id: string }
  turn: { id: string }
  loginId: string
  account: object | null
  data: { tools: Record<string, Tool> }[]
  nextCursor: null
  structuredContent: { message_ids: string[]; responses: object[]; events: object[] }
}
interface Tool {
  name: string
  _meta: object
}
interface Message {
  id?: number | string
  method?: string
  params?: Params
  result?: Result
  error?: { code: number; message: string }
}

/** A plain exchange with the agent: no client of ours stands between. */
function connect(agents: StandInAgents) {
  const child = spawn(agents.codex, ['app-server', '--stdio'], {
    env: { ...process.env, CODEX_HOME: join(agents.folder, 'codex-home') },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  // Also ends a process whose test failed midway or whose turn never finishes.
  onTestFinished(() => void child.kill('SIGKILL'))
  const received: Message[] = []
  const listeners = new Set<() => void>()
  createInterface({ input: child.stdout }).on('line', (line) => {
    received.push(JSON.parse(line))
    for (const listener of listeners) listener()
  })
  const next = (isMeant: (message: Message) => boolean) =>
    new Promise<Message>((resolve) => {
      const look = () => {
        // Takes the earliest match out of the list, so a message is handed out once and asking for
        // the same method again gives the next one.
        const found = received.findIndex(isMeant)
        if (found < 0) return
        listeners.delete(look)
        resolve(received.splice(found, 1)[0]!)
      }
      // Added before the first look, because a look that finds something removes itself. The other
      // way round a listener that is done would stay and swallow a later message.
      listeners.add(look)
      look()
    })
  const send = (message: object) => child.stdin.write(`${JSON.stringify(message)}\n`)
  let ids = 0
  return {
    child,
    received,
    send,
    told: (method: string) => next((message) => message.method === method),
    request: (method: string, params: object = {}) => {
      const id = ++ids
      send({ id, method, params })
      // The other side numbers its own requests, which may carry the same id; those have a method,
      // a response has none.
      return next((message) => message.id === id && !message.method)
    },
  }
}

async function openThread(server: ReturnType<typeof connect>, params: object = {}) {
  // The server refuses threads until it is initialized, as the test of resumed threads shows.
  await server.request('initialize')
  server.send({ method: 'initialized' })
  const { result } = await server.request('thread/start', { cwd: '/work', ...params })
  return result!.thread.id
}

const text = (text: string) => [{ type: 'text', text, text_elements: [] }]

test('a turn with a tool call, whose answer takes the strict form', async () => {
  const agents = await startAgents()
  agents.when('board', async (model) => {
    await model.say('Let me look.')
    return { title: await model.use('memory_read', { documentId: 'board' }) }
  })
  const server = connect(agents)
  const threadId = await openThread(server, { dynamicTools: [{ name: 'memory_read' }] })
  // The strict form of a field that may be left out: the answer has to say whether it is present.
  // The script returns no note, which therefore arrives as present false with a null value.
  const optional = {
    description: 'An optional field. …',
    type: 'object',
    properties: { present: { type: 'boolean' }, value: { anyOf: [{ type: 'string' }] } },
  }
  const outputSchema = { type: 'object', properties: { title: { type: 'string' }, note: optional } }
  const { result } = await server.request('turn/start', {
    threadId,
    input: text('The board?'),
    outputSchema,
  })

  const call = await server.told('item/tool/call')
  expect(call.params).toMatchObject({ threadId, turnId: result!.turn.id, tool: 'memory_read' })
  // The text is itself JSON, a string in quotes, and the title in the answer below is Q3 without
  // them.
  server.send({
    id: call.id,
    result: { success: true, contentItems: [{ type: 'inputText', text: '"Q3"' }] },
  })
  const { params } = await server.told('turn/completed')
  expect(params).toMatchObject({ threadId, turn: { status: 'completed', error: null } })
  // Nothing above waited for item/completed, so both messages are still in the list, in the order
  // they came.
  const messages = server.received.filter(({ method }) => method === 'item/completed')
  expect(messages.map((message) => message.params!.item)).toMatchObject([
    { text: 'Let me look.', phase: 'commentary' },
    { text: '{"title":"Q3","note":{"present":false,"value":null}}', phase: 'final_answer' },
  ])
})

test('threads outlive the process, and unknown ones are refused', async () => {
  const agents = await startAgents()
  const first = connect(agents)
  const threadId = await openThread(first)
  first.child.kill()
  const second = connect(agents)
  // The refusal holds even for a thread that exists; the same request works once initialize is
  // done.
  expect((await second.request('thread/resume', { threadId })).error!.message).toBe(
    'Not initialized',
  )
  await second.request('initialize')
  expect((await second.request('thread/resume', { threadId })).result!.thread.id).toBe(threadId)
  expect((await second.request('thread/resume', { threadId: 'gone' })).error).toEqual({
    code: -32600,
    message: 'no rollout found for thread id gone',
  })
})

test('a sign-in ends in the browser', async () => {
  const agents = await startAgents({ codex: { account: null } })
  const server = connect(agents)
  await server.request('initialize')
  expect((await server.request('account/read')).result!.account).toBeNull()
  const { result } = await server.request('account/login/start', { type: 'chatgpt' })
  agents.signIn('codex', 'anna@home.example')
  // The id ties the notice to the sign-in that was started above.
  expect((await server.told('account/login/completed')).params).toMatchObject({
    loginId: result!.loginId,
    success: true,
  })
  expect((await server.request('account/read')).result!.account).toMatchObject({
    type: 'chatgpt',
    email: 'anna@home.example',
  })
})

test('an interrupted turn ends at once', async () => {
  const agents = await startAgents()
  agents.when('wait', async (model) => {
    await model.say('Waiting')
    // Never resolves, so that only the interruption can end the turn.
    await new Promise(() => {})
  })
  const server = connect(agents)
  const threadId = await openThread(server)
  const { result } = await server.request('turn/start', { threadId, input: text('Wait') })
  // The first piece of text shows that the turn is under way before it is interrupted.
  await server.told('item/agentMessage/delta')
  await server.request('turn/interrupt', { threadId, turnId: result!.turn.id })
  expect((await server.told('turn/completed')).params!.turn!.status).toBe('interrupted')
})

test('the apps of ChatGPT read the same mailbox', async () => {
  const agents = await startAgents()
  const server = connect(agents)
  const threadId = await openThread(server)
  const tools = new Map<string, Tool>()
  // Begins without a cursor and follows nextCursor until a page has none, since the tools can be
  // spread over several pages.
  for (let cursor = null; ; ) {
    const { result } = await server.request('mcpServerStatus/list', { threadId, cursor })
    for (const each of result!.data) {
      for (const tool of Object.values(each.tools)) tools.set(tool.name, tool)
    }
    cursor = result!.nextCursor
    if (!cursor) break
  }
  const call = async (tool: string, input: object) => {
    const { _meta } = tools.get(tool)!
    const params = { threadId, server: 'codex_apps', tool, arguments: input, _meta }
    return (await server.request('mcpServer/tool/call', params)).result!
  }
  const found = await call('gmail.search_email_ids', { query: 'is:unread' })
  const { message_ids } = found.structuredContent
  // The ids found by the search are passed on; the match on a list of one also checks that only
  // one message is unread.
  const { structuredContent } = await call('gmail.batch_read_email', { message_ids })
  expect(structuredContent.responses).toMatchObject([
    {
      id: message_ids[0],
      label_ids: ['INBOX', 'UNREAD'],
      payload: { mime_type: 'multipart/mixed' },
    },
  ])

  agents.order('gmail', { status: 429, retryAfter: 30 })
  expect(await call('gmail.get_profile', {})).toMatchObject({
    isError: true,
    structuredContent: { status: 429, headers: { 'retry-after': '30' } },
  })
  // The order concerned gmail alone, so the calendar still answers.
  const events = await call('google_calendar.search_events', {})
  expect(events.structuredContent.events).toMatchObject([{ summary: 'Office contract' }])
})
