import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os'
import type { DesktopNetwork } from '../Desktop.ts'

export const network: DesktopNetwork = {
  isOnline: () => Object.values(networkInterfaces()).flat().some(leadsOut),
}

/** A device that found no network gives itself a link-local address. */
function leadsOut(connection: NetworkInterfaceInfo | undefined) {
  return connection && !connection.internal && !/^(?:169\.254\.|fe[89ab])/i.test(connection.address)
}
