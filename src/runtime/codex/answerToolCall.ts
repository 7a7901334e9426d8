/*
 * Carries out one tool call of the model and reports its course as events of the run. Calls that
 * the run doesn't permit, or that contradict an earlier one, throw; a tool that fails while it
 * works gives an answer with `success: false`, which the model can read. Answers are remembered by
 * call id, so a repeated call gets the first one's promise.
 */
import * as z from 'zod'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { toolTargetLabel } from '../../shared/node/toolTargetLabel.ts'
import type { ProductTool } from '../../shared/runtime/buildToolList.ts'
import { readToolResult } from '../../shared/runtime/readToolResult.ts'
import { researchEnd } from '../../shared/runtime/researchEnd.ts'
import type { RuntimePorts } from '../RuntimePorts.ts'
import { toolCallContext } from '../toolCallContext.ts'
import type { CodexRun } from './CodexRun.ts'
import { isConversation } from './threadParameters.ts'

export interface ToolAnswer {
  success: boolean
  contentItems: ({ type: 'inputText'; text: string } | { type: 'inputImage'; imageUrl: string })[]
}

const toolCallSchema = z.object({
  callId: z.string(),
  tool: z.string(),
  arguments: z.unknown().optional(),
})

/** Answers the model's call of one of Tavrin's tools. */
export function answerToolCall(run: CodexRun, given: unknown, ports: RuntimePorts) {
  const { callId, tool: toolName, arguments: input } = toolCallSchema.parse(given)
  if (run.request.routineExecution?.toolFree) {
    throw new ProductError('policy-blocked', 'This repair uses supplied evidence only.')
  }
  const tool = run.tools.get(toolName)
  if (!tool) throw new ProductError('policy-blocked', 'This tool is not enabled for this work.')

  // The order of keys counts: `{"a":1,"b":2}` and `{"b":2,"a":1}` under one call id are a
  // conflict.
  const signature = JSON.stringify([toolName, input])
  const earlier = run.calls.get(callId)
  // The same promise, whether still under way, done or failed: the tool is not run a second time.
  if (earlier?.signature === signature) return earlier.answer
  if (earlier) throw new ProductError('conflict', 'The repeated tool call changed its arguments.')

  const end = researchEnd(run.request)
  // A blocked call is not remembered and emits no tool phases. Repeated, it is judged anew.
  if (end) {
    const { reason, ...rule } = end
    run.emit({ type: 'policy', toolCallId: callId, decision: 'blocked', ...rule })
    return failedAnswer(reason)
  }

  const targetLabel = toolTargetLabel(`mcp__tav__${toolName}`, input)
  const tell = (phase: 'started' | 'completed' | 'failed') =>
    run.emit({
      type: 'tool',
      toolCallId: callId,
      toolName,
      phase,
      ...(targetLabel && { targetLabel }),
    })
  tell('started')
  // Being async, `performToolCall` turns even input that its schema refuses into a rejection, so
  // `started` is followed by `failed` there as well.
  const answer = performToolCall(run, tool, input, ports).then(
    (content): ToolAnswer => {
      tell('completed')
      return { success: true, contentItems: [content] }
    },
    (failure) => {
      diagnostics.capture('runtime.failed', failure)
      tell('failed')
      return failedAnswer(failureText(failure))
    },
  )
  // No `await` lies between the look-up and this line, so a repeat that arrives later finds the
  // entry even while the tool still works.
  run.calls.set(callId, { signature, answer })
  return answer
}

async function performToolCall(
  run: CodexRun,
  { name, input: inputSchema }: ProductTool,
  given: unknown,
  ports: RuntimePorts,
): Promise<ToolAnswer['contentItems'][number]> {
  const input = inputSchema.parse(given)
  if (!ports.dispatchProductTool) {
    throw new ProductError('unsupported', 'Product tools are unavailable.')
  }
  // The tool gets the parsed input, not what the model sent.
  const result = await ports.dispatchProductTool(name, input, toolCallContext(run.request))
  const { content, receipt, artifacts } = readToolResult(name, input, result)
  if (receipt) run.emit({ type: 'receipt', receipt })
  // Other runs have nobody to show a card to.
  if (isConversation(run.request)) {
    for (const artifact of artifacts) run.emit({ type: 'artifact', artifact })
  }
  // An image travels inside its address: type `image/png` gives `data:image/png;base64,` followed
  // by the data.
  return content.type === 'image'
    ? { type: 'inputImage', imageUrl: `data:${content.mimeType};base64,${content.data}` }
    : { type: 'inputText', text: content.text }
}

function failedAnswer(text: string): ToolAnswer {
  return { success: false, contentItems: [{ type: 'inputText', text }] }
}

/**
 * Only product errors and schema errors speak to the model in their own words. Of any other
 * failure it gets a general sentence, while the details go to diagnostics.
 */
function failureText(failure: unknown) {
  if (failure instanceof ProductError) return failure.message
  if (failure instanceof z.ZodError) return z.prettifyError(failure)
  return 'The product tool could not finish. Inspect the current state before retrying.'
}
