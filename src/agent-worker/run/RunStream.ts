/*
 * Feeds each SDK message through `receive`, which emits the run's events while the run is open. A
 * result message only marks the run as answered or fails it; completion waits for `finish`, called
 * once the stream has closed. `breakOff` covers exceptions and cancellation. These ways of ending
 * meet in `#end`, and the public methods do nothing once the run has ended, so whichever closes it
 * first decides its last event. Session id, abort signal and discovery state live on the shared
 * `AgentRun`.
 */
import { asMap } from '../../shared/asMap.ts'
import { extractRetryNotBefore } from '../../shared/errors/extractRetryNotBefore.ts'
import { latestTimestamp } from '../../shared/errors/latestTimestamp.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { defaultRunProfile, type RunMode } from '../../shared/records/runProfiles.ts'
import type { RunEventContent } from '../../shared/runtime/runEventStamp.ts'
import type { SDKMessage } from '../agentSdk.ts'
import { effortLevel } from '../catalogs/effortLevel.ts'
import { extractTokenUsage } from '../events/extractTokenUsage.ts'
import { failureFromResult } from '../events/failureFromResult.ts'
import { retryTimeFromRateLimitEvent } from '../events/retryTimeFromRateLimitEvent.ts'
import { sdkMessageToRunEvents } from '../events/sdkMessageToRunEvents.ts'
import type { MainProcess } from '../MainProcess.ts'
import { isConnectorTool } from '../policy/isConnectorTool.ts'
import type { AgentRun } from './AgentRun.ts'

const profiledModes: readonly RunMode[] = [
  'interactive',
  'routine',
  'daily-briefing',
  'communication-preview',
]

/** Turns the messages of the agent into the events of its run, and its end into exactly one. */
export class RunStream {
  #run: AgentRun
  #main: Pick<MainProcess, 'reportConnectorObservation'>
  #profileReported = false
  /** From the provider's notices about the account's limits. */
  #retryNotBefore: string | undefined

  constructor(run: AgentRun, main: Pick<MainProcess, 'reportConnectorObservation'>) {
    this.#run = run
    this.#main = main
  }

  receive(message: SDKMessage) {
    if (this.#run.ended) return
    const init = message.type === 'system' && message.subtype === 'init' ? message : undefined
    if (init) this.#noteTools(init.tools)
    this.#noteSession(asMap(message)?.session_id)
    if (init) this.#reportProfile(init)
    // The stored time goes back in with each message, so a notice that came long before the
    // failure can still count.
    this.#retryNotBefore = latestTimestamp(
      this.#retryNotBefore,
      retryTimeFromRateLimitEvent(message),
    )
    if (message.type === 'result') this.#receiveResult(message)
    // `#receiveResult` may just have ended the run, and no event may follow the last one.
    if (this.#run.ended) return
    for (const event of sdkMessageToRunEvents(message)) this.#run.emit(event)
  }

  /** The agent has nothing more to say. */
  finish() {
    if (this.#run.ended) return
    // Set by `#receiveResult`. A good result alone does not complete the run, since the agent may
    // still be saving its session.
    if (this.#run.resultGiven) {
      this.#end({ type: 'completed', sessionId: this.#run.sessionId })
      return
    }
    // A cancelled agent may also end in silence.
    if (this.#run.abort.signal.aborted) return this.breakOff()
    this.#end({
      type: 'failed',
      code: 'provider',
      message: "Claude's response ended before a final result was received.",
      recoverable: true,
    })
  }

  /** The run broke off, in its preparation or in the stream. */
  breakOff(cause?: unknown) {
    // After a cancellation both the timer in `runAgent` and its catch block may call this; the
    // second call changes nothing.
    if (this.#run.ended) return
    // Checked before the cause, because an abort can itself make the stream throw, and that
    // exception would otherwise be told as a provider failure.
    if (this.#run.abort.signal.aborted) {
      const message = 'Run cancelled.'
      this.#end({ type: 'failed', code: 'cancelled', message, recoverable: true })
      return
    }
    // A cause that is no `Error`, or none at all, gives an empty text and so the default message.
    const message = messageOf(cause) || 'Claude runtime failed.'
    const code = runFailureCode(cause, message)
    this.#end({
      type: 'failed',
      code,
      message,
      recoverable: code !== 'authentication',
      ...this.#retryTime(cause),
    })
  }

