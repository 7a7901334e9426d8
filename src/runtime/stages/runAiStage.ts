/*
 * Puts one question to a model and turns the events of its run into text, a value and the
 * configuration used. `runAiStage` settles the profile, lets the caller prepare, starts the run
 * and feeds its events to a `StageAnswer`. That gathers the words, the structured value and the
 * tool calls, and throws when the run reports a failure. `runRuntimeStage` sets the time limit
 * around all of this and cancels the run when the stage fails.
 */
import { parseLastFencedJson } from '../../shared/parseLastFencedJson.ts'
import type { RunConfiguration, RunProfile } from '../../shared/records/runProfiles.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import { configureRun } from '../profiles/configureRun.ts'
import { RoutineStageError } from '../RoutineStageError.ts'
import type { RuntimeRegistry } from '../registry/RuntimeRegistry.ts'
import type { StageLimits } from './runRoutineStage.ts'
import { runRuntimeStage } from './runRuntimeStage.ts'
import { AgentRunBudgets } from './stageBudgets.ts'

type Asked =
  | 'workspaceId'
  | 'workspacePath'
  | 'mode'
  | 'usageContext'
  | 'prompt'
  | 'outputSchema'
  | 'contexts'
  | 'communication'
  | 'allowedConnectorTools'
  | 'requiredCapabilities'
  | 'connectorReadPlan'
  | 'connectorMutation'
  | 'externalAccounts'

/**
 * What the run itself needs comes from `RunRequest`, the limits from `StageLimits`; the time limit
 * is optional here because there is a default.
 */
export interface AiStageOptions
  extends Pick<RunRequest, Asked>,
    Pick<StageLimits, 'signal' | 'stage'>,
    Partial<Pick<StageLimits, 'timeoutMs'>> {
  /** For callers that follow the run elsewhere. */
  runId?: string
  /** Without it, that of background work. */
  profile?: RunProfile
  execution?: RunRequest['routineExecution']
  /** Comes just before the run: the moment to take a place for it. */
  beforeRun?(runId: string, signal: AbortSignal): unknown
  /** Fails unless the run has read something in the browser. */
  requireToolRead?: boolean
  /** An answer in words will do when the structured one is missing. */
  acceptsWords?: boolean
  onSourceFeedback?(feedback: SourceFeedback): void
}

interface SourceFeedback {
  observedRead: boolean
  deniedCalls: number
  failedCalls: number
}

interface AiStageResult {
  /** What the model said last. */
  text: string
  /** Its structured answer, else the text read as JSON; nothing when it is none. */
  value: unknown
  configuration?: RunConfiguration
}

export type AiStageRegistry = Pick<RuntimeRegistry, 'connection' | 'start' | 'cancel'>

/** Asks a model one question, within a time limit, and reads its answer. */
export function runAiStage(
  registry: AiStageRegistry,
  options: AiStageOptions,
): Promise<AiStageResult> {
  // Takes out in two steps what concerns only the stage, so that `asked` can be spread into the
  // run request.
  const { signal, stage, timeoutMs, profile, execution, beforeRun, ...rest } = options
  const { requireToolRead, acceptsWords, onSourceFeedback, ...asked } = rest
  const runId = asked.runId ?? crypto.randomUUID()
  // Set by `start` and read by `consume`, which runs after it.
  let configuration: RunConfiguration | undefined
  return runRuntimeStage({
    signal,
    stage: stage ?? (asked.usageContext?.attempt ? 'repair' : 'classification'),
    timeoutMs: timeoutMs ?? AgentRunBudgets.classification.timeoutMs,
    // Needed while `start` is still under way; once there is a run handle, `runRuntimeStage`
    // cancels through that instead.
    cancel: () => registry.cancel(runId),
    async start(stageSignal) {
      configuration = profile && (await configureRun(registry, profile, asked.workspacePath))
      // Settling the profile may outlast the stage. Without this check `beforeRun` would take a
      // place for a run that never comes.
      stageSignal.throwIfAborted()
      await beforeRun?.(runId, stageSignal)
      // The same after `beforeRun`, which may wait for long: no run is started for a stage that is
      // over.
      stageSignal.throwIfAborted()
      // Leaving out `allowedConnectorTools` turns connector discovery off, whereas an empty list
      // leaves it on with no tool allowed beforehand.
      return registry.start({
        ...asked,
        runId,
        allowedConnectorTools: asked.allowedConnectorTools ?? [],
        connectorDiscoveryEnabled: asked.allowedConnectorTools !== undefined,
        requiredCapabilities: asked.requiredCapabilities ?? [],
        runConfiguration: configuration,
        routineExecution: execution,
      })
    },
    async consume({ events }) {
      const answer = new StageAnswer(acceptsWords)
      for await (const event of events) answer.add(event)
      // Reported before the checks below, so the caller learns of denied and failed calls even if
      // the stage then fails. A `failed` event throws earlier, inside the loop, and mostly gives
      // no feedback.
      const feedback = answer.sourceFeedback(requireToolRead)
      onSourceFeedback?.(feedback)
      // The events ended without `completed`, so the text may be cut off.
      if (!answer.isComplete) {
        throw new RoutineStageError(
          'provider',
          'The provider disconnected before completing this work.',
        )
      }
      if (requireToolRead && !feedback.observedRead) {
        throw new RoutineStageError(
          'invalid-output',
          'The browser did not produce an observed read.',
        )
      }
      // Changes reported during the run are laid over the settled configuration; without a profile
      // they are dropped. A structured value of null or undefined gives way to JSON in the text.
      const { text, structured, changes } = answer
      return {
        text,
        value: structured ?? parseLastFencedJson([text]),
        configuration: configuration && { ...configuration, ...changes },
      }
    },
  })
}

