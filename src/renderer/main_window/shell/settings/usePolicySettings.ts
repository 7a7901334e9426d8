import type { WorkspacePolicy } from '../../../../shared/records/actionPolicy.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useRefreshed } from '../state/useRefreshed.ts'
import { useSavedChoice } from '../state/useSavedChoice.ts'

type PolicyChange = Partial<Pick<WorkspacePolicy, 'localTools' | 'memoryMaintenance'>>

/**
 * What the workspace's policy says about local work and the care for memory. One for the whole page:
 * each save sends both, so that two at once would undo each other.
 */
export function usePolicySettings() {
  const { value, failure: readFailure, take } = useRefreshed('policy', BridgeClient.policy)
  const { chosen, choose, failure } = useSavedChoice(async (change: PolicyChange) => {
    const { allowedRecipients, allowedDomains, globalPaused, ...policy } = { ...value!, ...change }
    const { communicationDailyLimit, calendarMutationDailyLimit } = policy
    const { memoryMaintenance, localTools } = policy
    take(
      await BridgeClient.updatePolicy({
        ...{ allowedRecipients, allowedDomains, globalPaused },
        ...{ communicationDailyLimit, calendarMutationDailyLimit },
        ...{ memoryMaintenance, localTools },
      }),
    )
  })

  return {
    policy: value && { ...value, ...chosen },
    failure: failure ?? readFailure,
    savePolicyChange: (change: PolicyChange) => choose({ ...chosen, ...change }),
  }
}
