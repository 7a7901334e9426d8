import { normalizeHistoryEvents } from '../../conversations/normalizeHistoryEvents.ts'
import type { RunEvent } from '../../records/runs.ts'
import { sha256Hex } from '../sha256Hex.ts'

/** Equal for two conversations exactly when their histories are the same, on any computer. */
export function historyFingerprint(events: readonly RunEvent[]) {
  return sha256Hex(JSON.stringify(normalizeHistoryEvents(events)))
}
