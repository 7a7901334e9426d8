/*
 * Answers the three kinds of request that an agent process sends during a run, each through a
 * port, with a response that carries the same requestId. Tool calls and policy questions need an
 * active run, while an outcome is recorded without one. Each handler catches its own failures and
 * puts them into the answer, so that the agent isn't left waiting for a reply.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { buildControlledToolFailure } from '../../shared/errors/controlledToolFailure.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type {
  AgentWorkerInboundMessage,
  AgentWorkerOutboundMessage,
} from '../../shared/records/agentWorkerProtocol.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import type { RuntimePorts } from '../RuntimePorts.ts'
import { toolCallContext } from '../toolCallContext.ts'

type Request<Type> = Extract<AgentWorkerOutboundMessage, { type: Type }>
export type AgentRequest = Request<'tool-request' | 'policy-request' | 'action-outcome-request'>

/** Does what the agent process asks for on behalf of a run. Never fails: the answer says why not. */
export function answerAgentRequest(
  message: AgentRequest,
  run: RunRequest | undefined,
  ports: RuntimePorts,
): Promise<AgentWorkerInboundMessage> {
  // The id comes from the message, since `run` may be undefined by now and diagnostics should
  // still name the run.
  return diagnostics.withRun(message.runId, () => {
    switch (message.type) {
      case 'tool-request':
        return callProductTool(message, run, ports)
      case 'policy-request':
        return judgeCall(message, run, ports)
      case 'action-outcome-request':
        return recordOutcome(message, ports)
    }
  })
}

async function callProductTool(
  { requestId, toolName, input }: Request<'tool-request'>,
  run: RunRequest | undefined,
  { dispatchProductTool }: RuntimePorts,
): Promise<AgentWorkerInboundMessage> {
  const answer = { type: 'tool-response', requestId } as const
  try {
    // Inside the try, so that a run that has ended becomes an error in the answer. It is checked
    // before the port, and nothing is dispatched for it.
    const context = toolCallContext(requireRun(run))
    if (!dispatchProductTool) {
      throw new ProductError('runtime-unavailable', 'Controlled tool routing is unavailable')
    }
    // The await keeps a rejected call within this try; the answer then has a null result and an
    // error.
    return { ...answer, result: await dispatchProductTool(toolName, input, context), error: null }
  } catch (failure) {
    return { ...answer, result: null, error: buildControlledToolFailure(failure) }
  }
}

/**
 * Takes requestId and type out of the message, so that `call` holds just what preflight is to
 * judge.
 */
async function judgeCall(
  { requestId, type: _, ...call }: Request<'policy-request'>,
  run: RunRequest | undefined,
  { connectors }: RuntimePorts,
): Promise<AgentWorkerInboundMessage> {
  const answer = { type: 'policy-response', requestId } as const
  try {
    // Of the run only its mode is used, but asking for it also refuses a run that is no longer
    // active.
    const { mode } = toolCallContext(requireRun(run))
    if (!connectors) {
      throw new ProductError('policy-blocked', 'Main-process policy enforcement is unavailable')
    }
    const decision = await connectors.preflight({ runtimeProviderId: 'anthropic', mode, ...call })
    return { ...answer, ...decision, error: null }
  } catch (failure) {
    diagnostics.capture('connector.failed', failure)
    // Every failure ends as a refusal: a stopped run, missing connectors and a preflight that
    // throws all give allowed: false. The agent can't take an error for permission.
    const refusal = { rule: 'policy-service-unavailable', policyVersion: 'unavailable' }
    const error = messageOf(failure, 'Policy evaluation failed')
    return { ...answer, ...refusal, allowed: false, intent: null, receipt: null, error }
  }
}

/** Also after the end of the run: what was done is done. */
async function recordOutcome(
  { requestId, type: _, ...outcome }: Request<'action-outcome-request'>,
  { connectors }: RuntimePorts,
): Promise<AgentWorkerInboundMessage> {
  const answer = { type: 'action-outcome-response', requestId } as const
  try {
    if (!connectors) {
      throw new ProductError('policy-blocked', 'Main-process receipt handling is unavailable')
    }
    // A failure here concerns the receipt only; the action itself has already happened, so the
    // answer reports a null receipt and the reason.
    return { ...answer, receipt: await connectors.complete(outcome), error: null }
  } catch (failure) {
    return { ...answer, receipt: null, error: messageOf(failure, 'Receipt handling failed') }
  }
}

/** A stopped run does nothing more, whatever its agent still wants. */
function requireRun(run: RunRequest | undefined) {
  // Undefined stands for a run that has ended. Throwing lets the callers' catch blocks word the
  // answer.
  if (run) return run
  throw new ProductError('cancelled', 'This run is no longer active.')
}

function messageOf(failure: unknown, fallback: string) {
  // Anything can be thrown; a value that is no Error, such as a string, gives the fallback.
  return failure instanceof Error ? failure.message : fallback
}
