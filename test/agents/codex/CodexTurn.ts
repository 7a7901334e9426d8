/*
 * Plays one turn: decide hands over steps, #take carries each out, and the client hears of it
 * through the server. An ending can come from a step, from what decide returns, from a refusal or
 * from an interruption; only the first one counts. Streamed text stays open until the next step
 * shows that it was commentary or the end makes it the final answer. The thread is read when the
 * turn begins, and #finish adds to its totals and saves it before it reports completion.
 */
import { decide } from '../model/decide.ts'
import { type Ending, type Failure, type Step, StepFailed, type ToolStep } from '../model/Model.ts'
import { readResult, streamTimes, streamWords } from '../model/streaming.ts'
import { hang } from '../Start.ts'
import type { AppServer } from './AppServer.ts'
import { toStrictForm } from './strictForm.ts'
import { saveThread, type Thread } from './threads.ts'

interface ToolAnswer {
  success: boolean
  contentItems: { type: string; text?: string }[]
}

/** One answer in a thread, as the model wants it. */
export class CodexTurn {
  readonly id = crypto.randomUUID()
  #server: AppServer
  #thread: Thread
  #schema: Record<string, unknown> | null
  /** A message whose place in the turn is known only when the next one begins. */
  #open: { id: string; text: string } | undefined
  #stop = new AbortController()
  /**
   * A step can end the turn while decide is still running and later returns an ending of its own;
   * this flag makes the second one harmless.
   */
  #hasEnded = false

  constructor(server: AppServer, thread: Thread, schema: Record<string, unknown> | null) {
    this.#server = server
    this.#thread = thread
    this.#schema = schema
  }

  interrupt() {
    // Does three things at once: it wins the race in run, makes later steps fail in #take and
    // tells a running stream to stop.
    this.#stop.abort()
  }

