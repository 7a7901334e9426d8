import { BridgeClient } from '../client/BridgeClient.ts'
import { useRefreshed } from './useRefreshed.ts'
import { useWorkAttentionChanges } from './workAttention.ts'

/** All routines of the open workspace; screens that show them share the last answer. */
export function useRoutineOverview() {
  const overview = useRefreshed('routine overview', BridgeClient.routineOverview, {
    stateIntervalMs: 5000,
  })
  useWorkAttentionChanges(overview.changed)
  return overview
}
