/*
 * Serves JSON requests line by line on the standard streams and finds the handler for each in a
 * table by its method. A line without a method settles a question that the server asked earlier; a
 * line with a method and an id is answered, though an order from beginAction can replace, delay or
 * pad that answer. Accounts, limits and models are read from the world at each request, while
 * threads, running turns and pending sign-ins are held in memory here. A client has to send
 * initialize first, and turn/start finds only threads that this process has started or resumed.
 */
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import type { Start } from '../Start.ts'
import { waitForSignIn } from '../signIn.ts'
import { callCodexTool, codexApps, codexToolPage } from '../sources/codexSources.ts'
import type { SourceError } from '../sources/SourceTool.ts'
import type { CodexWorld } from '../worldFiles.ts'
import { CodexTurn } from './CodexTurn.ts'
import { readThread, saveThread, type Thread } from './threads.ts'

type Params = Record<string, unknown>

/**
 * One shape for three kinds of line: a request has an id and a method, a notification only a
 * method, an answer an id with a result or an error.
 */
interface Message {
  id?: number | string
  method?: string
  params?: Params
  result?: unknown
  error?: { message: string }
}

/** A request that the agent refuses. */
class RpcError extends Error {
  readonly code: number

  /**
   * The default is JSON-RPC's code for an invalid request. Errors that carry no code leave
   * #receive as -32603, an internal error.
   */
  constructor(message: string, code = -32600) {
    super(message)
    this.code = code
  }
}

/** The agent as a server on its standard streams: one JSON object a line, requests both ways. */
export class AppServer {
  readonly start: Start
  #isInitialized = false
  #threads = new Map<string, Thread>()
  /**
   * Holds turns from their creation until their run is over, so that turn/interrupt finds nothing
   * afterwards.
   */
  #turns = new Map<string, CodexTurn>()
  #asked = new Map<string, (answer: Message) => void>()
  /**
   * Sign-ins still waiting for an outcome. Taking an id out settles it, so either the cancellation
   * or the completion is told, not both.
   */
  #logins = new Set<string>()

  constructor(start: Start) {
    this.start = start
  }

  listen() {
    const input = createInterface({ input: process.stdin })
    input.on('line', (line) => this.#receive(JSON.parse(line)))
    // Running turns do not keep the process alive once the client has closed its end.
    input.on('close', () => process.exit())
  }

  notify(method: string, params: object) {
    this.write({ method, params })
  }

  /** Asks the program that has started the server. */
  async ask(method: string, params: object) {
    const id = crypto.randomUUID()
    this.write({ id, method, params })
    // Waits until a line without a method brings this id back, however long that takes. An error
    // in it is thrown here, and CodexTurn turns it into a failed step.
    const { result, error } = await new Promise<Message>((resolve) => this.#asked.set(id, resolve))
    if (error) throw new RpcError(error.message)
    return result
  }

  write(message: object) {
    process.stdout.write(`${JSON.stringify(message)}\n`)
  }

  /**
   * The line listener does not wait for this, so a slow or delayed request holds up no later one.
   * Answers can therefore leave in another order than the requests came, and the client has to
   * match them by id.
   */
  async #receive(message: Message) {
    const { id, method } = message
    if (method === undefined) {
      this.#asked.get(String(id))?.(message)
      return
    }
    this.start.note({ received: { ...message } })
    if (id === undefined) return
    const order = await this.start.beginAction(`codex ${method}`, 'later')
    // The handler runs even if the order brings its own answer, so its effects on threads and the
    // world happen all the same. Both outcomes become a plain object here, which keeps a refusal
    // from ending as an unhandled rejection.
    const answer = await this.#handle(message).then(
      (result) => ({ id, result: order?.answer ?? result }),
      ({ code = -32603, message }: RpcError) => ({ id, error: { code, message } }),
    )
    if (order?.delay) await wait(order.delay)
    // Raw output wins over an ordered error, and that over the handler's answer. Padding makes the
    // line longer without touching the result: 5000 adds a field of 5000 spaces.
    if (order?.output !== undefined) process.stdout.write(`${order.output}\n`)
    else if (order?.error) this.write({ id, error: { code: -32603, message: order.error } })
    else this.write({ ...answer, ...(order?.padding && { padding: ' '.repeat(order.padding) }) })
  }

  async #handle(message: Message) {
    if ('jsonrpc' in message) throw new RpcError('Invalid request: unknown field `jsonrpc`')
    const { method = '', params = {} } = message
    // This comes before the lookup, so an unknown method sent too early is told "Not initialized"
    // as well.
    if (method !== 'initialize' && !this.#isInitialized) throw new RpcError('Not initialized')
    const handler = this.#handlers[method]
    if (!handler) throw new RpcError(`Invalid request: unknown variant \`${method}\``)
    return handler(params)
  }

