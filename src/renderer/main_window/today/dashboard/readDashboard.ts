import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { readAhead, useRefreshed } from '../../shell/state/useRefreshed.ts'

const name = 'dashboard'

export const useStoredDashboard = () => useRefreshed(name, BridgeClient.dashboard)

/** While the documents are still being read, so that the first page doesn't wait for its panels. */
export const readDashboardAhead = () => readAhead(name, BridgeClient.dashboard)
