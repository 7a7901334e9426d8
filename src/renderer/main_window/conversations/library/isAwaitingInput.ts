import type { RunEvent } from '../../../../shared/records/runs.ts'

/** Whether a run has asked the user something that is still open. */
export function isAwaitingInput(events: readonly RunEvent[], runId: string) {
  const open = new Set<string>()
  for (const event of events) {
    if (event.type !== 'interaction' || event.runId !== runId) continue
    if (event.state === 'pending') open.add(event.requestId)
    else open.delete(event.requestId)
  }
  return open.size > 0
}