  #handlers: Record<string, (params: Params) => unknown> = {
    initialize: () => {
      if (this.#isInitialized) throw new RpcError('Already initialized')
      this.#isInitialized = true
      return { userAgent: `codex/${this.#world.version}`, codexHome: process.env.CODEX_HOME }
    },
    'account/read': () => {
      const { account } = this.#world
      return { account: account && { type: 'chatgpt', ...account }, requiresOpenaiAuth: true }
    },
    'account/login/start': () => this.#startLogin(),
    'account/login/cancel': ({ loginId }) => {
      // Taking the id out is all that cancels: #followLogin goes on waiting, but finds its id gone
      // and stays silent.
      const status = this.#logins.delete(String(loginId)) ? 'canceled' : 'notFound'
      return { status }
    },
    'account/logout': () => {
      this.start.world.change('codex', (codex) => {
        codex.account = null
      })
      this.notify('account/updated', { authMode: null, planType: null })
      return {}
    },
    'account/rateLimits/read': () => {
      const { limits, account } = this.#world
      const planType = account?.planType ?? null
      // Each limit gets the account's plan, or null when signed out. The entry under the key codex
      // is then given a second time as rateLimits.
      const withPlan = Object.entries(limits).map(([id, limit]) => [id, { ...limit, planType }])
      const rateLimitsByLimitId = Object.fromEntries(withPlan)
      return { rateLimits: rateLimitsByLimitId.codex, rateLimitsByLimitId }
    },
    'model/list': () => ({ data: this.#world.models, nextCursor: null }),
    'skills/list': ({ cwds }) => ({
      data: (cwds as string[]).map((cwd) => ({ cwd, skills: this.#world.skills, errors: [] })),
    }),
    'thread/start': (params) => {
      // Of each tool only the name is kept. Without a model in the request the first one of the
      // world is taken, so that list must not be empty then.
      const thread: Thread = {
        id: crypto.randomUUID(),
        model: (params.model as string | undefined) ?? this.#world.models[0]!.model,
        folder: String(params.cwd),
        instructions: String(params.developerInstructions ?? ''),
        tools: ((params.dynamicTools ?? []) as { name: string }[]).map(({ name }) => name),
        isEphemeral: params.ephemeral === true,
        totals: { inputTokens: 0, outputTokens: 0 },
        turns: 0,
      }
      return this.#openThread(thread)
    },
    'thread/resume': ({ threadId, model, developerInstructions }) => {
      const id = String(threadId)
      // The copy in memory comes first: it is the only one an ephemeral thread has. Empty or
      // absent overrides leave the thread's model and instructions as they were.
      const thread = this.#threads.get(id) ?? readThread(id)
      if (!thread) throw new RpcError(`no rollout found for thread id ${id}`)
      if (model) thread.model = String(model)
      if (developerInstructions) thread.instructions = String(developerInstructions)
      return this.#openThread(thread)
    },
    'turn/start': ({ threadId, input, outputSchema }) => {
      // Files are not searched here, so a thread from an earlier process must go through
      // thread/resume first.
      const thread = this.#threads.get(String(threadId))
      if (!thread) throw new RpcError(`thread not found: ${threadId}`)
      const turn = new CodexTurn(this, thread, (outputSchema as Params | undefined) ?? null)
      // Registered before the answer leaves, so that an interruption sent right after it finds the
      // turn.
      this.#turns.set(turn.id, turn)
      // The answer with the turn's id leaves first, unless it is held up.
      setImmediate(async () => {
        await turn.run(input as Params[])
        this.#turns.delete(turn.id)
      })
      return { turn: { id: turn.id, status: 'inProgress', items: [], error: null } }
    },
    'turn/interrupt': ({ turnId }) => {
      const turn = this.#turns.get(String(turnId))
      if (!turn) throw new RpcError(`no active turn to interrupt`)
      turn.interrupt()
      return {}
    },
    'app/installed': () => ({ apps: codexApps(this.start.world) }),
    'mcpServerStatus/list': ({ cursor }) =>
      codexToolPage(this.start.world, (cursor as string | undefined) ?? null),
    'mcpServer/tool/call': async ({ tool, arguments: input, _meta }) => {
      const { link_id } = (_meta ?? {}) as { link_id?: string }
      const { world } = this.start
      const call = () => callCodexTool(world, String(tool), (input ?? {}) as object, link_id)
      try {
        const result = await this.start.callTool(String(tool), call)
        const content = [{ type: 'text', text: JSON.stringify(result) }]
        return { isError: false, structuredContent: result, content }
      } catch (error) {
        // A failed tool is still a successful answer in the protocol, marked by isError. That way
        // the status and headers of the failure reach the caller, which an RPC error would not
        // carry.
        const { message, status, headers } = error as SourceError
        const structuredContent = { message, status, headers }
        return { isError: true, structuredContent, content: [{ type: 'text', text: message }] }
      }
    },
  }

  get #world() {
    return this.start.world.read('codex')
  }

  #openThread(thread: Thread) {
    this.#threads.set(thread.id, thread)
    // Saved before any turn has run, so that a later process can resume the thread; saveThread
    // skips ephemeral ones.
    saveThread(thread)
    return { thread: { id: thread.id, cwd: thread.folder }, model: thread.model }
  }

  /** Answers with the page to sign in on, and tells when that has happened there. */
  #startLogin() {
    const loginId = crypto.randomUUID()
    this.#logins.add(loginId)
    // Not awaited, because the address has to reach the client before anyone can sign in there.
    this.#followLogin(loginId)
    const query = new URLSearchParams({ response_type: 'code', state: loginId })
    const authUrl = `https://auth.openai.com/oauth/authorize?${query}`
    return { type: 'chatgpt', loginId, authUrl }
  }

  async #followLogin(loginId: string) {
    const account = (await waitForSignIn(this.start.world, 'codex')) as CodexWorld['account']
    // The id is missing if the sign-in was canceled in the meantime, and then nothing is told.
    if (!this.#logins.delete(loginId)) return
    const error = account ? null : 'The sign-in was denied.'
    this.notify('account/login/completed', { loginId, success: account !== null, error })
    if (account) {
      this.notify('account/updated', { authMode: 'chatgpt', planType: account.planType })
    }
  }
}
