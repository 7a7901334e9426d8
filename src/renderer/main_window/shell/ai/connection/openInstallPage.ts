import { findProvider } from '../../../../../shared/records/aiProviders.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'

/** Shows in the browser how a provider's program is installed. */
export async function openInstallPage(providerId: string) {
  const provider = findProvider(providerId)
  if (provider) await BridgeClient.openExternal(provider.installTarget)
}
