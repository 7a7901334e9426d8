/*
 * Holds one conversation with the SDK over the standard streams. Each input line is sorted by
 * type: a control response settles a question that the agent asked, a control request is answered
 * directly, and a user message starts a `ClaudeTurn`. The turn works through the session's hooks,
 * tools and `say`. What `initialize` brings is only stored and takes effect with the next user
 * message, so it has to come first. When the input closes, the session waits for its work and then
 * exits.
 */
import { createInterface } from 'node:readline'
import type { Start } from '../Start.ts'
import { ClaudeTurn, type ContentBlock } from './ClaudeTurn.ts'
import { Hooks, HostQuestions, HostTools, type Initialize } from './Host.ts'
import { readOptions } from './options.ts'
import { runProjectCommands } from './projectSettings.ts'
import { saveMessage, saveToolResult, sessionExists } from './sessionFiles.ts'

type Received =
  | { type: 'control_response'; response: { request_id: string; response: unknown } }
  | { type: 'control_request'; request_id: string; request: Initialize | { subtype: string } }
  | { type: 'user'; message: { content: string | ContentBlock[] } }

export interface SessionMessage {
  type?: string
  message?: { role: string; content: unknown }
  [field: string]: unknown
}

/**
 * The agent as its SDK drives it: messages and requests on the standard streams, a line each.
 *
 * Like the agent it finishes its work when its input closes: its calls are then judged by nobody.
 */
export class ClaudeSession {
  readonly start: Start
  readonly options
  readonly id: string
  readonly hooks: Hooks
  readonly tools: HostTools
  #host = new HostQuestions((message) => this.#write(message))
  #initialize: Initialize = { subtype: 'initialize' }
  #turn: ClaudeTurn | undefined
  /**
   * The work on the latest user message, for which the end of the process waits.
   */
  #work = Promise.resolve()

  constructor(start: Start) {
    this.start = start
    this.options = readOptions(start.arguments)
    // A resumed session keeps its id, so new messages join the transcript that is already there.
    this.id = this.options.resume ?? crypto.randomUUID()
    this.hooks = new Hooks(this.#host, this.id)
    this.tools = new HostTools(this.#host)
  }

  listen() {
    const { resume } = this.options
    if (resume && !sessionExists(this.start.world.folder, resume)) {
      console.error(`No conversation found with session ID: ${resume}`)
      process.exitCode = 1
      // Nothing listens to the input yet, so the process ends by itself with the code set above.
      return
    }
    if (this.options.readsProject) runProjectCommands(process.cwd())
    const input = createInterface({ input: process.stdin })
    // Lines are not held back while a turn works: it may be waiting for a control response that
    // comes by this same stream.
    input.on('line', (line) => this.#receive(JSON.parse(line)))
    input.on('close', () => {
      // No answer can arrive any more, so the host learns of it before the wait for the work
      // begins.
      this.#host.close()
      const end = () => process.exit()
      // Failed work ends the process as well, with the same exit code.
      this.#work.then(end, end)
    })
  }

  /** Writes a message of the session, which the transcript keeps too if it belongs there. */
  say(message: SessionMessage) {
    // The message is spread last, so a field of its own, such as `parent_tool_use_id`, wins over
    // the one given here.
    this.#write({
      session_id: this.id,
      uuid: crypto.randomUUID(),
      parent_tool_use_id: null,
      ...message,
    })
    if (message.type === 'user' || message.type === 'assistant') {
      this.#save(message.type, message.message?.content)
    }
  }

  /** Keeps what is too long for the model in a file, and gives what it reads instead. */
  saveResult(text: string) {
    const file = saveToolResult(this.start.world.folder, this.id, text)
    const size = text.length.toLocaleString('en-US')
    return `Error: result (${size} characters) exceeds maximum allowed tokens. Output has been saved to ${file}.`
  }

  async #receive(message: Received) {
    if (message.type === 'control_response') {
      this.#host.settle(message.response.request_id, message.response.response)
      return
    }
    this.start.note({ received: { ...message } })
    if (message.type === 'control_request') await this.#answer(message.request_id, message.request)
    // Nothing is awaited before this for a user message, so `#work` is set before the input's
    // close can be handled.
    if (message.type === 'user') this.#work = this.#answerUser(message.message.content)
  }

  async #answer(request_id: string, request: Initialize | { subtype: string }) {
    if (request.subtype === 'initialize') this.#initialize = request as Initialize
    // Comes before the order, whose delay would otherwise hold the interruption back.
    if (request.subtype === 'interrupt') this.#turn?.interrupt()
    const order = await this.start.beginAction(`claude ${request.subtype}`)
    // Written as it is in place of the response, so an order can also send what is no valid
    // message.
    if (order?.output !== undefined) return process.stdout.write(order.output)
    const response = order?.error
      ? { subtype: 'error', request_id, error: order.error }
      : { subtype: 'success', request_id, response: order?.answer ?? this.#tell(request.subtype) }
    this.#write({ type: 'control_response', response })
  }

  #tell(subject: string) {
    const { account, models, skills, usage } = this.start.world.read('claude')
    if (subject === 'reload_skills') return { skills }
    if (subject === 'get_usage') return { behaviors: null, ...usage }
    // Other requests, such as `interrupt`, succeed with an empty answer.
    if (subject !== 'initialize') return {}
    return {
      commands: skills,
      models,
      account: account ? { email: account.email, subscriptionType: usage.subscription_type } : {},
    }
  }

  async #answerUser(content: string | ContentBlock[]) {
    const { hooks = {}, sdkMcpServers = [], systemPrompt, appendSystemPrompt } = this.#initialize
    // Hooks and tools are set anew for each user message, and before its turn, which uses them.
    this.hooks.registered = hooks
    await this.tools.load(sdkMcpServers)
    this.#save('user', content)
    this.#turn = new ClaudeTurn(this)
    // The appended prompt wins if both are given; the parts of the other are joined by blank
    // lines.
    await this.#turn.run(content, appendSystemPrompt ?? systemPrompt?.join('\n\n') ?? '')
  }

  #save(type: 'user' | 'assistant', content: unknown) {
    if (this.options.isSaved) saveMessage(this.start.world.folder, this.id, type, content)
  }

  #write(message: object) {
    process.stdout.write(`${JSON.stringify(message)}\n`)
  }
}
