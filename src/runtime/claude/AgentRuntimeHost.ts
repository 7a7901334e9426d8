/*
 * Serves runs and inquiries of Claude through one shared agent process. A run is first prepared,
 * which checks the account and starts the process, then posted to it, and from then on its events
 * come back through #receive and #deliver into the run's feed. A run is therefore held in #starts
 * first and in #runs afterwards, and both maps, with the waiting inquiries, decide whether the
 * process is still needed. When the process ends, the host itself closes all open runs and
 * inquiries. Disposing ends the present work, but later calls start afresh.
 */
import type { DesktopServices } from '../../platform/Desktop.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { assertProviderAccess } from '../../shared/node/runProviderFree.ts'
import type { AgentWorkerOutboundMessage } from '../../shared/records/agentWorkerProtocol.ts'
import type { ConnectorObservation } from '../../shared/records/connectors.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import { runEventStamp } from '../../shared/runtime/runEventStamp.ts'
import { whileWanted } from '../../shared/whileWanted.ts'
import type { ProviderRuntime, RunHandle } from '../ProviderRuntime.ts'
import { RunFeed } from '../RunFeed.ts'
import type { RuntimePorts } from '../RuntimePorts.ts'
import { runtimeCapabilities } from '../runtimeCapabilities.ts'
import { accountChangedError, unusableRuntime } from '../unusableRuntime.ts'
import { AgentInquiry, type Question } from './AgentInquiry.ts'
import { AgentProcess } from './AgentProcess.ts'
import { type AgentRequest, answerAgentRequest } from './answerAgentRequest.ts'
import type { ClaudeProgram, ClaudeStatus } from './ClaudeProgram.ts'
import { claudeAccountScope } from './claudeAccount.ts'
import { modelTopic, skillTopic, usageTopic } from './inquiryTopics.ts'
import { instructionsInPrompt } from './instructionsInPrompt.ts'

interface Needs {
  services: DesktopServices
  program: ClaudeProgram
  ports: RuntimePorts
}

interface OpenRun {
  request: RunRequest
  feed: RunFeed
  /**
   * One more than the last delivered sequence, so that a failure made here continues the
   * numbering. It stays 0 if the process ends before the first event.
   */
  nextSequence: number
  /** Gets the first event. */
  opened(event: RunEvent): void
}

/** Claude, through the agent process, which serves all its runs. It starts when it is needed. */
export class AgentRuntimeHost implements ProviderRuntime {
  #needs: Needs
  #process: AgentProcess
  /**
   * All three inquiries send their questions through #ask, and #receive hands each result back to
   * the one it belongs to.
   */
  #models = new AgentInquiry(modelTopic, (question) => this.#ask(question))
  #skills = new AgentInquiry(skillTopic, (question) => this.#ask(question))
  #usage = new AgentInquiry(usageTopic, (question) => this.#ask(question))
  /** Those that the agent process does not know yet. */
  #starts = new Map<string, AbortController>()
  #runs = new Map<string, OpenRun>()
  /** What began before `dispose` must not start the process anew. */
  #period = new AbortController()