/**
 * The first three may stand anywhere in a tool name, those in brackets only at its end:
 * `x_browser_snapshot` counts, `browser_snapshot_x` doesn't.
 */
const browserReads =
  /connector_tool_call|read_page|get_page_text|(browser_snapshot|browser_evaluate|javascript_tool|__computer)$/

/** What the events of one run say together. */
class StageAnswer {
  text = ''
  structured: unknown
  isComplete = false
  /** How the runtime has changed the configuration. */
  changes: Partial<RunConfiguration> = {}
  /**
   * Sets of call ids, so that a call reported twice counts once.
   */
  #denied = new Set<string>()
  #failed = new Set<string>()
  #reads = new Set<string>()
  #hasReceipt = false
  #acceptsWords: boolean

  constructor(acceptsWords = false) {
    this.#acceptsWords = acceptsWords
  }

  /**
   * Takes the events in their order. Later assistant messages replace earlier ones, unless words
   * are accepted: then they are joined by line breaks.
   */
  add(event: RunEvent) {
    switch (event.type) {
      case 'policy':
        if (event.decision === 'blocked') this.#denied.add(event.toolCallId)
        return
      case 'tool':
        if (event.phase === 'failed') this.#failed.add(event.toolCallId)
        if (event.phase === 'completed' && browserReads.test(event.toolName)) {
          this.#reads.add(event.toolCallId)
        }
        return
      case 'receipt': {
        const { status, providerOperationId } = event.receipt
        // A receipt without an operation id counts as well; only ids beginning with `local:` are
        // left out.
        if (status === 'succeeded' && !providerOperationId?.startsWith('local:')) {
          this.#hasReceipt = true
        }
        return
      }
      case 'run-profile': {
        const { effective, fallbackReason } = event
        this.changes = { effective, fallbackReason }
        return
      }
      case 'assistant':
        // Partial texts and commentary are no part of the answer.
        if (event.partial || event.assistantPhase === 'commentary') return
        // A judgment in words may be followed by a last remark.
        this.text = this.#acceptsWords ? `${this.text}\n${event.text}`.trim() : event.text
        return
      case 'structured-output':
        this.structured = event.value
        return
      case 'completed':
        this.isComplete = true
        return
      case 'failed': {
        const { code, message, retryNotBefore } = event
        // The words already said stand in for the missing structured answer, so the run counts as
        // complete. With no words it fails like any other.
        if (this.#acceptsWords && code === 'structured-output-missing' && this.text.trim()) {
          this.isComplete = true
          return
        }
        // Keeps the time before which no new try should be made, for those who decide about
        // retries.
        throw new RoutineStageError(code, message, { retryNotBefore })
      }
    }
  }

  sourceFeedback(onlyBrowserReads = false): SourceFeedback {
    // Sorted out only at the end, since a call may be reported as blocked or failed after it was
    // completed.
    const reads = [...this.#reads].filter((id) => !this.#denied.has(id) && !this.#failed.has(id))
    return {
      observedRead: reads.length > 0 || (this.#hasReceipt && !onlyBrowserReads),
      deniedCalls: this.#denied.size,
      failedCalls: this.#failed.size,
    }
  }
}
