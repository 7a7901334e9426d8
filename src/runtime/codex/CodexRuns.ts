/*
 * Starts, routes and ends the runs that share one agent connection. `start` checks the account,
 * opens the connection, prepares the input, opens a thread and begins a turn on it; from then on
 * `receive` and `answer` find the run by thread and turn id. A run id is in `#starts` until
 * `start` settles and in `#runs` from the opened thread to the run's end, so for a while it is in
 * both, and `cancel` looks in both. When a conversation ends, its token totals and last turn id
 * are kept for the next run on that thread.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import { rewriteCommunicationPreviewRun } from '../../shared/runtime/rewriteCommunicationPreviewRun.ts'
import { userEvent } from '../../shared/runtime/userEvent.ts'
import { loadWorkspaceInstructions } from '../loadWorkspaceInstructions.ts'
import type { RunHandle } from '../ProviderRuntime.ts'
import type { RuntimePorts } from '../RuntimePorts.ts'
import { answerToolCall } from './answerToolCall.ts'
import { askAppServer, readNotification, turnOf } from './appServerMessages.ts'
import type { CodexConnection } from './CodexConnection.ts'
import { CodexRun, runCancelled } from './CodexRun.ts'
import { noTokens, parseCodexTokenTotals } from './CodexTurnUsageTracker.ts'
import type { JsonRpcStdioClient, RpcParameters } from './JsonRpcStdioClient.ts'
import { inactiveQuestionError, needsConversationError } from './RunQuestions.ts'
import { ThreadMemory } from './ThreadMemory.ts'
import {
  isConversation,
  threadParameters,
  toolsForThread,
  usesWorkspaceInstructions,
} from './threadParameters.ts'
import { toStrictOutputSchema } from './toStrictOutputSchema.ts'
import { type Skill, turnInput } from './turnInput.ts'

interface Needs {
  connection: CodexConnection
  ports: RuntimePorts
  /** Fails when the account can't be used, or is another one. */
  requireAccount(accountScope: string | undefined): Promise<void>
  skills(): ReadonlyMap<string, Skill>
}

/**
 * A run that lasts this long is cancelled just as if the user had done it.
 */
const longestRun = 30 * 60_000
/** How long the agent may take to end a turn that was cancelled. */
const stopLimit = 5000
/**
 * Longer than `stopLimit`, so a cancelled run can end while the agent still owes its answer to the
 * interrupt.
 */
const interruptLimit = 10_000

