import type { SetupJourney } from '../../../../shared/records/setupJourney.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { describeBridgeError } from '../client/bridgeErrors.ts'
import { useAppStore } from './AppStore.ts'
import { shareWorkspaceValue } from './shareWorkspaceValue.ts'

const journey = shareWorkspaceValue<SetupJourney>({
  read: readJourney,
  onChanged: BridgeClient.onSetupChanged,
})

/** How far the set-up of the open workspace is; null until it is known. */
export function useSetupJourney() {
  const workspaceId = useAppStore(({ manifest }) => manifest?.workspaceId)
  const known = journey.use()
  return known?.workspaceId === workspaceId ? known : null
}

/** Without it nothing leads to the set-up, and nobody would know why. */
async function readJourney() {
  try {
    return await BridgeClient.setupState()
  } catch (failure) {
    useAppStore.getState().setError(describeBridgeError(failure))
    throw failure
  }
}

/** For the answers of the set-up's own actions, each of which brings the new state. */
export const setSetupJourney = journey.set
