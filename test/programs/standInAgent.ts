import { appendFileSync, readFileSync } from 'node:fs'
import { createInterface } from 'node:readline'

/**
 * Stands for the command-line agent: speaks its protocol on the standard streams and does what the
 * script in its working folder says, as if the model had wanted it. Notes what it was given.
 *
 * Like the agent it counts each tool call as a turn, after which the model needs another one to go
 * on, and finishes its work when its input closes: its calls are then judged by nobody.
 */
export interface AgentScript {
  steps: AgentStep[]
  /** Tools that the session begins with, beside the product's. */
  tools?: string[]
  /** Answers to the SDK's requests, by their kind. */
  answers?: Record<string, object>
}

export type AgentStep =
  /** Writes a message, with the session's id unless it brings its own. */
  | { say: object }
  | { write: string }
  /**
   * Calls a tool through the hooks. The agent's own tools and connectors give `response`; an input
   * of `<attached>` is the path of the attached file.
   */
  | { use: string; input?: object; response?: unknown; error?: string }
  /** Streams so many pieces of text, each the reading of the system's clock when it was written. */
  | { times: number }
  /** Crashes, with words on its error output that say nothing about the account. */
  | { exit: number }
  /** Ends only by a signal. */
  | { hang: true }

export interface AgentNotes {
  pid: number
  arguments: string[]
  environment: NodeJS.ProcessEnv
  initialize: Record<string, unknown>
  prompt: unknown
  /** The product's tools, as the model would call them. */
  offered: string[]
  calls: { tool: string; decision: HookDecision; result?: unknown; after?: HookDecision }[]
}

interface HookDecision {
  permissionDecision?: 'allow' | 'deny'
  permissionDecisionReason?: string
  updatedInput?: object
  additionalContext?: string
  updatedToolOutput?: unknown
}

interface HookEvent {
  hook_event_name: 'PreToolUse' | 'PostToolUse' | 'PostToolUseFailure'
  tool_name: string
  tool_input: object
  tool_use_id: string
  tool_response?: unknown
  error?: string
}

interface Initialize {
  subtype: 'initialize'
  hooks?: Partial<Record<HookEvent['hook_event_name'], { hookCallbackIds: string[] }[]>>
  sdkMcpServers?: string[]
}

type Received =
  | { type: 'control_response'; response: { request_id: string; response: unknown } }
  | { type: 'control_request'; request_id: string; request: Initialize | { subtype: string } }
  | { type: 'user'; message: { content: unknown } }

const script: AgentScript = JSON.parse(readFileSync('agent-script.json', 'utf8'))
const sessionId = `session-${process.pid}`
const waiting = new Map<string, (response: unknown) => void>()
let session: Initialize = { subtype: 'initialize' }
let attachedPath: string | undefined
let numbers = 0
let isListening = true
let isInterrupted = false
let work = Promise.resolve()

note({ pid: process.pid, arguments: process.argv.slice(2), environment: process.env })
const input = createInterface({ input: process.stdin })
input.on('line', (line) => receive(JSON.parse(line)))
input.on('close', () => {
  isListening = false
  for (const answer of waiting.values()) answer({})
  const end = () => process.exit()
  work.then(end, end)
})

function receive(message: Received) {
  if (message.type === 'control_response') {
    waiting.get(message.response.request_id)?.(message.response.response)
  } else if (message.type === 'control_request') {
    const { request_id, request } = message
    const response = { subtype: 'success', request_id, response: answer(request) }
    write({ type: 'control_response', response })
  } else if (message.type === 'user') {
    work = follow(message.message.content)
  }
}

async function follow(prompt: unknown) {
  const offered = await offeredTools()
  note({ prompt, offered })
  attachedPath = / path=\\"([^"\\]+)/.exec(JSON.stringify(prompt))?.[1]
  const tools = [...(script.tools ?? []), ...offered]
  say({ type: 'system', subtype: 'init', model: 'stand-in-model', tools })

  const limit = process.argv.find((argument) => argument.startsWith('--max-turns='))
  const maxTurns = limit ? Number(limit.split('=')[1]) : Number.POSITIVE_INFINITY
  let turn = 1
  for (const step of script.steps) {
    if (turn > maxTurns) return say({ type: 'result', subtype: 'error_max_turns', is_error: true })
    await perform(step)
    if (isInterrupted) return say({ type: 'result', subtype: 'error_during_execution' })
    if ('use' in step) turn += 1
  }
}