  constructor(needs: Needs) {
    this.#needs = needs
    this.#process = new AgentProcess({
      services: needs.services,
      receive: (message) => this.#receive(message),
      isNeeded: () => this.#isAtWork(),
      ended: (hasCrashed) => this.#processEnded(hasCrashed),
    })
  }

  async start(request: RunRequest) {
    assertProviderAccess()
    const { runId } = request
    // A run moves from one map to the other, so both are looked at. Nothing is awaited between
    // this check and the entry below, so two calls with the same id can't both pass.
    if (this.#starts.has(runId) || this.#runs.has(runId)) {
      throw new ProductError('conflict', 'This run is already active.')
    }
    const stop = new AbortController()
    this.#starts.set(runId, stop)
    // Cancelling stops this run alone, disposing stops all that are being prepared. Whichever
    // comes first gives the error that start rejects with.
    const signal = AbortSignal.any([stop.signal, this.#period.signal])
    try {
      const prepared = Promise.all([this.#prepare(request, signal), instructionsInPrompt(request)])
      const [executablePath, workspaceInstructions] = await whileWanted(prepared, signal)
      // The signal may fire after the preparation is done but before this continues. #begin posts
      // at once, so a run cancelled by then has to stop here.
      signal.throwIfAborted()
      return await this.#begin({ ...request, workspaceInstructions }, executablePath)
    } finally {
      // By now the run is in #runs if it was begun, so it doesn't look idle in between. After a
      // failure, the id is free for another try.
      this.#starts.delete(runId)
    }
  }

  async cancel(runId: string) {
    // While a run is prepared, the process knows nothing of it and aborting is enough. A resumed
    // run waiting for its first event is in both maps, and there the message below does the work.
    // An unknown id changes nothing.
    this.#starts.get(runId)?.abort(new ProductError('cancelled', 'Run cancelled.'))
    if (!this.#runs.has(runId)) return
    this.#needs.ports.localWork?.cancelRun(runId)
    this.#process.post({ type: 'cancel', runId })
  }

  dispose() {
    // The old controller is aborted before it is replaced: work under way holds the old signal and
    // stops, while later calls read the new one.
    this.#period.abort(new ProductError('cancelled', 'The Claude runtime was stopped.'))
    this.#period = new AbortController()
    this.#needs.program.forget()
    // Open runs aren't touched here. They end as cancelled when the process reports its end to
    // #processEnded.
    this.#process.end()
    for (const inquiry of this.#inquiries()) inquiry.forget()
  }

  async inspectHealth() {
    const { health } = await this.#needs.program.inspect()
    return health
  }

  async inspectAccountScope() {
    return accountScopeOf(await this.#needs.program.inspect())
  }

  async inspectCapabilities() {
    return runtimeCapabilities()
  }

  inspectModelCatalog(workspacePath: string) {
    return this.#inquire(this.#models, workspacePath)
  }

  inspectSkillCatalog(workspacePath: string) {
    return this.#inquire(this.#skills, workspacePath)
  }

  inspectUsage(workspacePath: string, refresh?: boolean) {
    return this.#inquire(this.#usage, workspacePath, refresh)
  }

  /** Answers the program to run, once its account and the agent process are ready. */
  async #prepare({ runConfiguration }: RunRequest, signal: AbortSignal) {
    // Meanwhile the process starts, if it has to. Below, a failure is told.
    this.#process.start().catch(() => {})
    // An earlier answer could be that of another account.
    const status = await this.#needs.program.inspectAnew()
    const executablePath = readyProgram(status)
    const wanted = runConfiguration?.effective.accountScope
    if (wanted && wanted !== accountScopeOf(status)) throw accountChangedError()
    // Checking the account takes time. Without this, a run disposed meanwhile would start the
    // process again.
    signal.throwIfAborted()
    await this.#process.start()
    return executablePath
  }

  /**
   * Posts the run and registers it without awaiting in between, so no event can arrive before its
   * entry exists. If posting throws, no entry is left behind.
   */
  async #begin(request: RunRequest, executablePath: string): Promise<RunHandle> {
    const { runId, resumeSessionId = null } = request
    const { ports } = this.#needs
    // The environment found now is preferred to the one in the request, which serves when there is
    // no local work or it gives none.
    const localExecutionEnvironment =
      ports.localWork?.inspectExecutionEnvironment() ?? request.localExecutionEnvironment
    this.#process.post({
      type: 'start',
      request: { ...request, localExecutionEnvironment },
      executablePath,
    })
    const feed = new RunFeed({
      request,
      provider: 'anthropic',
      onEvent: (event) => ports.onEvent?.(event),
    })
    // #deliver calls opened for each event, but a promise settles once, so the later calls have no
    // effect.
    const first = new Promise<RunEvent>((opened) => {
      this.#runs.set(runId, { request, feed, nextSequence: 0, opened })
    })
    // A new run returns its handle at once. A resumed one waits for its first event, so that a
    // vanished session makes start itself fail instead of appearing in the feed.
    if (resumeSessionId) requireSession(await first)
    return {
      runId,
      sessionId: resumeSessionId,
      events: feed.events,
      cancel: () => this.cancel(runId),
    }
  }

  async #inquire<Report extends { status: string }>(
    inquiry: AgentInquiry<Report>,
    workspacePath: string,
    refresh?: boolean,
  ) {
    // Taken before the await: after a dispose, #period would already be the new one and the
    // question would wrongly count as wanted.
    const { signal } = this.#period
    const { health } = await this.#needs.program.inspect()
    // Troubles found here are answered as an unavailable report, not thrown, with the text of the
    // dispose error or of the program's health.
    if (signal.aborted) return inquiry.unavailable(signal.reason.message)
    if (health.code !== 'ready') return inquiry.unavailable(health.message)
    return inquiry.ask(workspacePath, health.executablePath!, refresh)
  }

  async #ask(question: Question) {
    // The process may have been ended for lack of work, so each question makes sure that it runs
    // before posting.
    await this.#process.start()
    this.#process.post(question)
  }

  #receive(message: AgentWorkerOutboundMessage) {
    switch (message.type) {
      case 'run-event':
        return this.#deliver(message.event)
      case 'connector-observation':
        return this.#observe(message.observation)
      case 'tool-request':
      case 'policy-request':
      case 'action-outcome-request':
        return void this.#answer(message)
      case 'model-catalog-result':
        return this.#models.settle(message.requestId, message.catalog, message.error)
      case 'skill-catalog-result':
        return this.#skills.settle(message.requestId, message.catalog, message.error)
      case 'usage-result':
        return this.#usage.settle(message.requestId, message.usage, message.error)
    }
  }

  #deliver(event: RunEvent) {
    const run = this.#runs.get(event.runId)
    // It may have ended here already.
    if (!run) return
    run.nextSequence = event.sequence + 1
    if (event.type === 'completed' || event.type === 'failed') {
      // Removed before the event is published, so that whoever hears of the end may start the same
      // id again, and a later crash can't end the run twice.
      this.#runs.delete(event.runId)
      this.#needs.ports.localWork?.cancelRun(event.runId)
      // The run has used some of the allowance, so the kept usage no longer holds.
      this.#usage.forget()
    }
    run.opened(event)
    if (!isOfVanishedSession(event)) run.feed.publish(event)
  }

  async #observe(observation: ConnectorObservation) {
    // Nobody waits for this method, so a failure of the port is recorded here instead of becoming
    // an unhandled rejection.
    try {
      await this.#needs.ports.connectors?.observeConnectorTools(observation)
    } catch (failure) {
      diagnostics.capture('connector.failed', failure)
    }
  }

  async #answer(message: AgentRequest) {
    // The run may have ended since the request was sent, and then request is undefined.
    const { request } = this.#runs.get(message.runId) ?? {}
    const answer = await answerAgentRequest(message, request, this.#needs.ports)
    try {
      this.#process.post(answer)
    } catch (failure) {
      // The process may have ended meanwhile, and with it whoever asked.
      diagnostics.capture('runtime.failed', failure)
    }
  }

  #processEnded(hasCrashed: boolean) {
    const end = hasCrashed
      ? { code: 'sdk-crash', message: 'The isolated Claude runtime stopped unexpectedly.' }
      : { code: 'cancelled', message: 'The Claude runtime was stopped.' }
    // #deliver removes each run from the map, and a listener might start another one. The copy
    // limits the loop to the runs that were open when the process ended.
    for (const { request, nextSequence } of [...this.#runs.values()]) {
      // If event 4 was the last one delivered, the failure gets sequence 5.
      const stamp = runEventStamp(request, nextSequence)
      this.#deliver(stamp({ type: 'failed', ...end, recoverable: true }))
    }
    for (const inquiry of this.#inquiries()) inquiry.end(hasCrashed)
  }

  #inquiries() {
    return [this.#models, this.#skills, this.#usage]
  }

  #isAtWork() {
    const isAsked = this.#inquiries().some(({ isWaiting }) => isWaiting)
    // Runs in preparation count although the process doesn't know them, or it could be ended for
    // idleness while their account is being checked.
    return this.#starts.size > 0 || this.#runs.size > 0 || isAsked
  }
}

function readyProgram({ health, failure }: ClaudeStatus) {
  if (health.code === 'ready' && health.executablePath) return health.executablePath
  throw unusableRuntime(health.message, 'installation', failure ?? { code: 'unavailable' })
}

/** Null when nobody is signed in; fails when that can't be told. */
function accountScopeOf({ health, failure, account }: ClaudeStatus) {
  // This comes first because being signed out is a valid answer, while a missing account with any
  // other code is an error.
  if (health.code === 'unauthenticated') return null
  const scope = account && claudeAccountScope(account)
  if (scope) return scope
  const message = 'The selected runtime identity could not be checked.'
  throw unusableRuntime(message, 'identity', failure ?? { code: 'unavailable' })
}

/** The first and only event of a run whose session the agent no longer has. */
function isOfVanishedSession(event: RunEvent) {
  // A 'not-found' with a later sequence is an ordinary failure and is published.
  return event.type === 'failed' && event.code === 'not-found' && event.sequence === 0
}

function requireSession(first: RunEvent) {
  // The type is tested again because the helper returns a plain boolean, which doesn't tell the
  // compiler that first has a message.
  if (first.type === 'failed' && isOfVanishedSession(first)) {
    throw new ProductError('not-found', first.message)
  }
}
