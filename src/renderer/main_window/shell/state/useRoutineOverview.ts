import { BridgeClient } from '../client/BridgeClient.ts'
import { useRefreshed } from './useRefreshed.ts'
import { useWorkAttentionChanges } from './workAttention.ts'

export type SharedRoutineOverview = ReturnType<typeof useRoutineOverview>

/** All routines of the open workspace; screens that show them share the last answer. */
export function useRoutineOverview(stateIntervalMs = 5000) {
  const overview = useRefreshed('routine overview', BridgeClient.routineOverview, {
    stateIntervalMs,
  })
  useWorkAttentionChanges(overview.changed)
  return overview
}