function answer(request: Initialize | { subtype: string }) {
  const scripted = script.answers?.[request.subtype]
  if (request.subtype === 'interrupt') isInterrupted = true
  if (request.subtype !== 'initialize') return scripted ?? {}
  session = request as Initialize
  note({ initialize: { ...request } })
  return { commands: [], models: [], account: {}, ...scripted }
}

async function offeredTools() {
  const names: string[] = []
  for (const server of session.sdkMcpServers ?? []) {
    await askServer(server, 'initialize', {
      protocolVersion: '2025-06-18',
      capabilities: {},
      clientInfo: { name: 'stand-in', version: '1.0.0' },
    })
    const { tools } = (await askServer(server, 'tools/list')) as { tools: { name: string }[] }
    names.push(...tools.map(({ name }) => `mcp__${server}__${name}`))
  }
  return names
}

async function perform(step: AgentStep) {
  if ('say' in step) say(step.say)
  if ('write' in step) process.stdout.write(step.write)
  if ('use' in step) await callTool(step)
  if ('times' in step) await streamTimes(step.times)
  if ('exit' in step) {
    console.error('FATAL ERROR: Reached heap limit')
    process.exit(step.exit)
  }
  if ('hang' in step) {
    setInterval(() => {}, 1000)
    await new Promise(() => {})
  }
}

async function callTool(step: Extract<AgentStep, { use: string }>) {
  const tool = step.use
  const tool_input: object = JSON.parse(
    JSON.stringify(step.input ?? {}).replace('<attached>', attachedPath ?? ''),
  )
  const call = { tool_name: tool, tool_input, tool_use_id: `call-${++numbers}` }
  const block = { type: 'tool_use', id: call.tool_use_id, name: tool, input: call.tool_input }
  say({ type: 'assistant', message: { role: 'assistant', content: [block] } })

  const decision = await runHooks({ hook_event_name: 'PreToolUse', ...call })
  if (isInterrupted) return
  const isDenied = decision.permissionDecision === 'deny'
  const error = isDenied ? decision.permissionDecisionReason : step.error
  if (decision.updatedInput) call.tool_input = decision.updatedInput
  if (error) {
    const after = await runHooks({ hook_event_name: 'PostToolUseFailure', ...call, error })
    return note({ calls: [{ tool, decision, after }] })
  }
  const [, server, name] = /^mcp__(tav)__(.+)$/.exec(tool) ?? []
  const result = server
    ? await askServer(server, 'tools/call', { name, arguments: call.tool_input })
    : step.response
  // A product tool that answers with an error has failed like any other.
  const after = (result as { isError?: boolean } | undefined)?.isError
    ? await runHooks({ hook_event_name: 'PostToolUseFailure', ...call, error: 'Failed' })
    : await runHooks({ hook_event_name: 'PostToolUse', ...call, tool_response: result })
  note({ calls: [{ tool, decision, result, after }] })
}

async function runHooks(event: HookEvent) {
  let decision: HookDecision = {}
  for (const { hookCallbackIds } of session.hooks?.[event.hook_event_name] ?? []) {
    for (const callback_id of hookCallbackIds) {
      const hook = { subtype: 'hook_callback', callback_id, tool_use_id: event.tool_use_id }
      const output = await ask({ ...hook, input: { session_id: sessionId, ...event } })
      decision = (output as { hookSpecificOutput?: HookDecision }).hookSpecificOutput ?? decision
    }
  }
  return decision
}

async function askServer(server_name: string, method: string, params: object = {}) {
  const message = { jsonrpc: '2.0', id: ++numbers, method, params }
  const response = await ask({ subtype: 'mcp_message', server_name, message })
  return (response as { mcp_response: { result: unknown } }).mcp_response.result
}

function ask(request: object) {
  const request_id = `ask-${++numbers}`
  if (!isListening) return {}
  write({ type: 'control_request', request_id, request })
  return new Promise<unknown>((resolve) => waiting.set(request_id, resolve))
}

async function streamTimes(count: number) {
  for (let index = 0; index < count; index++) {
    const text = String(process.hrtime.bigint())
    say({ type: 'stream_event', event: { type: 'content_block_delta', delta: { text } } })
    await new Promise((resolve) => setTimeout(resolve, 2))
  }
}

function say(message: object) {
  write({ session_id: sessionId, uuid: crypto.randomUUID(), parent_tool_use_id: null, ...message })
}

function write(message: object) {
  process.stdout.write(`${JSON.stringify(message)}\n`)
}

function note(notes: Partial<AgentNotes>) {
  appendFileSync('agent-notes.jsonl', `${JSON.stringify(notes)}\n`)
}
