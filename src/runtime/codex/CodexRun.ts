/*
 * Turns what the agent reports of one turn into stamped run events on a queue. Notifications enter
 * through `receive` and leave through `emit`; the end of the turn goes through `finish`, which
 * settles usage and open questions before the closing event is published. Once `ended` is set,
 * nothing more is emitted, and `onEnd` lets the owner drop the run. The owner shares some of the
 * state: it sets `turnId`, `cancelled` and `interrupted`, and reads `turnEnded` to know whether
 * there is still a turn to interrupt.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { sourceFailureDiagnostics } from '../../shared/diagnostics/sourceFailureDiagnostics.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import type { ProductTool } from '../../shared/runtime/buildToolList.ts'
import { type RunEventContent, runEventStamp } from '../../shared/runtime/runEventStamp.ts'
import type { RunEventQueue } from '../RunEventQueue.ts'
import { RunFeed } from '../RunFeed.ts'
import type { ToolAnswer } from './answerToolCall.ts'
import type { TurnNotification } from './appServerMessages.ts'
import { CodexTurnUsageTracker, type TokenTotals } from './CodexTurnUsageTracker.ts'
import { decodeStrictOutput } from './decodeStrictOutput.ts'
import { mapCodexError } from './mapCodexError.ts'
import { RunQuestions } from './RunQuestions.ts'

interface Needs {
  request: RunRequest
  threadId: string
  tools: readonly ProductTool[]
  /** What the thread had used before; null when nobody knows. */
  tokensBefore: TokenTotals | null
  onEvent(event: RunEvent): void
  onEnd(run: CodexRun): void
}

interface RunFailure {
  code: string
  message: string
}

/**
 * How many events may wait unread before the run is given up as a provider failure.
 */
const longestBacklog = 20_000

/** One turn of ChatGPT: what the agent tells of it becomes the events of a run, with one end. */
export class CodexRun {
  readonly request: RunRequest
  readonly threadId: string
  readonly tools: ReadonlyMap<string, ProductTool>
  readonly events: RunEventQueue
  readonly questions: RunQuestions
  /** By call id: an agent that repeats a call gets the same answer. */
  readonly calls = new Map<string, { signature: string; answer: Promise<ToolAnswer> }>()
  readonly tokenUsage: CodexTurnUsageTracker
  /** Null until the agent has named the turn. */
  turnId: string | null = null
  /** The agent has said that the turn is over. */
  turnEnded = false
  /**
   * Set by the owner. The run still takes events until it ends, but its tool calls and questions
   * are refused from then on.
   */
  cancelled = false
  /** The agent was asked to end the turn. */
  interrupted = false
  ended = false

  #needs: Needs
  #stamp: ReturnType<typeof runEventStamp>
  #feed: RunFeed
  /**
   * The latest completed message that was not commentary. With an output schema it is parsed as
   * the result when the turn ends.
   */
  #finalText = ''
  #completedItems = new Set<string>()
  /**
   * One timer serves the whole run, so the short limit after a cancel takes the place of the long
   * one set at the beginning.
   */
  #timer: NodeJS.Timeout | undefined

  constructor(needs: Needs) {
    this.#needs = needs
    this.request = needs.request
    this.threadId = needs.threadId
    this.tools = new Map(needs.tools.map((tool) => [tool.name, tool]))
    this.tokenUsage = new CodexTurnUsageTracker(needs.tokensBefore)
    this.questions = new RunQuestions((content) => this.emit(content))
    this.#stamp = runEventStamp(needs.request)
    const { request, onEvent } = needs
    this.#feed = new RunFeed({ request, onEvent, provider: 'openai', limit: longestBacklog })
    this.events = this.#feed.events
  }

  /** Replaces what was to happen later. */
  doLater(delayMs: number, work: () => void) {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(work, delayMs)
  }

  emit(content: RunEventContent) {
    if (this.ended) return
    // `finish` can end up here too: if its usage event finds the queue full, the run closes with
    // this failure, and the end that `finish` was given comes too late.
    if (this.events.isFull) {
      const message = 'ChatGPT answered faster than Tavrin could read.'
      return this.#close({ code: 'provider', message })
    }
    this.#feed.publish(this.#stamp(content))
  }

  receive({ method, parameters }: TurnNotification) {
    switch (method) {
      case 'turn/started':
        this.turnId = parameters.turn.id
        return
      case 'item/agentMessage/delta': {
        const { delta, itemId } = parameters
        this.emit({ type: 'assistant', text: delta, partial: true, itemId })
        return
      }
      case 'item/completed':
        this.#completeItem(parameters.item)
        return
      case 'turn/completed':
        // Set before the run ends, because ending it makes the owner interrupt any turn that still
        // seems to be going.
        this.turnEnded = true
        this.#endTurn(parameters.turn)
    }
  }

  /** Once: whatever ends the run later comes too late. */
  finish(failure?: RunFailure) {
    if (this.ended) return
    // Usage comes first, while the run is still open: after `#close` an emitted event would be
    // dropped.
    const usage = this.tokenUsage.finish(failure !== undefined)
    if (usage) this.emit({ type: 'token-usage', usage })
    this.questions.cancelAll()
    this.#close(failure)
  }

  #close(failure?: RunFailure) {
    if (this.ended) return
    // Set before anything else, so that whatever cancelling the questions would emit is dropped
    // and the event below stays the last.
    this.ended = true
    clearTimeout(this.#timer)
    // Those that a full queue had no room to close.
    this.questions.cancelAll()
    const last = this.#stamp(
      failure
        ? { type: 'failed', ...failure, recoverable: failure.code !== 'invalid-request' }
        : { type: 'completed', sessionId: this.threadId },
    )
    // Published past `emit`, which refuses everything by now and would also stop at a full queue.
    this.#feed.publish(last)
    this.#needs.onEnd(this)
  }

  #completeItem({ id, type, text, phase }: CompletedItem) {
    if (this.#completedItems.has(id)) return
    this.#completedItems.add(id)
    if (type !== 'agentMessage' || text === undefined) return
    // A message without a phase, or with an unknown one, counts as final.
    const assistantPhase = phase === 'commentary' ? 'commentary' : 'final'
    if (assistantPhase === 'final') this.#finalText = text
    this.emit({ type: 'assistant', text, partial: false, itemId: id, assistantPhase })
  }

  #endTurn({ status, error }: { status?: unknown; error?: unknown }) {
    if (status === 'interrupted') return this.finish(runCancelled)
    if (status !== 'completed') {
      const { failure, ...told } = mapCodexError(error)
      diagnostics.capture('runtime.failed', error, sourceFailureDiagnostics(failure))
      return this.finish(told)
    }
    const { outputSchema } = this.request
    if (outputSchema) {
      // Text that is not JSON and JSON that does not fit the schema end the same way, as a missing
      // result.
      try {
        const value = decodeStrictOutput(JSON.parse(this.#finalText), outputSchema)
        this.emit({ type: 'structured-output', value })
      } catch {
        const message = 'ChatGPT did not return the required result format. Try again.'
        return this.finish({ code: 'structured-output-missing', message })
      }
    }
    this.finish()
  }
}

type CompletedItem = Extract<TurnNotification, { method: 'item/completed' }>['parameters']['item']

export const runCancelled = { code: 'cancelled', message: 'Run cancelled.' }
