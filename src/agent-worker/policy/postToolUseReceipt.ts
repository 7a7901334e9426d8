/*
 * Builds the two hooks that run after a tool call, one for calls that returned and one for calls
 * that failed. Both first tell the end of tools that may have no receipt and pass the news of a
 * tool search to `run.discovery`. For calls in `run.allowedCalls` they then request a receipt from
 * the main process, emit it and hand the model any advice. The earlier judgement of a call must
 * have filled that set, or the outcome goes unrecorded.
 */
import type { HookCallback, HookJSONOutput } from '../agentSdk.ts'
import { isBrowserTool } from '../browser/browserTools.ts'
import { browserErrorText } from '../browser/classifyBrowserFailure.ts'
import type { MainProcess } from '../MainProcess.ts'
import type { AgentRun } from '../run/AgentRun.ts'
import { extractToolSearchNames } from './extractToolSearchNames.ts'
import { isConnectorTool } from './isConnectorTool.ts'
import { toToolCall } from './preToolUsePolicy.ts'
import { readOffloadedToolResult } from './readOffloadedToolResult.ts'

/** Records the outcome of each connector and browser call that returned. */
export function postToolUseReceipt(
  run: AgentRun,
  main: Pick<MainProcess, 'requestActionOutcome' | 'reportConnectorObservation'>,
): HookCallback {
  return async (input, toolUseId) => {
    if (input.hook_event_name !== 'PostToolUse') return {}
    const call = toToolCall(input, toolUseId)
    const { id, toolName } = call
    if (endsWithoutReceipt(toolName, run)) run.endCall(call, 'completed')
    if (toolName === 'ToolSearch') {
      // Discovery gets all the names found, the main process only those of connectors.
      const names = extractToolSearchNames(input.tool_response)
      run.discovery.discovered(names)
      main.reportConnectorObservation(
        run.request.runId,
        'tool-search',
        names.filter(isConnectorTool),
      )
    }
    // A call that isn't in the set stops here, after its end was told but before a receipt is
    // requested.
    if (!run.allowedCalls.has(id)) return {}

    // A result that was saved to a file is read back first, so that the browser guard, the receipt
    // and the model all work with the same output.
    const { output, offloaded, error } = await readOffloadedToolResult(input.tool_response)
    const { browserResearch } = run.traits
    const feedback = browserResearch ? run.browserGuard.after(call, output) : null
    // A browser call may return and still have failed. Its error text fills in only where reading
    // the result gave no error.
    const browserError =
      browserResearch && isBrowserTool(toolName) ? browserErrorText(output) : null
    const receipt = await main.requestActionOutcome({
      runId: run.request.runId,
      toolCallId: id,
      toolName,
      output,
      error: error ?? browserError,
    })
    const succeeded = receipt.status === 'succeeded'
    // Nothing is emitted or counted until the receipt has arrived; if the request rejects, so does
    // the hook.
    run.emit({ type: 'receipt', receipt })
    // Browser calls get an end of their own besides the receipt, and it follows the receipt's
    // status, not the mere fact that the call returned.
    if (isBrowserTool(toolName)) run.endCall(call, succeeded ? 'completed' : 'failed')
    run.discovery.finished(succeeded)
    if (succeeded) run.succeededReceipts += 1
    return tellModel('PostToolUse', {
      ...(feedback && { additionalContext: feedback }),
      ...(offloaded && { updatedToolOutput: output }),
    })
  }
}

/** The same for each call that was refused or failed. */
export function postToolUseFailureReceipt(
  run: AgentRun,
  main: Pick<MainProcess, 'requestActionOutcome'>,
): HookCallback {
  return async (input, toolUseId) => {
    if (input.hook_event_name !== 'PostToolUseFailure') return {}
    const call = toToolCall(input, toolUseId)
    const { id, toolName } = call
    if (endsWithoutReceipt(toolName, run)) run.endCall(call, 'failed')
    if (toolName === 'ToolSearch') run.discovery.searchFailed()
    // Calls that were refused never reached their source.
    if (!run.allowedCalls.has(id)) return {}

    const feedback = run.traits.browserResearch
      ? run.browserGuard.failed(call, input.error, input.is_interrupt === true)
      : null
    // Noted before the request, so that discovery learns of the failure even if no receipt comes.
    run.discovery.finished(false)
    const receipt = await main.requestActionOutcome({
      runId: run.request.runId,
      toolCallId: id,
      toolName,
      output: null,
      error: input.error,
    })
    run.emit({ type: 'receipt', receipt })
    return tellModel('PostToolUseFailure', { ...(feedback && { additionalContext: feedback }) })
  }
}

/**
 * Whoever follows a run learns the end of a connector call from its receipt. For these tools there
 * may be none, and a memory that was read long ago would seem to be read still.
 */
function endsWithoutReceipt(toolName: string, { nativeTools, productTools }: AgentRun) {
  return nativeTools.includes(toolName) || productTools.includes(toolName)
}

function tellModel(
  hookEventName: 'PostToolUse' | 'PostToolUseFailure',
  more: { additionalContext?: string; updatedToolOutput?: unknown },
): HookJSONOutput {
  // The callers leave out keys without a value, so an empty `more` means that there is nothing to
  // tell, and the hook returns a plain `{}`.
  return Object.keys(more).length > 0 ? { hookSpecificOutput: { hookEventName, ...more } } : {}
}
