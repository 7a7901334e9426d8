import type { RunEvent } from '../records/runs.ts'

/** One run's stretch of a conversation. */
export interface ConversationRunEvents {
  runId: string
  events: RunEvent[]
}

/** Cuts a conversation where the run changes. Parted by another run, one run makes two stretches. */
export function groupEventsByRun(events: readonly RunEvent[]) {
  const runs: ConversationRunEvents[] = []
  for (const event of events) {
    const last = runs.at(-1)
    if (last?.runId === event.runId) last.events.push(event)
    else runs.push({ runId: event.runId, events: [event] })
  }
  return runs
}
