/*
 * Plays one turn of a scripted model against the session. run announces the session, checks
 * whether the account and its usage allow an answer, and then hands the request to decide, whose
 * steps come back through #take. Text goes out in pieces and whole; a tool call passes hooks and
 * permission before it is performed. The counters and the two flags are shared by these steps and
 * are not reset, so each turn needs its own instance. A result message closes the turn.
 */
import { decide } from '../model/decide.ts'
import { type Ending, type Failure, type Step, StepFailed, type ToolStep } from '../model/Model.ts'
import { readResult, streamTimes, streamWords } from '../model/streaming.ts'
import { hang } from '../Start.ts'
import { claudeSourceTools } from '../sources/claudeSources.ts'
import type { ClaudeSession, SessionMessage } from './ClaudeSession.ts'
import type { ToolResult } from './Host.ts'
import { nativeTools } from './nativeTools.ts'

export interface ContentBlock {
  type: string
  text?: string
}

/**
 * #use tells the two apart by whether the key error exists, so a success must not carry that key,
 * not even as undefined.
 */
type Outcome = { result: unknown } | { error: string }

/**
 * One answer to the user, as the model wants it. Like the agent it counts each tool call as a turn,
 * after which the model needs another one to go on.
 */
export class ClaudeTurn {
  #session: ClaudeSession
  #turns = 1
  #writtenLetters = 0
  #lastText = ''
  #isInterrupted = false
  #hasEnded = false

  constructor(session: ClaudeSession) {
    this.#session = session
  }

  /**
   * Only sets a flag: an await that is under way goes on, and the steps look at the flag before or
   * after it. #end then reports error_during_execution in place of the ending.
   */
  interrupt() {
    this.#isInterrupted = true
  }

  async run(content: string | ContentBlock[], instructions: string) {
    const { start, options, tools, id } = this.#session
    const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : content
    this.#sayInit()
    const asked = {
      agent: 'claude' as const,
      prompt: blocks.flatMap(({ text }) => text ?? []).join('\n\n'),
      instructions,
      schema: options.schema,
      folder: process.cwd(),
      sessionId: id,
      resumed: options.resume !== undefined,
      attachments: blocks.filter(({ type }) => type !== 'text').length,
      tools: [...tools.names],
      sources: options.allowed.filter((name) => /^mcp__claude/.test(name)),
    }
    // Comes after the init message, which a refused turn therefore sends too, and before decide,
    // which then never sees the prompt.
    const refusal = this.#refusal()
    if (refusal) return this.#fail(refusal)
    await this.#end(await decide(start, asked, (step) => this.#take(step)))
  }

