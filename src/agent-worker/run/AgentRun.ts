import type { RunRequest } from '../../shared/records/runRequests.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import { type RunEventContent, runEventStamp } from '../../shared/runtime/runEventStamp.ts'
import type { Query } from '../agentSdk.ts'
import type { StagedAttachments } from '../attachments/stageAttachments.ts'
import { BrowserToolGuard } from '../browser/BrowserToolGuard.ts'
import { ConnectorDiscoveryTracker } from '../events/ConnectorDiscoveryTracker.ts'
import { evidenceRoleOf } from '../events/sdkMessageToRunEvents.ts'
import { isConnectorTool } from '../policy/isConnectorTool.ts'
import type { ToolCall } from '../policy/toolRules.ts'
import { type RunTraits, runTraits } from './runTraits.ts'

/** What the loop, the hooks and the tool server of one run share from its start to its end. */
export class AgentRun {
  readonly request: RunRequest
  readonly traits: RunTraits
  /** Raised when the run is cancelled; the SDK then ends its stream. */
  readonly abort = new AbortController()
  readonly discovery: ConnectorDiscoveryTracker
  readonly browserGuard: BrowserToolGuard

  /** Full names of the tools that the model is offered; set before the query starts. */
  productTools: readonly string[] = []
  nativeTools: readonly string[] = []
  attachments: StagedAttachments | null = null
  /** The agent program at work, once it was started. */
  agent: Query | undefined
  /** Known once the agent speaks: it may not go on with the session that it was given. */
  sessionId: string | null = null

  /** Ids of the calls that the main process allowed: it waits to hear how they end. */
  readonly allowedCalls = new Set<string>()
  /** The agent has given its result, and may only leave. */
  resultGiven = false
  draftSaveUsed = false
  /** Index into the request's `connectorReadPlan`. */
  nextPlannedRead = 0
  /** Both are reported for runs that identify an account. */
  policyRequests = 0
  succeededReceipts = 0

  #stamp: ReturnType<typeof runEventStamp>
  #ended = false
  #endedCalls = new Set<string>()
  #emitEvent: (event: RunEvent) => void

  constructor(request: RunRequest, emitEvent: (event: RunEvent) => void) {
    this.request = request
    this.traits = runTraits(request)
    this.#emitEvent = emitEvent
    this.#stamp = runEventStamp(request)
    this.discovery = new ConnectorDiscoveryTracker(
      [...this.traits.allowedConnectorTools].filter(isConnectorTool),
    )
    this.browserGuard = new BrowserToolGuard((call, { issues: [issue] }) => {
      const targetLabel = `Invalid browser arguments: ${issue?.field ?? 'request'}`.slice(0, 120)
      this.endCall(call, 'failed', { targetLabel })
    })
  }

  /** Ends the run early. The agent leaves when it can. */
  cancel() {
    // Alone, the signal only closes the agent's input. It would work on for seconds, and a call that
    // it makes then goes ahead without being judged.
    this.agent?.interrupt().catch(() => {})
    this.abort.abort()
  }

  /** The run's end was told. Whatever the agent, a hook or a tool still has to say comes too late. */
  get ended() {
    return this.#ended
  }

  /** Nothing may be begun for the run any more. */
  get isOver() {
    return this.#ended || this.resultGiven || this.abort.signal.aborted
  }

  /** Tells how a tool call ended: once, since a call that was refused is reported as failed, too. */
  endCall(
    { id, toolName }: ToolCall,
    phase: 'completed' | 'failed',
    more?: { targetLabel: string },
  ) {
    if (this.#endedCalls.has(id)) return
    this.#endedCalls.add(id)
    this.emit({
      type: 'tool',
      toolCallId: id,
      toolName,
      phase,
      ...evidenceRoleOf(toolName),
      ...more,
    })
  }

  /** Every event of the run goes through here, so that the sequence has no gap and one end. */
  emit(content: RunEventContent) {
    if (this.#ended) return
    this.#ended = content.type === 'completed' || content.type === 'failed'
    this.#emitEvent(this.#stamp(content))
  }
}