  #end(event: RunEventContent & { type: 'completed' | 'failed' }) {
    const { discoveryEnabled, allowedConnectorTools } = this.#run.traits
    // Has to precede the closing event, which must stay the last one of the run.
    if (discoveryEnabled && allowedConnectorTools.size > 0) this.#run.discovery.report()
    this.#run.emit(event)
  }

  #noteTools(listed: unknown) {
    // The list comes unchecked from the agent: anything but an array counts as no tools, and
    // entries that are not strings are dropped.
    const names = Array.isArray(listed) ? listed.filter((name) => typeof name === 'string') : []
    const { request, traits, discovery } = this.#run
    discovery.initialized(names)
    if (!traits.discoveryEnabled) return
    this.#main.reportConnectorObservation(
      request.runId,
      'session-init',
      names.filter(isConnectorTool),
    )
  }

  #noteSession(sessionId: unknown) {
    // Many messages repeat the id, so only a new one is stored and told.
    if (typeof sessionId !== 'string' || sessionId === this.#run.sessionId) return
    this.#run.sessionId = sessionId
    // Tells whether the request asked to resume, not whether the agent kept the same id.
    const resumed = this.#run.request.resumeSessionId !== undefined
    this.#run.emit({ type: 'session', sessionId, resumed })
  }

  #reportProfile(init: { model?: unknown; effort?: unknown }) {
    // Further init messages of the same run add no second profile.
    if (this.#profileReported || !profiledModes.includes(this.#run.traits.mode)) return
    this.#profileReported = true
    const unset = defaultRunProfile('anthropic')
    const { runConfiguration } = this.#run.request
    if (!runConfiguration) {
      this.#run.emit({
        type: 'run-profile',
        requested: unset,
        effective: unset,
        fallbackReason: null,
      })
      return
    }
    const { requested, effective, fallbackReason } = runConfiguration
    // What the agent says it started with wins over the configuration, field by field: with a
    // model but no usable effort in `init`, the model is the agent's and the effort the configured
    // one.
    this.#run.emit({
      type: 'run-profile',
      requested,
      effective: {
        providerId: 'anthropic',
        modelId: typeof init.model === 'string' ? init.model : effective.modelId,
        reasoningOptionId: effortLevel(init.effort) ?? effective.reasoningOptionId,
      },
      fallbackReason,
    })
  }

  #receiveResult(result: SDKMessage & { type: 'result' }) {
    this.#run.resultGiven = true
    // Told before the check for an abort, so that a cancelled run still reports the tokens it
    // used.
    const usage = extractTokenUsage(result)
    if (usage) this.#run.emit({ type: 'token-usage', usage })
    // What an interrupted agent gives as its result is no failure of its own.
    if (this.#run.abort.signal.aborted) return this.breakOff()

    const { request, traits, discovery } = this.#run
    const failure = failureFromResult(result, request.outputSchema !== undefined)
    if (failure) {
      // Waiting does not help here, the user has to act.
      const needsUser = ['authentication', 'permission-denied'].includes(failure.code)
      // Spreading `false` adds nothing, so these two codes carry no retry time.
      return this.#end({
        type: 'failed',
        ...failure,
        ...(!needsUser && this.#retryTime(result)),
      })
    }

    const unread = traits.discoveryRequired && discovery.readFailure
    // `unread` is false or empty unless the run had to read from a connector and did not;
    // otherwise it is a key of `readFailures`.
    if (unread) return this.#end({ type: 'failed', ...readFailures[unread] })

    // Leaves out null as well as undefined, while 0, false or an empty string still count as
    // output.
    const value = asMap(result)?.structured_output
    if (value != null) this.#run.emit({ type: 'structured-output', value })
  }

  #retryTime(cause: unknown) {
    const retryNotBefore = latestTimestamp(this.#retryNotBefore, extractRetryNotBefore(cause))
    // Without any time this is falsy, and spreading it leaves the field out of the event.
    return retryNotBefore && { retryNotBefore }
  }
}

/**
 * Keyed by the values of `discovery.readFailure`; a new value there needs its entry here.
 */
const readFailures = {
  'incomplete-coverage': {
    code: 'incomplete-coverage',
    message:
      'Claude finished before completing the required connector lookup or read. Retry the unfinished read.',
    recoverable: true,
  },
  'connector-unavailable': {
    code: 'connector-unavailable',
    message:
      "Claude could not discover this account's connector tools. Refresh connections in Tools & Connectors, then retry.",
    recoverable: true,
  },
}

/** The SDK adds what a crashed agent last wrote, of which any word could be taken for the cause. */
function messageOf(failure: unknown) {
  // The `s` flag lets the cut run over line breaks to the end. "Exited with code 1. stderr: login
  // failed" becomes "Exited with code 1", which `runFailureCode` calls `provider` and not
  // `authentication`.
  return failure instanceof Error ? failure.message.replace(/\. stderr: .*$/s, '') : ''
}

function namesFile(failure: unknown) {
  // Node's file system errors carry the `path` they failed on.
  return typeof (failure as NodeJS.ErrnoException | undefined)?.path === 'string'
}

/**
 * The first match wins, so the order matters: "Login limit reached" is `authentication`, and
 * "fetch limit reached" is `usage-exhausted`, not `network`.
 */
function runFailureCode(cause: unknown, message: string) {
  if (cause instanceof ProductError) return cause.code
  // A file's name may hold any word, which says nothing about the account or the network.
  if (namesFile(cause)) return 'provider'
  // Any other exception has only its text to be told by.
  if (/auth|login/i.test(message)) return 'authentication'
  if (/usage|limit|quota/i.test(message)) return 'usage-exhausted'
  if (/network|fetch|connect|offline/i.test(message)) return 'network'
  return 'provider'
}
