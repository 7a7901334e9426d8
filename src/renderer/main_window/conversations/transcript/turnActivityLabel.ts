import type { RunEvent } from '../../../../shared/records/runs.ts'
import { actionProgressText, toolProgressText } from './toolProgressText.ts'

/** What the assistant does now, by the last thing that happened and the steps so far. */
export function turnActivityLabel(last: RunEvent | undefined, steps: readonly RunEvent[]) {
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
      return toolProgressText(last.toolName, last.targetLabel ?? knownTarget(steps, last))
    default:
      return 'Thinking…'
  }
}

/** The step knows from the start of the call what it works on; its last event may not say so. */
function knownTarget(steps: readonly RunEvent[], { toolCallId }: { toolCallId: string }) {
  const step = steps.findLast((event) => event.type === 'tool' && event.toolCallId === toolCallId)
  return step?.type === 'tool' ? step.targetLabel : undefined
}
