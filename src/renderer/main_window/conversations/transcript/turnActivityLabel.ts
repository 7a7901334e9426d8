import type { RunEvent } from '../../../../shared/records/runs.ts'
import { actionProgressText, toolProgressText } from './toolProgressText.ts'

/** What the assistant does now, by the last thing that happened. */
export function turnActivityLabel(events: readonly RunEvent[], isFinished: boolean) {
  if (isFinished) return 'View work'
  const last = events.at(-1)
  switch (last?.type) {
    case 'assistant':
      return last.partial ? 'Drafting response…' : 'Finishing response…'
    case 'policy':
      return 'Checking authority…'
    case 'action':
      return actionProgressText(last.intent.capability)
    case 'receipt':
      return 'Recording action outcome…'
    case 'health':
      return 'Checking the provider…'
    case 'interaction':
      return last.state === 'pending' ? 'Waiting for your answer…' : 'Thinking…'
    case 'run-profile':
      return 'Preparing the selected model…'
    case 'artifact':
      return 'Document ready'
    case 'tool':
      return toolProgressText(last.toolName, last.targetLabel ?? knownTarget(events, last))
    default:
      return 'Thinking…'
  }
}

/** Only the start of a call may say what it works on. */
function knownTarget(events: readonly RunEvent[], { toolCallId }: { toolCallId: string }) {
  const named = events.findLast(
    (event) => event.type === 'tool' && event.toolCallId === toolCallId && event.targetLabel,
  )
  return named?.type === 'tool' ? named.targetLabel : undefined
}
