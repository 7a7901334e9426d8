/*
 * Shows the saved task preferences with the user's latest choice laid over them while it is being
 * saved. A save sends the whole set with one scope replaced, and its answer becomes the new saved
 * value.
 */
import { useState } from 'react'
import type { ObligationPreferences, ObligationScope } from '../../../../shared/records/tasks.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useAction } from '../state/useAction.ts'
import { useRefreshed } from '../state/useRefreshed.ts'

/** Which kinds of tasks the user wants to be found. */
export function useTaskPreferences() {
  const saved = useRefreshed('task preferences', BridgeClient.obligationPreferences)
  const { value, take } = saved
  const { run, running, failure } = useAction<'save'>()
  /** The choice that is being saved, shown before it holds. */
  const [pending, setPending] = useState<Partial<ObligationPreferences>>({})
  return {
    preferences: value && { ...value, ...pending },
    isBusy: !value || running !== null,
    failure: failure ?? saved.failure,
    async choose(scope: ObligationScope, isWanted: boolean) {
      // Until the saved set is loaded, there is nothing to merge the choice into.
      if (!value) return
      const change = { [scope]: isWanted }
      setPending(change)
      await run('save', async () =>
        take(await BridgeClient.updateObligationPreferences({ ...value, ...change })),
      )
      // Without the overlay the saved value shows again: the new one after a success, the earlier
      // one otherwise.
      setPending({})
    },
  }
}
