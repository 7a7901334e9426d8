import { ControlledToolFailure } from '../shared/errors/controlledToolFailure.ts'
import type { ActionReceipt } from '../shared/records/actionPolicy.ts'
import {
  type AgentWorkerInboundMessage,
  type AgentWorkerOutboundMessage,
  type PolicyResponse,
  RequestDeadlines,
} from '../shared/records/agentWorkerProtocol.ts'
import {
  type ConnectorObservation,
  connectorObservationSchema,
} from '../shared/records/connectors.ts'

type Reply = Extract<
  AgentWorkerInboundMessage,
  { type: 'tool-response' | 'policy-response' | 'action-outcome-response' }
>
type WithoutId<T> = T extends unknown ? Omit<T, 'requestId'> : never
type Request = WithoutId<
  Extract<
    AgentWorkerOutboundMessage,
    { type: 'tool-request' | 'policy-request' | 'action-outcome-request' }
  >
>
type ActionOutcome = Omit<Extract<Request, { type: 'action-outcome-request' }>, 'type'>
interface Pending {
  resolve(reply: Reply): void
  reject(failure: Error): void
  deadline: NodeJS.Timeout
}

const toolNameSchema = connectorObservationSchema.shape.toolNames.element

/** The main process as this one sees it: it owns the workspace, the policy and every account. */
export class MainProcess {
  #port: { post(message: unknown): void } | undefined
  #pending = new Map<string, Pending>()

  connect(port: { post(message: unknown): void }) {
    this.#port = port
    this.postToMain({ type: 'worker-ready', occurredAt: new Date().toISOString() })
  }

  /** Before the port is connected there is nobody to tell: the message is dropped. */
  postToMain(message: AgentWorkerOutboundMessage) {
    this.#port?.post(message)
  }

  /** Runs a product tool. A refusal is a `ControlledToolFailure` with the record for the model. */
  async requestProductTool(runId: string, toolName: string, input: Record<string, unknown>) {
    const reply = await this.requestMain({ type: 'tool-request', runId, toolName, input })
    if (reply.type === 'tool-response') return reply.result
    throw new Error('Invalid tool response from the main process')
  }

  /** Whether a call of a connector or browser tool may go ahead. */
  async requestPolicyDecision(
    runId: string,
    toolCallId: string,
    toolName: string,
    input: Record<string, unknown>,
  ): Promise<PolicyResponse> {
    const call = { runId, toolCallId, toolName }
    const reply = await this.requestMain({ type: 'policy-request', ...call, input }, (late) => {
      if (late.type === 'policy-response' && late.allowed) this.reportCallNotMade(call)
    })
    if (reply.type === 'policy-response') return reply
    throw new Error('Invalid policy response from the main process')
  }

  /** Records how such a call ended. */
  async requestActionOutcome(outcome: ActionOutcome): Promise<ActionReceipt> {
    const reply = await this.requestMain({ type: 'action-outcome-request', ...outcome })
    if (reply.type === 'action-outcome-response' && reply.receipt) return reply.receipt
    throw new Error('Invalid action receipt from the main process')
  }

  /** An allowed call counts as under way until its end is known, and can't be made again. */
  reportCallNotMade(call: Pick<ActionOutcome, 'runId' | 'toolCallId' | 'toolName'>) {
    const outcome = { ...call, output: null, error: 'The call was not made.' }
    this.requestActionOutcome(outcome).catch(() => {})
  }

  /** Tells which connector tools a run has seen; nothing when it has seen none. */
  reportConnectorObservation(
    runId: string,
    source: ConnectorObservation['source'],
    toolNames: readonly string[],
  ) {
    // Servers of the user's own may call their tools anything, which must not end the run.
    const names = new Set(toolNames.filter((name) => toolNameSchema.safeParse(name).success))
    if (names.size === 0) return
    const observation = connectorObservationSchema.parse({
      runtimeProviderId: 'anthropic',
      runId,
      source,
      occurredAt: new Date().toISOString(),
      toolNames: [...names].slice(0, 200),
    })
    this.postToMain({ type: 'connector-observation', observation })
  }

  requestMain(request: Request, onLateReply = (_: Reply) => {}): Promise<Reply> {
    const requestId = crypto.randomUUID()
    return new Promise((resolve, reject) => {
      const deadline = setTimeout(() => {
        this.#pending.set(requestId, { resolve: onLateReply, reject() {}, deadline })
        reject(new Error('Tavrin gave no answer to this request.'))
      }, deadlineOf(request))
      this.#pending.set(requestId, { resolve, reject, deadline })
      this.postToMain({ ...request, requestId } as AgentWorkerOutboundMessage)
    })
  }

  settle(reply: Reply) {
    const pending = this.#pending.get(reply.requestId)
    if (!pending) return
    clearTimeout(pending.deadline)
    this.#pending.delete(reply.requestId)
    if (reply.error === null) pending.resolve(reply)
    else if (reply.type === 'tool-response') pending.reject(new ControlledToolFailure(reply.error))
    else pending.reject(new Error(reply.error))
  }
}

/** A model that hears of a failure does its work again, although the first one goes on. */
const toolDeadlines: Partial<Record<string, keyof typeof RequestDeadlines>> = {
  command_execute: 'command',
  connector_tool_call: 'modelRun',
  obligation_accept_memory_promotion: 'modelRun',
  obligation_promote_from_memory: 'modelRun',
  obligation_complete: 'modelRun',
  obligation_reopen: 'modelRun',
  obligation_dismiss: 'modelRun',
  obligation_create: 'longWork',
  obligation_edit: 'longWork',
  obligation_reschedule: 'longWork',
  connector_status: 'longWork',
  file_search: 'longWork',
  file_move: 'longWork',
  file_delete: 'longWork',
}

function deadlineOf(request: Request) {
  const deadline = request.type === 'tool-request' && toolDeadlines[request.toolName]
  return RequestDeadlines[deadline || 'other']
}
