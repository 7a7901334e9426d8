import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { decodeBridgeError } from '../shell/client/bridgeErrors.ts'

/** The finding as it is now; none once it is settled, unless such ones are wanted, too. */
export async function loadOpenHealthFinding(fingerprint: string, showsSettled = false) {
  try {
    const finding = await BridgeClient.memoryHealthFinding(fingerprint)
    const isOpen = finding.state === 'open' || finding.state === 'failed'
    return isOpen || showsSettled ? finding : null
  } catch (error) {
    if (decodeBridgeError(error).code === 'not-found') return null
    throw error
  }
}
