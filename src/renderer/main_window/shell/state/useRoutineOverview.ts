import { BridgeClient } from '../client/BridgeClient.ts'
import { useRefreshed } from './useRefreshed.ts'
import { useWorkAttentionChanges } from './workAttention.ts'

export type SharedRoutineOverview = ReturnType<typeof useRoutineOverview>

interface Options {
  stateIntervalMs?: number
  isWanted?: boolean
}

/** All routines of the open workspace; screens that show them share the last answer. */
export function useRoutineOverview({ stateIntervalMs = 5000, isWanted = true }: Options = {}) {
  const name = isWanted ? 'routine overview' : null
  const overview = useRefreshed(name, BridgeClient.routineOverview, { stateIntervalMs })
  useWorkAttentionChanges(overview.changed)
  return overview
}
