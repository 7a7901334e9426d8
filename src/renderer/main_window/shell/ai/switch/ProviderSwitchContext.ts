import { createContext } from 'react'
import type { AiProfileSelection } from '../../../../../shared/records/aiProfiles.ts'

interface ProviderSwitch {
  /** Offers to move all work to a provider. `apply` only changes the place that asks. */
  request: (providerId: string, apply: () => void) => void
  /**
   * Offers to give all work the new default AI. Answers false when that would change nothing more
   * than a plain save.
   * @param save Only saves.
   */
  requestSave: (
    profile: AiProfileSelection,
    overridesDiffer: boolean,
    save: () => void,
  ) => Promise<boolean>
}

/** Who wants to know of a switch listens to `BridgeClient.onWorkspaceProviderChanged`. */
export const ProviderSwitchContext = createContext<ProviderSwitch>({
  request: (_providerId, apply) => apply(),
  requestSave: async () => false,
})