  #sayInit() {
    const { start, options, tools } = this.#session
    const { models } = start.world.read('claude')
    const wanted = options.model ?? models[0]?.value
    const model = models.find(({ value }) => value === wanted)?.resolvedModel ?? wanted
    const isOffered: Record<string, boolean> = {
      ToolSearch: options.searchesTools,
      StructuredOutput: options.schema !== null,
    }
    this.#session.say({
      type: 'system',
      subtype: 'init',
      cwd: process.cwd(),
      model,
      effort: options.effort,
      tools: [
        ...Object.keys(nativeTools).filter((tool) => isOffered[tool] ?? true),
        ...tools.names,
        // The others are found by a search, if there is one.
        ...(options.searchesTools ? [] : claudeSourceTools(start.world).keys()),
      ],
      mcp_servers: [],
    })
  }

  /** Why the provider answers nothing at all. */
  #refusal(): Failure | undefined {
    const { account, usage } = this.#session.start.world.read('claude')
    if (!account) return { status: 401, message: 'Invalid API key · Please run /login' }
    const { five_hour, seven_day } = usage.rate_limits ?? {}
    // A missing window counts as 0. If both are full, the five-hour one is found first, so its
    // reset time is the one reported.
    const full = [five_hour, seven_day].find((window) => (window?.utilization ?? 0) >= 100)
    if (full) return { status: 429, message: 'Usage limit reached', resetsAt: full.resets_at }
  }

  async #take(step: Step): Promise<unknown> {
    if ('message' in step) return this.#say(step.message)
    if ('write' in step) return process.stdout.write(step.write)
    if ('hang' in step) return hang(step.hang === 'deaf')
    if ('exit' in step) {
      console.error('FATAL ERROR: Reached heap limit')
      process.exit(step.exit)
    }
    // The steps above work even after an interruption or the end of the turn. #isOverLimit is more
    // than a question: it sends the closing message the first time the limit is found to be
    // passed.
    if (this.#isInterrupted || this.#isOverLimit()) throw new StepFailed('The turn has ended.')
    if ('use' in step) return this.#use(step)
    if (this.#hasEnded) throw new StepFailed('The turn has ended.')
    if ('say' in step) return this.#stream(step.say)
    if ('end' in step) return this.#end({ text: step.end })
    if ('times' in step) return streamTimes(step.times, (piece) => this.#sayPiece(piece))
    throw new StepFailed('This agent cannot do that.')
  }

  /** In pieces, where the host wants them, and then whole. */
  async #stream(text: string) {
    const { start, options } = this.#session
    if (options.isStreamed) {
      const { pace } = start.world.read('claude')
      await streamWords(
        text,
        pace,
        () => this.#isInterrupted,
        (piece) => this.#sayPiece(piece),
      )
      // A text interrupted between its pieces is not sent whole, so it becomes neither the result
      // nor part of the token count.
      if (this.#isInterrupted) return
    }
    this.#lastText = text
    this.#writtenLetters += text.length
    this.#sayWhole({ type: 'text', text })
  }

  async #use({ use, id = `toolu_${crypto.randomUUID()}`, input = {}, response, error }: ToolStep) {
    const { hooks, options, start } = this.#session
    const tool = this.#fullName(use)
    // The hooks and the note share this object, so an input replaced by the first hook reaches the
    // tool, the second hook and the note, while the tool_use message has already gone out with the
    // original.
    const call = { tool_name: tool, tool_input: input, tool_use_id: id }
    this.#turns += 1
    this.#sayWhole({ type: 'tool_use', id: call.tool_use_id, name: tool, input })

    const decision = await hooks.run({ hook_event_name: 'PreToolUse', ...call })
    if (this.#isInterrupted) throw new StepFailed('The turn has ended.')
    if (decision.updatedInput) call.tool_input = decision.updatedInput
    // A hook's decision outranks the options, which are asked only if it gives none. A denial also
    // comes before an error that the step brings along, so a denied call is never performed.
    const { permissionDecision = options.permits(tool) ? 'allow' : 'deny' } = decision
    const outcome: Outcome =
      permissionDecision === 'deny'
        ? { error: decision.permissionDecisionReason ?? `Permission to use ${tool} was denied.` }
        : error
          ? { error }
          : await this.#perform(tool, call.tool_input, response)

    const failed = 'error' in outcome
    const after = await hooks.run({
      hook_event_name: failed ? 'PostToolUseFailure' : 'PostToolUse',
      ...call,
      ...(failed ? { error: outcome.error } : { tool_response: outcome.result }),
    })
    start.note({ call: { tool, input: call.tool_input, decision, after, ...outcome } })
    const content = failed ? outcome.error : textOf(after.updatedToolOutput ?? outcome.result)
    const result = {
      type: 'tool_result',
      tool_use_id: call.tool_use_id,
      content,
      is_error: failed,
    }
    this.#say({ type: 'user', message: { role: 'user', content: [result] } })
    // Thrown only after the tool_result has gone out, so that the tool_use with the same id
    // doesn't stay unanswered.
    if (failed) throw new StepFailed(content)
    return readResult(content)
  }

  async #perform(tool: string, input: object, response: unknown): Promise<Outcome> {
    const { start, tools } = this.#session
    try {
      // A response in the step takes the place of the real call; null and undefined do not.
      const result = await start.callTool(tool, () => response ?? this.#call(tool, input))
      if (claudeSourceTools(start.world).has(tool)) return { result: this.#connectorResult(result) }
      // A product tool that answers with an error has failed like any other.
      const isFailed = tools.names.includes(tool) && (result as ToolResult).isError
      return isFailed ? { error: textOf(result) } : { result }
    } catch (error) {
      return { error: (error as Error).message }
    }
  }

  #call(tool: string, input: object) {
    const { start, tools } = this.#session
    const { world } = start
    if (tools.names.includes(tool)) return tools.call(tool, input)
    if (nativeTools[tool]) return nativeTools[tool](input, world)
    const source = claudeSourceTools(world).get(tool)
    if (!source) throw new Error(`No such tool available: ${tool}`)
    return source.call(input, { world, tool })
  }

  #connectorResult(result: unknown) {
    const text = typeof result === 'string' ? result : JSON.stringify(result)
    if (text.length > longestResult) return this.#session.saveResult(text)
    return { content: [{ type: 'text', text }] }
  }

  /** Tavrin's tools are also known without their prefix, so that a rule fits both agents. */
  #fullName(tool: string) {
    // With mcp__a__read among the names, read becomes mcp__a__read. The first match wins, and a
    // name without one stays as it is, which native and source tools rely on.
    const { names } = this.#session.tools
    return names.find((name) => name === tool || name.endsWith(`__${tool}`)) ?? tool
  }

  /** Without another turn the model can't go on after a call. */
  #isOverLimit() {
    // With a limit of 1 the first call raises the count from 1 to 2 and is still performed; the
    // next step that checks finds the turn over and sends error_max_turns, unless the turn has
    // ended already.
    if (this.#turns <= this.#session.options.maxTurns) return false
    if (!this.#hasEnded) {
      this.#finish({ subtype: 'error_max_turns', is_error: true, errors: [] })
    }
    return true
  }

  async #end(ending: Ending) {
    if (this.#hasEnded || this.#isOverLimit()) return
    if (this.#isInterrupted) {
      return this.#finish({ subtype: 'error_during_execution', is_error: false, errors: [] })
    }
    if ('failure' in ending) return this.#fail(ending.failure)
    // With a schema the value travels as a StructuredOutput call, which adds a turn; without one
    // it is streamed as JSON text. The limit was checked above, so this call can pass it and still
    // end in success.
    const structured = 'value' in ending && this.#session.options.schema !== null
    if (structured) await this.#use({ use: 'StructuredOutput', input: ending.value as object })
    else if ('value' in ending) await this.#stream(JSON.stringify(ending.value))
    else if ('text' in ending) await this.#stream(ending.text)
    this.#finish({
      subtype: 'success',
      is_error: false,
      result: this.#lastText,
      ...(structured && { structured_output: ending.value }),
    })
  }

  #fail({ status = 500, message = 'The provider failed.', resetsAt, subtype }: Failure) {
    if (resetsAt) {
      const rate_limit_info = {
        status: 'rejected',
        resetsAt: Math.round(new Date(resetsAt).getTime() / 1000),
      }
      this.#say({ type: 'rate_limit_event', rate_limit_info })
    }
    // Without a subtype of its own a failure still reads success; is_error and api_error_status
    // are what mark it.
    this.#finish(
      subtype
        ? { subtype, is_error: true, errors: [message] }
        : { subtype: 'success', is_error: true, result: message, api_error_status: status },
    )
  }

  #finish(result: object) {
    // Four letters count as one token, rounded up: 10 letters give 3.
    const outputTokens = Math.ceil(this.#writtenLetters / 4)
    this.#say({
      type: 'result',
      num_turns: this.#turns,
      duration_ms: Math.round(process.uptime() * 1000),
      usage: { input_tokens: 1200, output_tokens: outputTokens },
      modelUsage: {
        main: {
          inputTokens: 1200,
          outputTokens,
          cacheReadInputTokens: 0,
          cacheCreationInputTokens: 0,
        },
      },
      permission_denials: [],
      ...result,
    })
  }

  #sayPiece(text: string) {
    const delta = { type: 'text_delta', text }
    this.#say({ type: 'stream_event', event: { type: 'content_block_delta', index: 0, delta } })
  }

  #sayWhole(block: object) {
    this.#say({ type: 'assistant', message: { role: 'assistant', content: [block] } })
  }

  #say(message: SessionMessage) {
    // The only place that sets the flag, so a result that comes in through a message step ends the
    // turn as well.
    if (message.type === 'result') this.#hasEnded = true
    this.#session.say(message)
  }
}

/** In letters; what is longer goes into a file. */
const longestResult = 100_000

/** What the model reads of a result. */
function textOf(result: unknown): string {
  const { content } = (result ?? {}) as { content?: unknown }
  if (!Array.isArray(content)) return typeof result === 'string' ? result : JSON.stringify(result)
  return content.map((part) => part.text ?? `[${part.type}]`).join('\n')
}
