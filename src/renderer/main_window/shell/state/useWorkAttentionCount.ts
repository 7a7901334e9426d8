import { useEffect } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useRefreshed } from './useRefreshed.ts'
import { countWorkAttention, useWorkAttentionChanges } from './workAttention.ts'

/** How many matters in Work wait for the user; 0 without a workspace. */
export function useWorkAttentionCount(workspaceId: string | null) {
  const name = workspaceId && 'work attention'
  const count = useRefreshed(name, readWorkAttentionCount, { stateIntervalMs: 5000 })
  const { refresh, changed } = count

  useWorkAttentionChanges(changed)
  useEffect(() => {
    const subscriptions = [
      BridgeClient.onWorkspaceEvent(({ type, path }) => {
        if (type === 'opened' || (type === 'changed' && path === null)) changed()
      }),
      BridgeClient.onRoutineStorageChanged(refresh),
    ]
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [refresh, changed])

  return count.failure ? 0 : (count.value ?? 0)
}

async function readWorkAttentionCount() {
  const { state } = await BridgeClient.routineStorageStatus()
  if (state !== 'ready') return Number(state === 'blocked')
  return countWorkAttention(await BridgeClient.routineOverview())
}