/** All runs with ChatGPT, each in a thread of its own. */
export class CodexRuns {
  #needs: Needs
  /** Those whose turn has not begun. */
  #starts = new Map<string, AbortController>()
  #runs = new Map<string, CodexRun>()
  #threads = new ThreadMemory()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async start(given: RunRequest): Promise<RunHandle> {
    const request = rewriteCommunicationPreviewRun(given)
    const { runId } = request
    // Nothing is awaited between this check and the entry in `#starts`, so two simultaneous starts
    // of one run cannot both pass.
    if (this.#starts.has(runId) || this.#runs.has(runId)) {
      throw new ProductError('conflict', 'This run is already active.')
    }
    const stop = new AbortController()
    this.#starts.set(runId, stop)
    try {
      const run = await this.#begin(request, stop.signal)
      return {
        runId,
        sessionId: run.threadId,
        events: run.events,
        cancel: () => this.cancel(runId),
      }
    } catch (failure) {
      // Whatever else went wrong then is of no interest.
      stop.signal.throwIfAborted()
      throw failure
    } finally {
      this.#starts.delete(runId)
    }
  }

  async cancel(runId: string) {
    // Before a run exists this is all there is to stop: `#begin` notices the signal at its next
    // check, and `start` rejects with this error.
    this.#starts.get(runId)?.abort(cancelledError())
    const run = this.#runs.get(runId)
    if (!run) return
    // Set before the first wait: it refuses further tool calls at once, and it tells `#startTurn`
    // to cancel again if the turn has no id yet.
    run.cancelled = true
    this.#needs.ports.localWork?.cancelRun(runId)
    // Usually the agent reports the turn as interrupted and that ends the run. This is for an
    // agent that stays silent, and it replaces the timer of the longest run.
    run.doLater(stopLimit, () =>
      run.finish(cancelled('Run cancelled. Inspect any unfinished action before retrying.')),
    )
    try {
      await this.#interrupt(run)
    } catch (failure) {
      diagnostics.capture('runtime.failed', failure)
      run.finish(cancelled('Run cancelled. Check any unfinished action before retrying.'))
    }
  }

  /** At once, without waiting for the agent. */
  cancelAll() {
    for (const stop of this.#starts.values()) stop.abort(cancelledError())
    // `finish` removes the run from the map through `onEnd`, hence the copy.
    for (const run of [...this.#runs.values()]) run.finish(runCancelled)
  }

  respondToInteraction(runId: string, requestId: string, answers: Record<string, string[]>) {
    const run = this.#runs.get(runId)
    if (!run) throw inactiveQuestionError()
    run.questions.answer(requestId, answers)
  }

  /** The agent is gone, with all turns. */
  disconnect() {
    const message = 'ChatGPT disconnected before this work finished. Reconnect to continue.'
    // The runs end before the memory is cleared, because each ending conversation writes its
    // thread into it.
    for (const run of [...this.#runs.values()]) run.finish({ code: 'runtime-unavailable', message })
    this.#threads.clear()
  }

  receive(method: string, parameters: RpcParameters) {
    const notification = readNotification(method, parameters)
    if (!notification) return
    const { threadId } = notification.parameters
    const turnId = turnOf(notification)
    // Token totals go a way of their own, since they may also arrive for a thread that has no run
    // at the moment.
    if (notification.method !== 'thread/tokenUsage/updated') {
      this.#runOf(threadId, turnId)?.receive(notification)
      return
    }
    const totals = parseCodexTokenTotals(notification.parameters.tokenUsage.total)
    const run = this.#runOn(threadId)
    if (!totals) return
    // Kept as the starting point of the thread's next run. With a run at work, totals count only
    // if they name its own turn; those that come before the turn has an id are passed over.
    if (!run) this.#threads.noteTokens(threadId, totals)
    else if (run.turnId && run.turnId === turnId) run.tokenUsage.update(totals)
  }

  /** Answers what the agent asks while it works. */
  async answer(method: string, parameters: RpcParameters) {
    const { threadId, turnId } = parameters
    const run = this.#runOf(threadId, turnId)
    // For tools and questions a cancelled run is as good as gone. The approvals below are declined
    // without looking at it.
    const workingRun = run?.cancelled ? undefined : run
    switch (method) {
      // Effects have one way, Tavrin's own tools, where the user's policy judges them.
      case 'item/commandExecution/requestApproval':
      case 'item/fileChange/requestApproval':
        return { decision: 'decline' }
      case 'item/tool/requestUserInput':
        if (!workingRun || !isConversation(workingRun.request)) throw needsConversationError()
        return { answers: await answersOf(workingRun, parameters.questions) }
      case 'item/tool/call':
        if (!workingRun) throw new ProductError('cancelled', 'This run is no longer active.')
        return answerToolCall(workingRun, parameters, this.#needs.ports)
      default:
        throw new ProductError('unsupported', 'This ChatGPT interaction is not available.')
    }
  }

  /** Fails while nothing has begun; from then on a failure is the run's last event. */
  async #begin(request: RunRequest, signal: AbortSignal) {
    const { connection, ports, requireAccount, skills } = this.#needs
    // Noted before the first wait. If the connection is closed during the account check, `open`
    // then throws and no new agent is started.
    const { period } = connection
    await requireAccount(request.runConfiguration?.effective.accountScope)
    const client = await connection.open(period)
    const { prompt, contexts = [], workspacePath } = request
    // Neither needs the other, so they load together. Without a port to prepare them, the
    // attachments go as they came.
    const [instructions, attachments] = await Promise.all([
      usesWorkspaceInstructions(request) ? loadWorkspaceInstructions(workspacePath) : null,
      ports.prepareAttachments?.(contexts) ?? contexts,
    ])
    const input = turnInput(prompt, attachments, skills())
    // The last chance to stop without a trace; after the thread is open, a cancel is told as an
    // event.
    signal.throwIfAborted()

    const run = await this.#openThread(client, request, instructions)
    // The run has already told its first events, so it has to end with one too. No turn has begun
    // that would need an interrupt.
    if (signal.aborted) run.finish(runCancelled)
    else await this.#startTurn(client, run, input)
    return run
  }

  async #openThread(client: JsonRpcStdioClient, request: RunRequest, instructions: string | null) {
    const { connection, ports } = this.#needs
    const { localExecutionEnvironment, resumeSessionId, runConfiguration } = request
    // The environment as it is now has precedence over the one noted in the request.
    const environment = ports.localWork?.inspectExecutionEnvironment() ?? localExecutionEnvironment
    const tools = toolsForThread(request, environment)
    const { thread, model } = await askAppServer(
      client,
      resumeSessionId ? 'thread/resume' : 'thread/start',
      threadParameters(request, tools, instructions),
    )
    // The agent may have been closed or replaced while it answered, and the thread would then
    // belong to a process that is gone.
    if (connection.client !== client) {
      throw new ProductError('cancelled', 'This runtime connection is closed.')
    }
    // One run for each thread: `#runOn` takes the first match, so a second one would never be
    // found.
    if (this.#runOn(thread.id)) {
      throw new ProductError('conflict', 'This conversation already has active work.')
    }

    // Read after the agent has answered, so that totals reported meanwhile count. A new thread
    // begins at zero; a resumed one without noted totals begins at null, which means unknown.
    const { tokens = null } = this.#threads.get(thread.id) ?? {}
    const run = new CodexRun({
      request,
      threadId: thread.id,
      tools,
      tokensBefore: resumeSessionId ? tokens : noTokens,
      onEvent: (event) => ports.onEvent?.(event),
      onEnd: (ended) => this.#forget(ended),
    })
    // Entered before the first event goes out, so that a listener can already cancel the run by
    // its id.
    this.#runs.set(request.runId, run)
    run.doLater(longestRun, () => this.cancel(request.runId))
    if (isConversation(request)) run.emit(userEvent(request))
    run.emit({ type: 'session', sessionId: thread.id, resumed: resumeSessionId !== undefined })
    if (runConfiguration) {
      const { effective } = runConfiguration
      // The model that the agent names wins over the one that was asked for.
      const modelId = model ?? effective.modelId
      run.emit({ type: 'run-profile', ...runConfiguration, effective: { ...effective, modelId } })
    }
    return run
  }

  async #startTurn(client: JsonRpcStdioClient, run: CodexRun, input: object[]) {
    const { outputSchema, runConfiguration } = run.request
    const effort = runConfiguration?.effective.reasoningOptionId
    try {
      const { turn } = await askAppServer(client, 'turn/start', {
        threadId: run.threadId,
        input,
        ...(outputSchema && { outputSchema: toStrictOutputSchema(outputSchema) }),
        ...(effort && { effort }),
      })
      // `turn/started` may have set the same id already; the two can come in either order.
      run.turnId = turn.id
      // Without an id, an interrupt sent earlier had no effect. Now that there is one, it is made
      // up for: quietly for a run that has ended, as a full cancel for one that is waiting to
      // stop.
      if (run.ended) this.#abandonTurn(run)
      else if (run.cancelled) await this.cancel(run.request.runId)
    } catch (failure) {
      diagnostics.capture('runtime.failed', failure)
      const message = 'ChatGPT could not start this work. Reconnect and try again.'
      // Changes nothing if the run ended in the meantime, for example because the agent
      // disconnected.
      run.finish({ code: 'runtime-unavailable', message })
    }
  }

  #forget(run: CodexRun) {
    const { ports } = this.#needs
    const { request, threadId, turnId } = run
    this.#runs.delete(request.runId)
    // No other thread is ever continued.
    if (isConversation(request)) {
      // The next run on this thread needs both: the totals to count its own usage from, and the
      // turn id to tell late messages from its own.
      this.#threads.set(threadId, { tokens: run.tokenUsage.total, lastTurnId: turnId })
    }
    this.#abandonTurn(run)
    // Also after an ordinary end, so that no local work outlives its run.
    ports.localWork?.cancelRun(request.runId)
    ports.endBrowserSession?.(request.runId)
  }

  /** A run may end without its turn, which would go on at the cost of the user's allowance. */
  #abandonTurn(run: CodexRun) {
    // The run has had its last event, so a failure here has nobody left to tell.
    this.#interrupt(run).catch(() => {})
  }

  async #interrupt(run: CodexRun) {
    const { threadId, turnId, turnEnded, interrupted } = run
    const { client } = this.#needs.connection
    if (!client || !turnId || turnEnded || interrupted) return
    // Set before the request goes out, so that a second cancel, or the end of the run, does not
    // send another.
    run.interrupted = true
    await client.request('turn/interrupt', { threadId, turnId }, interruptLimit)
  }

  #runOn(threadId: unknown) {
    for (const run of this.#runs.values()) if (run.threadId === threadId) return run
  }

  /** The run whose turn this is, also while the agent has not named it yet. */
  #runOf(threadId: unknown, turnId: unknown) {
    const run = this.#runOn(threadId)
    // A message without a turn id is matched by its thread alone.
    if (!run || turnId === undefined) return run
    // A cancelled turn may end only when the thread's next one is already under way.
    const isOwn = run.turnId
      ? turnId === run.turnId
      : turnId !== this.#threads.get(run.threadId)?.lastTurnId
    return isOwn ? run : undefined
  }
}

async function answersOf(run: CodexRun, questions: unknown) {
  const answers = Object.entries(await run.questions.ask(questions))
  // Wraps each list of texts: `{ day: ['Friday'] }` becomes `{ day: { answers: ['Friday'] } }`.
  return Object.fromEntries(answers.map(([id, texts]) => [id, { answers: texts }]))
}

function cancelled(message: string) {
  return { code: 'cancelled', message }
}

/**
 * For a `start` that rejects; runs that have begun get the plain record of `cancelled` or
 * `runCancelled` instead.
 */
function cancelledError() {
  return new ProductError('cancelled', 'Run cancelled.')
}