  async run(input: Record<string, unknown>[]) {
    this.#notify('turn/started', { turn: { id: this.id, status: 'inProgress' } })
    const { start } = this.#server
    const { id, folder, instructions, tools, turns } = this.#thread
    // Inputs without text add nothing to the prompt: the texts "a" and "b" with an image between
    // them give "a", a blank line and "b", with one attachment. A thread counts as resumed once
    // any turn of it has finished, even a failed one.
    const asked = {
      agent: 'codex' as const,
      prompt: input.flatMap(({ text }) => text ?? []).join('\n\n'),
      instructions,
      schema: this.#schema,
      folder,
      sessionId: id,
      resumed: turns > 0,
      attachments: input.filter(({ type }) => type === 'image').length,
      tools,
      sources: [],
    }
    const refusal = this.#refusal()
    const interrupted = new Promise<'interrupted'>((resolve) =>
      this.#stop.signal.addEventListener('abort', () => resolve('interrupted')),
    )
    // A refusal keeps decide from being called at all. Losing the race does not stop decide; it
    // goes on until its next step is thrown back.
    const ending = refusal
      ? { failure: refusal }
      : await Promise.race([decide(start, asked, (step) => this.#take(step)), interrupted])
    await this.#end(ending)
  }

  /** Why the provider answers nothing at all. */
  #refusal(): Failure | undefined {
    const { account, limits } = this.#server.start.world.read('codex')
    if (!account) return { status: 401, message: 'Your access token could not be refreshed.' }
    // One used up window of any limit is enough: 100 percent refuses the turn, 99 does not, and a
    // missing window counts as 0.
    const windows = Object.values(limits).flatMap(({ primary, secondary }) => [primary, secondary])
    if (windows.some((window) => (window?.usedPercent ?? 0) >= 100)) {
      return { status: 429, message: "You've hit your usage limit." }
    }
  }

  async #take(step: Step): Promise<unknown> {
    if (this.#stop.signal.aborted) throw new StepFailed('The turn has ended.')
    // Another step follows, so the text before it cannot have been the final answer.
    this.#closeMessage('commentary')
    // Stands before the check below on purpose: tool calls still go through after the turn has
    // ended by itself, while all other steps fail. An interruption stops both.
    if ('use' in step) return this.#use(step)
    if (this.#hasEnded) throw new StepFailed('The turn has ended.')
    if ('say' in step) return this.#stream(step.say)
    if ('end' in step) return this.#end({ text: step.end })
    if ('ask' in step) return this.#askUser(step.ask)
    if ('approve' in step) return this.#ask(`item/${step.approve}/requestApproval`, {})
    if ('message' in step) return this.#server.write(this.#addressed(step.message))
    if ('write' in step) return process.stdout.write(step.write)
    if ('times' in step) return streamTimes(step.times, (piece) => this.#sayPiece(piece))
    if ('hang' in step) return hang(step.hang === 'deaf')
    if ('exit' in step) process.exit(step.exit)
    throw new StepFailed('This agent cannot do that.')
  }

  async #stream(text: string) {
    const id = crypto.randomUUID()
    // Only remembered here; item/completed follows from #closeMessage, once the phase is known.
    this.#open = { id, text }
    const { pace } = this.#server.start.world.read('codex')
    await streamWords(
      text,
      pace,
      () => this.#stop.signal.aborted,
      (piece) => this.#sayPiece(piece, id),
    )
  }

  /**
   * Pieces of a times step share the fixed id and never become an open message, so no
   * item/completed follows them.
   */
  #sayPiece(delta: string, itemId = 'times') {
    this.#notify('item/agentMessage/delta', { itemId, delta })
  }

  async #use({ use, id = crypto.randomUUID(), input = {}, response, error }: ToolStep) {
    // A step that brings its own error or response is settled here, and the client never hears of
    // the call.
    if (error) throw new StepFailed(error)
    if (response !== undefined) return response
    // Claude's name of the same tool, so that a rule fits both agents.
    const tool = use.replace(/^mcp__tav__/, '')
    const answer = await this.#ask('item/tool/call', { callId: id, tool, arguments: input })
    const { success, contentItems } = answer as ToolAnswer
    // Items without text show as their type: a text "a" and an item of type image give "a" and
    // "[image]" on two lines.
    const text = contentItems.map((item) => item.text ?? `[${item.type}]`).join('\n')
    // Noted before the failure is thrown, so that failed calls are on record too.
    this.#server.start.note({
      call: { tool, input, ...(success ? { result: text } : { error: text }) },
    })
    if (!success) throw new StepFailed(text)
    return readResult(text)
  }

  async #askUser(questions: object[]) {
    const { answers } = (await this.#ask('item/tool/requestUserInput', { questions })) as {
      answers: Record<string, { answers: string[] }>
    }
    // Takes off one layer: { q1: { answers: ['Yes'] } } becomes { q1: ['Yes'] }.
    return Object.fromEntries(Object.entries(answers).map(([id, given]) => [id, given.answers]))
  }

  #ask(method: string, params: object) {
    const itemId = crypto.randomUUID()
    return this.#server
      .ask(method, { threadId: this.#thread.id, turnId: this.id, itemId, ...params })
      .catch((error: Error) => {
        throw new StepFailed(error.message)
      })
  }

  async #end(ending: Ending | 'interrupted') {
    if (this.#hasEnded) return
    // Set before the first await, so that an ending which arrives while the answer is streaming is
    // dropped.
    this.#hasEnded = true
    if (ending === 'interrupted') return this.#finish('interrupted')
    if ('failure' in ending) return this.#finish('failed', describe(ending.failure))
    if (!('silent' in ending)) {
      // #stream overwrites the open message, so an earlier text has to be completed first or it
      // would get lost.
      this.#closeMessage('commentary')
      await this.#stream('text' in ending ? ending.text : this.#answerText(ending.value))
    }
    // After a silent ending nothing was streamed above, so a text that is still open from the last
    // step becomes the final answer.
    this.#closeMessage('final_answer')
    this.#finish('completed')
  }

  #answerText(value: unknown) {
    return JSON.stringify(this.#schema ? toStrictForm(value, this.#schema) : value)
  }

  async #finish(status: 'completed' | 'interrupted' | 'failed', error: object | null = null) {
    const { totals } = this.#thread
    // Each turn costs the same, whatever its status: two turns on a new thread make 2400 and 200.
    // The totals belong to the thread, so they survive a resume.
    totals.inputTokens += 1200
    totals.outputTokens += 100
    const total = { ...totals, cachedInputTokens: 0, reasoningOutputTokens: 0 }
    this.#notify('thread/tokenUsage/updated', { tokenUsage: { total } })
    this.#thread.turns += 1
    // Comes before turn/completed, so that a client which reacts to that message finds the turn
    // already counted in the file.
    saveThread(this.#thread)
    await this.#server.start.beginAction('codex turn/completed')
    this.#notify('turn/completed', { turn: { id: this.id, status, error, items: [] } })
  }

  #closeMessage(phase: 'commentary' | 'final_answer') {
    if (!this.#open) return
    this.#notify('item/completed', { item: { type: 'agentMessage', ...this.#open, phase } })
    this.#open = undefined
  }

  #notify(method: string, params: Record<string, unknown>) {
    this.#server.write(this.#addressed({ method, params }))
  }

  #addressed({ params, ...message }: Record<string, unknown>) {
    const own = { threadId: this.#thread.id, turnId: this.id }
    // The given params come last, so a message step can name another thread or turn than this one.
    return { ...message, params: { ...own, ...(params as object) } }
  }
}

/** The provider's answer comes as a text within the message. */
function describe({ status, message = 'The provider failed.' }: Failure) {
  const kinds: Record<number, string> = {
    400: 'badRequest',
    401: 'unauthorized',
    429: 'usageLimitExceeded',
  }
  // Without a status the message stays plain text. With one it is wrapped as JSON: 429 is labelled
  // usageLimitExceeded, and an unlisted one such as 500 other.
  if (status === undefined) return { message, codexErrorInfo: null }
  const error = { type: status === 400 ? 'invalid_request_error' : 'error', message }
  const codexErrorInfo = kinds[status] ?? 'other'
  return { message: JSON.stringify({ type: 'error', status, error }), codexErrorInfo }
}
