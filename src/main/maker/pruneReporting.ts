import type { QueuedEvent, ServiceState } from './ServiceStateStore.ts'

const oldestMilliseconds = 7 * 86_400_000
const queueBytes = 10_485_760

/** Drops the events that have waited too long or take too much room, and counts them as lost. */
export function pruneReporting(state: ServiceState, now: number): ServiceState {
  const dropped = { ...state.dropped }
  const kept: QueuedEvent[] = []
  let bytes = 0
  for (const entry of state.reporting.toReversed()) {
    const { accountId, event } = entry
    const length = Buffer.byteLength(JSON.stringify(entry))
    if (now - Date.parse(event.occurredAt) > oldestMilliseconds || bytes + length > queueBytes) {
      // An event that reports lost events stands for all of them.
      dropped[accountId] = (dropped[accountId] ?? 0) + event.count
    } else {
      kept.push(entry)
      bytes += length
    }
  }
  if (kept.length === state.reporting.length) return state
  return { ...state, dropped, reporting: kept.reverse() }
}
