/** The program that drives the agent, which also keeps its hooks and Tavrin's tools. */
export interface Initialize {
  subtype: 'initialize'
  /**
   * Each matcher names callbacks by id, since the functions stay in the host and are reached
   * through HostQuestions.ask.
   */
  hooks?: Partial<Record<HookEvent['hook_event_name'], { hookCallbackIds: string[] }[]>>
  sdkMcpServers?: string[]
  systemPrompt?: string[]
  appendSystemPrompt?: string
}

export interface HookDecision {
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

export interface ToolResult {
  content?: { type: string; text?: string }[]
  isError?: boolean
}

/** The agent's questions to its host. */
export class HostQuestions {
  #write: (message: object) => void
  #waiting = new Map<string, (response: unknown) => void>()
  #isListening = true

  constructor(write: (message: object) => void) {
    this.#write = write
  }

  /**
   * Resolves when settle gets the same id. After close nothing is written and the answer is an
   * empty object at once, so a caller can't hang.
   */
  ask(request: object) {
    if (!this.#isListening) return Promise.resolve<unknown>({})
    const request_id = crypto.randomUUID()
    this.#write({ type: 'control_request', request_id, request })
    return new Promise<unknown>((resolve) => this.#waiting.set(request_id, resolve))
  }

  /** A host that fails, which gives no response, has no opinion. */
  settle(requestId: string, response: unknown = {}) {
    // An unknown id does nothing, and neither does a second answer to the same question, because
    // the first removes its entry.
    this.#waiting.get(requestId)?.(response)
    this.#waiting.delete(requestId)
  }

  /** Nobody is left to answer. */
  close() {
    // Callers woken below may ask again; with the flag down they get an empty answer at once.
    this.#isListening = false
    for (const answer of this.#waiting.values()) answer({})
  }
}

export class Hooks {
  registered: Initialize['hooks'] = {}
  #host: HostQuestions
  #sessionId: string

  constructor(host: HostQuestions, sessionId: string) {
    this.#host = host
    this.#sessionId = sessionId
  }

  /** What the last hook with an opinion says. */
  async run(event: HookEvent) {
    let decision: HookDecision = {}
    for (const { hookCallbackIds } of this.registered?.[event.hook_event_name] ?? []) {
      for (const callback_id of hookCallbackIds) {
        const output = (await this.#host.ask({
          subtype: 'hook_callback',
          callback_id,
          tool_use_id: event.tool_use_id,
          input: { session_id: this.#sessionId, ...event },
        })) as { hookSpecificOutput?: HookDecision }
        // Callbacks are asked one at a time, and a later answer replaces the earlier one whole:
        // after a denial and then an updatedInput, only the updatedInput is left.
        decision = output.hookSpecificOutput ?? decision
      }
    }
    return decision
  }
}

/** The tools of the servers that live in the host. */
export class HostTools {
  #host: HostQuestions
  #names: string[] = []
  #messages = 0

  constructor(host: HostQuestions) {
    this.#host = host
  }

  /** As the model calls them. */
  get names(): readonly string[] {
    return this.#names
  }

  /**
   * Each server is initialized before it is asked for its tools, as the protocol wants. The names
   * are appended, so a server loaded twice would stand in the list twice.
   */
  async load(servers: string[]) {
    for (const server of servers) {
      await this.#ask(server, 'initialize', {
        protocolVersion: '2025-06-18',
        capabilities: {},
        clientInfo: { name: 'claude-code', version: '2.1.223' },
      })
      const { tools } = (await this.#ask(server, 'tools/list')) as { tools: { name: string }[] }
      this.#names.push(...tools.map(({ name }) => `mcp__${server}__${name}`))
    }
  }

  call(tool: string, input: object) {
    // The server name ends at the first double underscore after it starts: mcp__a__read__all gives
    // the server a and the tool read__all. A server name must therefore hold none itself.
    const [, server = '', name] = /^mcp__(.+?)__(.+)$/.exec(tool) ?? []
    return this.#ask(server, 'tools/call', { name, arguments: input }) as Promise<ToolResult>
  }

  async #ask(server_name: string, method: string, params: object = {}) {
    const message = { jsonrpc: '2.0', id: ++this.#messages, method, params }
    const answer = await this.#host.ask({ subtype: 'mcp_message', server_name, message })
    // A host without an answer, such as one that was closed, counts as an empty result.
    return (answer as { mcp_response?: { result: unknown } }).mcp_response?.result ?? {}
  }
}
