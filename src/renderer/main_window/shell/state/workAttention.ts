import { useEffect } from 'react'
import type { RoutineOverview } from '../../../../shared/records/routineOverview.ts'
import { BridgeClient } from '../client/BridgeClient.ts'

const changedEvent = 'tav:work-attention-changed'

/** Tells all screens that something was settled, or raised, that needs the user. */
export function announceWorkAttention() {
  window.dispatchEvent(new CustomEvent(changedEvent))
}

/** Calls back when the end of a run, or the user, may have changed what needs the user. */
export function useWorkAttentionChanges(changed: () => void) {
  useEffect(() => {
    window.addEventListener(changedEvent, changed)
    const unsubscribe = BridgeClient.onRoutineProgress(({ phase }) => {
      if (phase === 'completed' || phase === 'cancelled' || phase === 'failed') changed()
    })
    return () => {
      window.removeEventListener(changedEvent, changed)
      unsubscribe()
    }
  }, [changed])
}

/** How many matters wait for the user: failures that only they can end, and decisions. */
export function countWorkAttention(overview: RoutineOverview) {
  const { attentionCount, decisionsUnavailable, pendingDecisionCount } = overview
  if (decisionsUnavailable) return attentionCount
  return attentionCount + Math.max(0, pendingDecisionCount - (overview.blockedDecisionCount ?? 0))
}
