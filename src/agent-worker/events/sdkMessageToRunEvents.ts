import { asMap } from '../../shared/asMap.ts'
import { toolTargetLabel } from '../../shared/node/toolTargetLabel.ts'
import type { RunEventContent } from '../../shared/runtime/runEventStamp.ts'

/**
 * What the user sees of a message from the agent: its text and the tools that it starts. The agent
 * is a program of the user's own, of any version, so that no shape is taken for granted.
 */
export function sdkMessageToRunEvents(message: unknown): RunEventContent[] {
  const { type, event, message: answer, ...hook } = asMap(message) ?? {}
  switch (type) {
    case 'stream_event':
      return textDelta(asMap(event))
    case 'assistant':
      return blocksOf(answer).flatMap(blockEvent)
    // Newer agents send these as `system` notices, which name neither the call nor its outcome: told
    // as tools, they would make a refused call look done. The run's own hooks tell how calls end.
    case 'hook_started':
    case 'hook_response':
      return [
        {
          type: 'tool',
          toolCallId: textOr(hook.tool_use_id, 'hook'),
          toolName: textOr(hook.hook_name, 'policy-hook'),
          phase: type === 'hook_started' ? 'started' : 'completed',
        },
      ]
    default:
      return []
  }
}

function textDelta(event: Record<string, unknown> | undefined): RunEventContent[] {
  if (event?.type !== 'content_block_delta') return []
  const text = asMap(event.delta)?.text
  return typeof text === 'string' ? [{ type: 'assistant', text, partial: true }] : []
}

function blocksOf(answer: unknown) {
  const content = asMap(answer)?.content
  return Array.isArray(content) ? content.map((block) => asMap(block) ?? {}) : []
}

function blockEvent({ type, text, id, name, input }: Record<string, unknown>): RunEventContent[] {
  if (type === 'text' && typeof text === 'string') {
    return [{ type: 'assistant', text, partial: false }]
  }
  if (type !== 'tool_use') return []

  const toolName = textOr(name, 'unknown')
  const targetLabel = toolTargetLabel(toolName, input)
  return [
    {
      type: 'tool',
      toolCallId: textOr(id, 'unknown-tool'),
      toolName,
      phase: 'started',
      ...(targetLabel && { targetLabel }),
      ...evidenceRoleOf(toolName),
    },
  ]
}

/** The runtime's own tools read no evidence. */
export function evidenceRoleOf(toolName: string) {
  const isControl = toolName === 'ToolSearch' || toolName === 'StructuredOutput'
  return isControl ? { evidenceRole: 'control' as const } : {}
}

function textOr(value: unknown, fallback: string) {
  return typeof value === 'string' && value ? value : fallback
}
