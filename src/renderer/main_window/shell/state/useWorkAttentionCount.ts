import { useEffect, useState } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'
import { createRefreshScheduler } from './createRefreshScheduler.ts'

/** Sent to the window by whatever settles or raises something that needs the user. */
export const workAttentionChanged = 'tav:work-attention-changed'

/** How many matters in Work wait for the user; 0 without a workspace. */
export function useWorkAttentionCount(workspaceId: string | null) {
  const [known, setKnown] = useState({ workspaceId, count: 0 })

  useEffect(() => {
    if (!workspaceId) return
    const scheduler = createRefreshScheduler(
      async (isCurrent) => {
        const count = await readWorkAttentionCount().catch(() => 0)
        if (isCurrent()) setKnown({ workspaceId, count })
      },
      undefined,
      { stateIntervalMs: 5000 },
    )
    const { request, changed, dispose } = scheduler
    window.addEventListener(workAttentionChanged, changed)
    const subscriptions = [
      BridgeClient.onWorkspaceEvent(({ type, path }) => {
        if (type === 'opened' || (type === 'changed' && path === null)) changed()
      }),
      BridgeClient.onRoutineProgress(({ phase }) => {
        if (phase === 'completed' || phase === 'cancelled' || phase === 'failed') changed()
      }),
      BridgeClient.onRoutineStorageChanged(request),
    ]
    return () => {
      dispose()
      window.removeEventListener(workAttentionChanged, changed)
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [workspaceId])

  return known.workspaceId === workspaceId ? known.count : 0
}

async function readWorkAttentionCount() {
  const { state } = await BridgeClient.routineStorageStatus()
  if (state !== 'ready') return Number(state === 'blocked')
  const { attentionCount, decisionsUnavailable, pendingDecisionCount, blockedDecisionCount } =
    await BridgeClient.routineOverview()
  if (decisionsUnavailable) return attentionCount
  return attentionCount + Math.max(0, pendingDecisionCount - (blockedDecisionCount ?? 0))
}
