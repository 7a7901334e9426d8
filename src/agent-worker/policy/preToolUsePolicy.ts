/*
 * Builds two hook callbacks that turn a tool call into the SDK's allow or deny answer. The fuller
 * one takes the verdict of the run's rules and goes to the main process when they gave none; the
 * narrower one knows just the attachment rule. Both hand their verdict to answer, which also ends
 * a refused call on the run. One ToolCall object travels the whole way: a rule may set
 * plannedInput on it, and askMainProcess and answer read that afterwards, so it must not be copied
 * between the steps.
 */
import { asMap } from '../../shared/asMap.ts'
import type { HookCallback, HookInput, HookJSONOutput } from '../agentSdk.ts'
import type { MainProcess } from '../MainProcess.ts'
import type { AgentRun } from '../run/AgentRun.ts'
import { isConnectorTool } from './isConnectorTool.ts'
import { attachmentRead, decideByRunRules, type ToolCall, type Verdict } from './toolRules.ts'

/** Judges each tool call before it runs: first by the run's own rules, then by the user's policy. */
export function preToolUsePolicy(
  run: AgentRun,
  main: Pick<MainProcess, 'requestPolicyDecision' | 'reportCallNotMade'>,
): HookCallback {
  return async (input, toolUseId) => {
    if (input.hook_event_name !== 'PreToolUse') return {}
    const call = toToolCall(input, toolUseId)
    try {
      return answer(
        run,
        call,
        decideByRunRules(call, run) ?? (await askMainProcess(call, run, main)),
      )
    } catch (failure) {
      // A hook that throws lets the call go ahead.
      run.emit({
        type: 'policy',
        toolCallId: call.id,
        decision: 'blocked',
        rule: 'policy-service-unavailable',
        policyVersion: 'unavailable',
      })
      const message = failure instanceof Error ? failure.message : ''
      // A thrown value that is no Error, or an Error with an empty message, gets the fixed text,
      // so the model is given some reason either way.
      return answer(run, call, { allowed: false, reason: message || 'Policy service unavailable' })
    }
  }
}

/** For a run without tools that was given files: it reads those and nothing else. */
export function attachmentReadPolicy(run: AgentRun): HookCallback {
  return async (input, toolUseId) => {
    if (input.hook_event_name !== 'PreToolUse') return {}
    const call = toToolCall(input, toolUseId)
    const verdict = attachmentRead(call, run)
    // For a tool other than Read the rule returns undefined, and the empty answer makes no
    // decision about the call.
    return verdict ? answer(run, call, verdict) : {}
  }
}

export function toToolCall(
  input: Extract<HookInput, { tool_use_id: string; tool_name: string; tool_input: unknown }>,
  toolUseId: string | undefined,
): ToolCall {
  return { id: toolUseId ?? input.tool_use_id, toolName: input.tool_name, input: input.tool_input }
}

async function askMainProcess(
  { id, toolName, input, plannedInput }: ToolCall,
  run: AgentRun,
  main: Pick<MainProcess, 'requestPolicyDecision' | 'reportCallNotMade'>,
): Promise<Verdict> {
  const isConnector = isConnectorTool(toolName)
  if (isConnector) run.discovery.attempted()
  run.policyRequests += 1
  const { allowed, rule, denialMessage, policyVersion, intent, receipt } =
    await main.requestPolicyDecision(
      run.request.runId,
      id,
      toolName,
      plannedInput ?? asMap(input) ?? {},
    )
  if (isConnector && !allowed) run.discovery.denied()
  // The run can end while the decision is awaited, so isOver is asked again here. The main process
  // has by then allowed a call that will not run: it is told so, and the id stays out of
  // allowedCalls.
  if (allowed && run.isOver) {
    main.reportCallNotMade({ runId: run.request.runId, toolCallId: id, toolName })
    return { allowed: false, reason: 'This run is no longer active.' }
  }
  if (allowed) run.allowedCalls.add(id)
  const decision = allowed ? 'allowed' : 'blocked'
  run.emit({ type: 'policy', toolCallId: id, decision, rule, policyVersion })
  // An intent or a receipt is passed on for a refused call as well; just a call that came too late
  // has returned before this.
  if (intent) run.emit({ type: 'action', intent })
  if (receipt) run.emit({ type: 'receipt', receipt })
  return { allowed, reason: denialMessage || rule }
}

function answer(run: AgentRun, call: ToolCall, { allowed, reason }: Verdict): HookJSONOutput {
  const { plannedInput } = call
  // Not every agent reports a refused call as failed.
  if (!allowed) run.endCall(call, 'failed')
  return {
    hookSpecificOutput: {
      hookEventName: 'PreToolUse',
      permissionDecision: allowed ? 'allow' : 'deny',
      permissionDecisionReason: reason,
      // The call runs with what was judged, not with what the model made of it.
      ...(allowed && plannedInput && { updatedInput: plannedInput }),
    },
  }
}
