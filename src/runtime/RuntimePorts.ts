import type { ActionReceipt, PolicyRule } from '../shared/records/actionPolicy.ts'
import type { PolicyResponse } from '../shared/records/agentWorkerProtocol.ts'
import type { ConnectorObservation } from '../shared/records/connectors.ts'
import type { LocalExecutionEnvironment } from '../shared/records/localTools.ts'
import type { RunMode } from '../shared/records/runProfiles.ts'
import type { RunAttachment } from '../shared/records/runRequests.ts'
import type { RunEvent } from '../shared/records/runs.ts'

/**
 * What both runtimes need of the rest of the application. A port may be missing: the runtime then
 * does without it, or refuses what only that port could allow.
 *
 * Once a run has ended or was stopped, its tool calls and its connector calls are refused with
 * "This run is no longer active."; how an earlier call ended is still taken.
 */
export interface RuntimePorts {
  /** Gets every event of every run, in the order of each run. */
  onEvent?(event: RunEvent): void
  /** Performs a call of one of Tavrin's own tools. */
  dispatchProductTool?(
    toolName: string,
    input: Record<string, unknown>,
    context: ToolCallContext,
  ): Promise<unknown>
  connectors?: ConnectorGovernor
  localWork?: LocalWork
  /** Turns attached files into texts and images that a request can carry. */
  prepareAttachments?(attachments: RunAttachment[]): Promise<RunAttachment[]>
  /** Ends the browser session of a run that has ended. */
  endBrowserSession?(runId: string): void
}

/** The run that calls a tool, and what it may do. */
export interface ToolCallContext {
  runId: string
  mode: RunMode
  requiredCapabilities: readonly string[]
  /** Folders outside the workspace, authorized for this run alone. */
  transientRoots: readonly string[]
}

/** Decides about the calls of the provider's own connector tools, and records how they ended. */
export interface ConnectorGovernor {
  preflight(call: ConnectorCall): Promise<PolicyDecision>
  /** Only for a call that `preflight` allowed. */
  complete(outcome: ConnectorOutcome): Promise<ActionReceipt>
  observeConnectorTools(observation: ConnectorObservation): void | Promise<void>
}

export interface ConnectorCall {
  runtimeProviderId: string
  runId: string
  mode: RunMode
  toolCallId: string
  /** As the model called it. */
  toolName: string
  input: Record<string, unknown>
}

export type PolicyDecision = Omit<PolicyResponse, 'type' | 'requestId' | 'error' | 'rule'> & {
  rule: PolicyRule
}

export interface ConnectorOutcome {
  runId: string
  toolCallId: string
  toolName: string
  output: unknown
  /** Null when the call succeeded. */
  error: string | null
}

/** The files and commands of the local computer. */
export interface LocalWork {
  inspectExecutionEnvironment(): LocalExecutionEnvironment
  /** Stops the commands of a run; called at every end of a run. */
  cancelRun(runId: string): void
}
