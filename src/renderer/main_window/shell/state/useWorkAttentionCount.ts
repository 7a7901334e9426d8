/*
 * Turns two shared answers into one number. Storage is asked first, and the overview is wanted
 * only once storage is ready. Blocked storage counts as one matter by itself; an overview that is
 * missing or failed counts as none.
 */
import { useEffect } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useRoutineOverview } from './useRoutineOverview.ts'
import { useRoutineStorage } from './useRoutineStorage.ts'
import { countWorkAttention } from './workAttention.ts'

/** How many matters in Work wait for the user, as the page itself says. */
export function useWorkAttentionCount(isWanted: boolean) {
  const { value: storage } = useRoutineStorage(isWanted)
  const isReady = storage?.state === 'ready'
  const { value: overview, failure, changed } = useRoutineOverview({ isWanted: isReady })

  useEffect(
    () =>
      BridgeClient.onWorkspaceEvent(({ type, path }) => {
        // Changes that name a path are passed over; only one without a path is reported to the
        // overview.
        if (type === 'changed' && path === null) changed()
      }),
    [changed],
  )
  if (storage?.state === 'blocked') return 1
  return isReady && overview && !failure ? countWorkAttention(overview) : 0
}
