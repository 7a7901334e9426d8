import { useState } from 'react'
import type { WorkspacePolicy } from '../../../../shared/records/actionPolicy.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useAction } from '../state/useAction.ts'
import { useRefreshed } from '../state/useRefreshed.ts'

type PolicyChange = Partial<Pick<WorkspacePolicy, 'localTools' | 'memoryMaintenance'>>

/**
 * What the workspace's policy says about local work and the care for memory. One for the whole page:
 * each save sends both, so that two at once would undo each other.
 */
export function usePolicySettings() {
  const { value, failure: readFailure, take } = useRefreshed('policy', BridgeClient.policy)
  const { run, running, failure } = useAction<'save'>()
  /** The choice that is being saved, shown before it holds. */
  const [pending, setPending] = useState<PolicyChange>({})

  return {
    policy: value && { ...value, ...pending },
    isBusy: !value || running !== null,
    failure: failure ?? readFailure,
    async savePolicyChange(change: PolicyChange) {
      if (!value) return
      setPending(change)
      await run('save', async () => {
        const { allowedRecipients, allowedDomains, globalPaused, ...policy } = {
          ...value,
          ...change,
        }
        const { communicationDailyLimit, calendarMutationDailyLimit } = policy
        const { memoryMaintenance, localTools } = policy
        take(
          await BridgeClient.updatePolicy({
            allowedRecipients,
            allowedDomains,
            globalPaused,
            communicationDailyLimit,
            calendarMutationDailyLimit,
            memoryMaintenance,
            localTools,
          }),
        )
      })
      setPending({})
    },
  }
}
