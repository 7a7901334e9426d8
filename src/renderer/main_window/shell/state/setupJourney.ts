import type { SetupJourney } from '../../../../shared/records/setupJourney.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useAppStore } from './AppStore.ts'
import { shareWorkspaceValue } from './shareWorkspaceValue.ts'

const journey = shareWorkspaceValue<SetupJourney>({
  read: BridgeClient.setupState,
  onChanged: BridgeClient.onSetupChanged,
})

/** How far the set-up of the open workspace is; null until it is known. */
export function useSetupJourney() {
  const workspaceId = useAppStore(({ manifest }) => manifest?.workspaceId)
  const known = journey.use()
  return known?.workspaceId === workspaceId ? known : null
}

/** For the answers of the set-up's own actions, each of which brings the new state. */
export const setSetupJourney = journey.set
